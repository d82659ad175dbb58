export { dismissAdvice, getAdviceLine, recordImpression } from './advice/adviceLines.ts';
export { trackClick } from './suggestions/clicks.ts';
export { getHomePayload } from './suggestions/getHomePayload.ts';
export { computeJobs } from './computeJobs.ts';
export { decisionStack, waitingCount } from './decisions/decisionStack.ts';
export { logFeedDecision, recordDecision } from './decisions/recordDecision.ts';
export { markFeedEmailRead, undoFeedEmailRead } from './aggregate/feedEmail.ts';
export { generateFeed } from './aggregate/generateFeed.ts';
export { isRankingInFlight, provideFeedRanking, rankNow } from './ranking/rankInBackground.ts';
export {
  getHomeDismissedCards,
  getHomeSnoozedCards,
  setHomeCardDismissed,
  setHomeCardSnoozed,
} from './cards/hiddenCards.ts';
export { listFeedItems } from './list/listFeedItems.ts';
export { getTodayAgenda } from './agenda/getTodayAgenda.ts';
export { tellWhileAway } from './tellWhileAway.ts';
export { decisionStats } from './decisions/decisionStats.ts';
