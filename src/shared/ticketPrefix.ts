/** These look like tickets but have several numbers, such as SHA-1 and SHA-256. */
const NOT_TICKET_PREFIXES = new Set(
  (
    'UTF ISO RFC CVE AES SHA MD GPT HTTP HTTPS IPV TLS SSL RGB CMYK UTC GMT ANSI IEEE NIST SOC ' +
    'PCI USB HDMI DDR NVME SATA PCIE ARM AMD ES ECMA JPEG PNG WEBP MP AAC AV VP EC WCAG'
  ).split(' '),
);

/** Returns false for prefixes such as UTF in "UTF-8", ignoring case. */
export function isTicketPrefix(prefix: string): boolean {
  return !NOT_TICKET_PREFIXES.has(prefix.toUpperCase());
}
