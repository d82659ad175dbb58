export { extractPreauthoredSummary, SILENT_SUMMARY } from './authoredSummary.ts';
export {
  backfillFeedItemCategories,
  dismissFeedItem,
  feedbackFeedItem,
  feedRankConfig,
  markFeedItemActed,
  markFeedItemOpened,
} from './feedStore.ts';
export { upsertRecordFeedItem, type RecordCardInput } from './recordCards.ts';
export { publishFeed } from './publishFeed.ts';
export { startFeedUpkeep } from './startFeedUpkeep.ts';
export { isSilentRun, summarizeRun } from './summarizeRun.ts';
