/*
 * Turns steps that are already bound to tools into a validated plan and gathers its problems in
 * one list. Dependencies are completed and definitions pinned before the plan is built and parsed;
 * the invariants, the repair ladder and the wiring comparison then work on the parsed plan. Errors
 * keep a fixed order: prior ones, those about dependencies, then those of the invariants. Demotion
 * and suppression only change or mark entries, and none is removed. The steps passed in are copied
 * where they change.
 */
import type { z } from 'zod';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { makeError } from '../compileErrors.ts';
import type { ToolCatalog } from '../context/toolCatalog.ts';
import { DERIVATIVE_CODES, PRIMARY_CODES } from '../rules/errorRules.ts';
import { definitionForStep } from '../stepDefinitions.ts';
import { indexById, stepsById, type InvariantContext } from './invariantContext.ts';
import { runRepairLadder, type ShapeRepair } from './repairLadder.ts';
import { runInvariants } from './runInvariants.ts';
import { compareBinderWiring, type WiringParityReport } from './wiringParity.ts';

/** The binder of managed stages pins those itself. */
const STAGE_PIN_PREFIXES = ['rfp-proposal:', 'rfp-conversation:'];

export interface PostBindInput {
  /** In the order in which they run. */
  steps: readonly PhysicalStep[];
  /** The whole plan around these steps; it is validated afterwards. */
  buildPlan: (steps: PhysicalStep[]) => unknown;
  /**
   * Called once with the parsed plan, and not at all if parsing fails. The pipeline adds the plan
   * to the result itself.
   */
  invariantContext: (plan: PhysicalPlan) => Omit<InvariantContext, 'physicalPlan'>;
  /** Without them nothing is pinned, repaired or compared. */
  availableTools?: ToolCatalog | undefined;
  /**
   * They head the list of errors and can explain others or be explained by them, but they are not
   * demoted.
   */
  priorErrors?: readonly CompilationError[] | undefined;
  /**
   * Has an effect only together with availableTools.
   */
  compareWiring?: boolean | undefined;
}

export type PostBindResult =
  | { ok: false; parseError: z.ZodError; errors: CompilationError[] }
  | {
      /**
       * On this side parsing succeeded, but the errors may still hold some that block.
       */
      ok: true;
      physicalPlan: PhysicalPlan;
      errors: CompilationError[];
      /**
       * Those counted here are still in the errors, so the two numbers must not be added up.
       */
      suppressedCount: number;
      repairs: ShapeRepair[];
      repairQuestions: CompileQuestion[];
      wiringParity?: WiringParityReport;
    };

/** Makes a validated plan of bound steps and lists its problems. The caller decides which of them block. */
export function runPostBindPipeline(input: PostBindInput): PostBindResult {
  const { availableTools, priorErrors = [] } = input;
  const reconciled = reconcileDependencies(input.steps);
  const early = [...priorErrors, ...reconciled.errors];
  // Pinning comes before parsing, so the schema also checks the pins and the parsed plan carries
  // them.
  const steps = reconciled.steps.map((step) => (availableTools ? pinDefinition(step, availableTools) : step));

  const parsed = PhysicalPlanSchema.safeParse(input.buildPlan(steps));
  if (!parsed.success) return { ok: false, parseError: parsed.error, errors: early };
  const plan = parsed.data;

  const found = runInvariants({ ...input.invariantContext(plan), physicalPlan: plan });
  // Suppression needs the complete list: an unresolved tool found by the invariants can explain a
  // prior error about an unwired input of the same step.
  const { errors, suppressedCount } = suppressDerivativeErrors([
    ...early,
    ...applyContextualDemotions(plan, found),
  ]);
  // The ladder receives the errors with their suppression marks already set.
  const ladder = availableTools && runRepairLadder({ plan, availableTools, errors });
  return {
    ok: true,
    physicalPlan: plan,
    errors,
    suppressedCount,
    repairs: ladder?.repairs ?? [],
    repairQuestions: ladder?.questions ?? [],
    ...(input.compareWiring &&
      availableTools && { wiringParity: compareBinderWiring({ plan, availableTools }) }),
  };
}

/** Makes the source of every wire a prerequisite. One that cannot hold is reported, and stays. */
export function reconcileDependencies(steps: readonly PhysicalStep[]): {
  steps: PhysicalStep[];
  errors: CompilationError[];
} {
  const indexes = indexById(steps);
  // An unknown id ranks behind every step, so it sorts last; several of them keep their order,
  // because the sort is stable.
  const rank = (id: string) => indexes.get(id) ?? steps.length;
  const errors: CompilationError[] = [];
  const reconciled = steps.map(({ dependsOn = [], ...step }, index) => {
    // A wire without a source step gives an empty array here, which flatMap drops.
    const wired = (step.inputSources ?? []).flatMap(({ fromStepId }) => fromStepId || []);
    // An id that is both declared and wired counts once, and so is reported at most once.
    const union = [...new Set([...dependsOn, ...wired])];
    errors.push(...union.flatMap((id) => dependencyError(step.id, index, id, indexes.get(id)) ?? []));
    return union.length === 0 ? step : { ...step, dependsOn: union.toSorted((a, b) => rank(a) - rank(b)) };
  });
  return { steps: reconciled, errors };
}

function dependencyError(
  stepId: string,
  index: number,
  fromStepId: string,
  fromIndex: number | undefined,
): CompilationError | undefined {
  if (fromIndex === undefined) {
    const message = `Step ${stepId} depends on "${fromStepId}", which is not a step in this plan.`;
    return makeError('dependency_unresolved', message, { stepId, fromStepId });
  }
  // For the step at index 2, a source at 1 is fine, 2 is the step itself, and 3 would run too
  // late.
  if (fromIndex < index) return undefined;
  const what = fromIndex === index ? 'itself' : `"${fromStepId}" at index ${fromIndex}`;
  const message = `Step ${stepId} (index ${index}) depends on ${what} — a dependency must resolve to an earlier step.`;
  return makeError('dependency_forward_reference', message, { stepId, fromStepId });
}

/**
 * A step for which no definition is found keeps the pin it came with, if it had one.
 */
function pinDefinition(step: PhysicalStep, availableTools: ToolCatalog): PhysicalStep {
  if (STAGE_PIN_PREFIXES.some((prefix) => step.definitionRef?.definitionId.startsWith(prefix))) return step;
  const definition = definitionForStep(step, availableTools);
  if (!definition) return step;
  const { definitionId, version, contractHash } = definition;
  return { ...step, definitionRef: { definitionId, version, contractHash } };
}

/** An agent can often do a judgment step with another tool, so its missing one only warns. */
export function applyContextualDemotions(
  plan: PhysicalPlan,
  errors: readonly CompilationError[],
): CompilationError[] {
  // Only an unresolved tool is demoted, and only if its step is in the plan as a judgment step.
  // The copy keeps its errorId, so marks that refer to it still hold.
  const byId = stepsById(plan.steps);
  return errors.map((error) =>
    error.code === 'tool_unresolved' && error.stepId && byId.get(error.stepId)?.stepType === 'judgment'
      ? { ...error, severity: 'advisory', overridable: false }
      : error,
  );
}

/** Marks the errors that only follow from another one of the same step. They stay in the list. */
export function suppressDerivativeErrors(errors: readonly CompilationError[]): {
  errors: CompilationError[];
  suppressedCount: number;
} {
  // Errors without a step are left out; otherwise two of them would count as the same step, both
  // ids being undefined.
  const primaries = errors.filter(({ code, stepId }) => stepId && PRIMARY_CODES.has(code));
  let suppressedCount = 0;
  const marked = errors.map((error) => {
    // Where a step has several primary errors, the first in the list is named as the cause.
    const primary = primaries.find(({ stepId }) => stepId === error.stepId);
    if (!primary || !DERIVATIVE_CODES.has(error.code)) return error;
    suppressedCount++;
    return { ...error, suppressedBy: primary.errorId };
  });
  return { errors: marked, suppressedCount };
}
