/*
 * Exercises the step-test procedures against a small real server process, which appends the name
 * of each call it carries out to a file. That file is the evidence throughout: a test compares it
 * with what the procedures report, to show that an outward call happened once or not at all. A
 * draft session is built in memory from fixture steps, the procedures act on its step 's', and
 * repairs are picked up from the session's events. Models are stood in for, so their replies are
 * queued by the tests.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { mcpDispatchTool } from '#main/engine/outward/mcpDispatchTool.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { router } from '../procedure.ts';
import { stepTestProcedures } from './stepTests.ts';

useTestDatabase();
const { models } = useModelStandIns();

const authoring = router(stepTestProcedures).createCaller({});
/**
 * Made afresh for each test, and shared by the server script, its record of calls and the
 * clean-up.
 */
let folder: string;

/** A service outside that writes down every call, and can fail after it has done the work. */
const SERVICE = `(name, input) => {
  if (name === 'send_invoice' && !input.subject) throw new Error('Missing required field: subject');
  const { appendFileSync } = process.getBuiltinModule('node:fs');
  appendFileSync(new URL('calls', import.meta.url), name + '\\n');
  if (input.stall) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  if (input.fail) throw new Error(input.fail);
  return [{ id: 7, ...input }];
}`;
/**
 * The name sounds like a read, but the annotation says otherwise. It shows that the server's own
 * word outweighs the name.
 */
const TAKES_A_NUMBER = { name: 'get_next_number', annotations: { readOnlyHint: false } };
/**
 * The file appears with the first recorded call, so a missing file means that nothing was called.
 * Names come back in the order in which the calls were made.
 */
const calls = () => {
  const file = join(folder, 'calls');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
};

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-step-tests-'));
  onTestFinished(provide(keychain, testKeychain()));
  // The owner agrees to whatever is asked, so a call that stays away was not stopped by a refusal
  // at this point.
  onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
  toolRegistry.register(mcpDispatchTool);
  const config: ConnectionConfig = {
    transport: 'stdio',
    command: process.execPath,
    args: [
      writeSmallServer(folder, ['find_invoices', 'send_invoice', 'frobnicate', TAKES_A_NUMBER], SERVICE),
    ],
    env: {},
  };
  addConnection('c1', config, { name: 'Books', status: 'connected' });
  await mcpBridge.connect('c1', config);
});
// Real timers return first, since one test fakes them and disconnecting may need them. The server
// is disconnected before its folder is removed.
afterEach(async () => {
  vi.useRealTimers();
  await mcpBridge.disconnectAll();
  rmSync(folder, { recursive: true, force: true });
});

const MAIL = { to: ['ada@example.com'], subject: 'Invoice' };
/**
 * `rest` is spread last, so a case can replace the tool or the inputs. A replaced `staticInputs`
 * is not merged with MAIL: a case that still wants the recipient and subject has to spread MAIL
 * itself.
 */
const send = (rest: Partial<PhysicalStep> = {}, id = 's') =>
  step(id, { toolName: 'send_invoice', staticInputs: MAIL, ...rest });

/**
 * The ids point at step 's', so a draft needs a step of that name to be tested. `offered` is a
 * function because it looks up the latest proposed repair at the time of the call; it fails if
 * none was proposed.
 */
function draft(...steps: PhysicalStep[]) {
  const session = sessionWith(steps);
  const ids = { workspaceId: session.workspaceId, authoringSessionId: session.id, stepId: 's' };
  const offered = () => session.events.findLast((event) => event.type === 'repair_proposed')!.payload;
  return { session, ids, offered };
}

describe('nothing leaves', () => {
  const agent = { stepType: 'judgment', toolName: undefined, allowedTools: ['send_invoice'] } as const;
  // Each row gives a step, extra request fields and the expected dispatch mode. Confirmation
  // counts only as `confirmWrite` on the request itself: placed among the static or sample inputs
  // it is plain data, and the send is still skipped. The later rows do confirm, and show what
  // stops a call even then: mock mode, a step bound to judgment, or a tool that is not registered.
  test.each<[string, PhysicalStep, object, string]>([
    ['a send', send(), {}, 'skipped_needs_confirm'],
    ['a tool that does not say what it does', send({ toolName: 'frobnicate' }), {}, 'skipped_needs_confirm'],
    [
      'a read by name whose server denies that',
      send({ toolName: TAKES_A_NUMBER.name }),
      {},
      'skipped_needs_confirm',
    ],
    [
      'a confirmation among the arguments',
      send({ staticInputs: { ...MAIL, confirmWrite: true } }),
      { sampleInputs: { confirmWrite: true, approved: true } },
      'skipped_needs_confirm',
    ],
    ['a mock, though confirmed', send(), { mode: 'mock', confirmWrite: true }, 'mocked'],
    [
      "an agent's step",
      send({ ...agent, allowedTools: ['send_invoice'] }),
      { confirmWrite: true },
      'judgment_bound',
    ],
    [
      'a send for each record',
      send({ staticInputs: { to: '{{record.mail}}' } }),
      { confirmWrite: true },
      'judgment_bound',
    ],
    ["another connection's tool", send({ connectionId: 'gone' }), { confirmWrite: true }, 'not_registered'],
    ['an invented tool', send({ toolName: 'mcp_c1_teleport' }), { confirmWrite: true }, 'not_registered'],
  ])('for %s', async (_what, tested, request, dispatchMode) => {
    const { ids } = draft(tested);
    expect(await authoring.testStep({ ...ids, ...request })).toMatchObject({ dispatchMode });
    // The dispatch mode is only what the procedure reports; the server's file shows that no call
    // arrived.
    expect(calls()).toEqual([]);
  });

  test('with a hole in it, for a step that has changed, or from another workspace', async () => {
    const { ids } = draft(send({ staticInputs: { ...MAIL, body: 'Dear {{ inputs.name }}' } }));
    // The write is confirmed in all three requests, so a missing confirmation cannot be what stops
    // them.
    const real = { ...ids, confirmWrite: true };
    // With the name supplied the template can be filled, which leaves the revision and the
    // workspace as the reasons for the next two refusals.
    const filled = { ...real, sampleInputs: { name: 'Ada' } };
    await expect(authoring.testStep(real)).rejects.toThrow('no value for "name"');
    await expect(authoring.testStep({ ...filled, expectedRevision: 3 })).rejects.toThrow('reload');
    await expect(authoring.testStep({ ...filled, workspaceId: 'other' })).rejects.toThrow('not found');
    expect(calls()).toEqual([]);
  });

  test('in the test of a step with those before it, which reads for real', async () => {
    // The steps are listed out of order on purpose. 's' depends on 'a', so 'a' has to run first
    // although it comes last here, and 'other' is left out because 's' does not depend on it.
    const { ids, session } = draft(
      step('other', { toolName: 'frobnicate' }),
      send({ dependsOn: ['a'] }),
      step('a', { toolName: 'find_invoices' }),
    );
    const result = await authoring.testGraphPrefix({ ...ids, throughStepId: 's', mode: 'fixture' });
    expect(result).toMatchObject({ status: 'completed', stepsRun: [{ stepId: 'a' }, { stepId: 's' }] });
    // The read reached the server and counts as validated by fixture, whereas the send was only
    // mocked. The file therefore holds one call, although two steps ran.
    expect(session.step('a')?.validationMode).toBe('fixture_validated');
    expect(session.step('s')?.validationMode).toBe('mocked');
    expect(calls()).toEqual(['find_invoices']);
  });
});

describe('"Run for real"', () => {
  test('sends once, also on a double click, and not in the next test', async () => {
    const { ids, session } = draft(send());
    const real = () => authoring.testStep({ ...ids, confirmWrite: true });
    // Both calls start before either is awaited. `allSettled` keeps the two outcomes apart: the
    // first succeeds, and the second is rejected because a test of this step is already running.
    expect(await Promise.allSettled([real(), real()])).toMatchObject([
      { value: { status: 'succeeded' } },
      { reason: { message: expect.stringContaining('concurrent test rejected') } },
    ]);
    expect(session.step('s')).toMatchObject({ state: 'validated', validationMode: 'live_side_effect' });
    // The confirmation was good for one request. A test without it skips the send and puts the
    // validated step back to 'proposed', until the owner acknowledges the skip.
    expect(await authoring.testStep(ids)).toMatchObject({ status: 'skipped', finalState: 'proposed' });
    // Revision 0 is still accepted here, so the tests before it have not raised the step's
    // revision.
    expect(await authoring.acknowledgeSkip({ ...ids, expectedRevision: 0 })).toEqual({
      finalState: 'validated',
    });
    expect(calls()).toEqual(['send_invoice']);
  });

  // These messages look like passing faults, which would invite a retry. The server throws them
  // after it has recorded the call, so a retry would send the invoice a second time.
  test.each(['HTTP 503 service unavailable', 'rate limit exceeded', 'ECONNRESET'])(
    'is not repeated after "%s", nor by the repair',
    async (fail) => {
      const { ids, offered } = draft(send({ staticInputs: { ...MAIL, fail } }));
      const result = await authoring.testStep({ ...ids, confirmWrite: true });
      expect(result).toMatchObject({ status: 'failed', errorMessage: expect.stringContaining(fail) });
      // Accepting the repair brings no `confirmWrite`, so its retry is skipped and the count of
      // calls stays at one.
      const repair = await authoring.applyRepair({ ...ids, repairEventId: offered().repairEventId });
      expect(repair.retryStatus).toBe('skipped');
      expect(calls()).toEqual(['send_invoice']);
    },
  );

  test('is not repeated after a time-out: the owner is told to look', async () => {
    // With `stall` the server records the call and then blocks for good, so the work is done but
    // no answer comes back.
    const { ids, offered } = draft(send({ staticInputs: { ...MAIL, stall: true } }));
    // Only the two time-out functions are faked, and they keep moving with real time, so the
    // exchange with the server process can still proceed.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    const result = authoring.testStep({ ...ids, confirmWrite: true });
    // The clock may jump only once the call is on record. Otherwise the time-out could strike
    // before the send, and the test would no longer be about work that was done without an answer.
    await vi.waitUntil(() => calls().length > 0, { timeout: 20_000 });
    // The spy is set after the first send, so any call it sees is a repeat. It lets calls through
    // and merely counts them.
    const sent = vi.spyOn(mcpBridge, 'callToolDetailed');
    onTestFinished(() => sent.mockRestore());
    // Thirty minutes pass at once, enough to set off the time-out that the test waits for.
    vi.advanceTimersByTime(30 * 60_000);
    expect(await result).toMatchObject({ status: 'failed', errorMessage: expect.stringMatching(/time/i) });
    expect(offered().userPrompt).toContain('may have been done');
    expect(sent).not.toHaveBeenCalled();
  });
});

describe('a repair', () => {
  test('mends a misnamed field, and can be accepted only once', async () => {
    // The misspelt key leaves `subject` empty, so the server throws before it records anything.
    // That is why the file holds a single call at the end, although the step is tried twice.
    const { ids, offered, session } = draft(send({ staticInputs: { to: 'ada@example.com', Subjet: 'Hi' } }));
    await authoring.testStep({ ...ids, confirmWrite: true });
    const { repairEventId, proposedPatch } = offered();
    expect(proposedPatch).toEqual({ staticInputs: { subject: 'Hi' } });
    // A second session also has a step 's', but the repair was proposed in the first one, so its
    // event id is worth nothing here.
    const stranger = draft(send()).ids;
    await expect(authoring.applyRepair({ ...stranger, repairEventId })).rejects.toThrow('no longer offered');

    // This time the confirmation comes with the acceptance, so the mended step is really sent. A
    // second acceptance finds the step changed by the first and is refused.
    const accept = () => authoring.applyRepair({ ...ids, repairEventId, confirmWrite: true });
    expect(await accept()).toMatchObject({ retryStatus: 'succeeded', finalState: 'repaired' });
    await expect(accept()).rejects.toThrow('has changed');
    expect(session.events.map(({ type }) => type)).toContain('repair_applied');
    expect(calls()).toEqual(['send_invoice']);
  });

  test('that swaps the tool does not inherit the confirmation; a rejected one keeps the step', async () => {
    // The plural name matches no tool, so the test fails without reaching the server and a tool
    // swap is proposed.
    const { ids, offered, session } = draft(send({ toolName: 'send_invoices' }));
    await authoring.testStep(ids);
    const rejected = { ...ids, repairEventId: offered().repairEventId, expectedRevision: 0 };
    expect(await authoring.rejectRepair(rejected)).toMatchObject({ finalState: 'failed' });
    await expect(authoring.applyRepair(rejected)).rejects.toThrow('has changed');

    // The rejected offer is used up, so the step is tested again to obtain a new one.
    await authoring.testStep(ids);
    // `confirmWrite` is passed, yet nothing is sent: the step now names another tool than the one
    // the owner saw when confirming. The swap itself is kept.
    await authoring.applyRepair({ ...ids, repairEventId: offered().repairEventId, confirmWrite: true });
    expect(session.step('s')?.physicalStepSnapshot?.toolName).toBe('mcp_c1_send_invoice');
    expect(calls()).toEqual([]);
  });
});

test("the owner's test of a read is judged, and the same output only once", async () => {
  const { ids, session } = draft(step('s', { toolName: 'find_invoices' }));
  // A single verdict is queued for two tests. The second test yields the same output, so the
  // stored verdict stands and the model is asked once.
  models.reply('{"verdict":"partial","missingSignals":["amounts"],"suggestion":"Ask for amounts."}');
  await authoring.testStep(ids);
  await authoring.testStep(ids);
  expect(session.step('s')?.validationEvidence?.judge).toMatchObject({ verdict: 'partial' });
  expect(models.requests).toHaveLength(1);
});

test('alternatives keep only the tools and connections that exist', async () => {
  const { ids } = draft(step('s', { connectionId: 'old' }));
  // Three proposals, two survivors. The unknown tool is dropped; the known one gets its real
  // connection 'c1' in place of the invented one, and its risk is raised from low to high; the one
  // without a tool merely loses the connection.
  const alternatives = [
    { toolName: 'teleport', risk: 'low' },
    { toolName: 'mcp_c1_send_invoice', connectionId: 'made-up', risk: 'low' },
    { toolName: null, connectionId: 'made-up', proposedStaticInputs: { query: 'tenders' }, risk: 'low' },
  ];
  models.reply(JSON.stringify({ alternatives }));
  expect(await authoring.proposeAlternatives(ids)).toMatchObject({
    alternatives: [{ connectionId: 'c1', risk: 'high' }, { connectionId: undefined }],
  });
  // Only a tool name is sent, without connection or inputs, and the same check on registered tools
  // applies as for proposals.
  const apply = (toolName: string) =>
    authoring.applyAlternative({ ...ids, expectedRevision: 0, alternative: { toolName } });
  await expect(apply('teleport')).rejects.toThrow('not registered');
  const { physicalStepSnapshot } = (await apply('mcp_c1_find_invoices')).step;
  // No inputs came with the alternative, so the step keeps the query 'bids' that it had. 'tenders'
  // belonged to a proposal that was not applied. The old connection, however, goes with the old
  // tool.
  expect(physicalStepSnapshot).toMatchObject({
    toolName: 'mcp_c1_find_invoices',
    staticInputs: { query: 'bids' },
  });
  expect(physicalStepSnapshot?.connectionId).toBeUndefined();
});
