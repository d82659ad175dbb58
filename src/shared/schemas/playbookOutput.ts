import { z } from 'zod';
import type { OutputDestination } from './sessionRequirements.ts';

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

/** What the agent of a run is told of the place that the owner chose. Nothing where the result stays in the run. */
export const FINAL_DESTINATIONS: Partial<
  Record<OutputDestination['kind'], PlaybookFinalOutput['destination']>
> = {
  workspace_folder: 'workspace',
  slack_channel: 'slack',
  email_recipient: 'email',
  feed: 'feed',
};
