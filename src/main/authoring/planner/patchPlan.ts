/*
 * Stands between the planner's tools and the stored plan: it loads and checks a session before a
 * tool's work, and saves and compiles the plan that the work produced. A tool wrapped in
 * `onStoredPlan` gets a `PatchContext`, builds a changed plan from it, and can hand both to
 * `persistAndRecompile`.
 */
import { createLogger } from '#main/log/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { setSemanticPlan } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { cascadeDownstreamOfOp } from '../steps/stepEdits.ts';
import { refusal, reportCompile, sessionIdOf, unlessClosed } from './toolAnswers.ts';

const log = createLogger('planner-tools');

export interface PatchContext {
  sessionId: string;
  workspaceId: string;
  plan: SemanticPlan;
  requirements: AuthoringRequirements;
}

/**
 * Gives either a refusal or a context marked `ok: true`, and that flag is what the caller branches
 * on. A plan without operations counts as no plan.
 */
function loadSemanticPatchContext(context: ToolExecutionContext, toolName: string) {
  const sessionId = sessionIdOf(context);
  if (!sessionId) return refusal(`${toolName} requires an active authoring session`);
  const { semanticPlan: plan, requirements, workspaceId } = getById(sessionId);
  if (!plan?.operations.length) {
    return refusal('No semantic plan stored on this session. Call propose_semantic_plan first.');
  }
  if (!requirements)
    return refusal('No requirements stored on this session. Call propose_semantic_plan first.');
  return {
    ok: true as const,
    sessionId,
    workspaceId,
    plan,
    requirements: compilerRequirementsOf(requirements),
  };
}

/** The `run` of a tool that works on the stored plan. */
export const onStoredPlan =
  <Input>(work: (context: PatchContext, input: Input) => unknown) =>
  async (input: Input, context: ToolExecutionContext) => {
    // A refusal becomes the tool's answer as it is, and `work` is not called.
    const loaded = loadSemanticPatchContext(context, context.toolCallName);
    return loaded.ok ? unlessClosed(() => work(loaded, input)) : loaded;
  };

export function persistAndRecompile(patch: {
  context: PatchContext;
  patchedPlan: SemanticPlan;
  verb: string;
  subject: string;
  /** A step whose readers must be tested again, even where they compile as before. */
  cascadeFromStepId?: string;
}) {
  const { context, patchedPlan, verb, subject, cascadeFromStepId } = patch;
  const { sessionId } = context;
  // Saving comes first, and the compile takes the plan that the save returned. `plan` must follow
  // the spread, since `context.plan` is still the plan from before the patch.
  const plan = setSemanticPlan(sessionId, patchedPlan);
  const outcome = runSemanticCompileAndMaterialize({ ...context, plan });
  try {
    // By now the plan is saved and compiled, so an error here is logged and the answer still
    // reports the compile.
    if (cascadeFromStepId && !outcome.pacedBlocked) cascadeDownstreamOfOp(sessionId, cascadeFromStepId);
  } catch (err) {
    log.warn({ err, sessionId }, 'cascade-demote after patch failed (non-fatal)');
  }
  return reportCompile(sessionId, `${verb} "${subject}"`, outcome);
}
