import { z } from 'zod';

/** Every mail service has this tool, by which Tavrin sees that an answer it holds ready is no longer wanted. */
export const WRITTEN_SINCE = {
  name: 'mail_written_since',
  description: 'Says to whom the owner has written in the conversation of a message since a time.',
  input: z.object({
    messageId: z
      .string()
      .min(1)
      .describe(
        'Its id, or its Message-ID header for the copy that came here: then only what was written after it counts',
      ),
    since: z.iso.datetime(),
  }),
  isReadOnly: true,
} as const;

/** A stranger wrote it, and it becomes part of a search. */
export const isMessageIdHeader = (id: string): boolean => /^<[^<>\s"]+>$/.test(id);

export interface WrittenSince {
  to: string[];
  /** By which this mailbox knows the message, and by which every other does. Missing where it has no copy of it. */
  id?: string | undefined;
  header?: string | undefined;
}
