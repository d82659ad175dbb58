export { extractPreauthoredSummary } from './authoredSummary.ts';
export {
  archiveStaleFeedItems,
  backfillFeedItemCategories,
  dismissFeedItem,
  feedbackFeedItem,
  markFeedItemActed,
  markFeedItemOpened,
} from './feedStore.ts';
export { upsertRecordFeedItem, type RecordCardInput } from './recordCards.ts';
export { publishFeed } from './publishFeed.ts';
export { summarizeRun } from './summarizeRun.ts';
