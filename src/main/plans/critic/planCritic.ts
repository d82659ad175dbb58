/*
 * Reviews a playbook or a semantic plan by joining a model's answer with findings made in code.
 * Both paths resolve a model, build a prompt, parse the answer against a schema, and drop
 * references to things that do not exist. A failed call or an unreadable answer is logged and
 * turned into a `skipped` reason instead of being thrown. The paths differ in one duty:
 * `reviewSemantic` checks the budget itself, while `review` leaves that to its caller.
 */
import type { CritiquedPlaybook, PlaybookAgent } from '#main/contracts/playbookChecks.ts';
import { createLogger } from '#main/log/index.ts';
import {
  callLLMAndParse,
  resolveModelForTask,
  SchemaMismatchError,
  withinBudget,
} from '#main/models/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import {
  PlanCritiqueSchema,
  SemanticPlanCritiqueListSchema,
  type PlanCritiqueIssue,
  type ProposedPatch,
  type SemanticPlanCritique,
} from './critiqueSchemas.ts';
import { collectPhase3FieldSuggestions, collectSemanticDeterministicFindings } from './findings.ts';
import {
  buildSemanticUserMessage,
  buildUserMessage,
  SEMANTIC_SYSTEM_PROMPT,
  SYSTEM_PROMPT,
} from './prompts.ts';

const log = createLogger('plan-critic');

const TASK = 'plan_critique';
/**
 * Sets neither a time limit nor `skipRepair`, unlike the semantic call below.
 */
const PLAYBOOK_CALL = { maxTokens: 2000, usageType: TASK };
/** Nobody waits for this one, so a slow or malformed answer is simply done without. */
const SEMANTIC_CALL = { maxTokens: 1500, usageType: TASK, timeoutMs: 15_000, skipRepair: true };

/** `origin` marks what a model found. */
export type PlaybookSuggestion = PlanCritiqueIssue & { origin?: 'llm' };

/**
 * The default type parameter fits playbook reviews; semantic ones pass their own issue type.
 */
export interface Critique<Issue = PlaybookSuggestion> {
  /**
   * Also true when the model failed but a semantic review has findings of its own, so it can stand
   * next to `skipped`.
   */
  ran: boolean;
  /** Why no model has read it. */
  skipped?: 'budget' | 'no-draft' | 'provider-error' | 'parse-failed';
  /**
   * Missing when the review ended before a model was chosen. The token counts are there only after
   * an answer was parsed.
   */
  model?: string;
  issues: Issue[];
  inputTokens?: number;
  outputTokens?: number;
}

interface Asker {
  workspaceId: string;
  modelOverride?: string | null;
}

interface PlaybookReview extends Asker {
  playbook: CritiquedPlaybook;
  agent: PlaybookAgent | null;
  availableTools: readonly string[];
}

interface SemanticReview extends Asker {
  plan: SemanticPlan;
  requirements: AuthoringRequirements;
  signal?: AbortSignal;
}

/** Whoever asks checks the budget first. */
async function review(request: PlaybookReview): Promise<Critique> {
  const { workspaceId, modelOverride, playbook, agent, availableTools } = request;
  // Skips only when both are missing: a blank name with one step is still reviewed, and so is a
  // name without steps.
  if (!playbook.name.trim() && playbook.steps.length === 0)
    return { ran: false, skipped: 'no-draft', issues: [] };
  const model = resolveModelForTask(TASK, { workspaceId, modelOverride });
  if (!model) {
    log.warn({ workspaceId }, 'No LLM provider available for plan critique');
    return { ran: false, skipped: 'provider-error', issues: [] };
  }
  try {
    const { data, inputTokens, outputTokens } = await callLLMAndParse(
      model,
      SYSTEM_PROMPT,
      buildUserMessage(playbook, agent, availableTools),
      PlanCritiqueSchema,
      { ...PLAYBOOK_CALL, workspaceId },
    );
    // The model's issues come first here, the reverse of `reviewSemantic`. The findings made in
    // code are added only after a successful call; when it fails, the result has no issues at all.
    const issues = [
      ...data.issues.map((issue) => coerceToValidationIssue(issue, request)),
      ...collectPhase3FieldSuggestions(playbook.steps),
    ];
    return { ran: true, model, issues, inputTokens, outputTokens };
  } catch (err) {
    // Tells an answer that does not fit the schema from a call that failed in any other way.
    const isUnreadable = err instanceof SchemaMismatchError;
    log.warn(
      { err, model },
      isUnreadable ? 'Plan critique parse failed — returning empty issues' : 'Plan critique call failed',
    );
    return { ran: false, skipped: isUnreadable ? 'parse-failed' : 'provider-error', model, issues: [] };
  }
}

/** Keeps the issue, but no target or fix that names what the model made up. */
function coerceToValidationIssue(
  { target, proposedPatch, ...issue }: PlanCritiqueIssue,
  { playbook, availableTools }: PlaybookReview,
): PlaybookSuggestion {
  const isStep = (stepId: string) => playbook.steps.some(({ id }) => id === stepId);
  // A missing target makes this false, and the issue is then returned without one.
  const exists =
    target?.type === 'playbook' ||
    (target?.type === 'step' && isStep(target.stepId)) ||
    (target?.type === 'input' && playbook.inputs.some(({ id }) => id === target.paramId)) ||
    (target?.type === 'tool' && availableTools.includes(target.name));
  // Target and patch are judged separately, so an issue may keep one and lose the other. Spreading
  // `false` or `undefined` adds no key.
  return {
    ...issue,
    origin: 'llm',
    ...(exists && { target }),
    ...(proposedPatch && stepsNamedBy(proposedPatch).every(isStep) && { proposedPatch }),
  };
}

/**
 * Lists the existing steps that a patch relies on. An empty list passes the caller's `every`, so
 * `add_input`, `set_require_approvals` and an insertion at the start or end are kept. A new kind
 * of patch that names steps must be handled here, or its ids go unchecked.
 */
function stepsNamedBy(patch: ProposedPatch): string[] {
  // `dependsOn` counts as well: changing `s1` to depend on `s2` and `s9` gives `s1`, `s2`, `s9`,
  // and fails if `s9` is unknown.
  if (patch.kind === 'modify_step') return [patch.stepId, ...(patch.changes.dependsOn ?? [])];
  if (patch.kind === 'remove_step') return [patch.stepId];
  return patch.kind === 'insert_step' && 'stepId' in patch.position ? [patch.position.stepId] : [];
}

async function reviewSemantic(request: SemanticReview): Promise<Critique<SemanticPlanCritique>> {
  const { workspaceId, modelOverride, plan, requirements, signal } = request;
  // Comes before anything else, so over the budget not even the free findings are returned.
  if (!withinBudget(workspaceId)) {
    log.info({ workspaceId }, 'Semantic critic skipped — monthly budget exhausted');
    return { ran: false, skipped: 'budget', issues: [] };
  }
  const model = resolveModelForTask(TASK, { workspaceId, modelOverride });
  if (!model) {
    log.warn({ workspaceId }, 'No LLM provider available for semantic plan critique');
    return { ran: false, skipped: 'provider-error', issues: [] };
  }
  // Computed outside the `try`, so that the `catch` can still return them.
  const found = collectSemanticDeterministicFindings(plan, requirements);
  try {
    const { data, inputTokens, outputTokens } = await callLLMAndParse(
      model,
      SEMANTIC_SYSTEM_PROMPT,
      buildSemanticUserMessage(plan, requirements),
      SemanticPlanCritiqueListSchema,
      { ...SEMANTIC_CALL, workspaceId, signal },
    );
    // Unlike a playbook issue, one with an unknown operation is dropped whole. Without an
    // operation id it is about the plan as such and stays.
    const kept = data.issues.filter(
      ({ target }) => !target?.operationId || plan.operations.some(({ id }) => id === target.operationId),
    );
    return { ran: true, model, issues: [...found, ...kept], inputTokens, outputTokens };
  } catch (err) {
    const isUnreadable = err instanceof SchemaMismatchError;
    log.warn(
      { err, model },
      isUnreadable
        ? 'Semantic plan critique parse failed — returning deterministic-only issues'
        : 'Semantic plan critique call failed',
    );
    const skipped = isUnreadable ? 'parse-failed' : 'provider-error';
    // With nothing found in code, a failed model call means that no review took place.
    return { ran: found.length > 0, skipped, model, issues: found };
  }
}

/** Has a model read a playbook or a plan before it runs. Only advice: nothing here blocks. Meters its own calls. */
export const planCritic = { review, reviewSemantic };
