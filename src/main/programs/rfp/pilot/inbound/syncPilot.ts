/** Reads the pilot's mailbox: what is new in its conversations, and mail of its people that opens one. */
import { and, eq, ne, or } from 'drizzle-orm';
import {
  getDb,
  rfpEmailConversations as conversations,
  rfpEmailMessages as messages,
  rfpEmailOutbox as outbox,
  timestamp,
} from '#main/db/index.ts';
import {
  blockingClaim,
  emailAddresses,
  emailHeader,
  gmailPilotTransport,
  GmailThreadMissing,
  isAutomatedMail,
  type GmailPilotTransport,
  type GmailReceipt,
  type PilotMessage,
} from '#main/email/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { withoutControlCharacters } from '#shared/email/withoutControlCharacters.ts';
import { generateId } from '#shared/ids.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import {
  activeRecipient,
  activeRecipients,
  findPilot,
  isRunning,
  speakerAt,
  updatePilot,
  type Pilot,
} from '../pilotRows.ts';
import { inState, isVerification, listMail } from '../sending/mailRows.ts';
import { assertPilotAccount } from '../sending/rules.ts';
import {
  dropVanishedHolds,
  heldMail,
  ingestPilotMessage,
  isOwnMail,
  receivedRow,
  senderOf,
} from './ingest.ts';

const MAX_HISTORY_PAGES = 100;
const OVERLAP_MS = 60 * 60_000;
const SUBJECT_MAX_CHARS = 200;
const NEVER_OPENING = new Set(['SENT', 'SPAM', 'TRASH']);

interface Sync {
  pilot: Pilot;
  transport: GmailPilotTransport;
  /** The conversation of each Gmail thread. */
  known: Map<string, string>;
  opensThreads: boolean;
}

const syncing = new Set<string>();

/** The cursor moves only at the end, so a sync that stops half-way is done again, which records nothing twice. */
export async function syncPilot(pilotId: string, transport = gmailPilotTransport): Promise<void> {
  const pilot = findPilot(pilotId);
  if (syncing.has(pilotId) || !isRunning(pilot)) return;
  syncing.add(pilotId);
  try {
    const { historyId: baseline } = await assertPilotAccount(pilot, transport);
    const opensThreads = getProgramFlag(pilot.workspaceId, 'programs.rfpEmailInboundThreads');
    const sync = { pilot, transport, known: knownThreads(pilotId), opensThreads };
    const reached = await readHistory(sync, pilot.cursor ?? baseline);
    if (!reached) await readWithoutHistory(sync);
    if (goesOn(sync)) updatePilot(pilotId, { cursor: reached ?? baseline, lastSync: timestamp() });
  } finally {
    syncing.delete(pilotId);
  }
}

/** False once the pilot was paused, saved anew or emptied by a reset of its room. */
function goesOn({ pilot }: Sync): boolean {
  const now = findPilot(pilot.id);
  return isRunning(now) && now.grantVersion === pilot.grantVersion && now.createdAt === pilot.createdAt;
}

function knownThreads(pilotId: string): Map<string, string> {
  const received = getDb()
    .select({ threadId: messages.threadId, conversationId: messages.conversationId })
    .from(messages)
    .where(eq(messages.pilotId, pilotId))
    .all();
  const known = new Map<string, string>();
  for (const { threadId, conversationId } of [...listMail(pilotId, inState('sent')), ...received]) {
    if (threadId && conversationId && !known.has(threadId)) known.set(threadId, conversationId);
  }
  return known;
}

/** Answers the new cursor; null when Gmail has forgotten the old one, or the mailbox is too far ahead of it. */
async function readHistory(sync: Sync, cursor: string): Promise<string | null> {
  const { pilot, transport } = sync;
  let alsoRead = pilot.lastSync ? heldMail(pilot.id).map(({ threadId }) => threadId) : [...sync.known.keys()];
  let pageToken: string | undefined;
  for (let pages = 0; pages < MAX_HISTORY_PAGES && goesOn(sync); pages++) {
    const page = await transport.history(pilot.connectionId, cursor, pageToken);
    if (page.expired) return null;
    await readThreads(sync, [...(page.threadIds ?? []), ...alsoRead]);
    await considerAll(sync, (page.messages ?? []).filter(mayOpen));
    if (!page.nextPageToken) return page.historyId ?? cursor;
    pageToken = page.nextPageToken;
    alsoRead = [];
  }
  return null;
}

async function readWithoutHistory(sync: Sync): Promise<void> {
  const { pilot, transport } = sync;
  await readThreads(sync, [...sync.known.keys()]);
  const since = Math.max(0, Math.floor((Date.parse(pilot.lastSync ?? pilot.createdAt) - OVERLAP_MS) / 1000));
  for (const { address } of activeRecipients(pilot)) {
    if (!sync.opensThreads || !goesOn(sync)) return;
    await considerAll(sync, (await transport.inbound(pilot.connectionId, address, since)).toReversed());
  }
}

async function readThreads(sync: Sync, threadIds: readonly string[]): Promise<void> {
  const { pilot, transport } = sync;
  for (const threadId of new Set(threadIds)) {
    const conversationId = sync.known.get(threadId);
    if (!conversationId || !goesOn(sync)) continue;
    const thread = await transport.thread(pilot.connectionId, threadId).catch((err: unknown) => {
      if (!(err instanceof GmailThreadMissing)) throw err;
      updatePilot(pilot.id, { error: err.message });
      return [];
    });
    if (!goesOn(sync)) return;
    dropVanishedHolds(pilot.id, threadId, thread);
    const newSince = Math.min(Date.parse(pilot.createdAt), firstSentAt(pilot, threadId, thread));
    for (const message of thread.toSorted((a, b) => Number(a.internalDate) - Number(b.internalDate))) {
      ingestPilotMessage(pilot, conversationId, message, newSince);
    }
  }
}

/** By Gmail's clock. What comes after it is new, also where this computer's clock is fast. */
function firstSentAt({ id }: Pilot, threadId: string, thread: readonly PilotMessage[]): number {
  const own = new Set(listMail(id, eq(outbox.threadId, threadId)).map(({ providerId }) => providerId));
  return Math.min(...thread.filter((one) => own.has(one.id)).map(({ internalDate }) => Number(internalDate)));
}

const mayOpen = ({ labels }: { labels: string[] }): boolean =>
  !labels.some((label) => NEVER_OPENING.has(label));

async function considerAll(sync: Sync, candidates: readonly GmailReceipt[]): Promise<void> {
  for (const { id, threadId } of sync.opensThreads ? candidates : []) {
    if (!sync.known.has(threadId) && goesOn(sync)) await considerNewThreadMessage(sync, id);
  }
}

async function considerNewThreadMessage(sync: Sync, providerId: string): Promise<void> {
  const { pilot, transport } = sync;
  if (receivedRow(pilot.id, providerId)) return;
  const headers = await transport.message(pilot.connectionId, providerId, 'headers');
  if (!headers || !opensConversation(pilot, headers)) return;
  const message = await transport.message(pilot.connectionId, providerId, 'full');
  if (!message || !goesOn(sync)) return;
  getDb().transaction(() => {
    const conversationId = openInboundConversation(pilot, message);
    ingestPilotMessage(pilot, conversationId, message);
    sync.known.set(message.threadId, conversationId);
  });
  // An afterthought that came before this sync is in no later page of the history.
  await readThreads(sync, [message.threadId]);
}

const opensConversation = (pilot: Pilot, message: PilotMessage): boolean =>
  mayOpen(message) &&
  !isOwnMail(message) &&
  !isAutomatedMail(message) &&
  activeRecipient(pilot, speakerAt(pilot, senderOf(message))) &&
  Number(message.internalDate) >= Date.parse(pilot.createdAt) &&
  ['To', 'Cc', 'Delivered-To'].some((name) =>
    emailAddresses(emailHeader(message, name)).includes(pilot.config.sender),
  ) &&
  !isOfOtherMail(pilot, message) &&
  !isOfOtherRoom(pilot, message);

const isOfOtherRoom = ({ workspaceId, account }: Pilot, { id, threadId }: PilotMessage): boolean =>
  blockingClaim(workspaceId, {
    programId: RFP_PROGRAM_ID,
    account,
    messageIds: [id],
    threadIds: [threadId],
  }) !== undefined;

/**
 * What answers a verification mail is no request. The pilot of another workspace may use the same mailbox, and serve
 * the same people: the first one to take a thread has it.
 */
const isOfOtherMail = ({ id }: Pilot, { threadId }: PilotMessage): boolean =>
  [
    getDb()
      .select({ id: outbox.id })
      .from(outbox)
      .where(and(eq(outbox.threadId, threadId), or(ne(outbox.pilotId, id), isVerification()))),
    getDb()
      .select({ id: messages.id })
      .from(messages)
      .where(and(eq(messages.threadId, threadId), ne(messages.pilotId, id))),
  ].some((query) => query.get() !== undefined);

function openInboundConversation(pilot: Pilot, message: PilotMessage): string {
  const { id: pilotId, config } = pilot;
  const digestKey = `inbound:${message.threadId}`;
  const isIt = and(eq(conversations.pilotId, pilotId), eq(conversations.digestKey, digestKey));
  const known = getDb().select({ id: conversations.id }).from(conversations).where(isIt).get();
  if (known) return known.id;

  const id = generateId();
  const sender = speakerAt(pilot, senderOf(message));
  const subject = withoutControlCharacters(emailHeader(message, 'Subject')).trim() || 'Your email to Tavrin';
  getDb()
    .insert(conversations)
    .values({
      id,
      pilotId,
      digestKey,
      origin: 'inbound',
      recipient: sender === config.recipient ? null : sender,
      subject: subject.slice(0, SUBJECT_MAX_CHARS).toWellFormed(),
      snapshots: [],
      coverage: '',
      companyMaterial: config.companyMaterial,
      template: config.template,
      createdAt: timestamp(),
    })
    .run();
  return id;
}
