import type { gmail_v1 } from '@googleapis/gmail';
import { z } from 'zod';
import { gmailIdSchema, ME, readFound } from '../gmail/messages.ts';
import { sendOnce } from '../gmail/sendPlainText.ts';
import { googleTool, type Google } from '../google.ts';
import { orGone } from '../googleErrors.ts';
import { buildGmailMime } from '../mail/buildGmailMime.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { emailEnvelopeSchema, outboxIdSchema } from '../mail/emailEnvelope.ts';
import { extractMessage } from '../mail/extractMessage.ts';
import { headerOf } from '../mail/messagePart.ts';
import { historyChanges, historyReference } from './historyChanges.ts';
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
    const added = records
      .flatMap(({ messagesAdded = [] }) => messagesAdded)
      .flatMap(({ message }) => historyReference(message) ?? []);
    return {
      historyId: page.historyId ?? undefined,
      nextPageToken: page.nextPageToken ?? undefined,
      messages: [...new Map(added.map((message) => [message.id, message])).values()],
      threadIds: [...new Set(added.map(({ threadId }) => threadId))],
      ...historyChanges(records),
    };
  },
});

const thread = googleTool({
  name: 'gmail_pilot_thread',
  description: 'Reads all messages of a conversation.',
  input: z.object({ threadId: gmailIdSchema }),
  isReadOnly: true,
  async run({ threadId }, { gmail }) {
    const found = await orGone(gmail.users.threads.get({ ...ME, id: threadId, format: 'full' }));
    if (!found) return { missing: true, messages: [] };
    const messages = (found.messages ?? []).map((message) => {
      const { body, attachments } = extractMessage(message.payload);
      return { ...receivedMessage(message, body), attachments };
    });
    return { messages };
  },
});

const AT_MOST_SENT = 20;

async function searchSent(gmail: Google['gmail'], ...terms: string[]) {
  const { data } = await gmail.users.messages.list({
    ...ME,
    q: ['in:sent', ...terms].join(' '),
    maxResults: AT_MOST_SENT,
  });
  return (await readFound(gmail, data.messages)).map((message) => ({
    message,
    received: receivedMessage(message),
  }));
}

const sent = googleTool({
  name: 'gmail_pilot_sent',
  description: 'Finds sent mail by its Message-ID.',
  input: z.object({ messageId: emailEnvelopeSchema.shape.messageId }),
  isReadOnly: true,
  async run({ messageId }, { gmail }) {
    const found = await searchSent(gmail, term('rfc822msgid', messageId.slice(1, -1)));
    return { messages: found.map(({ received }) => received) };
  },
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
  async run({ to, afterEpochSeconds, outboxId }, { gmail }) {
    const found = await searchSent(gmail, term('to', to), `after:${afterEpochSeconds}`);
    const marked = found.filter(
      ({ message }) => headerOf(message.payload, 'X-Tavrin-Outbox-Id').trim() === outboxId,
    );
    return { messages: marked.map(({ received }) => received) };
  },
});

/** Far more than one sender writes while Tavrin is away. */
const AT_MOST_PAGES = 10;

const inbound = googleTool({
  name: 'gmail_pilot_inbound',
  description: 'Lists the mail of one sender since a point in time.',
  input: z.object({ from: emailAddressSchema, afterEpochSeconds: epochSecondsSchema }),
  isReadOnly: true,
  async run({ from, afterEpochSeconds }, { gmail }) {
    const q = `${term('from', from)} after:${afterEpochSeconds}`;
    const messages = [];
    let pageToken: string | undefined;
    for (let page = 0; page < AT_MOST_PAGES; page++) {
      const { data } = await gmail.users.messages.list({ ...ME, q, maxResults: 100, pageToken });
      messages.push(...(await readFound(gmail, data.messages)));
      pageToken = data.nextPageToken ?? undefined;
      if (!pageToken) break;
    }
    return { messages: messages.map((message) => receivedMessage(message)) };
  },
});

const sendAttachment = googleTool({
  name: 'gmail_send_attachment',
  description: 'Sends a message of an outbox, with its documents.',
  input: emailEnvelopeSchema,
  isReadOnly: false,
  async run(envelope, { gmail }) {
    const { id, threadId } = await sendOnce(gmail, buildGmailMime(envelope), envelope.threadId);
    return { id, threadId };
  },
});

export const pilotTools = [profile, sendAs, history, thread, sent, sentHeader, inbound, sendAttachment];
