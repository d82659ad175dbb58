/*
 * Builds the records that surround a compiled plan: the work spec from the semantic plan and its
 * requirements, the physical plan from the bound steps, and a logical plan read back from those
 * steps. The functions are independent of one another, except that the physical plan takes its
 * risk summary from summarizeRisk. Ids are generated anew on each call, so two builds from equal
 * input are not equal.
 */
import { createHash } from 'node:crypto';
import { stableJson } from '#shared/canonicalJson.ts';
import { generateId } from '#shared/ids.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { LogicalPlan } from '#shared/schemas/logicalPlan.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { RiskLevel } from '#shared/schemas/toolContract.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';

/**
 * The order matters, as the first level found becomes the overall risk. Low is left out because it
 * is the fallback.
 */
const HIGHEST_RISK_FIRST: readonly RiskLevel[] = ['critical', 'high', 'medium'];
/**
 * A flat estimate whatever the tool: four steps give 120 seconds.
 */
const SECONDS_PER_STEP = 30;
const HASH_DIGITS = 16;
const MAX_NAME_CHARS = 80;
const MAX_GOAL_CHARS = 200;

/**
 * External sending is allowed exactly when the plan has a send_message operation. The requirements
 * name just the type of an entity, so it serves as the name too.
 */
export function buildWorkSpec(
  { objective, operations }: SemanticPlan,
  { entity }: AuthoringRequirements,
): WorkSpec {
  // Read once, so that the spec and its intent bear the same time.
  const now = new Date().toISOString();
  return {
    wesVersion: WES_VERSION,
    id: generateId(),
    createdAt: now,
    intent: { wesVersion: WES_VERSION, raw: objective, objective, capturedAt: now, source: 'playbook' },
    successCriteria: [],
    context: { entities: entity ? [{ name: entity.type, type: entity.type }] : [], runInputs: {} },
    constraints: {
      allowExternalSend: operations.some(({ type }) => type === 'send_message'),
      allowDestructive: false,
      requireHumanApproval: [],
      forbid: [],
    },
  };
}

/** The plan around bound steps, not yet validated and not approved. */
export function buildPhysicalPlan(steps: PhysicalStep[], plan: SemanticPlan): PhysicalPlan {
  // The hash covers the semantic plan and not the steps, so the same plan bound to other tools
  // keeps its compiledFromHash. Sixteen hex digits keep 64 bits of the digest.
  const hash = createHash('sha1').update(stableJson(plan)).digest('hex').slice(0, HASH_DIGITS);
  return {
    wesVersion: WES_VERSION,
    id: generateId(),
    compiledFromHash: `semantic-ir:${plan.version}:${hash}`,
    archetype: plan.archetype,
    steps,
    forbiddenActions: [],
    riskSummary: summarizeRisk(steps),
    estimatedDurationSeconds: steps.length * SECONDS_PER_STEP,
    estimatedCostUsd: null,
    version: 1,
    executionPolicy: {
      maxRetries: 1,
      allowPartialRerun: true,
      executor: plan.archetype === 'evidence_document' ? 'serial' : 'briefing',
    },
  };
}

/**
 * Dependencies that a step states win, even an empty list. Otherwise they come from its input
 * sources without repeats: sources a, a and b give a and b. Long goals are cut, to a shorter
 * length for the name than for the goal.
 */
export const synthesizeLogicalPlan = (steps: readonly PhysicalStep[]): LogicalPlan => ({
  wesVersion: WES_VERSION,
  id: `semantic-${generateId()}`,
  compiledAt: new Date().toISOString(),
  steps: steps.map(
    ({ id, goal, rationale, toolName, actionType, dependsOn, inputSources = [], optional }) => ({
      id,
      name: goal.slice(0, MAX_NAME_CHARS),
      goal: goal.slice(0, MAX_GOAL_CHARS),
      instructions: rationale,
      suggestedToolName: toolName,
      actionType,
      dependsOn: dependsOn ?? [...new Set(inputSources.map(({ fromStepId }) => fromStepId))],
      optional,
    }),
  ),
});

/**
 * Medium raises the overall level but is not listed: a medium and a high step give "high" with one
 * id. No steps at all give "low" and an empty list.
 */
export function summarizeRisk(steps: readonly PhysicalStep[]): PhysicalPlan['riskSummary'] {
  return {
    overall: HIGHEST_RISK_FIRST.find((level) => steps.some(({ riskLevel }) => riskLevel === level)) ?? 'low',
    highRiskSteps: steps.flatMap(({ id, riskLevel }) =>
      riskLevel === 'high' || riskLevel === 'critical' ? id : [],
    ),
  };
}
