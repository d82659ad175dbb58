/*
 * Lets the planner test one step, test a whole plan, or ask how a test stands, and turns each
 * outcome into a structured result with advice on the next move. The two building functions check
 * the session, the input and the owner's confirmation before they start a build, then wait for it
 * up to a cap. When the cap runs out the build goes on in the background, and the status function
 * can be asked about it later. Refusals and failed starts come back as results rather than
 * exceptions, so the calling agent can read the reason. The tool definitions at the end derive the
 * caller from the task's context.
 */
import { z } from 'zod';
import {
  defineTool,
  parseInput,
  type ToolDefinition,
  type ToolExecutionContext,
  type ToolInput,
} from '#main/tools/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { BuildPlaybookResult, BuildStepResult, RecommendedChange } from '#shared/schemas/buildResult.ts';
import { isTerminalState, type CompileSession } from '#shared/schemas/compileSession.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import {
  awaitCompileSessionTerminal,
  getCompileSession,
  listAttemptsForSession,
} from '../buildState/compileSessions.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { hasPassed } from '../steps/stepRows.ts';
import { log } from './buildRun.ts';
import { liveSteps, startCompileSession, startSingleStepBuild } from './compileLoop.ts';
import { registerBuildStepOwnedSession, unregisterBuildStepOwnedSession } from './plannerChat.ts';
import { askUser, stop } from './recommendedChange.ts';
import {
  applyBuildStepLoopBreaker,
  buildResultForCapFired,
  buildResultFromTerminalState,
  cancelledBuild,
  OUT_OF_TIME,
  passedStatus,
  refusedBuild,
} from './stepResults.ts';

const NO_SESSION = 'No active authoring session.';
const CANNOT_START = 'Build engine could not start. Inspect the session state.';
const CONFIRM_DRAFT = 'The draft plan is ready — confirm to compile, or tell me what to revise?';

const mock = z
  .boolean()
  .optional()
  .describe('Either way, a build mocks write and send tools. Only the owner can run one for real.');
/**
 * Gives whole seconds from `least` to 3600, and `usual` when the field is missing. The cap limits
 * how long the caller waits, not how long the build may work.
 */
const cap = (least: number, usual: number) =>
  z
    .int()
    .min(least)
    .max(3600)
    .default(usual)
    .describe('Seconds to wait before answering running_in_background.');

const BuildStepInput = z.object({
  stepId: z.string().min(1).describe('The step to build.'),
  capSeconds: cap(1, 120),
  mock,
});
/**
 * Both fields are optional to the schema. That at least one of them is given is checked in
 * `getBuildStatus`.
 */
const BuildStatusInput = z.object({
  stepId: z.string().optional().describe('Its latest test.'),
  compileSessionId: z.string().optional().describe('Or the id that the earlier result gave.'),
});
const BuildPlaybookInput = z.object({
  capSeconds: cap(60, 1800),
  mock,
  budgetMaxUsd: z
    .number()
    .min(0.000_001)
    .max(100)
    .optional()
    .describe("The build's budget in US dollars; 5 unless given."),
});

/** Who asks for a build. */
interface Caller {
  /**
   * Undefined when the task belongs to no authoring session, which the three entry functions
   * refuse before they parse the input.
   */
  authoringSessionId: string | undefined;
  workspaceId: string;
  signal: AbortSignal | undefined;
  /** The planner cannot answer an escalation while its own turn waits for the build. */
  holdsPlannerTurn?: boolean;
}

/**
 * A build that waits for the planner also ends the wait when the planner is the one waiting.
 * Otherwise the two would hold each other up until the cap: the build needs a revision, and the
 * planner's turn cannot give one before this call returns.
 */
const awaitBuild = (id: string, capSeconds: number, { signal, holdsPlannerTurn }: Caller) =>
  awaitCompileSessionTerminal(id, {
    signal,
    timeoutMs: capSeconds * 1000,
    orState: holdsPlannerTurn ? 'awaiting_planner' : undefined,
  });

/**
 * The order of the checks matters. A session without pacing needs no confirmation, and a pending
 * draft gate blocks even when a compile result exists, for example one left from before the draft
 * was revised. Only after these two does a missing compile result count.
 */
function isUnconfirmedDraft(sessionId: string): boolean {
  const { pacedAuthoring, semanticCompileResult, pendingStageGate } =
    authoringSessionService.getById(sessionId);
  if (!pacedAuthoring) return false;
  if (pendingStageGate === 'draft') return true;
  // Steps that the owner added by hand, after the planner gave up, have no draft to confirm.
  const steps = liveSteps(sessionId);
  // `every` is true for an empty list, so without the length check a paced session with no steps
  // at all would pass as hand-made and skip the confirmation.
  const isHandMade = steps.length > 0 && steps.every(({ proposedBy }) => proposedBy === 'user_edit');
  return !semanticCompileResult && !isHandMade;
}

/**
 * Also serves lookups that find no build: `text` then replaces the observation and the detail,
 * while the advice stays to stop.
 */
const noSession = (text?: string) =>
  refusedBuild(
    text ??
      'build_step requires an active authoring session — call this tool from inside a Planner conversation.',
    stop(NO_SESSION),
    text ?? NO_SESSION,
  );
const invalidInput = (detail: string) =>
  refusedBuild(
    `Invalid build_step input: ${detail}`,
    stop(`build_step input did not validate: ${detail}`),
    detail,
  );

/**
 * Starts a build of one step and waits for its outcome. The result is one of four kinds: a refusal
 * before anything started, a cancelled wait, a handle to a build still running, or the outcome
 * itself.
 */
export async function buildStep(input: ToolInput, caller: Caller): Promise<BuildStepResult> {
  const { authoringSessionId, workspaceId } = caller;
  if (!authoringSessionId) return noSession();
  const { data, error } = parseInput(BuildStepInput, input);
  if (!data) return invalidInput(error);
  const { stepId, capSeconds } = data;
  // Checked before the start, so that an unconfirmed draft leaves no compile session behind.
  if (isUnconfirmedDraft(authoringSessionId)) {
    return refusedBuild(
      'The session is in paced authoring mode with no compile result. In paced mode the user must confirm the draft plan and compile_semantic_plan must run before any build. Call ask_user to surface the draft for confirmation, then compile_semantic_plan, before retrying build_step.',
      askUser(CONFIRM_DRAFT),
      'Paced session has no compile result yet.',
      { stepId },
    );
  }
  let compileSessionId: string;
  try {
    // The start can throw, and the message becomes part of a refusal that names the step.
    ({ compileSessionId } = startSingleStepBuild({ authoringSessionId, workspaceId, stepId }));
  } catch (err) {
    log.warn({ err, stepId }, 'build_step: startSingleStepBuild threw');
    const why = messageOf(err);
    return refusedBuild(`Failed to start build for step "${stepId}": ${why}`, stop(CANNOT_START), why, {
      stepId,
    });
  }
  // Registered before the wait begins, so the claim is in place whenever the build ends. This
  // function gives it up only on the path where it returns the outcome itself, and not when the
  // wait is aborted or the cap runs out.
  registerBuildStepOwnedSession(compileSessionId);
  const build = await awaitBuild(compileSessionId, capSeconds, caller);
  if (!build) {
    log.info({ compileSessionId }, 'build_step: cancelled before terminal');
    return cancelledBuild({ stepId, compileSessionId });
  }
  // Only `running` is read as a cap that ran out. A build that stopped for the planner goes on to
  // the outcome below, which tells the planner what to revise.
  if (build.state === 'running') {
    log.info({ compileSessionId }, 'build_step: cap fired, returning background handle');
    return buildResultForCapFired(build, stepId, capSeconds);
  }
  unregisterBuildStepOwnedSession(compileSessionId);
  // The loop breaker may replace the advice when the same step keeps failing. It is applied to
  // builds started here, while `getBuildStatus` returns its result without it.
  return applyBuildStepLoopBreaker(authoringSessionId, buildResultFromTerminalState(build, stepId));
}

/**
 * Reports on a build without waiting for it. A `compileSessionId` decides which build is meant,
 * and without one the session's active build is taken. The step's id then serves to label the
 * result.
 */
export function getBuildStatus(input: ToolInput, { authoringSessionId }: Caller): BuildStepResult {
  if (!authoringSessionId) return noSession();
  const { data, error } = parseInput(BuildStatusInput, input);
  if (!data) return invalidInput(error);
  if (!data.stepId && !data.compileSessionId) return invalidInput('Provide stepId or compileSessionId.');
  // `||` rather than `??`, so that an empty id falls back to the active build just like a missing
  // one, in line with the check above.
  const id =
    data.compileSessionId || authoringSessionService.getById(authoringSessionId).activeCompileSessionId;
  if (!id) return noSession(`No active build found for step "${data.stepId}". Call build_step to start one.`);
  const build = getCompileSession(id);
  // A build of another session gets the same answer as one that does not exist, so a caller learns
  // nothing about builds outside its own session. Optional chaining lets the one comparison cover
  // both cases.
  if (build?.authoringSessionId !== authoringSessionId)
    return noSession(`Compile session "${id}" not found.`);
  const stepId = data.stepId || build.currentStepId;
  // The last argument is 0 because nothing was waited for here. An unknown step is tolerated for a
  // running build, but not for the outcome below.
  if (build.state === 'running') return buildResultForCapFired(build, stepId ?? '', 0);
  if (!stepId) return invalidInput('Could not resolve stepId from compile session.');
  return buildResultFromTerminalState(build, stepId);
}

/**
 * Describes a build in whatever state it is: unfinished, completed, or ended early. The step
 * results and the cost are the same in all three, so partial progress is visible even when the
 * build did not finish.
 */
function playbookResult(build: CompileSession): BuildPlaybookResult {
  const { id: compileSessionId, state } = build;
  // Only this build's attempts are grouped, so a step that passed in an earlier build is listed
  // with 0.
  const attempts = Map.groupBy(listAttemptsForSession(compileSessionId), ({ stepId }) => stepId);
  const stepResults = liveSteps(build.authoringSessionId).map((step) => {
    // `failed` and `blocked_on_upstream` keep their names, and the remaining states of a step that
    // has not passed are folded into `not_built`.
    const unbuilt =
      step.state === 'failed' || step.state === 'blocked_on_upstream' ? step.state : 'not_built';
    const status = hasPassed(step) ? passedStatus(step) : unbuilt;
    return { stepId: step.stepId, status, attempts: attempts.get(step.stepId)?.length ?? 0 } as const;
  });
  const figures = {
    compileSessionId,
    stepResults,
    costUsd: build.budgetSpentUsd,
    elapsedMs: build.wallClockElapsedMs,
  };
  // An unfinished build counts as ok. The planner is told apart from other waiters because its
  // revision is what lets the build continue, whereas in the other states it has merely to check
  // back.
  if (!isTerminalState(state)) {
    const observation =
      state === 'awaiting_planner'
        ? `The build waits for you to revise step "${build.currentStepId}", and then goes on by itself.`
        : `The build goes on in the background (${state}). Use get_build_status to check back.`;
    return { ...figures, ok: true, status: 'running_in_background', observation };
  }
  if (state === 'completed') {
    // Mocked steps count as passed. With 3 of 4 steps passed the status is `completed_with_skips`,
    // and with 4 of 4 it is `completed`.
    const passed = stepResults.filter(({ status }) => status === 'validated' || status === 'mocked').length;
    const status = passed === stepResults.length ? 'completed' : 'completed_with_skips';
    return {
      ...figures,
      ok: true,
      status,
      observation: `Steps built and tested: ${passed} of ${stepResults.length}.`,
    };
  }
  // Without a recorded reason the build is reported as out of time. Among the endings left here
  // only `cancelled` keeps its own name, and the others become `failed`.
  const observation = build.cancelReason ?? OUT_OF_TIME;
  const status = state === 'cancelled' ? state : 'failed';
  return { ...figures, ok: false, status, observation, recommendedChange: stop(observation) };
}

/**
 * The empty id, the empty list and the zero figures mean that there is no build to point to.
 */
const refusedPlaybook = (observation: string, recommendedChange: RecommendedChange): BuildPlaybookResult => ({
  ok: false,
  status: 'failed',
  compileSessionId: '',
  stepResults: [],
  observation,
  recommendedChange,
  costUsd: 0,
  elapsedMs: 0,
});

export async function buildPlaybook(input: ToolInput, caller: Caller): Promise<BuildPlaybookResult> {
  const { authoringSessionId, workspaceId } = caller;
  if (!authoringSessionId) {
    return refusedPlaybook(
      'build_playbook requires an active authoring session — call this tool from inside a Planner conversation or via the authoring.runBuildPlaybook procedure.',
      stop(NO_SESSION),
    );
  }
  const { data, error } = parseInput(BuildPlaybookInput, input);
  if (!data) {
    return refusedPlaybook(
      `Invalid build_playbook input: ${error}`,
      stop(`build_playbook input did not validate: ${error}`),
    );
  }
  if (isUnconfirmedDraft(authoringSessionId)) {
    return refusedPlaybook(
      'The session is in paced authoring mode with no compile result. In paced mode the user must confirm the draft plan before compile_semantic_plan runs. Call ask_user to surface the draft for confirmation, then compile_semantic_plan, before retrying build_playbook.',
      askUser(CONFIRM_DRAFT),
    );
  }
  // Checked before the start, because a plan without live steps would give the build nothing to
  // test.
  if (liveSteps(authoringSessionId).length === 0) {
    return refusedPlaybook(
      'No live steps to build. The plan has not been compiled yet, or every step is in demoted state.',
      stop(
        'Call propose_semantic_plan and compile_semantic_plan to materialize physical steps before retrying build_playbook.',
      ),
    );
  }
  let compileSessionId: string;
  try {
    const { budgetMaxUsd } = data;
    ({ compileSessionId } = startCompileSession({ authoringSessionId, workspaceId, budgetMaxUsd }));
  } catch (err) {
    log.warn({ err, authoringSessionId }, 'build_playbook: the build did not start');
    // The session is read again after the failure: an active build on it explains why a second
    // could not start, and the advice then is to wait or cancel instead of inspecting the session.
    const reason = authoringSessionService.getById(authoringSessionId).activeCompileSessionId
      ? 'Another build is already running on this session. Cancel it first or wait for it to finish.'
      : CANNOT_START;
    return refusedPlaybook(`Failed to start build: ${messageOf(err)}`, stop(reason));
  }
  // An abort ends only the wait.
  const build =
    (await awaitBuild(compileSessionId, data.capSeconds, caller)) ?? getCompileSession(compileSessionId);
  // Nothing is left to report when the second lookup finds no build either. Otherwise
  // `playbookResult` takes it in any state, including one still running after the cap or an abort.
  return build
    ? playbookResult(build)
    : refusedPlaybook('The draft was deleted during its build.', stop(NO_SESSION));
}

/**
 * The caller counts as holding the planner's turn when its agent id is the planner's id in this
 * workspace, which is what lets `awaitBuild` return early.
 */
const callerOf = ({ task, workspaceId, signal }: ToolExecutionContext): Caller => ({
  authoringSessionId: task.authoringSessionId,
  workspaceId,
  signal,
  holdsPlannerTurn: task.agentId === plannerAgentId(workspaceId),
});

const FOR_BUILDS = {
  complianceLevel: 'complete',
  userOnlyInputs: [],
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  restrictedToAuthoringModes: ['semantic_ir'],
} as const;

/**
 * Starting a build is not repeatable without effect, since each successful start opens a new
 * compile session. The status tool therefore does not share these settings.
 */
const BUILDS = {
  ...FOR_BUILDS,
  sideEffects: 'external_write',
  permissionCategory: 'send_external',
  reliability: 'non_idempotent',
} as const;

export const buildTools: readonly ToolDefinition[] = [
  defineTool({
    name: 'build_step',
    description:
      'Test one step again. Its writes are mocked. When it fails, follow ' +
      'recommendedChange; a test that waits for your revision goes on by itself afterwards.',
    // The window may give the rest as well.
    input: BuildStepInput.pick({ stepId: true }),
    ...BUILDS,
    requiredInputSources: { stepId: 'derived' },
    // The tool shows the model `stepId` alone, but `buildStep` parses with the full schema, so the
    // usual cap of 120 seconds is filled in there.
    run: (input, context) => buildStep(input, callerOf(context)),
  }),
  defineTool({
    name: 'get_build_status',
    description: 'How a build_step that returned running_in_background stands.',
    input: BuildStatusInput,
    ...FOR_BUILDS,
    sideEffects: 'internal_read',
    permissionCategory: 'read_artifacts',
    reliability: 'idempotent_read',
    run: (input, context) => getBuildStatus(input, callerOf(context)),
  }),
  defineTool({
    name: 'build_playbook',
    description:
      'Tests, in order, every step of the compiled plan that has not passed yet, its writes mocked, and then ' +
      'rehearses the whole. It begins by itself after your turn. One build runs at a time.',
    input: BuildPlaybookInput,
    ...BUILDS,
    run: (input, context) => buildPlaybook(input, callerOf(context)),
  }),
];
