const cut = (text: string, maxLen: number): string =>
  text.length <= maxLen ? text : `${text.slice(0, maxLen - 1)}…`;

/** A web address as it is read: the site and the page, without what only machines need. */
export function shortenUrl(url: string, maxLen = 56): string {
  const parsed = URL.parse(url);
  if (!parsed) return cut(url, maxLen);
  const path = parsed.pathname === '/' ? '' : parsed.pathname;
  return cut(parsed.host.replace(/^www\./, '') + path, maxLen);
}
