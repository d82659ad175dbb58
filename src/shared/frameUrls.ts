const HOST_SUFFIX = '.tavrin.invalid';

/** Tavrin's own schemes that a page may show in a frame. */
const framedSchemes = ['tavrin-file', 'tavrin-preview'];

/** Where the window's page comes from: no such host exists, the main process answers for it. */
export const APP_ORIGIN = `https://app${HOST_SUFFIX}`;

const originOf = (scheme: string) => `https://${scheme.replace('tavrin-', '')}${HOST_SUFFIX}`;

/** Every origin that `frameUrl()` leads to, for the page's security policy. */
export const frameSources = framedSchemes.map(originOf);

/**
 * The address to give to a frame or to `fetch()`. The browser asks the main process for images with a
 * scheme of our own, but not for these: they get an invented https host for each scheme.
 */
export function frameUrl(url: string): string {
  const scheme = framedSchemes.find((name) => url.startsWith(`${name}://`));
  return scheme ? `${originOf(scheme)}/${url.slice(`${scheme}://`.length)}` : url;
}

/** The address in a scheme of our own behind a frame's address; any other address stays as it is. */
export function schemeUrl(url: string): string {
  const scheme = framedSchemes.find((name) => url.startsWith(`${originOf(name)}/`));
  return scheme ? `${scheme}://${url.slice(originOf(scheme).length + 1)}` : url;
}
