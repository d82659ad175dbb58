import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sql } from 'drizzle-orm';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { recordAndPublish } from '#main/authoring/events/eventLog.ts';
import { startAuthoring } from '#main/authoring/index.ts';
import { materializeSemanticPhysicalPlan } from '#main/authoring/pipeline/materialize.ts';
import { acquirePromoteLease } from '#main/authoring/promotion/lease.ts';
import { buildPromoteReadiness } from '#main/authoring/rehearsal/readiness.ts';
import { getById, updateSessionRow } from '#main/authoring/sessions/sessionRows.ts';
import { listPhysicalSteps, raiseRevision } from '#main/authoring/steps/stepRows.ts';
import {
  synthesizeLogicalPlan,
  synthesizePhysicalPlan,
} from '#main/authoring/subgraph/compileStepSubgraph.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { markConnectionConnected, setConnectionError } from '#main/connections/bridge/connectionStatus.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { provide } from '#main/contracts/service.ts';
import { artifacts, chatMessages, getDb, hooks, playbooks, runSteps, workflowRuns } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { hookScheduler, readRun, startHooks } from '#main/engine/index.ts';
import { mcpDispatchTool } from '#main/engine/outward/mcpDispatchTool.ts';
import { prepareRun } from '#main/engine/preparation/prepareRun.ts';
import { startRealEngine } from '#main/engine/realEngine.fixture.ts';
import { recordEvents } from '#main/engine/triggers/triggers.fixture.ts';
import { eventBus, hasWorkReadOutside, markWork } from '#main/lib/index.ts';
import { markRunPrivate } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { updatePlaybook } from '#main/runtime/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { GLM_5_3 } from '#shared/schemas/modelModes.ts';
import { irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { router } from '../procedure.ts';
import { promotionProcedures } from './promotion.ts';

useTestDatabase();
const { models } = useModelStandIns();
const authoring = router(promotionProcedures).createCaller({});
/**
 * Repeats a check until it stops throwing, since rehearsals, runs and verdicts finish after the
 * call that set them off. While timers are faked, vitest moves the fake clock on by the interval
 * at each try, so waiting works there too.
 */
const until = <Result>(check: () => Result) => vi.waitFor(check, { interval: 10 });

/**
 * Source text that runs inside the server's own process, hence the doubled backslash, which leaves
 * an escape for that process to read. It notes the tool's name in a file called `calls` beside the
 * server's script and answers with a single row.
 */
const SERVICE = `(name) => {
  process.getBuiltinModule('node:fs').appendFileSync(new URL('calls', import.meta.url), name + '\\n');
  return [{ id: 7 }];
}`;
let folder: string;
let stopAuthoring: () => void;
let stopOthers: () => Promise<void>;
/**
 * The tools that have really reached the server, in order. The file appears with the first call,
 * so its absence means that there was none.
 */
const calls = () => {
  const file = join(folder, 'calls');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
};
/**
 * Plays a new start of the authoring part alone: database, engine and connection stay as they are.
 * The new stop function replaces the old one, so that afterEach ends the instance now running.
 */
function restart() {
  stopAuthoring();
  stopAuthoring = startAuthoring();
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-promotion-'));
  onTestFinished(provide(keychain, testKeychain()));
  const engine = startRealEngine();
  onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
  toolRegistry.register(mcpDispatchTool);
  // The three names matter: one sounds like reading, one like sending, and the third says nothing
  // about what it does. The rehearsal tests depend on that difference.
  const args = [writeSmallServer(folder, ['find_invoices', 'send_invoice', 'frobnicate'], SERVICE)];
  const config: ConnectionConfig = { transport: 'stdio', command: process.execPath, args, env: {} };
  // The id `c1` comes back in the tool names of the steps below, such as mcp_c1_find_invoices.
  addConnection('c1', config, { name: 'Books', status: 'connected' });
  await mcpBridge.connect('c1', config);
  const stopHooks = startHooks();
  stopAuthoring = startAuthoring();
  // Kept apart from stopAuthoring, because a restart in the middle of a test replaces only that
  // one.
  stopOthers = async () => {
    stopHooks();
    await engine.stop();
  };
});
afterEach(async () => {
  vi.useRealTimers();
  stopAuthoring();
  await stopOthers();
  await mcpBridge.disconnectAll();
  rmSync(folder, { recursive: true, force: true });
});

const MAIL = { to: 'ada@example.com' };
const FIND = step('find', { goal: 'Find the open invoices.', toolName: 'mcp_c1_find_invoices' });
const SEND = step('send', { toolName: 'mcp_c1_send_invoice', actionType: 'send', staticInputs: MAIL });
const VERDICT = JSON.stringify({ verdict: 'satisfies', missingSignals: [], suggestion: '' });

/**
 * Stores a session with the steps and with requirements mapped from the compiler's form to the
 * session's. Overrides replace whole keys: passing `output` also drops the default recipient, and
 * passing `cadence` drops Mondays at nine in Berlin. `ids` serves the calls that only name the
 * session.
 */
function draft(steps: PhysicalStep[] = [FIND, SEND], requirements: object = {}) {
  const session = sessionWith(steps);
  const compiler = AuthoringRequirementsSchema.parse({
    cadence: { kind: 'schedule', cron: '0 9 * * 1', timezone: 'Europe/Berlin', humanLabel: 'Mondays' },
    output: { shape: 'email', destination: { kind: 'email', target: MAIL.to } },
    ...requirements,
  });
  updateSessionRow(getDb(), session.id, { requirementsJson: irRequirementsToSession(compiler) });
  const ids = { workspaceId: session.workspaceId, authoringSessionId: session.id };
  return { session, ids, promote: () => authoring.promote({ ...ids, promotedBy: 'user' }) };
}

/**
 * Queues the replies for one run, so call it before the run starts. Two steps make four replies:
 * two tool calls, the agent's closing words and the judge's verdict. Each tool call carries the
 * recipient as its input, even one that only reads.
 */
function agentCalls(...steps: PhysicalStep[]) {
  for (const { toolName = '' } of steps) models.reply({ calls: [{ name: toolName, input: MAIL }] });
  models.reply('One invoice is open, and Ada has been told.');
  models.reply(VERDICT);
}

const saved = () => getDb().select().from(playbooks).all();
const storedHooks = () => getDb().select().from(hooks).all();

describe('a rehearsal', () => {
  test('follows a build, reads for real, writes nothing and starts nothing, and is judged', async () => {
    const unknown = step('odd', { toolName: 'mcp_c1_frobnicate' });
    // An optional input without a value; the rehearsal is expected to run with its sample, Acme.
    const inputs = [
      { id: 'i', name: 'client', type: 'text', label: 'Client', required: false, sampleValue: 'Acme' },
    ];
    const { session, ids } = draft([FIND, SEND, unknown], { inputs });
    for (const id of ['find', 'send', 'odd']) session.set(id, { state: 'validated' });
    const heard = recordEvents();
    agentCalls(FIND, SEND, unknown);

    const built = {
      compileSessionId: 'b',
      authoringSessionId: session.id,
      globalJudgeVerdict: null,
      costUsd: 0,
    };
    // Announces a finished build without having run one. The authoring part started in beforeEach
    // listens for this event and begins the rehearsal by itself.
    recordAndPublish(session.id, 'compile_session_completed', built);
    // Either outcome ends the wait, so a failed rehearsal shows up in the assertions below and not
    // as a timeout.
    await until(() => expect(session.read().chainRehearsalStatus).toMatch(/passed|failed/));
    await until(() => expect(session.read().outputJudgeVerdict).toBeDefined());

    // The agent called three tools, but only the reading one got through. The declared send and
    // the tool of unknown effect were answered by mocks, which readiness lists under partialMocks.
    expect(calls()).toEqual(['find_invoices']);
    expect(heard.filter(({ type }) => type.startsWith('run.'))).toEqual([]);
    expect(getDb().select().from(artifacts).all()).toEqual([]);
    expect(readRun(session.read().chainRehearsalRunId ?? '')?.inputs).toMatchObject({ client: 'Acme' });
    // The last request is the judge's, and it must contain what the agent said at the end.
    expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Ada has been told');
    expect(await authoring.promoteReadiness(ids)).toMatchObject({
      decision: { recommendedNextAction: 'promote', canSchedule: true },
      ctaLabel: 'Save & schedule',
      outputJudgeVerdict: { verdict: 'satisfies' },
      chainRehearsal: {
        status: 'passed',
        partialMocks: [{ toolName: SEND.toolName }, { toolName: unknown.toolName }],
      },
    });

    // Raising the revision means that the steps may no longer be those rehearsed: the passed
    // rehearsal turns stale, its verdict is withheld and the next action is to rehearse again.
    raiseRevision(getDb(), session.id);
    expect(await authoring.promoteReadiness(ids)).toMatchObject({
      decision: { recommendedNextAction: 'run_rehearsal' },
      chainRehearsal: { stale: true },
      outputJudgeVerdict: null,
    });
  });

  test('starts no helper, playbook, hook or program, whatever its agent calls', async () => {
    // Each entry is a way in which an agent could set off something beyond its own run. The keys
    // also choose which built-in tools get registered; `__custom_dispatch` has to be named
    // separately, as it is not among them.
    const attempts = {
      spawn_sub_agent: { task: 'Send the invoice.' },
      run_playbook: { playbookId: 'any' },
      output: {
        kind: 'hook',
        payload: { name: 'Later', type: 'schedule', cron: '0 9 * * *', instruction: 'Send.' },
      },
      run_code: { code: 'return 1' },
      custom_1: {},
    };
    for (const tool of builtInTools({}).filter(
      ({ name }) => name in attempts || name === '__custom_dispatch',
    )) {
      toolRegistry.register(tool);
      onTestFinished(() => void toolRegistry.unregister(tool.name));
    }
    const { session, ids } = draft([FIND]);
    // One reply carries all these calls at once; the ordinary find call follows in the next.
    models.reply({ calls: Object.entries(attempts).map(([name, input]) => ({ name, input })) });
    agentCalls(FIND);
    const { runId } = await authoring.startChainRehearsal(ids);
    await until(() => expect(session.read().outputJudgeVerdict).toBeDefined());

    const { partialMocks = [] } = (await authoring.getChainRehearsal(ids)) ?? {};
    // Sorted on both sides, because the order in which calls from one reply are handled is of no
    // interest here.
    expect(partialMocks.map(({ toolName }) => toolName).toSorted()).toEqual(Object.keys(attempts).toSorted());
    // The rehearsal's own run is the only row, so neither the helper nor the playbook has been
    // given one.
    expect(getDb().select().from(workflowRuns).all()).toMatchObject([{ id: runId }]);
    expect(storedHooks()).toEqual([]);
  });

  test('runs alone, but one whose run is gone holds up no other', async () => {
    const { session, ids } = draft([FIND]);
    const chainRehearsalRunId = storeQueuedRun({ status: 'step_running' });
    updateSessionRow(getDb(), session.id, { chainRehearsalRunId, chainRehearsalStatus: 'running' });
    await expect(authoring.startChainRehearsal(ids)).rejects.toThrow('already running');

    // The session still says `running`, but the run it points to is gone. The status alone must
    // not block, or this draft could never be rehearsed again.
    getDb().delete(workflowRuns).run();
    agentCalls(FIND);
    await authoring.startChainRehearsal(ids);
    await until(() => expect(session.read().outputJudgeVerdict).toBeDefined());
  });
});

describe('a promotion', () => {
  test('saves a workflow that fires on its schedule and, once allowed, sends once', async () => {
    // Required, yet nobody gives it a value. Promotion has to take it from the output's recipient,
    // as a scheduled run has no one to ask.
    const inputs = [{ id: 'r', name: 'recipient', type: 'text', label: 'Recipient', required: true }];
    const constraints = ['Promise no price.'];
    const { session, promote } = draft([FIND, SEND], { inputs, constraints });
    // Monday, ten minutes to nine in Berlin.
    vi.useFakeTimers({
      toFake: ['Date', 'setTimeout', 'clearTimeout'],
      now: new Date('2027-01-04T07:50:00Z'),
    });
    // Started after the clock has been faked, so that the scheduler reads the fake date and sets
    // its timers on the fake clock.
    onTestFinished(hookScheduler.start());
    // These replies are for the scheduled run further down, which starts without any further call
    // from the test.
    agentCalls(FIND, SEND);
    expect(await promote()).toEqual({ ok: true, playbookId: session.read().promotedPlaybookId });
    // The recipient has become a constant, and the send step is listed as a delivery that a run
    // must show before its outcome counts.
    expect(saved()).toMatchObject([
      {
        inputs: [{ kind: 'constant', value: MAIL.to }],
        planData: { outcomeEvidence: { requiredDeliveryStepIds: ['send'] } },
      },
    ]);
    // The session has already been promoted, so a repeated call is refused and no second playbook
    // comes of it.
    expect(await promote()).toMatchObject({ reason: 'INVALID_SESSION_STATE' });

    // From 8:50 to 9:00 in Berlin, the minute that `0 9 * * 1` names on this Monday.
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    const runs = () => getDb().select().from(workflowRuns).all();
    await until(() => expect(runs()).toMatchObject([{ triggerKind: 'schedule', status: 'awaiting_input' }]));
    // The run has read the invoices and now waits for approval; nothing has been sent so far.
    expect(calls()).toEqual(['find_invoices']);
    const { id, pendingInput, briefingText } = runs()[0]!;
    expect(briefingText).toContain(constraints[0]);
    executionEngine.provideInput(id, String(pendingInput?.inputId), '{"action":"approve"}');
    await until(() => expect(runs()).toMatchObject([{ status: 'completed' }]));
    expect(calls()).toEqual(['find_invoices', 'send_invoice']);
    await until(() => expect(runs()[0]?.outputJudgeVerdictJson).toMatchObject({ verdict: 'satisfies' }));
  });

  test('has the first run judged, by no other model than that of the private route if it was private', async () => {
    await draft().promote();
    const [{ id: playbookId } = { id: '' }] = saved();
    // Stored as completed without an agent having run. Only the event emitted below brings the
    // judge in.
    const runId = storeQueuedRun({ playbookId, playbookVersion: 1, status: 'completed' });
    // Has to come before the event, since the judging that follows it depends on this mark.
    markRunPrivate(runId);
    eventBus.emit({ type: 'run.completed', runId, playbookId, outputs: ['Ada owes us a million.'] });
    await until(() => expect(readRun(runId)?.outputJudgeVerdictJson).toMatchObject({ judgeModel: GLM_5_3 }));
  });

  test('tells its runs of the recipient that the owner has chosen since, and of no other', async () => {
    // The recipient is written into the goal as well as the step's input, and the step asks for no
    // approval. All three have to follow when the recipient changes.
    const asked = { goal: `Email the invoices to ${MAIL.to}.`, approvalRequired: false };
    const inputs = [{ id: 'r', name: 'recipient', type: 'text', label: 'Recipient', required: true }];
    const { session, promote } = draft([FIND, { ...SEND, ...asked }], { inputs });
    const playbookDraftJson = { name: 'Bills', description: '', instructions: asked.goal };
    // Three recipients take turns here: Ada in the drafted plan, Carl in the requirements at
    // promotion, and Eve, chosen once the playbook has been saved.
    const outputDestination = { kind: 'email_recipient', target: 'carl@example.com' } as const;
    const requirementsJson = { ...session.read().requirements!, outputDestination };
    updateSessionRow(getDb(), session.id, { playbookDraftJson, requirementsJson });
    await promote();
    expect(saved()).toMatchObject([
      { planData: { steps: [{}, { staticInputs: { to: outputDestination.target } }] } },
    ]);
    const [{ id, workspaceId } = { id: '', workspaceId: '' }] = saved();
    const choose = (outputDestination: OutputDestination) => updatePlaybook({ id, outputDestination });
    choose({ kind: 'email_recipient', target: 'eve@example.com' });
    // The step was free of approval for the earlier recipient. A new one has not been agreed to in
    // that way, so approval is required again.
    expect(saved()).toMatchObject([{ planData: { steps: [{}, { approvalRequired: true }] } }]);

    // The number of requests so far is the index of the first one that the coming run will make.
    const asks = models.requests.length;
    agentCalls(FIND);
    const { runId } = await prepareRun({ playbookId: id, workspaceId, mode: 'interactive' });
    executionEngine.startRun(runId);
    // Its agent only says that Ada has been told.
    await until(() => expect(readRun(runId)?.status).toBe('completed_with_errors'));
    const told = JSON.stringify(models.requests[asks]?.body);
    // The request body has been turned into JSON, so a quote inside the prompt appears with a
    // backslash before it. The exact input must name Eve, and so must the rewritten goal checked
    // next.
    expect(told).toContain('use exactly: to = \\"eve@example.com');
    expect(told).toContain('to eve@example.com)');
    expect(told).not.toMatch(/ada@|carl@/);

    // Its plan would go on to write to Eve.
    expect(() => choose({ kind: 'none' })).toThrow('tell the planner');
  });

  test('sends to whom the owner has named last, where the plan has left that to an input', async () => {
    const inputs = [
      { id: 'r', name: 'to', type: 'text', label: 'Recipient', required: true },
      { id: 't', name: 'topic', type: 'text', label: 'Topic', required: false },
    ];
    const output = { shape: 'email', destination: { kind: 'email' } };
    const find = { ...FIND, staticInputs: { q: '{{ inputs.topic }}' } };
    // The step holds only a placeholder, so the recipient lives in the constant of the input `to`.
    // Carl fills it at promotion and Eve replaces him later, while the input `topic` is left
    // alone.
    const send = { ...SEND, staticInputs: { to: '{{ inputs.to }}' } };
    const { session, promote } = draft([find, send], { inputs, output });
    const outputDestination = { kind: 'email_recipient', target: 'carl@example.com' } as const;
    const requirementsJson = { ...session.read().requirements!, outputDestination };
    updateSessionRow(getDb(), session.id, { requirementsJson });
    expect(await promote()).toMatchObject({ ok: true });
    expect(saved()).toMatchObject([{ inputs: [{ kind: 'constant', value: outputDestination.target }, {}] }]);
    const target = 'eve@example.com';
    updatePlaybook({ id: saved()[0]!.id, outputDestination: { ...outputDestination, target } });
    expect(saved()).toMatchObject([{ inputs: [{ kind: 'constant', value: target }, {}] }]);
  });

  test('takes the channel that the owner has chosen for the result as the answer to what its plan asks', async () => {
    const inputs = [{ id: 'c', name: 'channel', type: 'text', label: 'Channel', required: true }];
    const output = { shape: 'slack_message', destination: { kind: 'slack' } };
    const send = { ...SEND, staticInputs: { channel: '{{ inputs.channel }}' } };
    const { session, ids, promote } = draft([FIND, send], { inputs, output });
    const outputDestination = { kind: 'slack_channel', target: '#sales' } as const;
    const requirementsJson = { ...session.read().requirements!, outputDestination };
    updateSessionRow(getDb(), session.id, { requirementsJson });
    // The chosen channel already counts as the answer before promotion, so no question is left
    // open that would keep the schedule off.
    expect((await authoring.promoteReadiness(ids)).openParamQuestions).toEqual([]);
    expect(await promote()).toEqual({ ok: true, playbookId: expect.any(String) });
    expect(saved()).toMatchObject([{ trigger: { enabled: true }, inputs: [{ value: '#sales' }] }]);
  });

  const input = { id: 'c', name: 'channel_to_notify', type: 'text', label: 'Channel', required: true };
  // Builds requirements with another schedule, which replaces the default one in `draft`.
  const cadence = (cron: string) => ({
    cadence: { kind: 'schedule', cron, timezone: 'UTC', humanLabel: '' },
  });
  // All three are saved as playbooks, but with their trigger disabled and no hook stored.
  // `mondays` is no cron expression, and `* * * * *` would fire each minute.
  test.each([
    ['a value that nobody has given', { inputs: [input] }, 'What should Channel be?'],
    ['no schedule at all', cadence('mondays'), 'switched off'],
    ['a schedule that runs away', cadence('* * * * *'), 'too frequent'],
  ])('leaves the schedule off for %s, and says so', async (_case, requirements, warning) => {
    const { promote } = draft([FIND, SEND], requirements);
    expect(await promote()).toMatchObject({ ok: true, scheduleWarning: expect.stringContaining(warning) });
    expect(saved()).toMatchObject([{ trigger: { enabled: false } }]);
    expect(storedHooks()).toEqual([]);
  });

  test('schedules work whose only result is a to-do', async () => {
    for (const tool of builtInTools({}).filter(({ name }) => name === 'output')) {
      toolRegistry.register(tool);
      onTestFinished(() => void toolRegistry.unregister(tool.name));
    }
    const staticInputs = { kind: 'todo', payload: { title: 'Chase them' } };
    const todo = step('todo', { toolName: 'output', actionType: 'create', staticInputs });
    // The requirements name no result at all, so the to-do step has to count as one. The same
    // output with nothing but the find step is refused as MISSING_FINAL_OUTPUT in the table below.
    const output = { shape: 'none', destination: { kind: 'none' } };
    const { session, promote } = draft([FIND, todo], { output });
    expect(buildPromoteReadiness(session.id).decision).toMatchObject({ canSchedule: true, reasonCodes: [] });
    expect(await promote()).toMatchObject({ ok: true });
    expect(storedHooks()).toMatchObject([{ type: 'schedule', active: true }]);
  });

  // The first two cases fail while the plan is being prepared, the third because nothing would
  // come out of a run.
  test.each([
    ['no steps', [], {}, 'PROMOTE_PREPARE_FAILED'],
    ['an invented tool', [step('a', { toolName: 'no_such_tool' })], {}, 'PROMOTE_PREPARE_FAILED'],
    [
      'no result',
      [FIND],
      { output: { shape: 'none', destination: { kind: 'none' } } },
      'MISSING_FINAL_OUTPUT',
    ],
  ])('refuses a draft with %s, and gives it back', async (_case, steps, requirements, reason) => {
    const { session, promote } = draft(steps, requirements);
    expect(await promote()).toMatchObject({ ok: false, reason });
    expect([session.read().state, saved()]).toEqual(['ready', []]);
    // One change into the promotion and one back to `ready`, so the owner can go on with the
    // draft.
    expect(session.events.filter(({ type }) => type === 'session_state_changed')).toHaveLength(2);
  });

  test('leaves no half playbook when its last write fails', async () => {
    const { session, promote } = draft();
    // Makes the database itself refuse the `promoted` event. The playbook and its hook must then
    // vanish along with it, which holds only if these writes share one transaction.
    getDb().run(sql`CREATE TRIGGER full BEFORE INSERT ON authoring_events WHEN new.type = 'promoted'
      BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    await expect(promote()).rejects.toThrow(/./);
    expect([session.read().state, saved(), storedHooks()]).toEqual(['ready', [], []]);
    // With the obstacle gone, the same session promotes at once, so the failed attempt has left no
    // lease behind that would stand in its way.
    getDb().run(sql`DROP TRIGGER full`);
    expect(await promote()).toMatchObject({ ok: true });
  });

  test('is taken up by the next start, wherever it was cut short', async () => {
    vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
    const { session, promote } = draft();
    // Leaves a lease in another holder's name, as a process that was killed in the middle of a
    // promotion would.
    acquirePromoteLease(session.id, 'the last process');
    restart();
    expect(await promote()).toMatchObject({ reason: 'PROMOTE_LEASE_HELD' });
    // A restart does not break the foreign lease, but a minute on the fake clock lets it run out.
    vi.advanceTimersByTime(60_000);

    // Cuts the promotion short between saving the playbook and setting up its schedule. The call
    // still succeeds, with a warning, because the playbook is there.
    const syncPlaybookTrigger = vi.fn<() => void>().mockThrow(new Error('killed'));
    const mend = provide(playbookTriggers, { syncPlaybookTrigger });
    expect(await promote()).toMatchObject({ ok: true, scheduleWarning: expect.any(String) });
    // Puts the real triggers back, so that the restart can make up for the schedule that was never
    // set.
    mend();
    restart();
    expect(storedHooks()).toMatchObject([{ active: true, config: { timezone: 'Europe/Berlin' } }]);

    // Only once: a schedule that was paused afterwards stays so.
    getDb().update(hooks).set({ active: false }).run();
    restart();
    expect(storedHooks()).toMatchObject([{ active: false }]);
  });
});

test('a fork looks into a failed run, and updates its playbook without undoing what the owner has set', async () => {
  await draft().promote();
  // Settings that differ from what the draft had asked for, so a fork that fell back on the
  // draft's values would show in the comparison at the end.
  const own = {
    trigger: { type: 'schedule', enabled: false, schedule: '30 7 * * 2' },
    finalOutput: { format: 'table', destination: 'email', description: 'A row each' },
    instructions: 'Be brief.',
    approvalPolicy: 'unattended',
    outputDestination: { kind: 'workspace_folder', target: 'Bills' },
    listed: false,
  } as const;
  const { id: playbookId, workspaceId } = getDb().update(playbooks).set(own).returning().get();
  const runId = storeQueuedRun({ playbookId, status: 'failed', error: 'Books did not answer' });
  // The stored name is only the beginning of the goal of the find step; the message to the planner
  // is still expected to call that step by its id.
  getDb()
    .insert(runSteps)
    .values({ id: 's', runId, type: 'action', name: 'Find the open', status: 'failed' })
    .run();
  const request = { workspaceId, createdBy: 'user', playbookId, runId };
  // The same playbook and run, asked for from another workspace, are treated as if they did not
  // exist.
  await expect(authoring.forkPlaybook({ ...request, workspaceId: 'other' })).rejects.toThrow('no longer');

  // Marks the run before it is forked; the chat that grows out of the fork has to inherit the
  // mark.
  markWork(workspaceId, runId);
  const { authoringSessionId, chatSessionId } = await authoring.forkPlaybook(request);
  // The `s` flag lets the pattern run across line breaks, as the error and the step may stand on
  // different lines of the message.
  expect(getDb().select().from(chatMessages).all().at(-1)?.content).toMatch(/Books did not answer.*`find`/s);
  // What has misled the run may mislead the planner.
  expect(hasWorkReadOutside(chatSessionId)).toBe(true);
  // Its header says so.
  expect(getById(authoringSessionId).intendedApprovalPolicy).toBe('unattended');
  // The planner takes the mail out.
  const left = listPhysicalSteps(authoringSessionId).slice(0, 1);
  materializeSemanticPhysicalPlan({
    sessionId: authoringSessionId,
    physicalPlan: synthesizePhysicalPlan(left, {}),
    logicalPlan: synthesizeLogicalPlan(left, {}),
    expectedRevisionAtStart: 2,
  });
  await authoring.promote({ workspaceId, authoringSessionId, promotedBy: 'user' });
  // The playbook keeps its id and goes to version 2, so it was updated and not copied. Of the
  // owner's settings only the destination moves, from email to workspace, since no step sends mail
  // any more.
  expect(saved()).toMatchObject([
    {
      ...own,
      finalOutput: { ...own.finalOutput, destination: 'workspace' },
      id: playbookId,
      version: 2,
      planData: { steps: [{ id: 'find' }] },
    },
  ]);
});

test('an edit takes in what was changed on the saved workflow meanwhile, and asks before it replaces any of it', async () => {
  await draft().promote();
  const { id, workspaceId, description } = getDb()
    .update(playbooks)
    .set({ name: 'Invoices' })
    .returning()
    .get();
  const edit = () => authoring.forkPlaybook({ workspaceId, createdBy: 'user', playbookId: id });
  // Both forks start from the same saved state, before the owner's changes below. The second one
  // is left waiting until the first has been promoted.
  const { authoringSessionId } = await edit();
  const another = await edit();
  const trigger = { type: 'schedule', enabled: true, schedule: '30 7 * * 2', timezone: 'UTC' } as const;
  const outputDestination = { kind: 'email_recipient', target: 'eve@example.com' } as const;
  updatePlaybook({ id, name: 'Bills', instructions: 'Be brief.', trigger, outputDestination });
  // The draft changes the instructions as well, so this is the one field that both sides have
  // touched.
  const playbookDraftJson = { ...getById(authoringSessionId).playbookDraft, instructions: 'Be kind.' };
  updateSessionRow(getDb(), authoringSessionId, { playbookDraftJson });

  const promote = (ids = { authoringSessionId }) =>
    authoring.promote({ workspaceId, authoringSessionId: ids.authoringSessionId, promotedBy: 'user' });
  // A refusal lists in brackets the fields that promotion would overwrite.
  const refusedFor = (fields: string) => ({
    ok: false,
    message: expect.stringContaining(`(${fields})`) as string,
  });
  // The first attempt asks by refusing and writes nothing; repeating it counts as consent, and the
  // draft's instructions then win. Name, trigger and recipient were changed on the saved side
  // alone, so they are kept without a question.
  expect(await promote()).toMatchObject(refusedFor('instructions'));
  expect(saved()).toMatchObject([{ instructions: 'Be brief.' }]);
  expect(await promote()).toMatchObject({ ok: true });
  const kept = { name: 'Bills', description, instructions: 'Be kind.', trigger, outputDestination };
  const planData = { steps: [{}, { staticInputs: { to: outputDestination.target } }] };
  expect(saved()).toMatchObject([{ ...kept, planData }]);
  // The saved steps have changed since this fork began, so it has to ask about them too.
  expect(await promote(another)).toMatchObject(refusedFor('steps'));
});

test('an edit begins with what has worked and asks for nothing that was answered', async () => {
  const { session, promote } = draft();
  // An answer the owner gave during the first drafting. It has to reach each later fork, or the
  // same question would come up again.
  const fieldMappings = [
    { toolName: 'mcp_c1_send_invoice', field: 'channel', value: '#bills', answeredAt: '2026-01-01' },
  ];
  const physicalPlan = synthesizePhysicalPlan([FIND, SEND], {});
  const semanticCompileResultJson = { status: 'compiled', physicalPlan, fieldMappings } as never;
  updateSessionRow(getDb(), session.id, { semanticCompileResultJson });
  await promote();
  const { id: playbookId, workspaceId } = getDb().select().from(playbooks).get()!;
  // Starts a fresh edit and reports what it knows at once: the answers taken over, the steps
  // without proof and the recommended action.
  const begin = async () => {
    const request = { workspaceId, createdBy: 'user', playbookId };
    const { authoringSessionId } = await authoring.forkPlaybook(request);
    const { decision, untested } = await authoring.promoteReadiness({ workspaceId, authoringSessionId });
    return { answers: getById(authoringSessionId).semanticCompileResult?.fieldMappings, untested, decision };
  };
  const answers = [expect.objectContaining({ field: 'channel', value: '#bills' })];
  const run = (status: 'completed' | 'failed', startTime: string) =>
    storeQueuedRun({ playbookId, status, startTime, endTime: startTime });

  expect(await begin()).toMatchObject({ answers, untested: [{}, {}] });
  // Dated far ahead, so that the run counts as later than the playbook whatever the clock says. It
  // vouches for both steps, and the edit can be promoted without another rehearsal.
  run('completed', '2098-01-01T00:00:00.000Z');
  expect(await begin()).toMatchObject({
    answers,
    untested: [],
    decision: { recommendedNextAction: 'promote' },
  });
  // A year after the success, so this is now the latest run, and its failure takes the proof away
  // from both steps.
  run('failed', '2099-01-01T00:00:00.000Z');
  expect(await begin()).toMatchObject({ untested: [{}, {}] });
});

test('a second edit sees the conditions of the first, and stands on the same proof', async () => {
  const { session, promote } = draft();
  const physicalPlan = synthesizePhysicalPlan([FIND, SEND], {});
  updateSessionRow(getDb(), session.id, {
    semanticCompileResultJson: { status: 'compiled', physicalPlan } as never,
  });
  await promote();
  const { id: playbookId, workspaceId } = getDb().select().from(playbooks).get()!;
  const at = new Date().toISOString();
  storeQueuedRun({ playbookId, status: 'completed', startTime: at, endTime: at });
  // Goes through a whole edit, from fork to promotion. What the planner sees and what is untested
  // are read before the guardrails change, so the result tells what the edit began with.
  const edit = async (guardrails?: string[]) => {
    const request = { workspaceId, createdBy: 'user', playbookId };
    const { authoringSessionId } = await authoring.forkPlaybook(request);
    const { playbookDraft } = getById(authoringSessionId);
    const { untested } = await authoring.promoteReadiness({ workspaceId, authoringSessionId });
    if (guardrails) {
      updateSessionRow(getDb(), authoringSessionId, { playbookDraftJson: { ...playbookDraft, guardrails } });
    }
    await authoring.promote({ workspaceId, authoringSessionId, promotedBy: 'user' });
    return { seen: playbookDraft?.guardrails, untested };
  };
  expect(await edit(['Leave out envelopes.'])).toEqual({ seen: undefined, untested: [] });
  // No run has taken place since the first edit, and still nothing is untested: the one completed
  // run goes on vouching for steps that have not changed.
  expect(await edit(['Name envelopes too.'])).toEqual({ seen: ['Leave out envelopes.'], untested: [] });
  expect(saved()).toMatchObject([{ guardrails: ['Name envelopes too.'] }]);
});

test('an edit leaves off and out what the owner has switched off and emptied meanwhile', async () => {
  await draft().promote();
  const { id, workspaceId, trigger } = getDb()
    .update(playbooks)
    .set({ description: 'Tells Ada.' })
    .returning()
    .get();
  const request = { workspaceId, createdBy: 'user', playbookId: id };
  const { authoringSessionId } = await authoring.forkPlaybook(request);
  const requirements = getById(authoringSessionId).requirements!;
  // The edit moves the schedule to Tuesday at half past seven, while the owner switches the saved
  // one off below. The two changes touch the same trigger.
  const requirementsJson = { ...requirements, cadence: { kind: 'cron', expression: '30 7 * * 2' } as const };
  updateSessionRow(getDb(), authoringSessionId, { requirementsJson });
  updatePlaybook({ id, description: '', trigger: { ...trigger!, enabled: false } });

  const promoted = await authoring.promote({ workspaceId, authoringSessionId, promotedBy: 'user' });
  expect(promoted).toMatchObject({ ok: true });
  // Both changes survive: the new time comes from the edit, the off switch from the owner. An
  // empty description is a value of its own and is not filled up again from the draft.
  expect(saved()).toMatchObject([{ description: '', trigger: { schedule: '30 7 * * 2', enabled: false } }]);
  expect(storedHooks()).toMatchObject([{ active: false }]);
});

test('steps follow the health of their connection, and an idle draft is given up', async () => {
  const { session, ids } = draft();
  // Created after authoring was started in beforeEach, so it takes the restart below for it to be
  // given up.
  const idle = sessionWith();
  updateSessionRow(getDb(), idle.id, { lastActivityAt: '2020-01-01T00:00:00.000Z' });
  session.set('find', { state: 'validated' });
  // Only the validated step can lose its standing, so `find` turns stale, while `send` was never
  // tested and is listed as that.
  setConnectionError('c1', new Error('Books is down'));
  expect(await authoring.promoteReadiness(ids)).toMatchObject({
    atRisk: [{ stepId: 'find', reason: 'stale' }],
    untested: [{ stepId: 'send' }],
    decision: { canRunNow: false },
  });

  markConnectionConnected('c1', 3);
  restart();
  // The step recovers along with its connection and needs no new test. The restart has given up
  // the draft last touched in 2020 and left the recent one open.
  expect((await authoring.promoteReadiness(ids)).atRisk).toEqual([]);
  expect([session.read().state, idle.read().state]).toEqual(['drafting', 'abandoned']);
});
