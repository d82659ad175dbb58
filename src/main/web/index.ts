export { PrivateNetworkError, WebError, type WebFailure } from './errors.ts';
export {
  extractFromResponse,
  extractWebContent,
  type ExtractionOptions,
  type WebPageContent,
} from './extractWebContent.ts';
export {
  assertPublicHttpUrl,
  discardBody,
  fetchWithRetry,
  fetchWithTimeout,
  type FetchOptions,
} from './guardedFetch.ts';
export { mediaType, readText } from './readText.ts';
export {
  isWebSearchAvailable,
  searchWeb,
  type WebSearchAnswer,
  type WebSearchOptions,
  type WebSearchResult,
} from './searchWeb.ts';
export { readPageLinks } from './page/pageReaders.ts';
