/*
 * Serves the inbox with read-only tools: ids of unread mail, counts, a message's excerpt, its
 * original layout, and the tabs in use. Listing and counting share `unreadIn`, so for the same
 * tabs they speak of the same mail as long as no time bounds are set. The ids from the list are
 * what the excerpt and the original are asked for with. Nothing is kept between calls; paging
 * rests on the token that Gmail returns.
 */
import { z } from 'zod';
import { conversationOf, gmailIdSchema, ME, readMessage } from '../gmail/messages.ts';
import { deriveFacts, plainReplyAddress } from '../gmail/threadFacts.ts';
import { googleTool, type Google } from '../google.ts';
import { orGone } from '../googleErrors.ts';
import { emailLinks } from '#shared/email/emailLinks.ts';
import { extractMessage, walk } from '#main/lib/mail/extractMessage.ts';
import { GMAIL_TABS, gmailTabsQuery, type GmailTab } from '#shared/email/gmailTabs.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { cutText } from '../readableText.ts';
import { readOriginal } from './readOriginal.ts';
import { epochSecondsSchema, pageTokenSchema } from './receivedMessage.ts';

const tabs = z.array(z.enum(GMAIL_TABS)).min(1).max(5).optional();

/**
 * Without a choice all tabs are taken. `filter(Boolean)` drops an empty tab query, which would
 * otherwise leave a trailing space.
 */
const unreadIn = (chosen: readonly GmailTab[] = GMAIL_TABS): string =>
  ['in:inbox is:unread', gmailTabsQuery(chosen)].filter(Boolean).join(' ');

const list = googleTool({
  name: 'gmail_inbox_list',
  description: 'Lists unread mail of the inbox, newest first: no more than its ids.',
  input: z.strictObject({
    before: epochSecondsSchema.optional(),
    after: epochSecondsSchema.optional(),
    pageToken: pageTokenSchema.optional(),
    tabs,
  }),
  isReadOnly: true,
  async run({ before, after, pageToken, tabs: chosen }, { gmail }) {
    // The bounds are compared with undefined, so a 0 would still count as one. With `after` at
    // 1700000000 the query ends in `after:1700000000`.
    const q = [
      unreadIn(chosen),
      ...(after === undefined ? [] : [`after:${after}`]),
      ...(before === undefined ? [] : [`before:${before}`]),
    ].join(' ');
    const { data } = await gmail.users.messages.list({ ...ME, q, maxResults: 100, pageToken });
    return {
      messages: (data.messages ?? []).map(({ id, threadId }) => ({ id, threadId })),
      nextPageToken: data.nextPageToken ?? undefined,
    };
  },
});

/** Gmail lists no more in one answer. */
const COUNTED = 500;

/** Beyond one page Gmail's own estimate must do; it is never less than what the page showed. */
function count(
  shown: number,
  {
    nextPageToken,
    resultSizeEstimate,
  }: { nextPageToken?: string | null; resultSizeEstimate?: number | null },
) {
  // Without a further page the number is exact. With one, 500 shown and an estimate of 430 give
  // 500, and an estimate of 1200 gives 1200, both marked as estimated.
  if (!nextPageToken) return { number: shown, isEstimated: false };
  return { number: Math.max(shown, resultSizeEstimate ?? 0), isEstimated: true };
}

const counts = googleTool({
  name: 'gmail_inbox_counts',
  description: 'Counts the unread messages and conversations of the inbox.',
  input: z.strictObject({ tabs }),
  isReadOnly: true,
  async run({ tabs: chosen }, { gmail }) {
    // One query serves both lists. They are counted separately because several unread messages can
    // belong to one conversation.
    const query = { ...ME, q: unreadIn(chosen), maxResults: COUNTED };
    const [{ data: messages }, { data: threads }] = await Promise.all([
      gmail.users.messages.list(query),
      gmail.users.threads.list(query),
    ]);
    const unread = count(messages.messages?.length ?? 0, messages);
    const conversations = count(threads.threads?.length ?? 0, threads);
    // One estimated number is enough to mark the whole answer as estimated.
    return {
      messagesUnread: unread.number,
      threadsUnread: conversations.number,
      estimated: unread.isEstimated || conversations.isEstimated,
    };
  },
});

/**
 * The length used when the caller names none; the constant below is the most that a caller may ask
 * for.
 */
const INBOX_EXCERPT_MAX_CHARS = 1500;
const INBOX_EXCERPT_LONG_MAX_CHARS = 4000;

const excerpt = googleTool({
  name: 'gmail_inbox_excerpt',
  description: 'Reads the beginning of a message, its links and what its headers tell.',
  input: z.strictObject({
    messageId: gmailIdSchema,
    maxChars: z.int().min(1).max(INBOX_EXCERPT_LONG_MAX_CHARS).default(INBOX_EXCERPT_MAX_CHARS),
  }),
  isReadOnly: true,
  async run({ messageId, maxChars }, { gmail }) {
    // These two do not depend on each other and run side by side. The conversation has to wait,
    // since its id comes from the message.
    const [message, { data: profile }] = await Promise.all([
      readMessage(gmail, messageId, 'full'),
      gmail.users.getProfile(ME),
    ]);
    if (!message?.id || !message.threadId) return { missing: true };
    // `metadata` leaves out the bodies of what may be a long conversation. It can disappear after
    // the message was read, and is then answered as missing too.
    const thread = await orGone(gmail.users.threads.get({ ...ME, id: message.threadId, format: 'metadata' }));
    if (!thread) return { missing: true };

    const { payload } = message;
    const { body, attachments, calendarInvite } = extractMessage(payload);
    // The links are taken from these uncut texts, so a link beyond `maxChars` is still listed
    // although the body stops before it.
    const { html, plain } = walk(payload);
    const account = profile.emailAddress?.toLowerCase() ?? '';
    // An absent or empty Reply-To falls back to From. The answer tells whether a plain address
    // came out of it, not the address itself.
    const replyAddress = plainReplyAddress(headerOf(payload, 'Reply-To') || headerOf(payload, 'From'));
    return {
      id: message.id,
      threadId: message.threadId,
      labels: message.labelIds ?? [],
      body: cutText(body, maxChars),
      attachments: attachments.map(({ filename, mimeType, size }) => ({ filename, mimeType, size })),
      facts: deriveFacts(conversationOf(thread), account, calendarInvite),
      replyAddressOk: replyAddress !== '',
      senderHeaders: (payload?.headers ?? []).filter(({ name }) =>
        ['from', 'authentication-results'].includes(name?.toLowerCase() ?? ''),
      ),
      links: emailLinks({ html, text: plain }),
    };
  },
});

const original = googleTool({
  name: 'gmail_inbox_original',
  description: 'Reads a message as its sender laid it out, with the images in it.',
  input: z.strictObject({ messageId: gmailIdSchema }),
  isReadOnly: true,
  run: ({ messageId }, { gmail }) => readOriginal(gmail, messageId),
});

/**
 * Derived from the full list, so a tab added there is looked for here as well.
 */
const OTHER_TABS = GMAIL_TABS.filter((tab) => tab !== 'primary');

/**
 * One hit settles the question, so no more than one is requested.
 */
const isAny = async (gmail: Google['gmail'], q: string): Promise<boolean> => {
  const { data } = await gmail.users.messages.list({ ...ME, q, maxResults: 1 });
  return Boolean(data.messages?.length);
};

/**
 * Gmail tells nobody which tabs are switched on. But mail of a kind whose tab is off stands in Primary, so
 * mail that stands elsewhere shows its tab.
 */
async function tabsShown(gmail: Google['gmail']): Promise<GmailTab[] | null> {
  // Mail of a tab's category that is not in Primary proves that the tab is on. A tab that is on
  // but holds no such mail goes unnoticed.
  const isShown = await Promise.all(
    OTHER_TABS.map((tab) => isAny(gmail, `in:inbox category:${tab} -category:primary`)),
  );
  const shown = OTHER_TABS.filter((_, index) => isShown[index]);
  if (shown.length > 0) return shown;
  const ofOtherKinds = OTHER_TABS.map((tab) => `category:${tab}`).join(' ');
  // Reached when no tab has shown itself. Mail of the other kinds in the inbox must then stand in
  // Primary, so the answer is an empty list: no other tabs. Without any such mail there is nothing
  // to judge by, and null says that it is unknown.
  return (await isAny(gmail, `in:inbox {${ofOtherKinds}}`)) ? [] : null;
}

const tabsTool = googleTool({
  name: 'gmail_inbox_tabs',
  description: 'Tells which tabs the inbox shows besides Primary.',
  input: z.strictObject({}),
  isReadOnly: true,
  run: async (_, { gmail }) => ({ shown: await tabsShown(gmail) }),
});

export const inboxTools = [list, counts, excerpt, original, tabsTool];
