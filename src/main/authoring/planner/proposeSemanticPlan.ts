/*
 * Takes a whole plan with its requirements from the planner, mends and validates both, stores them
 * as the session's draft and compiles them. `propose` does this without waiting for anybody; when
 * the compile is held back until the draft is confirmed and the owner is there,
 * `confirmAndCompile` checks that the plan can be built, asks the owner and compiles again. The
 * two halves share no variables: the second reads the stored draft from the session row. The order
 * is store, check, ask, clear the gate, compile.
 */
import { z } from 'zod';
import { scheduleFault } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { defineTool, optionalText, type ToolExecutionContext } from '#main/tools/index.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { compileQuestionAudience } from '#shared/schemas/compileQuestion.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import {
  SEMANTIC_PLAN_VERSION,
  SemanticPlanSchema,
  type SemanticPlan,
} from '#shared/schemas/semanticPlan.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { startCritique } from '../pipeline/critique.ts';
import { recordSemanticCompileAttempt } from '../pipeline/loopBreaker.ts';
import { compileForSession, runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { proposeSemanticPlanLint } from '../review/semanticPlanLint.ts';
import {
  clearPendingStageGateIf,
  setPendingStageGate,
  setRequirementsFromIR,
  setSemanticPlan,
} from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { confirmsDraft, isOwnerThere, wordsForOwner } from './confirmDraft.ts';
import {
  endsOnceReady,
  LOOP_ADVICE,
  refusal,
  reportCompile,
  sessionIdOf,
  unlessClosed,
  WRITES_THE_DRAFT,
} from './toolAnswers.ts';
import {
  getRequirementsJsonSchema,
  getSemanticPlanJsonSchema,
  ProposedOperationSchema,
} from './proposalSchemas.ts';
import {
  appendAllowList,
  fillCadenceTimezone,
  normalizeRequirements,
  normalizeSemanticPlan,
  ownerTimezone,
} from './repairProposal.ts';
import { getRequirementsSampleShapeForPath, getSemanticPlanSampleShapeForPath } from './workedExample.ts';

const log = createLogger('propose-semantic-plan');

/**
 * Counted for each argument by itself, so one refusal can list up to 20 issues.
 */
const MAX_REPORTED_ISSUES = 10;

/** Read by `readProposal`, which mends slips first. The schema is derived on first use, not while the application starts. */
const proposed = (schema: () => Record<string, unknown>) => z.lazy(() => z.unknown().meta(schema()));

/**
 * Both records pass here whatever their shape, since `z.unknown()` rejects nothing and the JSON
 * schema is only attached as metadata. The real validation comes later in `readProposal`, after
 * the mending.
 */
const ProposalSchema = z.object({
  requirements: proposed(getRequirementsJsonSchema),
  semanticPlan: proposed(getSemanticPlanJsonSchema),
  notes: optionalText.describe('For the owner: what you chose, and what is open.'),
});
type Proposal = z.output<typeof ProposalSchema>;

export const proposeSemanticPlanTool = defineTool({
  name: 'propose_semantic_plan',
  description: `Hand in the first plan for this session, with its requirements, or a rewrite of the whole plan. You say what for, as operations with goals; the compiler chooses the tools and wires them. This call shows the first plan to the owner and waits for their yes, so do not ask for it beforehand.
To change, add, remove or merge operations use revise_semantic_operation, add_semantic_operation and remove_semantic_operation: they keep the tests of all other steps, which a new plan throws away.`,
  input: ProposalSchema,
  ...WRITES_THE_DRAFT,
  requiredInputSources: { requirements: 'user', semanticPlan: 'derived' },
  restrictedToAuthoringModes: ['semantic_ir'],
  preserveFullResult: true,
  maxTracePayloadChars: 131_072,
  endsTurn: endsOnceReady,
  async run(input, context) {
    const sessionId = sessionIdOf(context);
    if (!sessionId) return refusal('propose_semantic_plan requires an active authoring session');
    const answer = unlessClosed(() => propose(sessionId, context.workspaceId, input));
    // A refusal has no `awaitingConfirmation`, hence the `in` test before the value is read.
    const isWaiting = 'awaitingConfirmation' in answer && answer.awaitingConfirmation;
    // Without an owner to ask, the waiting answer goes back as it is, and its message tells the
    // planner to get the yes through ask_user and then call compile_semantic_plan.
    return isWaiting && isOwnerThere(context) ? confirmAndCompile(sessionId, context, input.notes) : answer;
  },
});

function propose(sessionId: string, workspaceId: string, input: Proposal) {
  const proposal = readProposal(sessionId, input);
  // Returns before the first write, so an invalid proposal leaves the stored draft as it was.
  if ('error' in proposal) return proposal;
  const { requirements } = proposal;
  const { notes } = input;

  // Once a draft has compiled, the planner repairs it without asking the owner each time.
  const { pacedAuthoring, semanticCompileResult, semanticPlan: before } = getById(sessionId);
  // Uses the plan that was stored before this call; it has to be read ahead of the write below,
  // which replaces it.
  const plan = withOwnersEdits(proposal.plan, before);
  writeAndPublish((_tx, queue) => {
    setSemanticPlan(sessionId, plan, undefined, queue);
    setRequirementsFromIR(sessionId, requirements, queue);
    // The gate is set for a paced session that had no compile result when it was read above. A
    // rewrite after the first compile therefore goes through without a new question.
    if (pacedAuthoring && !semanticCompileResult) setPendingStageGate(sessionId, 'draft', queue);
  });

  const outcome = runSemanticCompileAndMaterialize({ sessionId, workspaceId, plan, requirements });
  if (outcome.pacedBlocked) {
    return {
      ok: true,
      awaitingConfirmation: true,
      draftSummary: [buildDraftSummary(plan), notes].filter(Boolean).join('\n\n'),
      lintFindings: proposeSemanticPlanLint(plan, workspaceId),
      message:
        'The draft is stored, and not compiled yet. Show draftSummary to the owner with ask_user (panelType: "confirmation"). After a yes call compile_semantic_plan; after a no ask what should change.',
    };
  }
  // A plan that is blocked or still has open questions gets a critique too; only a failed compile
  // goes without.
  if (outcome.status !== 'failed') startCritique(sessionId, { workspaceId, plan, requirements });
  return { ...reportCompile(sessionId, `Proposed "${plan.title}"`, outcome), ...(notes && { notes }) };
}

/** The owner is asked only about a plan that can be built. */
async function confirmAndCompile(
  sessionId: string,
  context: ToolExecutionContext,
  notes: string | null | undefined,
) {
  const { workspaceId } = context;
  // Called twice, before the owner is asked and again after the yes, because the wait in between
  // can be long enough for the draft to change. A missing draft throws a plain `Error`, which
  // `unlessClosed` passes on and does not turn into a refusal.
  const read = () => {
    const session = getById(sessionId);
    const { semanticPlan: plan, requirements } = session;
    if (!plan || !requirements) throw new Error('The draft is gone.');
    return {
      session,
      compile: { sessionId, workspaceId, plan, requirements: compilerRequirementsOf(requirements) },
    };
  };
  const { session, compile } = read();
  // Serves the check alone: its result is not handed to the compile that follows the owner's yes.
  const { status, questions, errors } = compileForSession(session, compile);
  // Questions meant for others than the planner do not stop the plan here.
  const toMend = questions.filter((question) => compileQuestionAudience(question) === 'planner');
  if (status === 'blocked' || toMend.length > 0) {
    // The attempt is recorded with its errors and questions so that a returning problem can be
    // noticed; the refusal then carries the advice to stop changing the plan.
    const { loopDetected } = recordSemanticCompileAttempt(sessionId, errors, questions);
    const fault =
      'The plan cannot be built like this, so the owner was not asked. Correct it and hand it in again.';
    return {
      ...refusal(loopDetected ? fault + LOOP_ADVICE : fault),
      openQuestions: toMend,
      compileErrors: errors.filter(({ severity }) => severity === 'hard'),
    };
  }
  // A no returns before the gate is cleared, so the draft stays stored and still counts as
  // unconfirmed.
  if (!(await confirmsDraft(wordsForOwner(compile.plan, compile.requirements, notes ?? ''), context))) {
    return refusal('The owner did not agree to this plan. Ask what should be different.');
  }
  return unlessClosed(() => {
    // The gate goes before the compile, which could otherwise answer `pacedBlocked` again, as it
    // did in `propose`.
    clearPendingStageGateIf(sessionId, 'draft');
    // The owner may have edited the draft before agreeing to it.
    const agreed = read().compile;
    const outcome = runSemanticCompileAndMaterialize(agreed);
    if (outcome.status !== 'failed') startCritique(sessionId, agreed);
    return reportCompile(sessionId, `The owner agreed to "${agreed.plan.title}"`, outcome);
  });
}

/** The planner neither sees nor writes the owner's wires, nor the marks of what they have changed. */
function withOwnersEdits(plan: SemanticPlan, before: SemanticPlan | undefined): SemanticPlan {
  const ids = new Set(plan.operations.map(({ id }) => id));
  const operations = plan.operations.map((operation) => {
    // Both id and type must match. An operation that keeps its id but changes its type counts as a
    // new one, and the owner's edits of the old one are not carried over.
    const same = before?.operations.find(({ id, type }) => id === operation.id && type === operation.type);
    const { userEditedFields, inputBindings } = same ?? {};
    // The wires are kept all together or not at all. With wires from `a` and `b` and a new plan
    // without `b`, the one from `a` is dropped as well, since a wire may not start at a step that
    // is gone. Without earlier wires this is undefined and nothing is added.
    const holds = inputBindings?.every(({ fromStepId }) => ids.has(fromStepId));
    // The new operation is spread last, so a value it brings itself wins over the carried one.
    return { ...(userEditedFields && { userEditedFields }), ...(holds && { inputBindings }), ...operation };
  });
  return { ...plan, operations };
}

/**
 * A plan without a version gets the current one, so the planner need not know the number.
 */
const ProposedPlanSchema = SemanticPlanSchema.extend({
  version: SemanticPlanSchema.shape.version.default(SEMANTIC_PLAN_VERSION),
  operations: z.array(ProposedOperationSchema),
}).superRefine(({ operations }, context) => {
  const report = (message: string, ...path: PropertyKey[]) =>
    context.addIssue({ code: 'custom', path: ['operations', ...path], message });
  if (operations.length === 0) report('A plan needs at least one operation');
  // The tools that change one operation could not tell them apart.
  operations.forEach(({ id }, at) => {
    // `findIndex` gives the first holder of the id. For the ids `a`, `b`, `a` the third entry
    // finds 0, which is less than 2, and is reported at `operations.2.id`; the first finds itself
    // and is not.
    if (operations.findIndex((other) => other.id === id) < at) report(`"${id}" is used twice`, at, 'id');
  });
});

const ProposedRequirementsSchema = AuthoringRequirementsSchema.superRefine(({ cadence }, context) => {
  // False for a cadence of another kind and empty when the schedule has no fault; neither adds an
  // issue.
  const message = cadence.kind === 'schedule' && scheduleFault(cadence);
  if (message) context.addIssue({ code: 'custom', path: ['cadence'], message });
});

function readProposal(sessionId: string, input: Proposal) {
  const normalized = normalizeRequirements(input.requirements);
  // Has to follow `normalizeRequirements`: a kind written as `cron` becomes `schedule` there, and
  // the timezone is filled in only for `schedule`.
  const zoned = fillCadenceTimezone(normalized.value, ownerTimezone());
  const written = normalizeSemanticPlan(input.semanticPlan);
  const repairs = [...normalized.applied, ...zoned.applied, ...written.applied];
  if (repairs.length > 0) log.info({ sessionId, repairs }, 'repaired the arguments of a proposal');

  // Both arguments are parsed before either is judged, so that one refusal names the issues of
  // both.
  const requirements = ProposedRequirementsSchema.safeParse(zoned.value);
  const plan = ProposedPlanSchema.safeParse(written.value);
  if (requirements.success && plan.success) return { requirements: requirements.data, plan: plan.data };
  const pathsOf = ({ issues }: z.ZodError) => issues.map(({ path }) => path);
  return {
    ...refusal(
      'The proposal is not valid, and nothing was stored. Correct the issues and send all of it again.',
    ),
    issues: [...issuesOf('requirements', requirements.error), ...issuesOf('semanticPlan', plan.error)],
    sampleShape: {
      ...(requirements.error && {
        requirements: getRequirementsSampleShapeForPath(pathsOf(requirements.error)),
      }),
      ...(plan.error && { semanticPlan: getSemanticPlanSampleShapeForPath(pathsOf(plan.error)) }),
    },
  };
}

/**
 * The reported path starts with the argument, as in `semanticPlan.operations.2.type`, while the
 * allow-list is looked up without it, as `operations.2.type`.
 */
const issuesOf = (argument: string, error: z.ZodError | undefined) =>
  (error?.issues ?? []).slice(0, MAX_REPORTED_ISSUES).map(({ path, message }) => ({
    path: [argument, ...path].join('.'),
    message: appendAllowList(path.join('.'), message),
  }));

function buildDraftSummary({ objective, title, operations }: SemanticPlan): string {
  // A blank title falls back to the type. With a blank goal as well, the line is just `1.
  // search_records`, without a dash.
  const lines = operations.map((operation, at) =>
    [`${at + 1}. ${operation.title.trim() || operation.type}`, operation.goal.trim()]
      .filter(Boolean)
      .join(' — '),
  );
  return [objective.trim() || title.trim() || 'Draft plan', '', ...lines].join('\n');
}
