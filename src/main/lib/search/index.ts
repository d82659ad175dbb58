export { FTS_TABLE_MAP, ftsSearch, type FtsMatch } from './ftsSearch.ts';
export {
  distinctWords,
  isStopword,
  jaccardSimilarity,
  keywordScore,
  keywordScorer,
  searchTerms,
} from './words.ts';
