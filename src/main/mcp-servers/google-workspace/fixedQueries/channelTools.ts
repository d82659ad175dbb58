/*
 * Offers four read-only Gmail tools: one message, a free search, an image attachment, and the mail
 * sent to one plus-address. The two listing tools turn a page of ids into messages with
 * `readFound` and hand on Gmail's token for the next page. What cannot be delivered, such as a
 * missing message or an image that is too large, is answered as a flag and not thrown, so a caller
 * can tell it from a failed request.
 */
import { z } from 'zod';
import {
  findPart,
  gmailIdSchema,
  ME,
  readFound,
  readMessage,
  readPartBytes,
  type GmailMessage,
} from '../gmail/messages.ts';
import { occurrenceSchema } from '../../common/readAttachment.ts';
import { googleTool } from '../google.ts';
import { fileTypeOf } from '#main/lib/mail/attachments.ts';
import { extractMessage } from '#main/lib/mail/extractMessage.ts';
import { epochSecondsSchema, pageTokenSchema, receivedMessage, term } from './receivedMessage.ts';

// An answer that is too large fails, and would fail again in every pass, ahead of all later mail.
const MAX_BODY_CHARS = 1_000_000;
/**
 * Headers are emptied to keep a page of up to 100 hits small. `gmail_channel_message` gives them
 * for a single message.
 */
const hitOf = (found: GmailMessage) => ({ ...receivedMessage(found), headers: [] });

const message = googleTool({
  name: 'gmail_channel_message',
  description: 'Reads one message: its headers alone, or its text and the names of its attachments as well.',
  input: z.object({ messageId: gmailIdSchema, format: z.enum(['headers', 'full']) }),
  isReadOnly: true,
  async run({ messageId, format }, { gmail }) {
    // With `metadata` Gmail sends the headers without the body, so the lighter format also
    // transfers less.
    const found = await readMessage(gmail, messageId, format === 'full' ? 'full' : 'metadata');
    if (!found) return { missing: true };
    if (format === 'headers') return { message: receivedMessage(found), attachments: [] };
    const { body, attachments } = extractMessage(found.payload);
    return { message: receivedMessage(found, body.slice(0, MAX_BODY_CHARS)), attachments };
  },
});

const search = googleTool({
  name: 'gmail_channel_search',
  description: 'Lists the messages that a search finds.',
  input: z.object({
    query: z
      .string()
      .min(1)
      .max(500)
      .regex(/^[^\r\n]*$/, 'Must be one line'),
    maxResults: z.int().min(1).max(100).default(100),
    pageToken: pageTokenSchema.optional(),
  }),
  isReadOnly: true,
  async run({ query, maxResults, pageToken }, { gmail }) {
    const { data } = await gmail.users.messages.list({ ...ME, q: query, maxResults, pageToken });
    // Gmail's list holds ids and no content, so the messages have to be read in a second step.
    const messages = await readFound(gmail, data.messages);
    return {
      messages: messages.map(hitOf),
      nextPageToken: data.nextPageToken ?? undefined,
    };
  },
});

/** In base64 it must fit into one answer. */
const MAX_IMAGE_BYTES = 7_000_000;

const attachment = googleTool({
  name: 'gmail_channel_attachment',
  description: "Reads an image among a message's attachments.",
  input: z.object({
    messageId: gmailIdSchema,
    filename: z.string().min(1).max(300),
    occurrence: occurrenceSchema,
  }),
  isReadOnly: true,
  async run({ messageId, filename, occurrence }, { gmail }) {
    const found = await readMessage(gmail, messageId, 'full');
    // The name alone may not identify a part, since a message can carry several attachments with
    // the same name; `occurrence` goes along for that reason.
    const part = found?.payload && findPart(found.payload, filename, occurrence);
    if (!part) return { missing: true };
    // The type is worked out from the file name and the declared type together, and the answer
    // reports this result, not the declared type.
    const mimeType = fileTypeOf({ filename, mimeType: part.mimeType ?? '' });
    if (!mimeType.startsWith('image/')) return { notImage: true };
    // The stated size spares a needless download. It may be absent and then counts as 0, so the
    // real length is checked again once the bytes are there.
    if ((part.body?.size ?? 0) > MAX_IMAGE_BYTES) return { tooLarge: true };
    const bytes = await readPartBytes(gmail, messageId, part.body ?? {});
    if (bytes.length > MAX_IMAGE_BYTES) return { tooLarge: true };
    // Base64 writes 4 characters for 3 bytes: the largest image allowed, 7,000,000 bytes, becomes
    // 9,333,336 characters.
    return { mimeType, size: bytes.length, base64: bytes.toString('base64') };
  },
});

/** An address with a tag, such as `owner+room1@example.com`. */
const CHANNEL_ALIAS = /^[a-z\d._%-]+\+[a-z\d]+@[a-z\d.-]+\.[a-z]{2,}$/;

const inbound = googleTool({
  name: 'gmail_channel_inbound',
  description: 'Lists the mail that others sent to one plus-address since a point in time.',
  input: z.object({
    alias: z.string().max(254).regex(CHANNEL_ALIAS, 'Not a plus-address in lower case'),
    afterEpochSeconds: epochSecondsSchema,
    pageToken: pageTokenSchema.optional(),
  }),
  isReadOnly: true,
  async run({ alias, afterEpochSeconds, pageToken }, { gmail }) {
    // The alias pattern admits no space, quotation mark or brace, so the address stays a single
    // term. In Gmail's search the braces below mean that one of the four fields is enough, while
    // the sender and time conditions must hold too.
    const addressed = ['to', 'cc', 'bcc', 'deliveredto'].map((field) => term(field, alias)).join(' ');
    const { data } = await gmail.users.messages.list({
      ...ME,
      q: `{${addressed}} -from:me after:${afterEpochSeconds}`,
      maxResults: 100,
      pageToken,
    });
    const messages = await readFound(gmail, data.messages);
    return {
      messages: messages.map(hitOf),
      nextPageToken: data.nextPageToken ?? undefined,
    };
  },
});

export const channelTools = [message, search, attachment, inbound];
