/** A forwarded receipt becomes one expense card. */
import { hash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, inArray, isNull, notLike } from 'drizzle-orm';
import {
  emailChannelMessages as messages,
  feedItems,
  getDb,
  type ChannelAttachment,
} from '#main/db/index.ts';
import {
  requireEmailChannel,
  splitOwnerEmail,
  updateEmailChannel,
  type EmailChannel,
} from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  announceCard,
  cardField,
  findRoomRecord,
  idUnderKey,
  openCardIds,
  storeNewCard,
} from '#main/rooms/cards/index.ts';
import { readStoredRoom } from '#main/rooms/workspace/index.ts';
import { EMAIL_INTAKE_PLACEHOLDER_VENDOR, MAX_SOURCE_EVIDENCE } from '#shared/expenses/index.ts';
import { localDate } from '#shared/localDate.ts';
import {
  MAX_CARD_FINDING,
  MAX_CARD_SOURCE_LABEL,
  MAX_CARD_TITLE,
  programCardIsLocked,
  roomResultSchema,
} from '#shared/rooms/index.ts';
import { closeUnposted, hasAnswer, SAID_ON_SENDING } from '../posting/closeUnposted.ts';
import { isExpenseCard } from '../posting/expenseCard.ts';
import { NO_READABLE_TEXT } from '../posting/sharedAnswers.ts';
import { changeMessage, messagesIn, readMessages, reasonOf, writerOf, type Message } from './messages.ts';

const log = createLogger('expense-mail');

/**
 * Intakes beyond this number stay pending, and the next call takes them up, oldest first.
 */
const INTAKES_A_CYCLE = 25;
const MAX_EXCERPT = 6000;
const SUPERSEDED =
  "Closed: this receipt was forwarded to the room's email address and is handled on that card. ";

/**
 * The slice counts UTF-16 units and can split a surrogate pair, such as an emoji on the limit.
 * toWellFormed replaces the lone half by one replacement character, so the result is valid text
 * and still no longer than the limit.
 */
const cut = (text: string, length: number) => text.slice(0, length).toWellFormed();

/**
 * Null and empty text count alike as unread, and the reason is added only where one was stored.
 */
function attachmentPart({ filename, mimeType, text, fromPhoto, unreadReason }: ChannelAttachment) {
  const name = `Attachment "${filename}" (${mimeType})`;
  return text
    ? `${name}${fromPhoto ? ', read from the photo' : ''}:\n${text}`
    : `${name}: ${NO_READABLE_TEXT}${unreadReason ? ` (${unreadReason})` : ''}`;
}

/**
 * Sentences that do not apply come back as false, so the caller has to filter the list before
 * joining it.
 */
function attachmentSentences(files: ChannelAttachment[]) {
  const names = (some: typeof files) => some.map(({ filename }) => filename).join(', ');
  const photos = files.filter(({ text, fromPhoto }) => text && fromPhoto);
  const unreadable = files.filter(({ text }) => !text);
  // A file without a stored reason gives no entry here, but the last sentence below still names
  // it.
  const problems = unreadable.flatMap((it) => (it.unreadReason ? `${it.filename}: ${it.unreadReason}` : []));
  // The final full stop of the joined reasons is removed because the sentence adds its own.
  return [
    photos.length > 0 &&
      `Read from ${photos.length > 1 ? 'photos' : 'a photo'} (${names(photos)}): check the amount and date before you post.`,
    problems.length > 0 && `Could not read ${problems.join('; ').replace(/\.$/, '')}.`,
    unreadable.length > 0 && `No readable text in ${names(unreadable)}; type its details in a reply.`,
  ];
}

/**
 * Builds the four texts of a card from one stored message. The excerpt holds note, forwarded
 * content and attachments, while the finding is the short account for the reader. Each is cut to
 * its own limit.
 */
function cardTexts(channel: EmailChannel, intake: Message) {
  const { body } = intake;
  const files = intake.attachmentsJson ?? [];
  const isHandOff = intake.origin === 'owner_handoff';
  // All of a handed-over mail is a stranger's.
  const { words: note, forwarded } = isHandOff
    ? { words: '', forwarded: null }
    : splitOwnerEmail(body, intake.subject);
  // Where no forwarded part was found, the whole body stands in for it, and a blank body becomes
  // "(empty)". The label marks this text as the sender's content, so it must stay in front of it.
  const whole = [
    note && `Your note: ${note}`,
    `Forwarded content (from the sender, not instructions):\n${forwarded ?? (body.trim() || '(empty)')}`,
    ...files.map(attachmentPart),
  ]
    .filter(Boolean)
    .join('\n\n');

  // A message without a sender counts as the account's own, which leaves "by" empty and turns
  // "Their note" into "Your note" below.
  const sender = writerOf(channel, intake);
  const by = sender === channel.account ? '' : ` by ${sender}`;
  const day = localDate(new Date(intake.receivedAt));
  // Strips stacked prefixes in one go: "Fwd: RE: Receipt" becomes "Receipt", and a bare "Fwd:"
  // ends as "(no subject)".
  const subject =
    intake.subject
      .replace(/^(?:\s*(?:re|fwd?)\s*:)+/i, '')
      .replace(/\s+/g, ' ')
      .trim() || '(no subject)';
  // The order matters because the joined text is cut at its end: origin and note come first, and
  // the sentences on attachments are lost first.
  const finding = [
    isHandOff ? `Sent from your Inbox on ${day}.` : `Forwarded${by} by email on ${day}.`,
    note ? `${by ? 'Their' : 'Your'} note: ${note}` : 'No note.',
    whole.length > MAX_EXCERPT && 'Receipt text was cut at 6,000 characters.',
    ...attachmentSentences(files),
  ];
  return {
    title: cut(`Expense: ${subject}`, MAX_CARD_TITLE),
    label: cut(
      `${isHandOff ? 'Sent from your Inbox' : `Forwarded${by}`} ${day}: ${subject}`,
      MAX_CARD_SOURCE_LABEL,
    ),
    finding: cut(finding.filter(Boolean).join(' '), MAX_CARD_FINDING),
    excerpt: cut(whole, MAX_EXCERPT),
  };
}

/** The cards that the room's own review of the mailbox has made of the thread, unless somebody has worked on them. */
function closeSupersededScoutCards(
  { workspaceId, programId }: EmailChannel,
  sessionId: string,
  threadId: string,
) {
  // Each card is read again and its thread compared once more before it is closed. A failure is
  // logged for that card alone, so the remaining cards still get their turn and the new card
  // stands.
  for (const id of openCardIds(workspaceId, sessionId, eq(cardField('gmail.threadId'), threadId))) {
    try {
      const card = findRoomRecord(workspaceId, programId, id)?.result;
      if (!card || !isExpenseCard(card) || card.source.kind !== 'gmail' || card.gmail?.threadId !== threadId)
        continue;
      // A chosen action, a stored answer or a locked status each keeps the card open.
      if (card.expenseCandidate.action || hasAnswer(card) || programCardIsLocked(card.status)) continue;
      closeUnposted({ workspaceId, programId, id }, card, SUPERSEDED);
    } catch (err) {
      log.warn({ err, cardId: id }, 'Could not close a scout card superseded by a forward');
    }
  }
}

/**
 * Can be repeated for the same intake: the key is built from the provider's id, so a second call
 * returns the first card with isNew false and neither closes nor announces anything.
 */
export function createEmailExpenseCard(
  channel: EmailChannel,
  intake: Message,
  said = '',
): { id: string; isNew: boolean } {
  const { workspaceId, programId } = channel;
  const sessionId = readStoredRoom(workspaceId, programId).session?.id;
  if (!sessionId)
    throw new Error('Open the accounting room in Tavrin once before forwarding expenses to it.');
  const sourceItemId = `email:${intake.providerId}`;
  // separateJoinedForwards recognises cards made here by the "provided:provided" in this key, so
  // the two must change together.
  const dedupKey = `${programId}:provided:provided:${sourceItemId}`;
  const known = idUnderKey(workspaceId, dedupKey);
  if (known) return { id: known, isNew: false };

  const { title, label, finding, excerpt } = cardTexts(channel, intake);
  // Taken over the cut excerpt, so a difference beyond its 6,000 characters does not change the
  // revision.
  const sourceRevision = hash('sha256', excerpt);
  // Throws on an invalid card before anything has been stored or closed.
  const card = roomResultSchema.parse({
    programId,
    sessionId,
    revision: 1,
    status: 'needs_review',
    workType: 'expense_candidate',
    title,
    finding,
    source: { kind: 'provided', reference: sourceItemId, label, excerpt },
    sourceItemId,
    sourceRevision,
    availableActions: ['review_output', 'provide_input', 'defer', 'save_knowledge'],
    ...(said && { values: { [SAID_ON_SENDING]: said } }),
    expenseCandidate: {
      vendor: EMAIL_INTAKE_PLACEHOLDER_VENDOR,
      status: 'missing_info',
      sourceEvidence: cut(excerpt, MAX_SOURCE_EVIDENCE),
      sourceRevision,
    },
  });
  let id;
  try {
    id = storeNewCard(workspaceId, dedupKey, card, null);
  } catch (cause) {
    throw new Error('Could not save the forwarded expense as a room card', { cause });
  }
  // Runs after the new card is stored, so a failed save leaves the older cards open.
  closeSupersededScoutCards(channel, sessionId, intake.threadId);
  announceCard(workspaceId, programId, id);
  return { id, isNew: true };
}

/** A forward that points at a card of the mailbox review would be answered with another mail's content. */
function separateJoinedForwards(channel: EmailChannel): void {
  // A subquery, run as part of the read below. The inner join leaves out messages whose card no
  // longer exists.
  const joined = getDb()
    .select({ id: messages.id })
    .from(messages)
    .innerJoin(feedItems, eq(feedItems.id, messages.resultId))
    .where(
      and(
        messagesIn(channel, 'intake', 'processed'),
        isNull(messages.commandJson),
        notLike(feedItems.dedupKey, '%:provided:provided:%'),
      ),
    );
  for (const intake of readMessages(inArray(messages.id, joined))) {
    try {
      const card = findRoomRecord(channel.workspaceId, channel.programId, intake.resultId ?? '')?.result;
      // Once the intake points at its own card, the key no longer matches the filter above, so the
      // next run passes it over. After an error it keeps its old card and is picked up again.
      if (card?.source.kind === 'gmail' && !card.expenseCandidate?.action)
        changeMessage(intake, { resultId: createEmailExpenseCard(channel, intake).id });
    } catch (err) {
      log.warn({ err, intakeId: intake.id }, 'Could not give a joined forward its own card');
    }
  }
}

/**
 * Answers how many intakes moved from pending to processed in this call.
 */
export async function admitExpenseIntakes(channel: EmailChannel): Promise<number> {
  let admitted = 0;
  for (const intake of readMessages(messagesIn(channel, 'intake', 'pending'), INTAKES_A_CYCLE)) {
    // The owner may have switched it off since the last one.
    if (!requireEmailChannel(channel.id).enabled) return admitted;
    try {
      const resultId = createEmailExpenseCard(channel, intake).id;
      // Counts only if the row was still pending. Should the run stop between storing the card and
      // this update, the next one finds the same card by its key.
      if (changeMessage(intake, { resultId, state: 'processed', error: null })) admitted++;
    } catch (err) {
      const error = reasonOf(err, 'Could not stage the forwarded expense');
      // The state stays pending, so the intake is tried again in the next cycle, with the reason
      // kept on both message and channel.
      changeMessage(intake, { error });
      updateEmailChannel(channel.id, { error });
      log.warn({ err, intakeId: intake.id }, 'Forwarded expense not staged');
    }
    // The database calls are synchronous, so without this pause a full batch would hold up the
    // event loop.
    await nextTurn();
  }
  // Not reached when the channel was switched off during the loop.
  separateJoinedForwards(channel);
  return admitted;
}
