export { buildFtsQuery, buildFtsQueryOr } from './ftsQuery.ts';
export { ftsSearch, type FtsMatch, type FtsSearchOptions } from './ftsSearch.ts';
export { jaccardSimilarity } from './jaccardSimilarity.ts';
export { keywordScore, keywordScorer } from './keywordScore.ts';
