/*
 * Gives build tests a working environment: a test database, a fresh agent runtime, two registered
 * tools, and drafts that come with the actions their owner can take. A shared `world` object
 * steers the agents' answers and records what the tools did. Hooks reset it before each test and
 * take everything down afterwards. The draft helpers find the current build through the session's
 * events, so a test can start several builds and act on the latest.
 */
import { setImmediate } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, vi } from 'vitest';
import { chatMessages, getDb } from '#main/db/index.ts';
import { AgentRuntime, agentRuntime } from '#main/runtime/index.ts';
import { toolRegistry, type ToolInput } from '#main/tools/index.ts';
import type { CompileSessionState } from '#shared/schemas/compileSession.ts';
import { standIn } from '#tests/support/standIn.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { answerAsCompileAgent } from '#tests/support/standIns/offline/compileAgent.ts';
import { listOf } from '#tests/support/standIns/protocol.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { getCompileSession } from '../buildState/compileSessions.ts';
import { startBuilds, startCompileSession } from './compileLoop.ts';
import { resolveConvergence, resolveStepReview } from './ownerDecisions.ts';

/**
 * The query also chooses the outcome in the tool registered below: `broken` gives an error,
 * `nothing` gives an empty list, and other values give one result.
 */
export const find = (text: string, query = 'bids') =>
  step(text, { goal: `Find ${query}.`, toolName: 'find_bids', staticInputs: { query } });
export const send = (text: string) =>
  step(text, { toolName: 'send_note', actionType: 'send', staticInputs: { to: 'me@example.com' } });
/**
 * One scripted answer consisting of a single tool call, ready to be put into `world.script`.
 */
export const calls = (name: string, input: object = {}): Part[] => [{ calls: [{ name, input }] }];
/**
 * Repeats the check every 5 ms until it stops throwing, and gives up after 10 seconds.
 */
export const until = <Result>(check: () => Result) => vi.waitFor(check, { timeout: 10_000, interval: 5 });

/** Real tests, gates and planner turns. The compile agent follows its briefing, unless `script` holds answers. */
export function useBuilds() {
  useTestDatabase();
  const world = { script: [] as Part[][], sent: [] as ToolInput[], searches: 0, hold: Promise.resolve() };
  const answer = ({ tools, body }: ModelRequest): Part[] => {
    // The tool that finalizes a candidate marks a request as the compile agent's. Requests without
    // it, such as the planner's, get a fixed reply and use up nothing from the script.
    if (!tools.includes('finalize_step_candidate')) return ['Noted.'];
    // Skips the briefing and keeps the latest message after it: one message gives an empty list,
    // and three give the third.
    const results = listOf(body.messages).slice(1).slice(-1);
    return world.script.shift() ?? answerAsCompileAgent(results.map((message) => JSON.stringify(message)));
  };
  let stop: () => Promise<void>;

  beforeEach(() => {
    // Assigned into the same object instead of replacing it, because the tests and the tools below
    // hold a reference to `world` from before.
    Object.assign(world, { script: [], sent: [], searches: 0, hold: Promise.resolve() });
    const tool = { description: 'For tests', inputSchema: { type: 'object', additionalProperties: true } };
    toolRegistry.register({
      ...tool,
      name: 'find_bids',
      sideEffects: 'internal_read',
      sideEffectClass: 'read',
      async execute({ query }) {
        world.searches += 1;
        // A test can put an unsettled promise here to keep a search in progress. The counter has
        // already risen by then, so the test can tell that the search has begun.
        await world.hold;
        if (query === 'broken') return { error: 'no such category' };
        return {
          results:
            query === 'nothing' ? [] : [{ id: 1, title: 'Signs for the harbour', description: 'New bids' }],
        };
      },
    });
    // Records what was really sent, so an empty list shows that the sends in a test were mocked.
    toolRegistry.register({ ...tool, name: 'send_note', execute: async (input) => world.sent.push(input) });
    const runtime = new AgentRuntime();
    const stops = [standIn(agentRuntime, runtime), startBuilds()];
    // Taken down in the reverse order: the builds stop before the runtime they use. One turn of
    // the event loop then lets callbacks already queued run before the shared runtime is put back.
    stop = async () => {
      stops[1]?.();
      await runtime.shutdown();
      await setImmediate();
      stops[0]?.();
    };
  });
  afterEach(async () => {
    // Real timers return first, since a clock that a test had faked could keep the awaited
    // teardown from finishing.
    vi.useRealTimers();
    await stop();
    for (const name of ['find_bids', 'send_note']) toolRegistry.unregister(name);
  });
  return Object.assign(world, { answer });
}

/** A draft whose steps a model has repaired, so that the owner reviews each. */
export function draftToReview(...given: Parameters<typeof sessionWith>) {
  const draft = draftWith(...given);
  // Steps marked as repaired are not accepted by `acceptsItself`, so a build stops at each one for
  // a review.
  for (const stepId of Object.keys(draft.states())) draft.set(stepId, { proposedBy: 'auto_repair' });
  return draft;
}

/** A draft, and what its owner can do about its latest build. */
export function draftWith(...given: Parameters<typeof sessionWith>) {
  const session = sessionWith(...given);
  const { id: authoringSessionId, workspaceId, events } = session;
  const buildId = () =>
    events.findLast((event) => event.type === 'compile_session_started')?.payload.compileSessionId ?? '';
  const build = () => getCompileSession(buildId());
  const offer = () => events.findLast((event) => event.type === 'compile_step_awaiting_review')?.payload;
  // Built anew for each decision, so the revision and the step are those of the moment at which
  // the owner acts.
  const decided = () => ({
    workspaceId,
    compileSessionId: buildId(),
    stepId: build()?.currentStepId ?? '',
    expectedRevision: session.read().revision,
  });
  const reaches = (state: CompileSessionState) => until(() => expect(build()).toMatchObject({ state }));
  // `rest` comes last, so a test can override any field, for example to decide with an outdated
  // revision or another output hash.
  const decide = (decision: Parameters<typeof resolveStepReview>[0]['decision'], rest: object = {}) =>
    resolveStepReview({
      ...decided(),
      decision,
      runId: offer()?.workflowRunId ?? undefined,
      outputHash: offer()?.outputHash ?? undefined,
      ...rest,
    });
  return {
    ...session,
    caller: { authoringSessionId, workspaceId, signal: undefined },
    buildId,
    build,
    offer,
    reaches,
    decide,
    start: (limits: Partial<Parameters<typeof startCompileSession>[0]> = {}) =>
      startCompileSession({ authoringSessionId, workspaceId, ...limits }).compileSessionId,
    // Waits for the build to ask before deciding, since before that there may be no offer whose
    // run and hash the decision could name.
    async review(...decision: Parameters<typeof decide>) {
      await reaches('awaiting_review');
      decide(...decision);
    },
    resolve: (decision: Parameters<typeof resolveConvergence>[0]['decision'], rest: object = {}) =>
      resolveConvergence({ ...decided(), decision, ...rest }),
    // The lookahead leaves out `compile_session_started`, so the list holds the other session
    // events, in order.
    endings: () => events.map(({ type }) => type).filter((type) => /^compile_session_(?!started)/.test(type)),
    chat: () =>
      getDb()
        .select()
        .from(chatMessages)
        .where(eq(chatMessages.sessionId, session.chatSessionId))
        .all()
        .map(({ content }) => content)
        .join('\n'),
  };
}
