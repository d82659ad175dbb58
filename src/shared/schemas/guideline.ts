import { z } from 'zod';

/** `always` loads it on every task, `when_relevant` when the task matches. */
export const ActivationModeSchema = z.enum(['always', 'when_relevant']);

/** What a model is to draft, in the owner's words. */
export const GuidelineGenerateStreamInputSchema = z.object({
  intent: z.string().min(5).max(2000),
  workspaceId: z.string(),
});
export type DraftIntent = z.infer<typeof GuidelineGenerateStreamInputSchema>;

/** One standing rule. No field has a default here, so that an update changes only what it names. */
export const GuidelineSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  /** In kebab-case. */
  name: z.string(),
  /** Markdown. */
  rule: z.string(),
  active: z.boolean(),
  /** Ids of playbooks and agents. */
  appliesTo: z.array(z.string()),
  activationMode: ActivationModeSchema,
  createdAt: z.string(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
});
export type Guideline = z.infer<typeof GuidelineSchema>;

export const GuidelineCreateSchema = GuidelineSchema.omit({
  id: true,
  createdAt: true,
  createdBySessionId: true,
  createdByRunId: true,
}).partial({ active: true, appliesTo: true, activationMode: true });
export type GuidelineCreate = z.infer<typeof GuidelineCreateSchema>;

export const GuidelineUpdateSchema = GuidelineSchema.partial().required({ id: true });
export type GuidelineUpdate = z.infer<typeof GuidelineUpdateSchema>;

/** A guideline as a model drafts it. */
export const GuidelineDraftSchema = z.object({
  name: z.string(),
  rule: z.string(),
  activationMode: ActivationModeSchema.default('when_relevant'),
});
export type GuidelineDraft = z.infer<typeof GuidelineDraftSchema>;
