import { z } from 'zod';

const calendarInviteSchema = z.object({
  method: z.enum(['REQUEST', 'CANCEL', 'REPLY']),
  uid: z.string(),
  recurring: z.boolean(),
});

/** What can be said of a thread without judging its words. */
export const gmailFactsSchema = z.object({
  listUnsubscribe: z.boolean(),
  precedenceBulk: z.boolean(),
  autoSubmitted: z.boolean(),
  categories: z.array(z.string()),
  latestFromUser: z.boolean(),
  userRepliedAt: z.string().nullable(),
  latestInboundAt: z.string().nullable(),
  calendarInvite: calendarInviteSchema.nullable(),
  fromAddress: z.string().max(320).nullable(),
  fromName: z.string().max(200).nullable(),
});
export type GmailFacts = z.infer<typeof gmailFactsSchema>;

/** A thread as the owner saw it. It is compared with the thread again before anything is written. */
export const gmailSnapshotSchema = z.object({
  account: z.string(),
  threadId: z.string(),
  messageId: z.string(),
  version: z.string(),
  /** Missing in snapshots that were stored before it was kept. */
  contentVersion: z.string().optional(),
  /** Empty when the reply address needs the owner's eye. */
  recipient: z.string(),
  rfcMessageId: z.string(),
  subject: z.string(),
  date: z.string(),
  body: z.string(),
  attachments: z.array(z.object({ filename: z.string(), mimeType: z.string(), size: z.number() })),
  facts: gmailFactsSchema,
});
export type GmailSnapshot = z.infer<typeof gmailSnapshotSchema>;
