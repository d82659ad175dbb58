export { SILENT_SUMMARY, withoutSummary } from './authoredSummary.ts';
export {
  backfillFeedItemCategories,
  dismissFeedItem,
  feedbackFeedItem,
  feedRankConfig,
  markFeedItemActed,
  markFeedItemOpened,
} from './feedStore.ts';
export { upsertRecordFeedItem } from './recordCards.ts';
export { publishFeed, reasonAgainstBriefing } from './publishFeed.ts';
export { resultOfCard } from './resultOfCard.ts';
export { startFeedUpkeep } from './startFeedUpkeep.ts';
export { hasFoundNothing, summarizeRun, summaryOfRun } from './summarizeRun.ts';
