/** They look like tickets and come with several numbers, as SHA-1 and SHA-256 do. */
const NOT_TICKET_PREFIXES = new Set(
  (
    'UTF ISO RFC CVE AES SHA MD GPT HTTP HTTPS IPV TLS SSL RGB CMYK UTC GMT ANSI IEEE NIST SOC ' +
    'PCI USB HDMI DDR NVME SATA PCIE ARM AMD ES ECMA JPEG PNG WEBP MP AAC AV VP EC WCAG'
  ).split(' '),
);

/** False for UTF in "UTF-8" and its like, in any letter case. */
export function isTicketPrefix(prefix: string): boolean {
  return !NOT_TICKET_PREFIXES.has(prefix.toUpperCase());
}
