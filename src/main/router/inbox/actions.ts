/*
 * Turns what the owner does with inbox mail into calls on the inbox program, handing on the
 * workspace and the validated input. Procedures on one mail build on onRow, those on several build
 * on onRows, and noReply names a card and a field instead. All of them inherit the guard, so no
 * handler here runs while the ledger is off. Only lineAction and check decide something
 * themselves: one insists on a confirmed unsubscribe, the other may settle the account before it
 * starts a check.
 */
import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import {
  inboxCardNoReply,
  inboxNotForMe,
  inboxRowDone,
  inboxUnsubscribeAddress,
  kickInbox,
  markInboxSenderRead,
  moveInboxLineToWork,
  replyToInboxRow,
  retryInboxRow,
  runInboxLineAction,
  sendInboxRowToRoom,
  undoInboxFinish,
  undoInboxArchive,
  undoInboxSenderRead,
} from '#main/programs/inbox/index.ts';
import { verifyOnlyInbox } from '#main/rooms/definitions/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import {} from '../procedure.ts';
import { inboxProcedure, onRow } from './guard.ts';

/**
 * An empty list passes; only an empty string inside it is refused. The workspace falls back to the
 * default when the caller names none.
 */
const onRows = inboxProcedure.input(z.object({ rowIds: z.array(z.string().min(1)) }));

/** What the owner does with mail on Work. */
export const actionProcedures = {
  reply: onRow.mutation(({ input }) => replyToInboxRow(input.workspaceId, input.rowId)),
  lineAction: onRow
    .input(
      z.object({
        action: z.enum(['mark_read', 'archive', 'unsubscribe', 'todo', 'remind_me']),
        when: z.string().optional(),
        confirmed: z.boolean().default(false),
      }),
    )
    .mutation(({ input }) => {
      // It alone reaches a stranger, and cannot be taken back.
      if (input.action === 'unsubscribe' && !input.confirmed) {
        // Since confirmed defaults to false, a caller that leaves it out also ends here, before
        // anything is sent.
        throw new ServiceError('BAD_REQUEST', 'Confirm that you want to unsubscribe.');
      }
      // At this point when is still a free string. Its range is checked further in, which refuses
      // '2020-01-01' for remind_me.
      return runInboxLineAction(input.workspaceId, input);
    }),
  unsubscribeAddress: onRow.query(({ input }) => inboxUnsubscribeAddress(input.workspaceId, input.rowId)),
  retry: onRow.mutation(({ input }) => retryInboxRow(input.workspaceId, input.rowId)),
  moveToWork: onRow.mutation(({ input }) => moveInboxLineToWork(input.workspaceId, input.rowId)),
  notForMe: onRow.mutation(({ input }) => inboxNotForMe(input.workspaceId, input.rowId)),
  done: onRow.mutation(({ input }) => inboxRowDone(input.workspaceId, input.rowId)),
  sendToRoom: onRow
    .input(z.object({ programId: z.string().min(1) }))
    .mutation(({ input }) => sendInboxRowToRoom(input.workspaceId, input.rowId, input.programId)),
  markSenderRead: onRows.mutation(({ input }) => markInboxSenderRead(input.workspaceId, input.rowIds)),
  undoSenderRead: onRows.mutation(({ input }) => undoInboxSenderRead(input.workspaceId, input.rowIds)),
  undoArchive: onRow.mutation(({ input }) => undoInboxArchive(input.workspaceId, input.rowId)),
  noReply: inboxProcedure
    .input(z.object({ cardId: z.string().min(1), fieldKey: z.string(), value: z.string() }))
    .mutation(({ input }) => inboxCardNoReply(input.workspaceId, input.cardId, input.fieldKey, input.value)),
  undoFinish: onRows.mutation(({ input }) => undoInboxFinish(input.workspaceId, input.rowIds)),
  check: inboxProcedure
    .input(z.object({ kind: z.enum(['open', 'cycle']).default('cycle') }))
    .mutation(async ({ input: { workspaceId, kind } }) => {
      // Opened for the first time, the room takes its only account before it looks for mail there.
      if (kind === 'open') await verifyOnlyInbox(workspaceId, INBOX_PROGRAM_ID);
      // The mutation answers while the check goes on, and work reports it as running.
      kickInbox(workspaceId, kind);
    }),
  reviewNext: inboxProcedure.mutation(({ input }) => kickInbox(input.workspaceId, 'review_next')),
};
