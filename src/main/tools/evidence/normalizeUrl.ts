const TRACKING_PARAMETER = /^(utm_.*|fbclid|gclid|mc_cid|mc_eid|_ga|igshid)$/i;
const UNRESERVED = /[\w.~-]/;

/**
 * One form for all ways to write an address, wherever addresses are compared: without tracking parameters
 * and fragment, the parameters in order. A text that is no address is only put in lower case.
 */
export function normalizeUrl(raw: string): string {
  const url = URL.parse(raw.trim());
  if (!url) return raw.trim().toLowerCase();
  url.hash = '';
  const tracking = [...url.searchParams.keys()].filter((name) => TRACKING_PARAMETER.test(name));
  for (const name of tracking) url.searchParams.delete(name);
  url.searchParams.sort();
  if (url.pathname.length > 1 && url.pathname.endsWith('/')) url.pathname = url.pathname.slice(0, -1);
  return url.href.replace(/%[0-9a-f]{2}/gi, (escape) => {
    const character = String.fromCharCode(Number.parseInt(escape.slice(1), 16));
    return UNRESERVED.test(character) ? character : escape.toUpperCase();
  });
}
