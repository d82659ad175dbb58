export { buildFtsQuery, buildFtsQueryOr } from './ftsQuery.ts';
export { FTS_TABLE_MAP, ftsSearch, type FtsMatch, type FtsSearchOptions } from './ftsSearch.ts';
export { jaccardSimilarity } from './jaccardSimilarity.ts';
export { keywordScore, keywordScorer } from './keywordScore.ts';
export { distinctWords, isStopword, searchTerms } from './words.ts';
