/*
 * Gives the model tools to list, search, read and send the owner's Outlook mail through Graph,
 * answering in plain text. Listing and searching ask for the same fields and share one renderer;
 * reading parses the same message schema but asks for the body and attachment names as well.
 * Sending settles recipients and files before its first request, and for an answer it first looks
 * up who already has the original, which decides the path it posts to. Nothing is kept between
 * calls: each run works from its input and the graphFetch handed to it.
 */
import { z } from 'zod';
import { ANSWERS_ELSEWHERE } from '../common/answersElsewhere.ts';
import { headerValueSchema, requireRecipients } from '#shared/emailAddresses.ts';
import { attachSchema, readEnclosedFile } from '#shared/email/enclosedFile.ts';
import { fieldLines } from '../common/fieldLines.ts';
import { mailTime } from '../common/ownersClock.ts';
import { recordsOf } from '../common/recordsOf.ts';
import { withCutNote } from '../google-workspace/readableText.ts';
import { attachmentTool } from './attachmentTool.ts';
import { formatEmailAddress, graphTool, nullishText, recipientSchema, type GraphFetch } from './graph.ts';

/**
 * Serves requests that select different fields, so everything but the id may be missing. A
 * malformed sender or read flag turns into null, while a malformed recipient list makes the
 * message as a whole fail to parse.
 */
const messageSchema = z.object({
  id: z.string(),
  subject: nullishText,
  from: recipientSchema.nullish().catch(null),
  toRecipients: z.array(recipientSchema).nullish(),
  ccRecipients: z.array(recipientSchema).nullish(),
  replyTo: z.array(recipientSchema).nullish(),
  receivedDateTime: nullishText,
  bodyPreview: nullishText,
  isRead: z.boolean().nullish().catch(null),
  body: z.object({ content: z.string().nullish() }).nullish(),
  attachments: z.array(z.object({ name: z.string().nullish(), contentType: z.string().nullish() })).nullish(),
});
type Message = z.infer<typeof messageSchema>;
/**
 * An answer without a list under value fails here as a whole, whereas a single bad message is
 * merely counted as unread.
 */
const messageListSchema = z.object({ value: recordsOf(messageSchema) });

/**
 * These are the fields renderMessage prints. One that is printed but not selected here would come
 * out empty without any error.
 */
const LISTED = 'id,subject,from,receivedDateTime,bodyPreview,isRead';
/** Callers write numbers of all kinds; they are brought into range. */
const maxResults = z.number().optional().catch(undefined).describe('From 1 to 50, 15 if left out');
const DEFAULT_RESULTS = 15;

/**
 * With one good message and one without an id, the text is the good one, the separator, then "1
 * more could not be read."
 */
function renderMessages(answer: unknown): string {
  const { records, count, unread } = messageListSchema.parse(answer).value;
  if (count === 0) return 'No messages found.';
  const note = unread > 0 ? [`${unread} more could not be read.`] : [];
  return [...records.map(renderMessage), ...note].join('\n\n---\n\n');
}

/**
 * A line break in a value must not start a line of its own: the subject "Offer\r\nMessage ID:
 * forged" is expected as "Offer Message ID: forged". An unknown read state is shown as "no".
 */
const renderMessage = (message: Message): string =>
  fieldLines({
    'Message ID': message.id,
    From: formatEmailAddress(message.from?.emailAddress),
    Subject: message.subject,
    Date: mailTime(message.receivedDateTime),
    Read: message.isRead ? 'yes' : 'no',
    Snippet: message.bodyPreview,
  });

const list = graphTool({
  name: 'outlook_list_messages',
  description: "The newest messages of the owner's inbox.",
  input: z.object({ maxResults, unreadOnly: z.boolean().default(false) }),
  isReadOnly: true,
  async run({ maxResults: count, unreadOnly }, graphFetch) {
    // The year 1900 shuts out no real message; that condition is there to put receivedDateTime
    // ahead of isRead in the filter. When unreadOnly is false the spread adds nothing.
    const query = new URLSearchParams({
      $top: String(clampMaxResults(count, DEFAULT_RESULTS)),
      $select: LISTED,
      $orderby: 'receivedDateTime desc',
      // Graph wants what it sorts by first in the filter.
      ...(unreadOnly && { $filter: 'receivedDateTime ge 1900-01-01T00:00:00Z and isRead eq false' }),
    });
    return renderMessages(await graphFetch(`/me/mailFolders/inbox/messages?${query}`));
  },
});

const search = graphTool({
  name: 'outlook_search_messages',
  description: `Find the owner's mail. ${ANSWERS_ELSEWHERE}`,
  input: z.object({
    query: z.string().min(1).describe('Words, or terms such as from:anna or subject:invoice'),
    maxResults,
  }),
  isReadOnly: true,
  async run({ query: text, maxResults: count }, graphFetch) {
    // The text goes out as one quoted string, so quotes and backslashes inside it are escaped: the
    // "roof" is sent as "the \"roof\"". Graph does not combine $orderby with $search on messages,
    // hence no sort order here.
    const query = new URLSearchParams({
      $search: `"${text.replace(/["\\]/g, '\\$&')}"`,
      $top: String(clampMaxResults(count, DEFAULT_RESULTS)),
      $select: LISTED,
    });
    return renderMessages(await graphFetch(`/me/messages?${query}`));
  },
});

/** How many results to ask for, whatever the caller wrote. */
function clampMaxResults(requested: unknown, fallback: number): number {
  // Fractions are rounded down, so 7.9 asks for 7. NaN, an infinity or anything that is no number
  // gives the fallback.
  const count =
    typeof requested === 'number' && Number.isFinite(requested) ? Math.floor(requested) : fallback;
  // The fallback passes through the same limits: 500 becomes 50, and 0 or a negative number
  // becomes 1.
  return Math.min(Math.max(count, 1), 50);
}

const read = graphTool({
  name: 'outlook_read_message',
  description: 'Read one message, with the names of its attachments.',
  input: z.object({ messageId: z.string().min(1) }),
  isReadOnly: true,
  async run({ messageId }, graphFetch) {
    // The inner $select keeps the attachments' contents out of the answer, as only their names and
    // types are shown.
    const query = new URLSearchParams({ $expand: 'attachments($select=id,name,contentType)' });
    // Ids can hold characters with a meaning in a path, so "AQ==" travels as "AQ%3D%3D". The
    // Prefer header asks Graph for the body as text instead of HTML.
    const message = messageSchema.parse(
      await graphFetch(`/me/messages/${encodeURIComponent(messageId)}?${query}`, {
        headers: { Prefer: 'outlook.body-content-type="text"' },
      }),
    );
    const people = (recipients: Message['toRecipients']) =>
      recipients?.map(({ emailAddress }) => formatEmailAddress(emailAddress)).join(', ');
    // An empty or missing Cc or attachment list makes the condition 0, null or undefined, and
    // spreading those adds no field, so the line is left out.
    const headers = fieldLines({
      'Message ID': message.id,
      From: formatEmailAddress(message.from?.emailAddress),
      To: people(message.toRecipients),
      ...(message.ccRecipients?.length && { Cc: people(message.ccRecipients) }),
      Subject: message.subject,
      Date: mailTime(message.receivedDateTime),
      ...(message.attachments?.length && {
        Attachments: message.attachments
          .map(({ name, contentType }) => `${name ?? 'unnamed'} (${contentType ?? 'unknown kind'})`)
          .join(', '),
      }),
    });
    return `${headers}\n\n${withCutNote(message.body?.content ?? '')}`;
  },
});

const send = graphTool({
  name: 'outlook_send_message',
  description: "Send a message from the owner's address: a new one, or an answer.",
  input: z.object({
    to: z.string().min(1).describe('Addresses, with commas between them'),
    subject: headerValueSchema,
    body: z.string().min(1).describe('Plain text'),
    inReplyTo: z.string().optional().describe('The messageId that it answers, to stay in that conversation'),
    attach: attachSchema,
  }),
  isReadOnly: false,
  // Addresses are checked and files read before the first request, so an error in either leaves
  // nothing sent.
  async run({ to, subject, body, inReplyTo, attach = [] }, graphFetch) {
    const recipients = requireRecipients(to);
    const toRecipients = recipients.map((address) => ({ emailAddress: { address } }));
    const attachments = attach.map(readEnclosedFile).map(({ name, mimeType, base64 }) => ({
      '@odata.type': '#microsoft.graph.fileAttachment',
      name,
      contentType: mimeType,
      contentBytes: base64,
    }));
    const message = {
      subject,
      body: { contentType: 'Text', content: body },
      toRecipients,
      ...(attachments.length > 0 && { attachments }),
    };
    // Without inReplyTo this is falsy, which skips the lookup below and leads to sendMail.
    const answered = inReplyTo && `/me/messages/${encodeURIComponent(inReplyTo)}`;
    const isAnswer = answered && (await isAmong(recipients, answered, graphFetch));
    await graphFetch(isAnswer ? `${answered}/reply` : '/me/sendMail', {
      method: 'POST',
      body: JSON.stringify({ message }),
    });
    return `Sent to ${recipients.join(', ')}.`;
  },
});

/** Whether all of them have the message already. An answer may carry parts of it, which nobody else is to get. */
async function isAmong(recipients: string[], path: string, graphFetch: GraphFetch): Promise<boolean> {
  const query = new URLSearchParams({ $select: 'id,from,replyTo,toRecipients,ccRecipients' });
  const { from, replyTo, toRecipients, ccRecipients } = messageSchema.parse(
    await graphFetch(`${path}?${query}`),
  );
  // The sender is a single object and the others are lists, so flat brings them to one level.
  // Missing ones stay in as null or undefined and add just undefined to the set, which matches no
  // address.
  const people = [from, replyTo, toRecipients, ccRecipients].flat();
  const addresses = new Set(people.map((one) => one?.emailAddress?.address?.toLowerCase()));
  // Case is ignored on both sides. One address outside the set is enough for false.
  return recipients.every((address) => addresses.has(address.toLowerCase()));
}

/** The first one that reads mail serves whoever takes any such tool. */
export const mailTools = [list, search, read, attachmentTool, send];
