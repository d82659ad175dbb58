import { z } from 'zod';
import { AuthoringRequirementsSchema } from './authoringRequirements.ts';

/** Written as `USUAL_TIME`, in 24 hours. */
const timeOfDay = z.string().optional();

/** When the work runs, as the owner chooses it. */
export const SessionCadenceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('manual') }),
  z.object({ kind: z.literal('daily'), timeOfDay }),
  /** 0 is Sunday. */
  z.object({ kind: z.literal('weekly'), dayOfWeek: z.int().min(0).max(6), timeOfDay }),
  z.object({ kind: z.literal('monthly'), dayOfMonth: z.int().min(1).max(31), timeOfDay }),
  z.object({ kind: z.literal('cron'), expression: z.string() }),
  /** Not chosen yet. */
  z.object({ kind: z.literal('skipped') }),
]);
export type SessionCadence = z.infer<typeof SessionCadenceSchema>;

/** Where a result goes. */
export const OutputDestinationSchema = z.object({
  kind: z.enum(['workspace_folder', 'slack_channel', 'email_recipient', 'feed', 'none', 'skipped']),
  /** The folder, channel or recipient. */
  target: z.string().optional(),
});
export type OutputDestination = z.infer<typeof OutputDestinationSchema>;

const SessionSourceSchema = z.object({
  label: z.string(),
  connectionId: z.string().optional(),
  webUrl: z.string().optional(),
  /** The owner set this source aside. */
  skipped: z.boolean().default(false),
});

const SessionInputSchema = z.object({
  name: z.string(),
  type: z.enum(['string', 'number', 'date', 'enum']),
  description: z.string().optional(),
  sampleValue: z.unknown().optional(),
  enumOptions: z.array(z.string()).optional(),
});

/** What the owner asked for, in the form that the authoring screen edits. */
export const SessionRequirementsSchema = z.object({
  /** The compiler's record behind these; keeps the identity of sources and inputs across edits. */
  semanticContext: AuthoringRequirementsSchema.optional(),
  cadence: SessionCadenceSchema,
  sources: z.array(SessionSourceSchema).default([]),
  outputShape: z.enum(['artifact', 'email', 'slack_message', 'file', 'none', 'skipped']),
  outputDestination: OutputDestinationSchema,
  /** Runs also post a card to the Home feed, wherever the result goes. */
  surfaceToPulse: z.boolean().default(true),
  constraints: z.array(z.string()).default([]),
  examples: z.array(z.string()).default([]),
  inputs: z.array(SessionInputSchema).default([]),
});
export type SessionRequirements = z.infer<typeof SessionRequirementsSchema>;
