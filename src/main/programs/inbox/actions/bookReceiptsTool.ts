/** All receipts of a mailbox go to the room that keeps the books, from wherever the owner asks for it. */
import { z } from 'zod';
import { callGmailText, getEmailChannel, googleConnectionRows, isLiveConnection } from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { handOffEmailToRoom, openReceiptsRoom, receiptsMailbox } from '#main/programs/expenses/index.ts';
import { defineTool, textsOrOne, type ToolExecutionContext } from '#main/tools/index.ts';
import { readTriageAnswer } from '#shared/inbox/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { rowsByMessageIds } from '../ledger/rows.ts';
import { cardWorkOf } from '../ledger/threads.ts';
import { isSuspicious } from '../triage/nextSteps.ts';
import { noteSentToRoom } from './moveRows.ts';

const log = createLogger('inbox');

const MAX_MAILS = 200;
const MAX_FOUND = 100;
const NEXT =
  'Each receipt is now being read. The owner finds them in that room and approves each before it is posted; a receipt that came twice is found there.';

const LOOKS_LIKE_FRAUD =
  'The Inbox has found that this mail looks like fraud. If it is genuine, the owner can send it to the room from the Inbox.';

/** The mailbox that the room for receipts reads already, or the Inbox's, or the first there is. */
function gmailFor(workspaceId: string, askedIn: string | undefined) {
  // A connection that is no longer live drops out here, so a known mailbox that has lost its
  // connection gives way to the first live one.
  const connections = googleConnectionRows().filter(({ id }) => isLiveConnection(id));
  const known = receiptsMailbox(workspaceId, askedIn) ?? activeMailbox(workspaceId)?.connectionId;
  const chosen = connections.find(({ id }) => id === known) ?? connections[0];
  // Undefined when no connection is live, which the tool turns into its advice to connect Gmail.
  return chosen && { ...chosen, isOneOfSeveral: connections.length > 1 };
}

/**
 * Opens the room once, then hands the mails over one after the other. A mail that is refused or
 * fails lands in notTaken with its reason and does not hold up the rest; if the room itself can't
 * be opened, the whole call fails before any mail has been sent.
 */
async function sendAll(
  ids: readonly string[],
  said: string | undefined,
  connectionId: string,
  { workspaceId, task, signal }: ToolExecutionContext,
) {
  // A job that runs by itself may use what is set up, and sets up nothing.
  const asked = { askedIn: task.roomScope?.programId, isAttended: !task.startedByItself };
  const room = await openReceiptsRoom(workspaceId, { connectionId, ...asked });
  const channel = getEmailChannel(workspaceId, room.programId);
  const mailbox = activeMailbox(workspaceId);
  // Mail that the Inbox has no row for is still sent, but without the fraud check and without a
  // line to update.
  const rows = mailbox ? rowsByMessageIds(mailbox.id, ids) : undefined;
  const notTaken: { messageId: string; why: string }[] = [];
  let taken = 0;
  let knownBefore = 0;
  // An id given twice is sent once; otherwise its second turn would count as known before.
  for (const messageId of new Set(ids)) {
    // What was handed over before the stop stays so, and the counts returned cover just that part.
    if (signal?.aborted) break;
    const row = rows?.get(messageId);
    const verdict = row?.triageJson && readTriageAnswer(row.triageJson);
    if (verdict && isSuspicious(verdict)) {
      notTaken.push({ messageId, why: LOOKS_LIKE_FRAUD });
      continue;
    }
    try {
      const mail = { programId: room.programId, account: channel?.account ?? '', messageId, said };
      const { isNew } = await handOffEmailToRoom(workspaceId, mail);
      if (isNew) taken++;
      else knownBefore++;
      // This holds for mail the room knew already too, so a line left open by an earlier call is
      // brought up to date. A row that is done, or whose card has work in flight, keeps its state.
      if (row && row.state !== 'done' && cardWorkOf(row) !== 'in_flight')
        noteSentToRoom(workspaceId, row, room.name);
    } catch (err) {
      log.warn({ err, messageId }, 'A receipt could not be sent to the room for the books');
      notTaken.push({ messageId, why: messageOf(err) });
    }
  }
  // Three ids of which one is new, one known and one refused give taken 1, knownBefore 1 and one
  // entry in notTaken. The text for the next step is left out when nothing new was taken.
  return { room: room.name, taken, knownBefore, notTaken, ...(taken > 0 && { next: NEXT }) };
}

export const bookReceiptsTool = defineTool({
  name: 'book_receipts',
  description:
    "Put receipts and paid invoices from the owner's Gmail into QuickBooks, all at once. This is the way for mails: it sets up what is missing, finds doubles and has the owner approve each entry. First call it with a query, which only lists mails; then with the ids of all that belong in the books of the business.",
  input: z.object({
    query: z
      .string()
      .trim()
      .max(500)
      .optional()
      .describe('As in Gmail, in the languages of the mails: "{receipt invoice order} newer_than:60d"'),
    messageIds: textsOrOne.optional(),
    ownerSaid: z
      .string()
      .trim()
      .max(500)
      .optional()
      .describe('What the owner has said of these purchases, such as the card that paid'),
  }),
  sideEffects: 'internal_write',
  reliability: 'idempotent_write',
  parallelSafe: false,
  preserveFullResult: true,
  // Ids win over a query when both are given. Every refusal here comes back as an error value for
  // the model to read, while a failure to open the room is thrown.
  async run({ query, messageIds = [], ownerSaid }, context) {
    const { workspaceId, task, signal } = context;
    const gmail = gmailFor(workspaceId, task.roomScope?.programId);
    if (!gmail)
      return { error: 'Gmail is not connected. The owner connects it under Settings > Connections.' };
    // Too many ids are refused as a whole, not cut off: 201 send nothing.
    if (messageIds.length > MAX_MAILS) return { error: `At most ${MAX_MAILS} mails at once.` };
    if (messageIds.length > 0) return sendAll(messageIds, ownerSaid, gmail.id, context);
    if (!query) return { error: 'Give a query to find the mails, or the ids of those to take.' };
    const found = { query, maxResults: MAX_FOUND };
    const { text, isError } = await callGmailText(gmail.id, 'gmail_search', found, signal);
    if (isError) return { error: text };
    // The thread ids are taken out line by line, so that the model can't pass one on where
    // messageIds expects the id of a message.
    const mails = text.replace(/^Thread ID: .*\n/gm, '');
    // With several Gmail accounts, an empty or short list must not read as if all of them had been
    // searched.
    return gmail.isOneOfSeveral ? `${mails}\n\n[Only "${gmail.name}" was searched.]` : mails;
  },
});
