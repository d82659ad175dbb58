export { FTS_TABLE_MAP, ftsSearch, type FtsMatch } from './ftsSearch.ts';
export {
  distinctWords,
  isStopword,
  jaccardSimilarity,
  keywordScore,
  keywordScorer,
  rareWordScores,
  searchTerms,
} from './words.ts';
