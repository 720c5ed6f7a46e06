/* The ids by which the maker's adapters are known: shared by the libraries and the simulated adapters. */
#ifndef MAKER_IDS_H
#define MAKER_IDS_H

/* The maker's name, as its adapters tell it. */
#define MAKER_NAME "Dovove"

/* IEEE company ids in the names of the maker's ports; the first is the one of its own ports. */
#define MAKER_COMPANY_IDS                                \
    {                                                    \
        0x02D0F0, 0x02D0F1, 0x02D0F2, 0x02D0F3, 0x02D0F4 \
    }
#define MAKER_COMPANY_ID 0x02D0F0

/* PCI vendor ids: the maker's own, that of the converged chips, and the server makers that sell adapters as theirs. */
#define RIZ_PCI_VENDOR_ID 0xFD0F
#define CNA_PCI_VENDOR_ID 0xFD1F
#define OEM_VENDOR_ZJ 0xFD2F
#define OEM_VENDOR_2 0xFD3F
#define OEM_VENDOR_3 0xFD4F
#define OEM_VENDOR_4 0xFD5F
#define OEM_VENDOR_5 0xFD6F

/* The server maker whose adapters end their VPD keyword VG with its vendor id. */
#define OEM_VENDOR_VG OEM_VENDOR_2

/* clang-format off */
/* Blade adapters of server makers: family, subsystem vendor id, subsystem id. */
#define OEM_BLADES {0xF100, OEM_VENDOR_2, 0xFB01}, {0xE200, OEM_VENDOR_3, 0xFB02}, \
                   {0xE200, OEM_VENDOR_4, 0xFB03}, {0xE300, OEM_VENDOR_5, 0xFB04}

/* Boards of a server maker that summaries of ports mark (FUNCTION_OEM_VARIANT), by their subsystem ids. */
#define OEM_VARIANT_VENDOR OEM_VENDOR_5
#define OEM_VARIANTS {0xFB05, 0xFB06}

/* Families whose ports run Fibre Channel over Ethernet in a chip of their own (FUNCTION_FCOE_CHIP). */
#define FCOE_CHIP_FAMILIES {0xFE05, 0xFED5}

/* clang-format on */

/* What the firmware expects before it touches its locally administered address, and before it writes its flash. */
#define ADDRESS_GUARD 0x5A17C0DEu
#define FLASH_UNLOCK 0x3AC55Au

#endif
