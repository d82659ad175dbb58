/** All that the Inbox reads of Gmail. Each operation is one call of a tool, and none is tried again here. */
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import {
  callGmailText,
  historyPageSchema,
  messageSchema,
  profileSchema,
  receiptSchema as idsSchema,
} from '#main/email/index.ts';
import { gmailFactsSchema, gmailSnapshotSchema } from '#shared/email/gmailSnapshot.ts';
import { GMAIL_TABS, type GmailTab } from '#shared/email/gmailTabs.ts';
import { isSignInFailure } from '#shared/email/signInFailure.ts';

/**
 * Label changes are asked for as well, because reading or archiving a mail alters its labels and
 * adds no message.
 */
const HISTORY_TYPES = ['messageAdded', 'messageDeleted', 'labelAdded', 'labelRemoved'];
/**
 * Limits the tool's own words in an error, counted after runs of whitespace are collapsed. The
 * prefix with the tool's name comes on top.
 */
const FAILURE_CHARS = 300;

/**
 * Anything can be thrown in JavaScript, so a value that is not an `Error` is turned into a string.
 */
export const failureText = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);

/**
 * Goes by the wording alone and not by an error class. `callForText` must therefore keep the
 * tool's text in its message, and wording beyond the cut cannot be recognised.
 */
export const isSignInError = (error: unknown): boolean => isSignInFailure(failureText(error));

const refSchema = idsSchema.extend({ labels: z.array(z.string()) });

/**
 * The strict first branch matches an object that holds `missing: true` and nothing else, and turns
 * it into null. `{ missing: true, id: 'a' }` fails there and is judged by the given shape, as is
 * any other answer.
 */
const orMissing = <Shape extends z.ZodType>(shape: Shape) =>
  z.union([z.strictObject({ missing: z.literal(true) }).transform(() => null), shape]);

/**
 * Deleted messages carry just an id, with no labels to go by. The lists may be absent, which
 * `takePage` treats as empty.
 */
const historySchema = historyPageSchema.omit({ threadIds: true }).extend({
  /** With their labels after the change. */
  labelChanged: z.array(refSchema).optional(),
  deleted: z.array(z.object({ id: z.string() })).optional(),
});
export type InboxHistoryPage = z.infer<typeof historySchema>;

/**
 * Unlike `orMissing`, this accepts `missing: false` beside a message. An answer with neither
 * member also becomes null, so callers have one case to handle.
 */
const metadataSchema = z
  .object({ missing: z.boolean().optional(), message: messageSchema.omit({ body: true }).optional() })
  .transform(({ missing, message }) => (missing ? null : (message ?? null)));

const listingSchema = z.object({ messages: z.array(idsSchema), nextPageToken: z.string().optional() });
export type ListedMessage = z.infer<typeof idsSchema>;

/**
 * Unwraps the list and keeps null apart from an empty array, since the two mean different things
 * to the caller. A tab name outside `GMAIL_TABS` fails the parse.
 */
const tabsSchema = z
  .object({ shown: z.array(z.enum(GMAIL_TABS)).nullable() })
  .transform(({ shown }) => shown);

const countsSchema = z.object({
  messagesUnread: z.number(),
  threadsUnread: z.number(),
  estimated: z.boolean().optional(),
});

const excerptSchema = orMissing(
  refSchema.extend({
    body: z.string(),
    attachments: gmailSnapshotSchema.shape.attachments,
    facts: gmailFactsSchema,
    replyAddressOk: z.boolean(),
    /** Who it says it comes from, and what Gmail found out about that. */
    senderHeaders: messageSchema.shape.headers.optional(),
    links: z.array(z.object({ url: z.string(), text: z.string() })).optional(),
  }),
);

/**
 * The two defaults turn absent members into an empty list and null, so callers never meet
 * undefined there.
 */
const originalSchema = orMissing(
  idsSchema.extend({
    html: z.string().nullable(),
    htmlTooLarge: z.boolean(),
    text: z.string().nullable(),
    inline: z.array(z.object({ contentId: z.string(), mimeType: z.string(), base64: z.string() })),
    authResults: z.array(z.string()).default([]),
    from: z.string().nullable().default(null),
  }),
);

export interface ListingFilter {
  /** In seconds since the epoch, as is `after`. */
  before?: number;
  after?: number;
  pageToken?: string;
  tabs?: readonly GmailTab[];
}

/**
 * A tool reports its failure as a flagged result, which is turned into an exception here. Both the
 * JSON operations and the plain-text search pass through this.
 */
async function callForText(connectionId: string, tool: string, input: Record<string, unknown>) {
  const { isError, text } = await callGmailText(connectionId, tool, input);
  // With the tool's own words, by which the callers tell a sign-in problem.
  if (isError)
    throw new Error(`Gmail ${tool} failed: ${text.replace(/\s+/g, ' ').trim().slice(0, FAILURE_CHARS)}`);
  return text;
}

/**
 * Rejects when the tool fails, when its text is not JSON and when the JSON does not fit the shape.
 * The result has the type after the schema's transforms, which is how null gets into some of the
 * answers.
 */
const call = async <Shape extends z.ZodType>(
  connectionId: string,
  tool: string,
  input: Record<string, unknown>,
  shape: Shape,
): Promise<z.output<Shape>> => shape.parse(JSON.parse(await callForText(connectionId, tool, input)));

/**
 * Matches six labelled lines in fixed order. The `m` flag ties `^` and `$` to line ends, and
 * `matchAll` requires `g`. A block with a line missing or out of place is skipped without an
 * error, and a snippet that runs over several lines keeps its first.
 */
const FOUND_MAIL =
  /^Message ID: (?<id>.*)\nThread ID: (?<threadId>.*)\nFrom: (?<from>.*)\nSubject: (?<subject>.*)\nDate: (?<date>.*)\nSnippet: (?<snippet>.*)$/gm;

const foundMailSchema = idsSchema.extend({
  from: z.string(),
  subject: z.string(),
  date: z.string(),
  snippet: z.string(),
});

/** `metadata`, `excerpt` and `original` answer null for a message that Gmail no longer has. */
export const gmailInboxTransport = {
  // Being async, it gives a promise like the other operations, though the bridge is asked directly
  // and no tool is called.
  ready: async (connectionId: string) => mcpBridge.isConnected(connectionId),

  profile: (connectionId: string) => call(connectionId, 'gmail_pilot_profile', {}, profileSchema),

  history(connectionId: string, cursor: string, pageToken?: string) {
    // The first page has no token, and the key is then left out instead of being sent as
    // undefined.
    const input = { cursor, ...(pageToken && { pageToken }), types: HISTORY_TYPES };
    return call(connectionId, 'gmail_pilot_history', input, historySchema);
  },

  metadata: (connectionId: string, messageId: string) =>
    call(connectionId, 'gmail_channel_message', { messageId, format: 'headers' }, metadataSchema),

  /** Unread mail of the inbox, newest first. */
  listUnread: (connectionId: string, filter: ListingFilter) =>
    call(connectionId, 'gmail_inbox_list', { ...filter }, listingSchema),

  /** Empty when the mailbox uses no tabs, null when that cannot be told. */
  tabsShown: (connectionId: string) => call(connectionId, 'gmail_inbox_tabs', {}, tabsSchema),

  // An empty array is truthy, so `tabs: []` is still sent to the tool. The key is left out when no
  // tabs are given.
  counts: (connectionId: string, { tabs }: Pick<ListingFilter, 'tabs'> = {}) =>
    call(connectionId, 'gmail_inbox_counts', tabs ? { tabs } : {}, countsSchema),

  // A `maxChars` of 0 counts as not given, so the tool applies its own limit, if it has one.
  excerpt: (connectionId: string, messageId: string, { maxChars }: { maxChars?: number } = {}) =>
    call(
      connectionId,
      'gmail_inbox_excerpt',
      { messageId, ...(maxChars ? { maxChars } : {}) },
      excerptSchema,
    ),

  /** In the whole mailbox, newest first. */
  async search(connectionId: string, query: string, maxResults: number) {
    // This tool answers in plain text, so `call` with its JSON parsing cannot be used. Text
    // without a matching block gives an empty list.
    const text = await callForText(connectionId, 'gmail_search', { query, maxResults });
    return [...text.matchAll(FOUND_MAIL)].map(({ groups }) => foundMailSchema.parse(groups));
  },

  thread: (connectionId: string, messageId: string) =>
    call(connectionId, 'gmail_read_thread', { messageId }, gmailSnapshotSchema),

  original: (connectionId: string, messageId: string) =>
    call(connectionId, 'gmail_inbox_original', { messageId }, originalSchema),
};
/**
 * Derived from the object, so a changed signature above changes the type with it.
 */
export type InboxTransport = typeof gmailInboxTransport;
