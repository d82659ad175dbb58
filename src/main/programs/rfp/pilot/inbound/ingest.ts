/** Whether a mail in a conversation is its person's request, waits for the owner's word, or is none of the pilot's. */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages, timestamp } from '#main/db/index.ts';
import {
  emailAddress,
  emailHeader,
  gmailPilotTransport,
  GmailThreadMissing,
  isAutomatedMail,
  plainText,
  recordSourceClaim,
  senderAuthenticated,
  splitOwnerEmail,
  type PilotMessage,
} from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { emailEnvelopeSchema, SENT_BY_TAVRIN_HEADER } from '#shared/email/emailEnvelope.ts';
import { generateId } from '#shared/ids.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import {
  activeRecipient,
  conversationRecipient,
  endBackOff,
  findConversation,
  getPilot,
  HELD_EMAIL_ERROR,
  isRunning,
  requirePilot,
  speakerAt,
  updatePilot,
  type Pilot,
  type ReceivedMail,
} from '../pilotRows.ts';
import { enqueueEmail } from '../sending/enqueueEmail.ts';
import { pilotMaterials } from './materials.ts';

const MAX_WORDS_CHARS = 30_000;
/** Of a mail that is not acted on, for the log. */
const EXCERPT_CHARS = 500;
const OWN_HEADERS = [SENT_BY_TAVRIN_HEADER, 'X-Tavrin-Outbox-Id', 'X-Tavrin-Channel'];
const GONE = 'This email is no longer in Gmail';
const HELD_NOTICE =
  "I received an email in your name, but Gmail couldn't confirm that it came from you, so I haven't acted on it. If it was yours, it can be processed from the mail log in Tavrin. If it wasn't, there is nothing to do.";

/** It came from this account, or Tavrin wrote it on any. */
export const isOwnMail = (message: PilotMessage): boolean =>
  message.labels.some((label) => label === 'SENT' || label === 'DRAFT') ||
  OWN_HEADERS.some((name) => emailHeader(message, name));

export const senderOf = (message: PilotMessage): string => emailAddress(emailHeader(message, 'From'));

export const receivedRow = (pilotId: string, providerId: string): ReceivedMail | undefined =>
  getDb()
    .select()
    .from(messages)
    .where(and(eq(messages.pilotId, pilotId), eq(messages.providerId, providerId)))
    .get();

export const heldMail = (pilotId: string): ReceivedMail[] =>
  getDb()
    .select()
    .from(messages)
    .where(and(eq(messages.pilotId, pilotId), eq(messages.state, 'held')))
    .all();

const personOf = (pilot: Pilot, conversationId: string): string =>
  conversationRecipient(conversationId) ?? pilot.config.recipient;

const wordsOf = (message: PilotMessage) => splitOwnerEmail(message.body, emailHeader(message, 'Subject'));

/** The mail as a request, or why it can be none whoever vouches for it. */
function asRequest(pilot: Pilot, conversationId: string, message: PilotMessage) {
  const person = personOf(pilot, conversationId);
  if (speakerAt(pilot, senderOf(message)) !== person || !activeRecipient(pilot, person)) {
    return `Only email from ${person} can be processed in this thread`;
  }
  const messageId = emailEnvelopeSchema.shape.messageId.safeParse(emailHeader(message, 'Message-ID')).data;
  if (!messageId)
    return 'This email has no Message-ID Tavrin can reply to. Forward it to the pilot address instead.';
  const { words, forwarded } = wordsOf(message);
  const materialsJson = pilotMaterials(forwarded, message.attachments, words);
  if ((!words && !materialsJson) || words.length > MAX_WORDS_CHARS)
    return 'This email is empty or too long to process';
  return { state: 'pending', messageId, body: plainText(words), materialsJson, decisionJson: null } as const;
}

const setAside = (state: 'held' | 'skipped', reason: string) => ({
  state,
  decisionJson: { by: 'preflight', reason, decidedAt: timestamp() } as const,
});

function judge(pilot: Pilot, conversationId: string, message: PilotMessage) {
  if (isAutomatedMail(message)) return setAside('skipped', 'This is an automatic email');
  if (message.labels.includes('TRASH')) return setAside('skipped', 'This email was deleted in Gmail');
  const request = asRequest(pilot, conversationId, message);
  if (typeof request === 'string') return setAside('skipped', request);
  if (!senderAuthenticated(message, senderOf(message))) {
    return setAside('held', 'Gmail could not confirm who sent this email');
  }
  return message.labels.includes('SPAM') ? setAside('held', 'Gmail marked this email as spam') : request;
}

/** Records a message once. A held one is judged again, since the owner may have moved it in Gmail. */
export function ingestPilotMessage(
  pilot: Pilot,
  conversationId: string,
  message: PilotMessage,
  newSince = Date.parse(pilot.createdAt),
): void {
  const receivedAt = Number(message.internalDate);
  if (isOwnMail(message) || !(receivedAt >= newSince)) return;
  const known = receivedRow(pilot.id, message.id);
  if (known && known.state !== 'held') return;
  const verdict = judge(pilot, conversationId, message);
  if (known) {
    if (verdict.state !== 'held') endHold(known, verdict);
    return;
  }

  getDb().transaction((db) => {
    const id = generateId();
    // One notice while anything is held: a forger must not be able to fill the person's inbox through the pilot.
    if (verdict.state === 'held' && heldMail(pilot.id).length === 0) {
      const subject = "I haven't acted on an email sent in your name";
      enqueueEmail(pilot, { key: `held:${id}`, kind: 'notice', conversationId, subject, text: HELD_NOTICE });
    }
    if (verdict.state === 'held') updatePilot(pilot.id, { error: HELD_EMAIL_ERROR });
    // The owner's Inbox would have them answer it as well. A mail that opened its thread may be about anything.
    if (verdict.state === 'pending' && findConversation(pilot.id, conversationId)?.origin !== 'inbound') {
      const { workspaceId, account } = pilot;
      const owner = { kind: 'program', programId: RFP_PROGRAM_ID } as const;
      recordSourceClaim({ workspaceId, account, messageId: message.id, owner, origin: 'rfp_email_pilot' });
    }
    db.insert(messages)
      .values({
        id,
        pilotId: pilot.id,
        conversationId,
        providerId: message.id,
        threadId: message.threadId,
        messageId: '',
        receivedAt: timestamp(receivedAt),
        body: plainText(wordsOf(message).words).slice(0, EXCERPT_CHARS).toWellFormed(),
        ...verdict,
      })
      .run();
  });
}

function endHold({ id, pilotId }: ReceivedMail, fields: Partial<ReceivedMail>): void {
  getDb().transaction((db) => {
    db.update(messages)
      .set(fields)
      .where(and(eq(messages.id, id), eq(messages.state, 'held')))
      .run();
    if (requirePilot(pilotId).error === HELD_EMAIL_ERROR && heldMail(pilotId).length === 0) {
      updatePilot(pilotId, { error: null });
    }
  });
}

/** What was deleted for good can never be released. */
export function dropVanishedHolds(pilotId: string, threadId: string, thread: readonly PilotMessage[]): void {
  for (const row of heldMail(pilotId)) {
    const isGone = row.threadId === threadId && !thread.some(({ id }) => id === row.providerId);
    if (isGone) endHold(row, setAside('skipped', GONE));
  }
}

/** The owner vouches for a held mail. */
export async function processHeldPilotMessage(
  workspaceId: string,
  messageId: string,
  transport = gmailPilotTransport,
): Promise<void> {
  const pilot = getPilot(workspaceId);
  if (!isRunning(pilot)) throw refusal('Enable the email pilot first');
  const row = heldMail(pilot.id).find(({ id }) => id === messageId);
  if (!row) throw refusal('No held email to process in this pilot');
  const thread = await transport.thread(pilot.connectionId, row.threadId).catch((err: unknown) => {
    if (err instanceof GmailThreadMissing) return [];
    throw err;
  });
  const message = thread.find(({ id }) => id === row.providerId);
  if (!message) throw refusal(GONE);
  const request = asRequest(pilot, row.conversationId, message);
  if (typeof request === 'string') throw refusal(request);
  const reason = 'The owner chose to process this email without sender verification.';
  endHold(row, {
    ...request,
    coordinatorError: null,
    decisionJson: { by: 'owner', reason, decidedAt: timestamp() },
  });
  endBackOff(pilot.id);
}
