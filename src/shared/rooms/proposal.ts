/*
 * Sets the rules for a room on its way from a draft to a created program. A proposal names
 * teammates and fills gaps with defaults; the creation input takes ids of existing agents, new
 * colleagues and, optionally, a full operational plan. Goal, guardrail and plan rules come from
 * `operationalPlan.ts`, so both stages share those limits. Rules that span several fields stand as
 * refinements at the end of the creation input.
 */
import { z } from 'zod';
import { DEFAULT_WORKSPACE_ID } from '../workspace.ts';
import {
  CHARTER_GOAL_MAX,
  CHARTER_GUARDRAILS_MAX,
  programRoomOperationalPlanSchema,
} from './operationalPlan.ts';

/**
 * Each limit is at most that of the same field in the operational plan (a key has 60 against 100,
 * a label 100 against 200), so a drafted requirement never grows too long for a plan. Raising one
 * past the plan's limit would break that.
 */
export const REQUIREMENT_LIMITS = { key: 60, label: 100, integrationId: 100, rationale: 300 } as const;
/**
 * With 4 existing colleagues this makes 7 at most, within the 12 members that a plan's team may
 * have.
 */
export const MAX_NEW_COLLEAGUES = 3;
export const MAX_EXISTING_COLLEAGUES = 4;

const text = (max: number) => z.string().trim().max(max);
const filled = (max: number) => text(max).min(1);
const roomName = text(60).min(2);
const colleagueName = text(40).min(2);

/**
 * After the "#" come 2 to 24 characters, the first a letter or digit. "#ab" passes, "#a" and
 * "#-ab" do not. Capitals are refused, not lowered, but outer spaces are trimmed before the test.
 */
export const roomHandleSchema = z
  .string()
  .trim()
  .regex(/^#[a-z0-9][a-z0-9-]{1,23}$/, 'Handle must look like #kebab-name');

/**
 * A default steps in only for a field that is left out: a missing `integrationId` becomes null,
 * but a null `rationale` is an error.
 */
const proposedRequirement = {
  key: filled(REQUIREMENT_LIMITS.key),
  label: filled(REQUIREMENT_LIMITS.label),
  integrationId: text(REQUIREMENT_LIMITS.integrationId).nullable().default(null),
  rationale: text(REQUIREMENT_LIMITS.rationale).default(''),
};
/**
 * Write access has to be asked for explicitly. There is no `required` here, though the plan's
 * capability demands it, so whoever turns a draft into a plan must supply it.
 */
const proposedCapabilitySchema = z.object({
  ...proposedRequirement,
  access: z.enum(['read', 'write']).default('read'),
});
export type ProposedCapability = z.infer<typeof proposedCapabilitySchema>;

const proposedSourceSchema = z.object({ ...proposedRequirement, required: z.boolean().default(false) });
export type ProposedSource = z.infer<typeof proposedSourceSchema>;

/**
 * Teammates are referred to by name, where the plan uses keys. This schema does not compare the
 * name with the crew; only the plan checks its own reference.
 */
const proposedResponsibilitySchema = z.object({
  title: filled(100),
  purpose: filled(600),
  /** The name of a proposed or an existing teammate. */
  accountableAgent: filled(80),
  requiredCapabilities: z.array(proposedCapabilitySchema).max(10).default([]),
  sourceRequirements: z.array(proposedSourceSchema).max(6).default([]),
  cadence: z.object({ mode: z.enum(['manual', 'interval', 'event']), description: text(200) }),
  firstTask: filled(600),
  successEvidence: z.array(filled(240)).min(1).max(6),
});
export type ProposedResponsibility = z.infer<typeof proposedResponsibilitySchema>;

/** A room as it is drafted from the owner's words. Whatever passes here can be created. */
export const programRoomProposalSchema = z.object({
  name: roomName,
  roomHandle: roomHandleSchema,
  description: text(200),
  goalText: filled(CHARTER_GOAL_MAX),
  guardrailsText: text(CHARTER_GUARDRAILS_MAX).default(''),
  crew: z
    .array(
      z.object({
        name: colleagueName,
        role: filled(80),
        goal: filled(400),
        rationale: text(400).default(''),
      }),
    )
    .min(1)
    .max(MAX_NEW_COLLEAGUES),
  existingAgents: z.array(z.string().trim()).max(3).default([]),
  responsibilities: z.array(proposedResponsibilitySchema).min(1).max(8),
  criteriaGuideline: text(4000).default(''),
  firstWorkflowIntent: text(600).default(''),
});
export type ProgramRoomProposal = z.infer<typeof programRoomProposalSchema>;

/** How a room's first piece of work gets its data. */
export const programFirstRunSchema = z.object({
  originalIntent: text(4000),
  sourceMode: z.enum(['connected', 'provided']),
  sourceText: text(100_000),
  connectionId: z.string().optional(),
});
export type ProgramFirstRun = z.infer<typeof programFirstRunSchema>;

export const programRoomSetupStatusSchema = z.enum(['draft', 'activated']);

export const programRoomActivationResultSchema = z.object({ programId: z.string().min(1) });
export type ProgramRoomActivationResult = z.infer<typeof programRoomActivationResultSchema>;

/**
 * Only the name is needed: unlike in a proposal's crew, the role may be missing or blank and then
 * is "".
 */
const newColleagueSchema = z.object({ name: colleagueName, role: text(80).default('') });

/**
 * Two rules run over the whole input. The first wants somebody in the room: a new colleague, an
 * existing agent, or the single `persona`, which is enough even when both lists are empty. The
 * second turns the three setup fields into "is it missing?" flags and wants them all alike. All
 * given or all missing leaves one value in the set; an id and a plan without a revision give
 * false, true, false, so two values, and the input is refused.
 */
export const createCustomProgramInputSchema = z
  .object({
    workspaceId: z.string().default(DEFAULT_WORKSPACE_ID),
    name: roomName,
    roomHandle: roomHandleSchema,
    description: text(200).default(''),
    goalText: filled(CHARTER_GOAL_MAX),
    guardrailsText: text(CHARTER_GUARDRAILS_MAX).default(''),
    newColleagues: z.array(newColleagueSchema).max(MAX_NEW_COLLEAGUES).default([]),
    /** The older form of a single new colleague. */
    persona: newColleagueSchema.optional(),
    existingAgentIds: z.array(z.string()).max(MAX_EXISTING_COLLEAGUES).default([]),
    criteriaGuideline: text(4000).default(''),
    firstWorkflowIntent: text(600).default(''),
    firstRun: programFirstRunSchema.optional(),
    usesCompanyState: z.boolean().default(false),
    setupId: z.string().optional(),
    setupRevision: z.number().int().positive().optional(),
    operationalPlan: programRoomOperationalPlanSchema.optional(),
    /** `defer` creates the room now; its jobs wait until their accounts are connected. */
    readiness: z.enum(['require', 'defer']).default('require'),
  })
  .refine((input) => input.newColleagues.length + input.existingAgentIds.length > 0 || input.persona, {
    message: 'Add at least one colleague to the room',
    path: ['newColleagues'],
  })
  .refine(
    ({ setupId, setupRevision, operationalPlan }) =>
      new Set([setupId, setupRevision, operationalPlan].map((part) => part === undefined)).size === 1,
    { message: 'A setup, its revision and its plan are given together', path: ['setupId'] },
  );
/**
 * The type before parsing, so that callers may leave out fields with a default. Code that reads
 * the parsed result has them filled in.
 */
export type CreateCustomProgramInput = z.input<typeof createCustomProgramInputSchema>;
