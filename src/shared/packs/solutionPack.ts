import { z } from 'zod';
import { AuthoringRequirementsSchema } from '../schemas/authoringRequirements.ts';
import { PlaybookParamSchema } from '../schemas/playbookParam.ts';
import { SemanticPlanSchema } from '../schemas/semanticPlan.ts';
import { SkillCategorySchema } from '../schemas/skill.ts';
import { SuccessCriterionSchema } from '../schemas/successCriterion.ts';

// A template's name is its identity in a workspace: under another name it is installed a second time.
const name = z.string().min(1);
const texts = z.array(z.string());
const index = z.int().nonnegative();

export const SolutionAgentSchema = z.object({
  name,
  role: z.string(),
  description: z.string(),
  /** Ids of integrations, not names of tools: see `toAgentToolWhitelist`. */
  tools: texts.default([]),
  riskTolerance: z.enum(['low', 'medium', 'high']),
});

export const SolutionPlaybookSchema = z.object({
  name,
  description: z.string(),
  category: z.string(),
  /** What the agent follows as long as the seed plan has not compiled. */
  instructions: z.string(),
  requiredTools: texts.default([]),
  /** Into the pack's agents; where it finds none, the first one runs the playbook. */
  defaultAgentIndex: index.optional(),
  trigger: z
    .object({ type: z.literal('schedule'), schedule: z.string(), timezone: z.string(), enabled: z.boolean() })
    .optional(),
  inputs: z.array(PlaybookParamSchema).optional(),
  successCriteria: z.array(SuccessCriterionSchema).optional(),
  /** The playbook that the pack starts with. */
  isLanding: z.boolean().optional(),
  /** The seed plan: compiled only when both are there. */
  semanticPlan: SemanticPlanSchema.optional(),
  requirements: AuthoringRequirementsSchema.optional(),
});
export type SolutionPlaybook = z.infer<typeof SolutionPlaybookSchema>;

export const SolutionGuidelineSchema = z.object({ name, rule: z.string() });

export const SolutionSkillSchema = z.object({
  name,
  description: z.string(),
  category: SkillCategorySchema,
  instructions: z.string(),
});

export const SolutionPlaybookSourceSchema = z.object({
  mcpId: z.string(),
  sourceTypeId: z.string(),
  label: z.string(),
  /** Into the pack's playbooks. */
  playbookIndices: z.array(index),
  /** A credential that the source needs and does not have by default. */
  missingCredentialField: z.string().optional(),
  /** Without the credential other sources stand in, and the pack runs all the same. */
  isOptional: z.boolean().optional(),
});

export const PackSetupInputSchema = z.object({
  /** The answer fills the input of this name in every playbook of the pack. */
  inputName: name,
  label: z.string(),
  question: z.string(),
  placeholder: z.string(),
  saveLabel: z.string(),
  /** Absent: free text. */
  format: z.literal('ticker_list').optional(),
});

const PackCardSchema = z.object({ name, tagline: z.string(), description: z.string() });
export type PackCard = z.infer<typeof PackCardSchema>;

/** A ready-made program that the owner adds to a workspace in one step. */
export const SolutionPackSchema = PackCardSchema.extend({
  /** Stored with every installation: never rename one. */
  id: z.string().regex(/^[a-z\d]+(?:-[a-z\d]+)*$/),
  icon: z.string(),
  category: z.string(),
  /** Ids of the integrations that installing connects. */
  recommendedConnections: texts.default([]),
  missionKeywords: texts.optional(),
  prerequisites: texts.default([]),
  /** Not ready for owners. Whoever lists packs leaves it out. */
  hidden: z.boolean().optional(),
  /** Packs that are always installed together with this one. */
  bundleWith: texts.optional(),
  /** The pack on whose card this one is shown. */
  listedWith: z.string().optional(),
  /** How the card reads that stands for the whole bundle. */
  card: PackCardSchema.optional(),
  agents: z.array(SolutionAgentSchema).default([]),
  playbooks: z.array(SolutionPlaybookSchema).default([]),
  guidelines: z.array(SolutionGuidelineSchema).default([]),
  skills: z.array(SolutionSkillSchema).default([]),
  playbookSources: z.array(SolutionPlaybookSourceSchema).default([]),
  setupInputs: z.array(PackSetupInputSchema).optional(),
});
export type SolutionPack = z.infer<typeof SolutionPackSchema>;
