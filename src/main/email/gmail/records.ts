import { z } from 'zod';
import { withOccurrences } from '#main/lib/index.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';

// What the Gmail tools answer. Other fields are dropped.

const historyId = z.string().regex(/^\d+$/);
const labels = z.array(z.string());

export const profileSchema = z.object({ account: emailAddressSchema, historyId });
export type GmailProfile = z.infer<typeof profileSchema>;

export const receiptSchema = z.object({ id: z.string().min(1), threadId: z.string().min(1) });
export type GmailReceipt = z.infer<typeof receiptSchema>;

export const historyPageSchema = z.object({
  /** The cursor is older than what Gmail remembers. */
  expired: z.boolean().optional(),
  historyId: historyId.optional(),
  nextPageToken: z.string().optional(),
  messages: z.array(receiptSchema.extend({ labels })).optional(),
  threadIds: z.array(z.string()).optional(),
});

export const messageSchema = receiptSchema.extend({
  /** In ms, as text. */
  internalDate: z.string(),
  headers: z.array(z.object({ name: z.string(), value: z.string() })),
  labels,
  /** Empty when only the headers were read. */
  body: z.string(),
});
export type ChannelMessage = z.infer<typeof messageSchema>;

export const attachmentsSchema = z
  .array(z.object({ filename: z.string(), mimeType: z.string(), size: z.number() }))
  .default([])
  .transform((files) => withOccurrences(files));
/** Its `filename` and `occurrence` together name it within its message. */
export type GmailAttachment = z.infer<typeof attachmentsSchema>[number];

export const pilotMessageSchema = messageSchema.extend({ attachments: attachmentsSchema });
export type PilotMessage = z.infer<typeof pilotMessageSchema>;

const hitSchema = receiptSchema.extend({ internalDate: z.string(), labels });
export type GmailHit = z.infer<typeof hitSchema>;

/** The newest hit comes first. */
export const hitPageSchema = z.object({ messages: z.array(hitSchema), nextPageToken: z.string().optional() });

export type AttachmentImage =
  | { mimeType: string; size: number; base64: string }
  | { unavailable: 'too_large' | 'not_image' | 'missing' };

export const attachmentImageSchema = z
  .object({
    missing: z.boolean(),
    notImage: z.boolean(),
    tooLarge: z.boolean(),
    mimeType: z.string(),
    size: z.number(),
    base64: z.string(),
  })
  .partial()
  .transform(({ missing, notImage, tooLarge, mimeType, size = 0, base64 }): AttachmentImage => {
    if (tooLarge) return { unavailable: 'too_large' };
    if (notImage) return { unavailable: 'not_image' };
    return missing || !base64 || !mimeType ? { unavailable: 'missing' } : { mimeType, size, base64 };
  });

/** The text of an attachment or a link. */
export interface TextReading {
  text: string;
  /** False when this is only its beginning. Whoever passes the text on has to say so. */
  complete: boolean;
}
