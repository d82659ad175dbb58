import { z } from 'zod';
import { emailAddressSchema, headerValueSchema } from '../emailAddresses.ts';

/** Written into header lines and searches as it stands: no space, no line break, no quotation mark. */
const MESSAGE_ID = /^<[^\s\p{Cc}<>"]+@[^\s\p{Cc}<>"]+>$/u;
const messageIdSchema = z.string().max(998).regex(MESSAGE_ID, 'Not a Message-ID');
const rowIdSchema = z
  .string()
  .max(200)
  .regex(/^[\w.:-]+$/, 'Not an id');
const none = z.literal('');

const attachmentSchema = z.object({ filename: z.string(), data: z.base64() });

/** One message that goes out through an outbox. */
export const emailEnvelopeSchema = z.object({
  from: emailAddressSchema,
  fromName: headerValueSchema.optional(),
  to: emailAddressSchema,
  replyTo: emailAddressSchema.optional(),
  subject: headerValueSchema,
  body: z.string(),
  htmlBody: z.string().optional(),
  messageId: messageIdSchema,
  replyToMessageId: z.union([messageIdSchema, none]).optional(),
  threadId: z.string().optional(),
  channelId: z.union([rowIdSchema, none]).optional(),
  outboxId: z.union([rowIdSchema, none]).optional(),
  attachments: z.array(attachmentSchema).optional(),
});
export type EmailEnvelope = z.infer<typeof emailEnvelopeSchema>;

/** On all other mail that Tavrin sends. It stands in Sent under the owner's name, but the words are not theirs. */
export const SENT_BY_TAVRIN_HEADER = 'X-Tavrin-Sent';

export const outboxIdSchema = rowIdSchema;
