import { z } from 'zod';

/** Every mail service has this tool, by which Tavrin sees that an answer it holds ready is no longer wanted. */
export const WRITTEN_SINCE = {
  name: 'mail_written_since',
  description: 'Says to whom the owner has written in the conversation of a message since a time.',
  input: z.object({ messageId: z.string().min(1), since: z.iso.datetime() }),
  isReadOnly: true,
} as const;
