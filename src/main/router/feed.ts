/*
 * Serves the feed's cards and records what the owner does with them. Reading and ranking work on a
 * whole workspace, marks and feedback on a single card by its id, and the mailbox actions need the
 * workspace, the card and an explicit confirmation. Mark and feedback calls wrap the feed
 * function's result as ok, so a client should read that field and not take a completed call for
 * success. Ranking can be followed from two sides: rerank waits for the ranking to end, while
 * rankStatus reports whether one is under way.
 */
import { z } from 'zod';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import {
  dismissFeedItem,
  feedbackFeedItem,
  markFeedItemActed,
  markFeedItemOpened,
  resultOfCard,
} from '#main/feed/index.ts';
import {
  generateFeed,
  isRankingInFlight,
  listFeedItems,
  logFeedDecision,
  markFeedEmailRead,
  rankNow,
  undoFeedEmailRead,
} from '#main/home/index.ts';
import { FEED_LIST_MAX_LIMIT } from '#shared/home/index.ts';
import { router, procedure } from './procedure.ts';

/**
 * Fields from later input calls are merged with this one. A client that leaves workspaceId out
 * gets the default workspace, not an error.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) }));
/**
 * Carries no workspace, so the functions behind it have to find the card by its id alone. An empty
 * id is refused before they run.
 */
const ofItem = procedure.input(z.object({ id: z.string().min(1) }));
/** The owner has seen what will be done in their mailbox. */
const inMailbox = inWorkspace.input(z.object({ id: z.string().min(1), confirmed: z.literal(true) }));

/** The cards of Home's feed. */
export const feedRouter = router({
  get: inWorkspace
    .input(
      z.object({
        filter: z.enum(['all', 'decisions', 'documents', 'insights', 'tasks']).default('all'),
        limit: z.int().min(1).max(100).default(20),
      }),
    )
    .query(({ input }) => generateFeed(input.workspaceId, input.filter, input.limit)),
  listItems: inWorkspace
    .input(
      z.object({
        limit: z.int().min(1).max(FEED_LIST_MAX_LIMIT).default(20),
        offset: z.int().min(0).max(500).default(0),
        recordType: z.string().min(1).optional(),
        surface: z.enum(['home', 'all']).default('all'),
      }),
    )
    .query(({ input: { workspaceId, ...query } }) => listFeedItems(workspaceId, query)),
  result: ofItem.query(({ input }) => resultOfCard(input.id)),
  dismissItem: ofItem.mutation(({ input }) => ({ ok: dismissFeedItem(input.id) })),
  feedbackItem: ofItem
    .input(z.object({ feedback: z.enum(['more', 'less']).nullable() }))
    .mutation(({ input }) => ({ ok: feedbackFeedItem(input.id, input.feedback) })),
  markOpened: ofItem.mutation(({ input }) => ({ ok: markFeedItemOpened(input.id) })),
  markActed: ofItem.mutation(({ input }) => ({ ok: markFeedItemActed(input.id) })),
  markEmailRead: inMailbox.mutation(({ input }) => markFeedEmailRead(input.workspaceId, input.id)),
  undoEmailRead: inMailbox.mutation(({ input }) => undoFeedEmailRead(input.workspaceId, input.id)),
  rankStatus: inWorkspace.query(({ input }) => ({ reranking: isRankingInFlight(input.workspaceId) })),
  rerank: inWorkspace.mutation(async ({ input }) => ({
    updated: await rankNow(input.workspaceId),
  })),
  logDecision: inWorkspace
    .input(
      z.object({
        runId: z.string().optional(),
        stepId: z.string().optional(),
        cardType: z.string().min(1),
        actionTaken: z.string().min(1),
        contextSnapshot: z.string().optional(),
      }),
    )
    .mutation(({ input }) => ({ id: logFeedDecision(input) })),
});
