/*
 * Turns the steps of a session into a physical and a logical plan, along with the errors and
 * warnings found in them. The steps are first parsed into a plan, then wired and prefilled, then
 * reconciled by the post-bind pipeline, and judged on what comes out. Two stages can fail without
 * stopping the compile: each logs a warning and goes on with the plan from the stage before. Steps
 * that do not fit the plan schema at the start make it throw.
 */
import { createLogger } from '#main/log/index.ts';
import {
  applyContextualDemotions,
  propagateWiring,
  runInvariants,
  runInvariantWarnings,
  runMcpSchemaAdvisories,
  runPostBindPipeline,
  summarizeRisk,
  synthesizeLogicalPlan as logicalPlanOf,
  type InvariantContext,
  type Observations,
  type ToolCatalog,
} from '#main/plans/index.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { Advisory } from '#shared/schemas/compileDiagnostics.ts';
import type { LogicalPlan } from '#shared/schemas/logicalPlan.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { prefillFromGoal } from './prefillFromGoal.ts';
import { computeAffectedSlice, hashSteps } from './stepIdentity.ts';

const log = createLogger('step-subgraph-compile');

/**
 * The steps are only read. Changes made by wiring and prefilling appear in the plan of the result.
 */
export interface SubgraphCompileInput {
  steps: readonly PhysicalStep[];
  workSpec: WorkSpec;
  /** Null: the whole plan. */
  changedStepId: string | null;
  availableTools: ToolCatalog;
  availableMcpToolNames?: ReadonlySet<string> | undefined;
  /** Handed through, so that the result stays tied to the steps that it was made from. */
  revisionAtStart: number;
  /** Carries the work spec's forbidden actions into the plan. */
  bindPlannerIntent?: boolean | undefined;
  playbookName?: string | undefined;
  observations?: Observations | undefined;
}

/**
 * Both plans come from the same final steps. They can differ from the input, so show or save these
 * and not the steps that were handed in.
 */
export interface SubgraphCompileResult {
  errors: CompilationError[];
  warnings: Advisory[];
  affectedStepIds: string[];
  physicalPlan: PhysicalPlan;
  logicalPlan: LogicalPlan;
  revisionAtStart: number;
}

type Intent = Pick<WorkSpec['intent'], 'sessionId' | 'runId'>;

/**
 * The session comes first, then the run: a session `chat` gives the plan id `authoring-plan-chat`.
 */
const originOf = (intent: Intent): string => intent.sessionId ?? intent.runId ?? 'session';

/** Unlike the binder's, it keeps its id from one compile to the next. */
export const synthesizeLogicalPlan = (steps: readonly PhysicalStep[], intent: Intent): LogicalPlan => ({
  ...logicalPlanOf(steps),
  id: `authoring-logical-${originOf(intent)}`,
});

/** Throws for steps that are none. */
export function synthesizePhysicalPlan(
  steps: readonly PhysicalStep[],
  intent: Intent,
  forbiddenActions: readonly string[] = [],
): PhysicalPlan {
  // The parse is what rejects malformed steps. The hash ties the plan to exactly these steps, and
  // must be made again whenever they change.
  return PhysicalPlanSchema.parse({
    wesVersion: WES_VERSION,
    id: `authoring-plan-${originOf(intent)}`,
    compiledFromHash: hashSteps(steps),
    outdated: false,
    steps,
    forbiddenActions,
    riskSummary: summarizeRisk(steps),
    estimatedDurationSeconds: 0,
    estimatedCostUsd: null,
    version: 1,
  });
}

function wireAndPrefill(plan: PhysicalPlan, input: SubgraphCompileInput): PhysicalPlan {
  const { workSpec, availableTools, observations, playbookName = '' } = input;
  try {
    // Wires come first, because prefilling leaves an input alone once a wire feeds it.
    const wired = propagateWiring(plan, availableTools, { observations }).plan;
    const context = { workSpec, runInputs: workSpec.context.runInputs, playbookName };
    const filled = prefillFromGoal(wired, context, availableTools).plan;
    // Filling has changed the steps, so the hash is taken anew and the plan is checked again
    // before anyone relies on it.
    return PhysicalPlanSchema.parse({ ...filled, compiledFromHash: hashSteps(filled.steps) });
  } catch (err) {
    log.warn({ err }, 'compileStepSubgraph: wiring/prefill failed; validating raw plan');
    // Gives up the wiring and the filling together, even if only the second failed. The raw plan
    // was parsed before, so it can still be judged.
    return plan;
  }
}

/** Makes a validated plan of a session's steps. What is wrong with them comes back as data. */
export function compileStepSubgraph(input: SubgraphCompileInput): SubgraphCompileResult {
  const { steps, workSpec, changedStepId, availableTools, availableMcpToolNames, observations } = input;
  const forbidden = input.bindPlannerIntent ? workSpec.constraints.forbid : [];
  // The first plan is built outside the `try` of `wireAndPrefill`, so its parse error reaches the
  // caller.
  const prepared = wireAndPrefill(synthesizePhysicalPlan(steps, workSpec.intent, forbidden), input);
  // Builds the logical plan from the very steps it is given, so that the checks never compare two
  // plans of different steps.
  const contextOf = (physicalPlan: PhysicalPlan) =>
    ({
      physicalPlan,
      logicalPlan: synthesizeLogicalPlan(physicalPlan.steps, workSpec.intent),
      workSpec,
      availableTools,
      availableMcpToolNames,
      observations,
    }) satisfies InvariantContext;

  const bound = runPostBindPipeline({
    steps: prepared.steps,
    // Only the steps are replaced. The id, the forbidden actions and the other fields stay those
    // of the prepared plan.
    buildPlan: (reconciled) => ({ ...prepared, steps: reconciled }),
    invariantContext: contextOf,
    availableTools,
  });
  if (!bound.ok) {
    log.warn(
      { err: bound.parseError },
      'compileStepSubgraph: post-bind parse failed; keeping pre-reconciliation plan',
    );
  }
  // From here on everything uses one plan: the reconciled one, or the prepared one if reconciling
  // failed.
  const context = contextOf(bound.ok ? bound.physicalPlan : prepared);
  // The pipeline brings its errors along when it succeeds. Otherwise the invariants are run here
  // on the prepared plan, so a failed parse does not hide what is wrong. The affected steps follow
  // the wires as they were handed in, and without a changed step every step counts.
  return {
    errors: bound.ok ? bound.errors : applyContextualDemotions(prepared, runInvariants(context)),
    warnings: [...runInvariantWarnings(context), ...runMcpSchemaAdvisories(context)],
    affectedStepIds: changedStepId ? computeAffectedSlice(steps, changedStepId) : steps.map(({ id }) => id),
    physicalPlan: context.physicalPlan,
    logicalPlan: context.logicalPlan,
    revisionAtStart: input.revisionAtStart,
  };
}
