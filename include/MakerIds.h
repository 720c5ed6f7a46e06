/**
 * @file
 * Numbers and names by which the libraries recognise the adapters that they manage, and two numbers that certain
 * commands to the firmware must contain. Programs that call the API do not need this header.
 */
#ifndef MAKER_IDS_H
#define MAKER_IDS_H

/* The name of the adapters' manufacturer, as the adapters report it. */
#define MAKER_NAME "Dovove"

/* The IEEE company ids that identify the manufacturer in a WWN. The WWPNs of its ports contain MAKER_COMPANY_ID. */
#define MAKER_COMPANY_IDS                                \
    {                                                    \
        0x02D0F0, 0x02D0F1, 0x02D0F2, 0x02D0F3, 0x02D0F4 \
    }
#define MAKER_COMPANY_ID 0x02D0F0

/* PCI vendor ids: RIZ_PCI_VENDOR_ID of the manufacturer, CNA_PCI_VENDOR_ID of the converged adapters' chips, and
 * OEM_VENDOR_* of server manufacturers that sell these adapters under their own names. */
#define RIZ_PCI_VENDOR_ID 0xFD0F
#define CNA_PCI_VENDOR_ID 0xFD1F
#define OEM_VENDOR_ZJ 0xFD2F
#define OEM_VENDOR_2 0xFD3F
#define OEM_VENDOR_3 0xFD4F
#define OEM_VENDOR_4 0xFD5F
#define OEM_VENDOR_5 0xFD6F

/* A port can have the capability FEATURE_ZOV_VORSTA (see RmAttributes.h) only if the entry VG of its product data (VPD)
 * ends with this vendor id, written as four hexadecimal digits. */
#define OEM_VENDOR_VG OEM_VENDOR_2

/* clang-format off */
/* Adapters for the blade servers of other manufacturers. Each entry is {family code, PCI subsystem vendor id, PCI
 * subsystem id}. The attribute FamilyCode (see RmAttributes.h) contains the family code. */
#define OEM_BLADES {0xF100, OEM_VENDOR_2, 0xFB01}, {0xE200, OEM_VENDOR_3, 0xFB02}, \
                   {0xE200, OEM_VENDOR_4, 0xFB03}, {0xE300, OEM_VENDOR_5, 0xFB04}

/* The adapters that have the flag FUNCTION_OEM_VARIANT (see RmAdapterInfo.h): their PCI subsystem vendor id, and their
 * PCI subsystem ids. */
#define OEM_VARIANT_VENDOR OEM_VENDOR_5
#define OEM_VARIANTS {0xFB05, 0xFB06}

/* The family codes of the adapters that have a separate chip for Fibre Channel over Ethernet. The attribute FamilyCode
 * (see RmAttributes.h) contains the family code. */
#define FCOE_CHIP_FAMILIES {0xFE05, 0xFED5}

/* clang-format on */

/* Protection against accidental changes: the firmware carries out a command only if it contains this number. Commands
 * for the locally administered address contain ADDRESS_GUARD, and commands that erase flash memory contain
 * FLASH_UNLOCK. */
#define ADDRESS_GUARD 0x5A17C0DEu
#define FLASH_UNLOCK 0x3AC55Au

#endif
