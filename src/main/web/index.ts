export { PrivateNetworkError, WebError, type WebFailure } from './errors.ts';
export { extractFromResponse, extractWebContent } from './extractWebContent.ts';
export {
  assertPublicHttpUrl,
  discardBody,
  fetchWithRetry,
  fetchWithTimeout,
  type FetchOptions,
} from './guardedFetch.ts';
export { mediaType, readText } from './readText.ts';
export { isWebSearchAvailable, searchWeb } from './searchWeb.ts';
export { readPageLinks } from './page/pageReaders.ts';
