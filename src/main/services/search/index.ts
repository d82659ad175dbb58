export { globalSearch } from './globalSearch.ts';
