/** What the owner sends to the intake address from the linked account, found through the mailbox's history. */
import { eq } from 'drizzle-orm';
import { emailChannelOutbox as outbox, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  channelThread,
  mailWhere,
  sentChannelMailById,
  sentChannelMessageIds,
} from '../channel/channelMail.ts';
import {
  assertChannelAccount,
  channelRule,
  isStillOn,
  updateEmailChannel,
  type EmailChannel,
} from '../channel/channels.ts';
import type { ChannelMessage, GmailAttachment, GmailHit } from '../gmail/records.ts';
import type { GmailTransport } from '../gmail/transports.ts';
import { classifyOwnMailboxMessage } from '../inbound/classify.ts';
import { emailHeader, labelPrefilter, messageIdsIn } from '../inbound/headers.ts';
import { splitOwnerEmail } from '../inbound/replyText.ts';
import { ingestChannelMessage, storedMessage, type Admission } from './ingest.ts';

const log = createLogger('email-channel');

const HISTORY_PAGES = 100;

type Candidate = Pick<GmailHit, 'id' | 'labels'>;

/** The cursor moves only after a complete reading, so whatever fails is read again. */
export async function syncOwnMail(channel: EmailChannel, transport: GmailTransport): Promise<void> {
  const { historyId: baseline } = await assertChannelAccount(channel, transport);
  const cursor = channel.historyCursor ?? baseline;
  const finishAt = (historyCursor: string) => {
    if (isStillOn(channel)) updateEmailChannel(channel.id, { historyCursor, lastSyncAt: timestamp() });
  };
  let pageToken = channel.historyPageToken ?? undefined;
  // Used once: a token that Gmail no longer takes would fail every later pass.
  if (pageToken) updateEmailChannel(channel.id, { historyPageToken: null });

  for (let pages = 0; pages < HISTORY_PAGES; pages++) {
    const page = await transport.history(channel.connectionId, cursor, pageToken);
    const candidates = page.expired ? await recoverFromSent(channel, transport) : (page.messages ?? []);
    for (const candidate of candidates) {
      if (!isStillOn(channel)) return;
      await admitCandidate(channel, candidate, transport);
    }
    if (page.expired) return finishAt(baseline);
    pageToken = page.nextPageToken;
    if (!pageToken) return finishAt(page.historyId ?? cursor);
  }
  if (!isStillOn(channel)) return;
  updateEmailChannel(channel.id, { historyCursor: cursor, historyPageToken: pageToken });
  throw new Error('Mailbox synchronization has more pages; retry to finish catch-up');
}

/** All that the account sent to the intake address, oldest first. Anybody can write From; only Gmail gives the label. */
async function recoverFromSent(
  { connectionId, intakeAddress, createdAt }: EmailChannel,
  transport: GmailTransport,
): Promise<Candidate[]> {
  const seconds = Math.floor(Date.parse(createdAt) / 1000);
  const query = `in:sent {to:${intakeAddress} cc:${intakeAddress}} after:${seconds}`;
  const hits: Candidate[] = [];
  let pageToken: string | undefined;
  do {
    const page = await transport.searchPage(connectionId, query, pageToken);
    hits.push(...page.messages);
    pageToken = page.nextPageToken;
  } while (pageToken);
  return hits.toReversed();
}

async function admitCandidate(channel: EmailChannel, { id, labels }: Candidate, transport: GmailTransport) {
  if ((labels.length > 0 && !labelPrefilter(labels)) || storedMessage(channel.id, id)) return;
  const head = (await transport.message(channel.connectionId, id, 'headers'))?.message;
  if (!head) return;
  const verdict = classifyOwnMailboxMessage(
    labels.length > 0 ? { ...head, labels } : head,
    channelRule(channel),
    sentChannelMessageIds(channel.id, head),
  );
  if (verdict.kind === 'skip') return;
  const full = await transport.message(channel.connectionId, id, 'full');
  if (!full) return;
  const admission = await ownersAdmission(channel, full, verdict, transport);
  await ingestChannelMessage(channel, full.message, full.attachments, admission, transport);
}

/** What the owner's mail answers, whichever of their addresses it is from. */
export async function ownersAdmission(
  channel: EmailChannel,
  { message, attachments }: { message: ChannelMessage; attachments: readonly GmailAttachment[] },
  verdict: Admission,
  transport: GmailTransport,
): Promise<Admission> {
  const [parent] = messageIdsIn(emailHeader(message, 'In-Reply-To'));
  // A mail program copies the references of whatever is answered. Whoever got a mail of ours could name it in one
  // of their own, and have the owner's "Approved" to that count for ours.
  if (verdict.kind === 'reply' && parent && parent !== verdict.repliesTo) {
    const isOwners = sentChannelMailById(channel.id, verdict.repliesTo)?.envelope.to === channel.account;
    if (!isOwners) {
      return { kind: 'reply', repliesTo: (await ownSentReference(channel, parent, transport)) ?? parent };
    }
  }
  if (verdict.kind === 'intake' && parent) {
    const isShortAnswer =
      attachments.length === 0 &&
      !splitOwnerEmail(message.body, emailHeader(message, 'Subject')).forwarded &&
      channelThread(channel.id, message.threadId);
    const repliesTo = (await ownSentReference(channel, parent, transport)) ?? (isShortAnswer ? parent : null);
    if (repliesTo) return { kind: 'reply', repliesTo };
  }
  return verdict;
}

/** Whether a Message-ID that no row knows is what Gmail made of one of ours. Answers the id by which the row is found. */
async function ownSentReference(
  channel: EmailChannel,
  messageId: string,
  transport: GmailTransport,
): Promise<string | null> {
  // It stands in a search, where these would be operators.
  if (/["{}()]/.test(messageId)) return null;
  const hits = await transport
    .search(channel.connectionId, `rfc822msgid:${messageId.slice(1, -1)}`)
    .catch((err: unknown) => {
      log.warn({ err }, 'The email that a reply answers could not be looked up');
      return [];
    });
  for (const hit of hits) {
    const isCopy = mailWhere(channel.id, eq(outbox.providerId, hit.id));
    const mail = getDb().select().from(outbox).where(isCopy).get();
    if (!mail) continue;
    const deliveredMessageId = mail.deliveredMessageId ?? messageId;
    getDb().update(outbox).set({ deliveredMessageId }).where(eq(outbox.id, mail.id)).run();
    return deliveredMessageId;
  }
  return null;
}
