import { z } from 'zod';

/** One value that a playbook declares it will hand back. */
export const PlaybookOutputDefSchema = z.object({
  name: z.string(),
  type: z.enum(['text', 'artifact', 'url', 'json']),
  label: z.string(),
});
export type PlaybookOutputDef = z.infer<typeof PlaybookOutputDefSchema>;

/** What a playbook finally produces, and where that goes. */
export const PlaybookFinalOutputSchema = z.object({
  format: z.enum(['prose', 'table', 'bullets', 'json', 'slides', 'custom']).optional(),
  /** `feed` posts the result as a card of the Home feed. */
  destination: z.enum(['workspace', 'slack', 'email', 'feed']).optional(),
  description: z.string().optional(),
});
export type PlaybookFinalOutput = z.infer<typeof PlaybookFinalOutputSchema>;
