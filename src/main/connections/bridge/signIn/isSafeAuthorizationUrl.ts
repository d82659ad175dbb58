/** Whether a sign-in page may be opened: encrypted ones, and any on this computer. */
export function isSafeAuthorizationUrl(url: URL): boolean {
  if (url.protocol === 'https:') return true;
  return url.protocol === 'http:' && /^(localhost|127(\.\d+){3}|\[::1\])$/.test(url.hostname);
}
