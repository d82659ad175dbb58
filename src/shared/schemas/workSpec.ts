import { z } from 'zod';
import { WesVersionSchema } from './planVocabulary.ts';
import { PlaybookFinalOutputSchema } from './playbookOutput.ts';

/** What the owner wants of a piece of work, how it is judged, and what it may and may not do. */
export const WorkSpecSchema = z.object({
  wesVersion: WesVersionSchema,
  id: z.string(),
  createdAt: z.string(),
  intent: z.object({
    wesVersion: WesVersionSchema,
    /** In the owner's own words. */
    raw: z.string(),
    objective: z.string(),
    capturedAt: z.string(),
    source: z.string(),
    sessionId: z.string().optional(),
    runId: z.string().optional(),
    domainHint: z.string().optional(),
  }),
  successCriteria: z.array(
    z.object({ pattern: z.string(), label: z.string().optional(), blocking: z.boolean() }),
  ),
  context: z.object({
    entities: z.array(
      z.object({
        name: z.string(),
        type: z.string().optional(),
        resolvedId: z.string().optional(),
        value: z.unknown().optional(),
      }),
    ),
    runInputs: z.record(z.string(), z.unknown()),
  }),
  constraints: z.object({
    allowExternalSend: z.boolean().default(false),
    allowDestructive: z.boolean().default(false),
    /** Action types. */
    requireHumanApproval: z.array(z.string()).default([]),
    /** Names of tools. */
    forbid: z.array(z.string()).default([]),
  }),
  outputContract: PlaybookFinalOutputSchema.optional(),
});
export type WorkSpec = z.infer<typeof WorkSpecSchema>;
