import { z } from 'zod';
import { ContentFormatSchema } from '../documents/schema.ts';
import { ActivationModeSchema, GuidelineGenerateStreamInputSchema } from './guideline.ts';

export const SKILL_CATEGORIES = [
  'general',
  'writing',
  'analysis',
  'coding',
  'research',
  'communication',
  'data',
  'custom',
] as const;
export const SkillCategorySchema = z.enum(SKILL_CATEGORIES);

export const SkillLinkedResourceSchema = z.object({
  type: z.enum(['context_file', 'artifact']),
  id: z.string(),
});

/**
 * A package of instructions that agents are given when it fits their task. No field has a default here, so that
 * an update changes only what it names.
 */
export const SkillSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  /** In kebab-case; what a task is matched against. */
  name: z.string(),
  description: z.string(),
  category: SkillCategorySchema,
  /** The JSON of a block document, or markdown: `instructionsFormat` says which. */
  instructions: z.string(),
  linkedResources: z.array(SkillLinkedResourceSchema).nullable(),
  activationMode: ActivationModeSchema,
  active: z.boolean(),
  status: z.enum(['active', 'draft', 'archived']),
  usageCount: z.number(),
  createdAt: z.string(),
  lastModified: z.string(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
  instructionsFormat: ContentFormatSchema.nullish(),
  /** The markdown that a skill of the catalog was installed with. */
  instructionsOriginal: z.string().nullish(),
  instructionsMigrationError: z.string().nullish(),
  source: z.string().nullish(),
  sourceUrl: z.string().nullish(),
  /** The entry of the catalog. */
  sourceSkillId: z.string().nullish(),
  sourceRevision: z.string().nullish(),
});
export type Skill = z.infer<typeof SkillSchema>;

const setBySystem = {
  createdAt: true,
  lastModified: true,
  createdBySessionId: true,
  createdByRunId: true,
  usageCount: true,
  instructionsFormat: true,
  instructionsOriginal: true,
  instructionsMigrationError: true,
  source: true,
  sourceUrl: true,
  sourceSkillId: true,
  sourceRevision: true,
} as const;

export const SkillCreateSchema = SkillSchema.omit({ ...setBySystem, id: true })
  .partial()
  .required({ workspaceId: true, name: true });
export type SkillCreate = z.infer<typeof SkillCreateSchema>;

export const SkillUpdateSchema = SkillSchema.omit(setBySystem).partial().required({ id: true });
export type SkillUpdate = z.infer<typeof SkillUpdateSchema>;

export const SkillGenerateStreamInputSchema = GuidelineGenerateStreamInputSchema;

/** What a model first designs of a skill. */
export const SkillProfileSchema = z.object({
  name: z.string(),
  description: z.string(),
  category: SkillCategorySchema.default('general'),
  activationMode: ActivationModeSchema.default('when_relevant'),
});
export type SkillProfile = z.infer<typeof SkillProfileSchema>;

/** What it then writes for that profile, in markdown. */
export const SkillInstructionsSchema = z.object({ instructions: z.string() });
