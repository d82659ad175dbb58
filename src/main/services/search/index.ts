export { globalSearch, type SearchResult } from './globalSearch.ts';
