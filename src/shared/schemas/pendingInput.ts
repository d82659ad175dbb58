import { z } from 'zod';

/** The question that a run waits for, as a reloaded window shows it again. */
export const PendingInputSchema = z.object({
  /** What an answer must name. */
  inputId: z.string().min(1),
  panelType: z.string().min(1),
  props: z.record(z.string(), z.unknown()).default({}),
});
export type PendingInput = z.infer<typeof PendingInputSchema>;
