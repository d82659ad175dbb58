/** Whether an address may be handed to the owner's browser: web pages only, never files, scripts or applications. */
export function isExternalWebUrl(url: string): boolean {
  const protocol = URL.parse(url)?.protocol;
  return protocol === 'http:' || protocol === 'https:';
}

/** Whether an address may be a link in a file that the owner sends to others. */
export const isSafeLink = (url: string): boolean =>
  isExternalWebUrl(url) || URL.parse(url)?.protocol === 'mailto:';
