/** The host of a web page's address; undefined for any other address. */
export function hostOfUrl(address: string): string | undefined {
  const url = URL.parse(address.trim());
  if (url === null || !['http:', 'https:'].includes(url.protocol)) return undefined;
  return url.hostname.replace(/\.$/, '') || undefined;
}

/** The websites that the owner listed, as bare host names in the order in which they first appear. */
export function parseAllowedHosts(text: string | null | undefined): string[] {
  const hosts = (text ?? '')
    .toLowerCase()
    .split(/[\s,;]+/)
    .map((piece) =>
      piece
        .replace(/^[a-z][a-z\d+.-]*:\/\//, '')
        .replace(/^[^@/]*@/, '')
        .replace(/[/?#].*$/, '')
        .replace(/:\d+$/, '')
        .replace(/^\*\./, '')
        .replace(/^\./, '')
        .replace(/\.$/, ''),
    );
  return [...new Set(hosts)].filter((host) => host !== '');
}
