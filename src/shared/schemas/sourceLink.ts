import { z } from 'zod';

const GmailThreadRefSchema = z.object({
  kind: z.literal('gmail'),
  threadId: z.string().min(1),
  messageId: z.string().optional(),
});

const SlackThreadRefSchema = z.object({
  kind: z.literal('slack'),
  channelId: z.string().min(1),
  /** The message's timestamp, which is its identity in the channel. */
  ts: z.string().min(1),
  /** The timestamp of the thread's first message. */
  threadTs: z.string().optional(),
});

export const ThreadRefSchema = z.discriminatedUnion('kind', [GmailThreadRefSchema, SlackThreadRefSchema]);
export type ThreadRef = z.infer<typeof ThreadRefSchema>;

const linkFields = {
  url: z.string().startsWith('https://'),
  label: z.string().min(1),
  /** Whether the message came to the owner or was sent for them. */
  direction: z.enum(['inbound', 'outbound']),
};

/** Points from a run's output or a card to the one conversation that it came from. */
export const SourceLinkSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('gmail'), ...linkFields, threadRef: GmailThreadRefSchema }),
  z.object({ kind: z.literal('slack'), ...linkFields, threadRef: SlackThreadRefSchema }),
]);
export type SourceLink = z.infer<typeof SourceLinkSchema>;

export const isThreadRef = (value: unknown): value is ThreadRef => ThreadRefSchema.safeParse(value).success;
export const isSourceLink = (value: unknown): value is SourceLink =>
  SourceLinkSchema.safeParse(value).success;
