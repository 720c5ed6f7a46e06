#!/usr/bin/perl
# Prepares a header or the main page for Doxygen: filter.pl FILE. Line numbers do not change, so that warnings name the
# right lines.
use strict;
use warnings;

# Doxygen ignores an unknown name in a text, unless the text refers to it with "#" or @link. So this marks functions,
# constants, types and headers. Names that begin with HBA_ can belong to the HBA API, which Doxygen does not read.
sub mark_references {
    my ($text) = @_;
    my $function = qr/[A-Z]\w*(?=\(\))/;
    my $name = qr/(?!HBA_)[A-Z][A-Za-z0-9]+_\w{3,}\b(?<!_)(?![*(]|\.\w)/;
    my $header = qr/[A-Z]\w+\.h\b/;
    $text =~ s{(`[^`]*`)|(?<![\w#."])(?:($function|$name)|($header))}{$1 // ($2 ? "#$2" : "\@link $3 $3\@endlink")}ge;
    return $text;
}

my $is_header = $ARGV[0] =~ /\.h$/;
local $/; # reads the whole file at once
my $text = <>;
if (!$is_header) {
    print mark_references($text);
    exit;
}

$text =~ s{/\* clang-format o\w+ \*/}{}g;

# A heading such as "/* ---- Versions ---- */" begins a group, which ends at the next heading.
my $end = '';
$text =~ s{^/\* ---- (.*?)(?: -+)?( \*/|\n.*? \*/)$}{
    my $group = "$end/** \@name $1$2 /** \@{ */";
    $end = '/** @} */ ';
    $group
}gmse;
$text .= $end;

# Comments behind a member, a constant or a macro.
$text =~ s{^([^\n/]*[^\s/][^\n/]*)/\* (?=[^\n]*[^\\]$)}{$1/**< }gm;
# Comments directly above a declaration. Others stay invisible, since Doxygen would add them to the next declaration.
$text =~ s{^( *)/\* (?=(?:(?!\*/).)*\*/\n *[^\s])}{$1/** }gms;

$text =~ s{(/\*\*.*?\*/)}{mark_references($1)}gse;
print $text;
