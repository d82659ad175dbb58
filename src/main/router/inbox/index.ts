/*
 * Puts the whole inbox API together: the actions and the procedures for original mail are spread
 * in, and reading the panel, sender summaries, Gmail tabs and ranking rules are added here. Each
 * procedure starts from the guarded base, takes the workspace from its input and leaves the work
 * to the inbox program. The owner's rules are set by sender or topic, and later undone or
 * annotated by their ids.
 */
import { z } from 'zod';
import {
  inboxEmailText,
  inboxGmailTabs,
  inboxImageSenders,
  inboxLearned,
  inboxLedgerLookup,
  inboxWorkPanel,
  noteInboxRules,
  rankInboxSender,
  rankInboxTopic,
  setInboxGmailTabs,
  summarizeInboxSender,
  undoInboxRank,
} from '#main/programs/inbox/index.ts';
import type { InboxWorkPanelView } from '#shared/inbox/index.ts';
import { router } from '../procedure.ts';
import { actionProcedures } from './actions.ts';
import { inboxProcedure, onRow } from './guard.ts';
import { originalProcedures } from './original.ts';

/**
 * An omitted rank becomes null, the same value that removeRule passes, so rankSender with keys
 * alone clears their rank.
 */
const rank = z.enum(['raise', 'lower']).nullable().default(null);
/**
 * These ids name ranking rules, not rows, and an empty list is accepted.
 */
const onRules = inboxProcedure.input(z.object({ ids: z.array(z.string()) }));

/** The Inbox room's ledger. */
export const inboxRouter = router({
  ...actionProcedures,
  ...originalProcedures,
  work: inboxProcedure.query(({ input }): InboxWorkPanelView => {
    // The ranked entries hold every card whole, and the window reads none of them.
    const { order: _, ...panel } = inboxWorkPanel(input.workspaceId);
    // Taking order out by destructuring leaves the program's own object unchanged.
    return panel;
  }),
  email: onRow.query(({ input }) => inboxEmailText(input.workspaceId, input.rowId)),
  lookup: inboxProcedure
    .input(z.object({ query: z.string() }))
    .query(({ input }) => inboxLedgerLookup(input.workspaceId, input.query)),
  summarizeSender: inboxProcedure
    .input(z.object({ senderKey: z.string().min(1) }))
    .subscription(({ input, signal }) => summarizeInboxSender(input, signal)),

  gmailTabs: inboxProcedure.query(({ input }) => inboxGmailTabs(input.workspaceId)),
  setGmailTabs: inboxProcedure
    .input(z.object({ tabs: z.array(z.string()) }))
    .mutation(({ input }) => setInboxGmailTabs(input.workspaceId, input.tabs)),

  learned: inboxProcedure.query(({ input }) => ({
    ...inboxLearned(input.workspaceId),
    images: inboxImageSenders(input.workspaceId),
  })),
  rankSender: inboxProcedure
    .input(z.object({ keys: z.array(z.string()), rank, name: z.string().nullish() }))
    .mutation(({ input }) => rankInboxSender(input.workspaceId, input)),
  rankTopic: inboxProcedure
    .input(z.object({ topic: z.string(), rank }))
    .mutation(({ input }) => rankInboxTopic(input.workspaceId, input)),
  undoRank: onRules.mutation(({ input }) => undoInboxRank(input.workspaceId, input.ids)),
  noteRules: onRules
    .input(z.object({ note: z.string() }))
    .mutation(({ input }) => noteInboxRules(input.workspaceId, input.ids, input.note)),
  // Recorded as the owner's latest word, so that it also ends a rule that was learned.
  removeRule: inboxProcedure
    .input(z.object({ scope: z.enum(['sender', 'topic']), key: z.string() }))
    .mutation(({ input: { workspaceId, scope, key } }) => {
      // Senders are ranked as a list, so the one key is wrapped; topics are ranked one at a time.
      if (scope === 'sender') rankInboxSender(workspaceId, { keys: [key], rank: null });
      else rankInboxTopic(workspaceId, { topic: key, rank: null });
    }),
});
