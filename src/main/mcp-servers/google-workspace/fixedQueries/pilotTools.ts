/*
 * Offers fixed Gmail queries and one sending action as tools: each pairs a zod input schema with a
 * run that takes the Gmail client and answers a small plain object. A point from the profile's
 * historyId can serve as the cursor of the history tool, whose pages then tell what was added,
 * relabelled or deleted since. The mail searches go through searchAll, which gathers a bounded
 * number of pages, and hand their hits to receivedMessage. Searches of sent mail refuse to answer
 * "none" from an unfinished search, because a caller may send again on that answer. Sending goes
 * through sendOnce.
 */
import type { gmail_v1 } from '@googleapis/gmail';
import { z } from 'zod';
import { gmailIdSchema, ME, readFound, type GmailMessage } from '../gmail/messages.ts';
import { sendOnce } from '../gmail/sendPlainText.ts';
import { googleTool, type Google } from '../google.ts';
import { orGone } from '../googleErrors.ts';
import { buildGmailMime } from '#main/lib/mail/buildGmailMime.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { emailEnvelopeSchema, outboxIdSchema } from '#shared/email/emailEnvelope.ts';
import { extractMessage } from '#main/lib/mail/extractMessage.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { epochSecondsSchema, pageTokenSchema, receivedMessage, term } from './receivedMessage.ts';

const profile = googleTool({
  name: 'gmail_pilot_profile',
  description: "Answers the mailbox's address and where its history stands.",
  input: z.object({}),
  isReadOnly: true,
  async run(_, { gmail }) {
    const { data } = await gmail.users.getProfile(ME);
    return { account: data.emailAddress, historyId: data.historyId };
  },
});

type SendAs = gmail_v1.Schema$SendAs;

/** Addresses that the owner may send from, each once. */
const sendAsAddresses = (entries: SendAs[]): string[] => [
  ...new Set(
    entries
      .filter(({ verificationStatus }) => verificationStatus !== 'pending')
      .flatMap(({ sendAsEmail }) => sendAsEmail?.toLowerCase() || []),
  ),
];

const sendAs = googleTool({
  name: 'gmail_pilot_send_as',
  description: 'Lists the addresses that the owner may send from.',
  input: z.object({}),
  isReadOnly: true,
  async run(_, { gmail }) {
    const { data } = await gmail.users.settings.sendAs.list(ME);
    return { addresses: sendAsAddresses(data.sendAs ?? []) };
  },
});

/**
 * The max(4) in the input schema below equals the length of this list, so a further type needs
 * both changed.
 */
const HISTORY_TYPES = ['messageAdded', 'messageDeleted', 'labelAdded', 'labelRemoved'] as const;

const history = googleTool({
  name: 'gmail_pilot_history',
  description: 'Lists what changed in the mailbox since a point of its history.',
  input: z.object({
    cursor: z.string().regex(/^\d+$/, 'Not a point of the history'),
    pageToken: pageTokenSchema.optional(),
    types: z.array(z.enum(HISTORY_TYPES)).min(1).max(4).default(['messageAdded']),
  }),
  isReadOnly: true,
  async run({ cursor, pageToken, types }, { gmail }) {
    // Gmail answers "not found" for a cursor that is older than the history it still keeps. orGone
    // turns that into null, while other failures are thrown to the caller.
    const page = await orGone(
      gmail.users.history.list({
        ...ME,
        startHistoryId: cursor,
        historyTypes: types,
        maxResults: 500,
        pageToken,
      }),
    );
    if (!page) return { expired: true };
    const records = page.history ?? [];
    // A record without additions counts as an empty list, and a message without both ids is
    // dropped, because null becomes [] inside flatMap.
    const added = records
      .flatMap(({ messagesAdded = [] }) => messagesAdded)
      .flatMap(({ message }) => historyReference(message) ?? []);
    // Duplicates are removed within this page only, so a caller that follows nextPageToken must
    // merge the pages itself. A repeated id keeps its first place in the Map but takes the last
    // reference: a, b, a with new labels gives a with the new labels, then b.
    return {
      historyId: page.historyId ?? undefined,
      nextPageToken: page.nextPageToken ?? undefined,
      messages: [...new Map(added.map((message) => [message.id, message])).values()],
      threadIds: [...new Set(added.map(({ threadId }) => threadId))],
      ...historyChanges(records),
    };
  },
});

/**
 * Both ids are non-empty here, since historyReference answers null when either is missing.
 */
interface HistoryReference {
  id: string;
  threadId: string;
  labels: string[];
}

type HistoryRecord = gmail_v1.Schema$History;

function historyReference(message: GmailMessage | undefined): HistoryReference | null {
  const { id, threadId, labelIds } = message ?? {};
  return id && threadId ? { id, threadId, labels: labelIds ?? [] } : null;
}

/** What happened to messages that were there before: each once, at the place of its last change. */
function historyChanges(records: HistoryRecord[]): {
  labelChanged: HistoryReference[];
  deleted: { id: string }[];
} {
  const labelChanged = new Map<string, HistoryReference>();
  const deleted = new Set<string>();
  for (const { labelsAdded = [], labelsRemoved = [], messagesDeleted = [] } of records) {
    // Additions are walked before removals, so a message in both lists of one record ends with the
    // labels that its removal entry carries.
    for (const { message } of [...labelsAdded, ...labelsRemoved]) {
      const reference = historyReference(message);
      if (!reference) continue;
      // Setting a key that a Map already holds leaves it at its old place. Deleting it first moves
      // it to the end: changes to a, b, a give b, a.
      labelChanged.delete(reference.id);
      labelChanged.set(reference.id, reference);
    }
    // The id alone is enough here, so a deletion counts even when the record names no thread.
    for (const { message } of messagesDeleted) if (message?.id) deleted.add(message.id);
  }
  return {
    labelChanged: labelChanged.values().toArray(),
    deleted: Array.from(deleted, (id) => ({ id })),
  };
}

const thread = googleTool({
  name: 'gmail_pilot_thread',
  description: 'Reads all messages of a conversation.',
  input: z.object({ threadId: gmailIdSchema }),
  isReadOnly: true,
  async run({ threadId }, { gmail }) {
    const found = await orGone(gmail.users.threads.get({ ...ME, id: threadId, format: 'full' }));
    if (!found) return { missing: true, messages: [] };
    // Messages keep the order in which Gmail gives them, and drafts stay in, as conversationOf is
    // not applied. A caller can tell a draft by its DRAFT label.
    const messages = (found.messages ?? []).map((message) => {
      const { body, attachments } = extractMessage(message.payload);
      return { ...receivedMessage(message, body), attachments };
    });
    return { messages };
  },
});

/** Far more than is written to or by one person while Tavrin is away. */
const AT_MOST_PAGES = 10;

/**
 * Reads at most 10 pages of 100, so 1,000 messages. isComplete is true only when the last page
 * read named no next one: a tenth page without a token is complete, one with a token is not.
 */
async function searchAll(gmail: Google['gmail'], search: { q: string; includeSpamTrash?: boolean }) {
  const messages: GmailMessage[] = [];
  let pageToken: string | undefined;
  for (let page = 0; page < AT_MOST_PAGES; page++) {
    const { data } = await gmail.users.messages.list({ ...ME, ...search, maxResults: 100, pageToken });
    // The list call gives only ids, so each hit is read for its headers. Messages deleted in
    // between drop out, which can leave fewer than the page had.
    messages.push(...(await readFound(gmail, data.messages)));
    pageToken = data.nextPageToken ?? undefined;
    if (!pageToken) break;
  }
  return { messages, isComplete: !pageToken };
}

/** What is not found here is sent again. So the bin is searched too, and half a search finds no "none". */
async function searchSent(
  gmail: Google['gmail'],
  terms: string[],
  isIt?: (message: GmailMessage) => boolean,
) {
  const q = ['in:sent', ...terms].join(' ');
  const { messages, isComplete } = await searchAll(gmail, { q, includeSpamTrash: true });
  const found = isIt ? messages.filter(isIt) : messages;
  // A match is proof enough even when pages remain unread. With 1,000 messages read, no match and
  // a token left, the mail may still exist further back, so this fails instead.
  if (found.length === 0 && !isComplete) throw new Error('There is too much sent mail to look through.');
  // The arrow function matters: passed straight to map, receivedMessage would get the index as its
  // body.
  return { messages: found.map((message) => receivedMessage(message)) };
}

const sent = googleTool({
  name: 'gmail_pilot_sent',
  description: 'Finds sent mail by its Message-ID.',
  input: z.object({ messageId: emailEnvelopeSchema.shape.messageId }),
  isReadOnly: true,
  run: ({ messageId }, { gmail }) => searchSent(gmail, [term('rfc822msgid', messageId.slice(1, -1))]),
});

const sentHeader = googleTool({
  name: 'gmail_pilot_sent_header',
  description: 'Finds recent sent mail to one recipient by the mark of the outbox that sent it.',
  input: z.object({
    to: emailAddressSchema,
    afterEpochSeconds: epochSecondsSchema,
    outboxId: outboxIdSchema,
  }),
  isReadOnly: true,
  // Gmail's search cannot look for a custom header. The query therefore narrows by recipient and
  // time, and the header of each hit is compared afterwards.
  run: ({ to, afterEpochSeconds, outboxId }, { gmail }) =>
    searchSent(
      gmail,
      [term('to', to), `after:${afterEpochSeconds}`],
      ({ payload }) => headerOf(payload, 'X-Tavrin-Outbox-Id').trim() === outboxId,
    ),
});

const inbound = googleTool({
  name: 'gmail_pilot_inbound',
  description: 'Lists the mail of one sender since a point in time.',
  input: z.object({ from: emailAddressSchema, afterEpochSeconds: epochSecondsSchema }),
  isReadOnly: true,
  async run({ from, afterEpochSeconds }, { gmail }) {
    const q = `${term('from', from)} after:${afterEpochSeconds}`;
    const { messages } = await searchAll(gmail, { q });
    return { messages: messages.map((message) => receivedMessage(message)) };
  },
});

const sendAttachment = googleTool({
  name: 'gmail_send_attachment',
  description: 'Sends a message of an outbox, with its documents.',
  input: emailEnvelopeSchema,
  isReadOnly: false,
  async run(envelope, { gmail }) {
    // An error thrown here does not prove that nothing went out, as Gmail may have taken the
    // message before the failure. Look for it in sent mail before sending again.
    const { id, threadId } = await sendOnce(gmail, buildGmailMime(envelope), envelope.threadId);
    return { id, threadId };
  },
});

export const pilotTools = [profile, sendAs, history, thread, sent, sentHeader, inbound, sendAttachment];
