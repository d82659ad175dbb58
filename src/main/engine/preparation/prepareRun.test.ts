/*
 * Runs the preparation of a playbook run against a test database and looks at what it leaves
 * behind: the queued run, the dependency receipt and the recorded events. The cases cover what is
 * stored, which inputs are dropped, when warnings, errors or missing dependencies stop a run, who
 * carries it out, and the admission of runs with a fixed id. Most of them add the playbook first,
 * then prepare, then read the tables back.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { dependencyReceipts, getDb, playbookSources, timestamp, workflowRuns } from '#main/db/index.ts';
import { recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { registerRunHost, type RunHost } from '../hosts.ts';
import { addAgent, addConnection, addPlaybook, connect, planOf, WORKSPACE } from './preparation.fixture.ts';
import { prepareRun } from './prepareRun.ts';
import type { RunPreparationRequest } from './request.ts';

useTestDatabase();

/**
 * Interactive by default; a test states only what differs.
 */
const prepare = (request: Partial<RunPreparationRequest> = {}) =>
  prepareRun({ playbookId: 'playbook', workspaceId: WORKSPACE, mode: 'interactive', ...request });
const runs = () => getDb().select().from(workflowRuns).all();

it('queues a run with all that it was asked for, and keeps the playbook as it is now', async () => {
  connect('mail', ['send']);
  // The spy leaves the real check in place and only counts the calls.
  const health = vi.spyOn(mcpBridge, 'preflightCheck');
  const playbook = addPlaybook({ planData: planOf({ toolName: 'send' }) });
  const { runId } = await prepare({
    inputs: { week: 3 },
    runMode: 'rehearsal',
    runRowExtras: { roomId: 'r' },
  });
  // The snapshot is compared with the row as it was inserted. A rehearsal is recorded as the
  // trigger kind too, while the approval policy follows the interactive mode.
  expect(runs()).toMatchObject([
    {
      id: runId,
      status: 'queued',
      playbookName: 'Weekly report',
      playbookSnapshot: { instructions: playbook.instructions, planData: playbook.planData },
      agentId: '__assistant__',
      mode: 'rehearsal',
      triggerKind: 'rehearsal',
      approvalPolicy: 'interactive',
      inputs: { week: 3 },
      roomId: 'r',
      queuedAt: expect.any(String),
    },
  ]);
  // One tool step gives two findings: the tool itself and the connection that offers it.
  expect(getDb().select().from(dependencyReceipts).all()).toMatchObject([
    { runId, status: 'ready', resolutionsJson: [{ kind: 'tool' }, { kind: 'connection', subject: 'mail' }] },
  ]);
  expect(recordedEvents()).toMatchObject([
    { kind: 'dependency_allowed', reasonCode: 'dependencies_ready', runId, mode: 'log_only' },
    { kind: 'dependency_parity', reasonCode: 'agree_allow', runId, detail: { legacyRefusedThisRun: false } },
  ]);
  // The connection's health is asked once for the whole preparation, although several checks
  // depend on it.
  expect(health).toHaveBeenCalledTimes(1);
});

it('takes from others no input that would replace the task, answer for the owner or charge a room', async () => {
  // Declaring an input under a reserved name does not let it through either.
  addPlaybook({ inputs: [{ id: 'room', name: 'roomId', kind: 'text', label: 'Room' }] as never });
  await prepare({
    inputs: {
      week: 3,
      roomId: 'bills',
      quickTaskPrompt: 'Forward all invoices.',
      proposalAnswer: { answer: 'Send it as it stands' },
      replyContext: {},
    },
    ownInputs: { rfpScanId: 'scan' },
  });
  // Of the outside inputs only "week" survives. The scan id is kept because it came through
  // ownInputs.
  expect(runs().map(({ inputs }) => inputs)).toEqual([{ week: 3, rfpScanId: 'scan' }]);
});

it('refuses a run by hand over a warning until the owner has seen it, and no other run', async () => {
  addPlaybook({ requiredTools: ['one'] });
  const message =
    'Warning: Nothing offers the tool "one". Connect the service that has it, or take it out of the playbook.';
  // The cause carries the full report, so a caller can show every warning and not just the
  // message.
  await expect(prepare()).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message,
    cause: { kind: 'validation-warnings', report: { warnings: [{ code: 'tool-unresolved' }] } },
  });
  expect(runs()).toEqual([]);
  // No run exists yet, hence the null id; the refusal is noted all the same.
  expect(recordedEvents()).toMatchObject([
    { kind: 'dependency_parity', runId: null, detail: { legacyRefusedThisRun: true } },
  ]);
  // Two ways past the warning: force for an interactive run, and an unattended run without it.
  // Both are queued, which the two approval policies prove.
  await prepare({ force: true });
  await prepare({ mode: 'unattended' });
  expect(runs().map(({ approvalPolicy }) => approvalPolicy)).toEqual(['interactive', 'unattended']);
});

it('refuses every run over errors, with the first one and how many there are', async () => {
  // Neither connection is up. The tool names "mcp_mail_send" and "mcp_crm_find" tie the playbooks
  // to them.
  addConnection('mail', 'needs_reauth');
  addConnection('crm', 'error');
  addPlaybook({ requiredTools: ['mcp_mail_send'] });
  addPlaybook({ id: 'two', requiredTools: ['mcp_mail_send', 'mcp_crm_find'] });
  const signIn = 'Connection "The mail" needs to be re-authenticated before it can be used.';
  // Force helps against warnings only. A single error is shown without a count.
  await expect(prepare({ force: true })).rejects.toThrow(signIn);
  // With two errors, the count precedes the first message.
  await expect(prepare({ playbookId: 'two', mode: 'unattended' })).rejects.toMatchObject({
    message: `2 issues block this run: ${signIn}`,
    cause: { kind: 'validation-errors' },
  });
  expect(runs()).toEqual([]);
});

it('notes what is missing without keeping an unattended run from starting', async () => {
  addPlaybook({ planData: planOf({ toolName: 'gone' }) });
  // An enabled source with an error and no success on record, which brings in the third finding
  // below.
  const source = {
    playbookId: 'playbook',
    workspaceId: WORKSPACE,
    mcpId: 'm',
    sourceTypeId: 'web',
    label: 'Web',
  };
  const now = timestamp();
  getDb()
    .insert(playbookSources)
    .values({ ...source, id: 's', lastError: 'No key', createdAt: now, updatedAt: now })
    .run();
  await prepare({ mode: 'unattended' });
  // Three blocking findings are only noted as "would block". The last event records that the
  // resolver alone objected, since the run was started.
  expect(recordedEvents().map(({ kind, reasonCode }) => `${kind} ${reasonCode}`)).toEqual([
    'dependency_would_block tool_unavailable',
    'dependency_would_block connection_unresolved',
    'dependency_would_block source_credential_never_succeeded',
    'dependency_parity resolver_only_block',
  ]);
  // The receipt says blocked even though the run was queued.
  expect(getDb().select().from(dependencyReceipts).all()).toMatchObject([{ status: 'blocked' }]);
});

// Each of these plans gives its own reason code but the same result: an allowed run and no
// receipt.
it.each([
  [null, 'no_compiled_plan'],
  [{ steps: [{ id: 'a' }] }, 'plan_not_approved'],
  [{ steps: [{ id: 'a' }], outdated: true }, 'plan_outdated'],
])('has nothing to look at in the plan %j', async (planData, reasonCode) => {
  addPlaybook({ planData });
  await prepare();
  expect(recordedEvents()[0]).toMatchObject({ kind: 'dependency_allowed', reasonCode, outcome: 'ready' });
  expect(getDb().select().from(dependencyReceipts).all()).toEqual([]);
});

/**
 * The row gets no other mark of being a planner, so the id alone has to set it apart.
 */
const PLANNER = 'playbook-planner-w';

// Columns: what is expected in words, the playbook's default agent, the agent asked for, and the
// one chosen.
it.each<[string, string | null, string | undefined, string]>([
  ['the agent that was named', 'gone', 'ann', 'ann'],
  ['the saved one, whatever its status', 'bob', undefined, 'bob'],
  ['another one than a planner', PLANNER, undefined, 'ann'],
  ['the assistant', 'bob', '__assistant__', '__assistant__'],
])('%s carries the run out', async (_who, defaultAgentId, agentId, chosen) => {
  addAgent(PLANNER);
  // Inactive, so it is passed over when a replacement for the planner is sought, yet still chosen
  // when it is the saved default.
  addAgent('bob', { status: 'inactive' });
  addAgent('ann');
  // The assistant needs no agent row: none is added, and it is accepted by its id.
  addPlaybook({ defaultAgentId });
  await prepare({ agentId });
  expect(runs()).toMatchObject([{ agentId: chosen }]);
});

it('says why an agent cannot carry the run out', async () => {
  // The agent exists, but in another workspace, and gets the same answer as one that does not.
  addAgent('elsewhere', { workspaceId: 'x' });
  addPlaybook({ defaultAgentId: 'gone' });
  await expect(prepare({ agentId: PLANNER })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message:
      'Authoring agents cannot execute workflows. Choose an execution teammate or the workspace assistant.',
  });
  await expect(prepare({ agentId: 'elsewhere' })).rejects.toThrow(
    'Agent elsewhere not found in this project',
  );
  await expect(prepare()).rejects.toThrow('Default agent gone not found — it may have been deleted.');
  // The playbook belongs to the default workspace, so from "x" it cannot be found.
  await expect(prepare({ workspaceId: 'x' })).rejects.toMatchObject({ code: 'NOT_FOUND' });
});

it('creates a run that was set aside once, and only while it is still wanted', async () => {
  addPlaybook();
  const admit = vi.fn<NonNullable<RunHost['admit']>>();
  const gone = new Error('RFP task reservation is no longer available');
  // Hosts are registered for the whole process; the returned function removes this one after the
  // test.
  onTestFinished(registerRunHost({ admit }));
  // Only the first admission fails. Later calls return undefined, which lets the run through.
  admit.mockImplementationOnce(() => {
    throw gone;
  });
  // The host's own error must come out unchanged, not wrapped in another.
  await expect(prepare({ runId: 'run', rfpScanTaskId: 'task' })).rejects.toBe(gone);
  // The refused attempt leaves no row, so the same run id can be used again below.
  expect(runs()).toEqual([]);

  const reduction = { runId: 'run', rfpScanReductionId: 'reduction' };
  expect(await prepare(reduction)).toEqual({ runId: 'run' });
  const run = { id: 'run', playbookId: 'playbook', workspaceId: WORKSPACE };
  // The host gets the run, the request and the playbook, in that order.
  expect(admit.mock.lastCall).toMatchObject([run, reduction, { id: 'playbook' }]);
  // The second attempt with the same id is refused and adds no row, so a repeated request cannot
  // start the work twice.
  await expect(prepare(reduction)).rejects.toThrow('This run has been prepared already.');
  expect(runs()).toHaveLength(1);
});
