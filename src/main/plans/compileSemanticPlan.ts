/*
 * Turns a semantic plan into a physical plan that can run, or into the errors and questions that
 * stand in its way. The binder for the archetype makes steps of the operations, the workflow graph
 * and saved answers complete them, and the post-bind pipeline validates the result. Each stage may
 * end the compile early, so their order decides which problem the owner hears of first. The outer
 * function gathers flags, tools, addresses and health from the workspace; the inner one works on
 * that context. One `decisions` array is passed along and ends up in whichever result is returned.
 */
import { z } from 'zod';
import { getAuthoringFlag } from '#main/lib/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PlanArchetype } from '#shared/schemas/planVocabulary.ts';
import type { FieldMapping, SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { convertUnwiredToQuestions, withSavedAnswers } from './assembly/ownerInputs.ts';
import { buildPhysicalPlan, buildWorkSpec, synthesizeLogicalPlan } from './assembly/semanticToWes.ts';
import { archetypeFitDecision, assessArchetypeFit } from './binding/archetypeFit.ts';
import type { Binder, CompileContext } from './binding/binder.ts';
import { findDroppedParts } from './binding/droppedParts.ts';
import { evidenceDocumentBinder } from './binding/evidenceDocumentBinder.ts';
import { recordPipelineBinder } from './binding/recordPipelineBinder.ts';
import { singleRecordBinder } from './binding/singleRecordBinder.ts';
import { makeError, makeFallbackError, type SUPPORTED_ARCHETYPES } from './compileErrors.ts';
import { getConnectionHealthSnapshot } from './context/connectionHealth.ts';
import { resolveSelfAddresses } from './context/recipients.ts';
import { buildAvailableToolCatalog } from './context/toolCatalog.ts';
import type { Observations } from './validation/invariantContext.ts';
import { runPostBindPipeline } from './validation/postBindPipeline.ts';
import { wiringParityDecision } from './validation/wiringParity.ts';
import {
  applyWorkflowGraphBindings,
  applyWorkflowStepContracts,
  prepareWorkflowGraph,
} from './workflowGraph.ts';

/**
 * A lookup may miss, which is how an unsupported archetype is noticed. The `satisfies` clause ties
 * the table to `SUPPORTED_ARCHETYPES`: an archetype listed there without a binder here does not
 * type-check, nor does the reverse.
 */
const BINDERS: Partial<Record<PlanArchetype, Binder>> = {
  record_pipeline: recordPipelineBinder,
  fanout_aggregate: recordPipelineBinder,
  monitoring_watcher: recordPipelineBinder,
  single_call_delivery: singleRecordBinder,
  document_update: singleRecordBinder,
  human_approval: singleRecordBinder,
  evidence_document: evidenceDocumentBinder,
} satisfies Record<(typeof SUPPORTED_ARCHETYPES)[number], Binder>;

export interface CompileOptions {
  workspaceId: string;
  /** Left out, the workspace's flag decides. */
  strict?: boolean | undefined;
  /** What test runs saw the steps produce. Only used where the workspace's flags allow it. */
  observations?: Observations | undefined;
}

/**
 * Makes a runnable plan of the planner's operations, with its problems as data. Throws only on an edited
 * graph that cannot hold and on a managed stage that is not named, with a message for the owner.
 */
export function compileSemanticPlan(
  plan: SemanticPlan,
  requirements: AuthoringRequirements,
  savedFieldMappings: readonly FieldMapping[],
  { workspaceId, strict, observations }: CompileOptions,
): SemanticCompileResult {
  // Both flags must be on. Without observations the flags are not read at all.
  const isGrounded =
    observations &&
    getAuthoringFlag(workspaceId, 'authoring.grounded_compile') &&
    getAuthoringFlag(workspaceId, 'authoring.grounded_rebind');
  // `??` lets an explicit `strict: false` win over a flag that is on.
  return compileInContext(plan, requirements, savedFieldMappings, {
    ...buildAvailableToolCatalog(),
    selfAddresses: resolveSelfAddresses(workspaceId),
    strict: strict ?? getAuthoringFlag(workspaceId, 'authoring.compiler_strict'),
    health: getConnectionHealthSnapshot(workspaceId),
    observations: isGrounded ? observations : undefined,
  });
}

/** The compile itself, which reads nothing but its arguments. */
export function compileInContext(
  plan: SemanticPlan,
  requirements: AuthoringRequirements,
  savedFieldMappings: readonly FieldMapping[],
  context: CompileContext,
): SemanticCompileResult {
  const { availableTools, availableMcpToolNames, observations } = context;
  // Binders work on this prepared plan, while the graph's own bindings are later applied from the
  // original `plan`.
  const { bindingPlan } = prepareWorkflowGraph(plan);
  const decisions = [archetypeFitDecision(assessArchetypeFit(plan, requirements))];
  // Holds the `decisions` array itself, not a copy, so entries pushed further down still reach the
  // result. Replacing the array instead of pushing to it would lose them.
  const always = { decisions, fieldMappings: [...savedFieldMappings] };
  const blocked = (...errors: CompilationError[]): SemanticCompileResult => ({
    status: 'blocked',
    errors,
    questions: [],
    ...always,
  });
  const noPlan = (message: string) => makeError('compile_llm_failed', message);

  const binder = BINDERS[plan.archetype];
  if (!binder) return blocked(makeFallbackError(plan.archetype));
  // Has to come before binding, since dependencies and questions name operations by id. Ids a, a,
  // b make a set of 2 for 3 operations and block.
  if (new Set(plan.operations.map(({ id }) => id)).size < plan.operations.length) {
    return blocked(noPlan('Step IDs must be unique.'));
  }
  const binding = binder.bind(bindingPlan, requirements, context);
  const { steps } = binding;
  decisions.push(...binding.decisions);
  const withoutPlan = (asked: CompileQuestion[]): SemanticCompileResult => ({
    status: 'needs_input',
    errors: [],
    questions: asked,
    ...always,
  });
  // Asked before the check for empty steps: a binder that needs an answer first may have made no
  // steps, and the owner should see its question rather than a blocked plan.
  if (binding.questions.length > 0) return withoutPlan(binding.questions);
  if (steps.length === 0)
    return blocked(noPlan('The plan has no step to run. Add what the playbook should do.'));

  // Both calls work on `steps` in place and their return values are not used, so they must run
  // before the steps are copied into the pipeline below.
  applyWorkflowGraphBindings(plan, steps, decisions);
  applyWorkflowStepContracts(plan, requirements, steps, availableTools);
  // Saved answers go in before validation; otherwise an input that the owner has already answered
  // would be reported as unwired and asked for again.
  const validated = runPostBindPipeline({
    steps: steps.map((step) => withSavedAnswers(step, availableTools, savedFieldMappings)),
    // A callback, because the pipeline decides which steps the plan is built from. The invariant
    // context is likewise derived from the plan it is handed.
    buildPlan: (pinned) => buildPhysicalPlan(pinned, plan),
    invariantContext: (physicalPlan) => ({
      logicalPlan: synthesizeLogicalPlan(physicalPlan.steps),
      workSpec: buildWorkSpec(plan, requirements),
      availableTools,
      availableMcpToolNames,
      observations,
      declaredFieldNames: new Set(requirements.entity?.fieldShape?.map(({ name }) => name)),
    }),
    availableTools,
    compareWiring: true,
  });
  // The result did not fit the plan's schema, so there is no plan to return. The specific errors
  // come first and the schema's complaint last.
  if (!validated.ok) {
    return blocked(
      ...validated.errors,
      noPlan(`The compiled plan is not valid: ${z.prettifyError(validated.parseError)}`),
    );
  }

  if (validated.wiringParity) decisions.push(wiringParityDecision(validated.wiringParity));
  // Errors about inputs that the owner can supply leave the list here and return as questions.
  // Whether the plan is blocked must therefore be judged afterwards, on the errors that remain.
  const { errors, questions } = convertUnwiredToQuestions(
    validated.errors,
    availableTools,
    savedFieldMappings,
  );
  questions.push(...validated.repairQuestions);
  const isBlocked = errors.some(({ severity }) => severity === 'hard');
  // A blocked plan has graver problems than a part left out, so the search is skipped for it.
  const dropped = isBlocked
    ? []
    : findDroppedParts(bindingPlan.operations, requirements, steps, availableTools);
  // These questions go out alone, without the plan and without the errors and questions gathered
  // so far.
  if (dropped.length > 0) return withoutPlan(dropped);
  // A question outranks a hard error: with one of each the status is 'needs_input', and the error
  // is still listed. Errors that are not hard leave the status at 'compiled'; weighing them is up
  // to the reader of the result.
  const status = questions.length > 0 ? 'needs_input' : isBlocked ? 'blocked' : 'compiled';
  return { status, physicalPlan: validated.physicalPlan, errors, questions, ...always };
}
