/*
 * Exercises updating and deleting playbooks against a test database, with the audit trail, the
 * trigger sync and the keychain replaced. The update tests check what follows from a change:
 * version, collaborators, schedule, final output and plan, and that a refused update leaves the
 * row as it was. The deletion tests set up two playbooks with the same belongings, delete one and
 * compare what is left of both. Rows are inserted directly, so a test can start from a state that
 * no update would produce.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getNamedCredential, storeNamedCredential } from '#main/connections/index.ts';
import {
  type AuditTrail,
  chatSessions,
  feedItems,
  getDb,
  hooks,
  playbooks,
  playbookSources,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { playbookTriggers, type PlaybookTriggers } from '#main/contracts/playbookTriggers.ts';
import { provide } from '#main/contracts/service.ts';
import { recordContractEvent } from '#main/oversight/index.ts';
import { recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { runWorkbench } from '#main/tools/index.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { deletePlaybook } from './deletePlaybook.ts';
import { getPlaybook, listPlaybooks, updatePlaybook } from './playbooks.ts';

useTestDatabase();

/**
 * A fixed time, enough for rows whose times are not compared.
 */
const now = '2026-01-01T00:00:00.000Z';
const auditStrict = vi.fn<AuditTrail['auditStrict']>();
const syncPlaybookTrigger = vi.fn<PlaybookTriggers['syncPlaybookTrigger']>();

// The mocks are shared by the tests, so calls and behaviour are cleared before each. What
// replaceAuditTrail and provide return undoes the replacement when the test ends.
beforeEach(() => {
  auditStrict.mockReset().mockReturnValue(null);
  syncPlaybookTrigger.mockReset();
  onTestFinished(replaceAuditTrail({ auditStrict, auditLenient: () => null }));
  onTestFinished(provide(playbookTriggers, { syncPlaybookTrigger }));
  onTestFinished(provide(keychain, testKeychain()));
});

/**
 * The id serves as name too, unless the fields say otherwise.
 */
function add(id: string, fields: Partial<typeof playbooks.$inferInsert> = {}): void {
  getDb()
    .insert(playbooks)
    .values({ id, workspaceId: 'w', name: id, createdAt: now, lastModified: now, ...fields })
    .run();
}

/**
 * Only the agent differs from step to step; the rest is the least that a step needs.
 */
const step = (agentId: string | null) => ({
  id: `step of ${agentId}`,
  type: 'action' as const,
  name: '',
  instructions: '',
  autoApprove: false,
  approvalMode: 'auto' as const,
  allowedTools: [],
  dataSources: [],
  outputFormat: 'prose' as const,
  deliveryDestination: 'next_step' as const,
  acceptanceCriteria: [],
  agentId,
});

it('makes a version of every update and keeps schedule and collaborators in line', () => {
  // The list holds a duplicate, the default agent itself and a step without an agent. With "a" as
  // default, "b" and "c" are left, in the order in which they first appear.
  add('p', { defaultAgentId: 'a', steps: ['b', 'c', 'b', 'a', null].map(step), version: 4 });
  const trigger = { type: 'schedule' as const, enabled: true, schedule: '0 9 * * 1' };
  // The caller's version 99 is ignored: the stored 4 becomes 5. A description of null is stored as
  // an empty text.
  expect(updatePlaybook({ id: 'p', trigger, version: 99, description: null })).toMatchObject({
    version: 5,
    description: '',
    collaboratorAgentIds: ['b', 'c'],
    trigger,
  });
  expect(syncPlaybookTrigger).toHaveBeenCalledExactlyOnceWith('p', 'p', trigger, 'w');
  // With "b" as the default, "a" counts as a collaborator again, after "c", as in the steps.
  expect(updatePlaybook({ id: 'p', defaultAgentId: 'b' })?.collaboratorAgentIds).toEqual(['c', 'a']);
  expect(updatePlaybook({ id: 'p', steps: null })?.collaboratorAgentIds).toEqual([]);

  // Null and the empty text both mean that no agent is chosen, and both are refused.
  for (const defaultAgentId of [null, '']) {
    expect(() => updatePlaybook({ id: 'p', name: 'x', defaultAgentId })).toThrow('pick a role');
  }
  // Four fields where a cron schedule has five.
  const typo = { ...trigger, schedule: '0 9 * *' };
  expect(() => updatePlaybook({ id: 'p', name: 'x', trigger: typo })).toThrow('"0 9 * *" is no schedule');
  // Fails once, during the sync, to show that the new name is not kept when the schedule cannot
  // follow.
  syncPlaybookTrigger.mockImplementationOnce(() => {
    throw new Error('No keychain');
  });
  expect(() => updatePlaybook({ id: 'p', name: 'x' })).toThrow('No keychain');
  // Three updates went through, from 4 to 7; the four refused ones changed neither name nor
  // version.
  expect(getPlaybook('p')).toMatchObject({ name: 'p', version: 7, trigger });
  expect(updatePlaybook({ id: 'none', name: 'x' })).toBeNull();
});

it('leaves a schedule paused that was paused after failed runs, until the schedule itself is saved', () => {
  const trigger = { type: 'schedule' as const, enabled: true, schedule: '0 9 * * 1' };
  // The trigger still says enabled; only recurrencePausedAt tells that it is paused.
  add('p', { defaultAgentId: 'a', trigger, recurrencePausedAt: now });
  updatePlaybook({ id: 'p', name: 'Bills' });
  expect(syncPlaybookTrigger).not.toHaveBeenCalled();
  // The same trigger as stored, yet sending it at all counts as saving the schedule.
  updatePlaybook({ id: 'p', trigger });
  expect(syncPlaybookTrigger).toHaveBeenCalledOnce();
});

it('tells the agent of another destination, and of none where nothing else was changed', () => {
  const email = { kind: 'email_recipient' as const, target: 'ada@example.org' };
  // A destination stands in the final output, but no outputDestination is stored. The three calls
  // below build on one another, so their order matters.
  add('p', { defaultAgentId: 'a', finalOutput: { format: 'table', destination: 'slack' } });
  const told = (outputDestination: OutputDestination) =>
    updatePlaybook({ id: 'p', outputDestination })?.finalOutput;
  // As the form sends it where nothing is stored.
  expect(told({ kind: 'none' })).toEqual({ format: 'table', destination: 'slack' });
  expect(told(email)).toEqual({ format: 'table', destination: 'email' });
  // The same input as in the first call, but now an address is stored, so taking it away also
  // removes the destination from the final output.
  expect(told({ kind: 'none' })).toEqual({ format: 'table' });
});

const ADA = { kind: 'email_recipient', target: 'ada@example.org' } as const;
const SALES = { kind: 'slack_channel', target: '#sales' } as const;

// Each row gives a name, the stored destination, the new one, the plan's steps, and the step
// expected afterwards, or undefined where the update must be refused. In the first, "#sales" in
// the goal becomes "#bills" while the plain word "sales" stays. The refused ones are those where
// the old address is also used for reading, the channel is given by an id that does not match the
// target, or a step sends although no recipient is left.
it.each<[string, OutputDestination, OutputDestination, object[], object | undefined]>([
  [
    'a channel that is also a word',
    SALES,
    { ...SALES, target: '#bills' },
    [{ actionType: 'send', goal: 'Post the sales to #sales.', staticInputs: { channel: 'sales' } }],
    { goal: 'Post the sales to #bills.', staticInputs: { channel: '#bills' }, approvalRequired: true },
  ],
  [
    'a recipient that was left open',
    { kind: 'email_recipient' },
    ADA,
    [{ actionType: 'send', goal: 'Mail it to the configured recipient.', staticInputs: { to: '' } }],
    { goal: `Mail it to ${ADA.target}.`, staticInputs: { to: ADA.target }, approvalRequired: true },
  ],
  [
    'one more recipient',
    ADA,
    { ...ADA, target: 'ada@example.org, bob@example.org' },
    [{ actionType: 'send', staticInputs: { to: 'ada@example.org' } }],
    { staticInputs: { to: 'ada@example.org, bob@example.org' } },
  ],
  [
    'somebody whose mails are read',
    ADA,
    { ...ADA, target: 'bob@example.org' },
    [
      { actionType: 'send', staticInputs: { to: ADA.target } },
      { actionType: 'search', staticInputs: { query: `from:${ADA.target}` } },
    ],
    undefined,
  ],
  [
    'a channel known by its id',
    SALES,
    { ...SALES, target: '#bills' },
    [{ actionType: 'send', goal: 'Post it to #sales.', staticInputs: { channel: 'C024BE91L' } }],
    undefined,
  ],
  ['no recipient any more', ADA, { kind: 'feed' }, [{ actionType: 'send', goal: 'Mail it.' }], undefined],
])('lets the plan follow %s, or refuses', (_case, before, outputDestination, steps, expected) => {
  // An approval given while the plan still had its old recipient; it must not carry over to a new
  // one.
  const taskConfig = { autoApprovedToolNames: ['mcp_c1_send'] };
  add('p', { defaultAgentId: 'a', outputDestination: before, planData: { steps }, taskConfig });
  const update = () => updatePlaybook({ id: 'p', outputDestination });
  // An empty object in toMatchObject matches any object, so this alone does not prove that the
  // approval is gone.
  if (expected) expect(update()).toMatchObject({ planData: { steps: [expected] }, taskConfig: {} });
  else expect(update).toThrow('tell the planner');
  // Compares exactly and reads the row again: the approval is gone after a change that went
  // through, and untouched after a refused one.
  expect(getPlaybook('p')?.taskConfig).toEqual(expected ? {} : taskConfig);
});

/** A playbook with everything that hangs from one, beside another that must not be touched. */
function addWithRuns(): void {
  const db = getDb();
  // Both get the same belongings: one hook, two runs with a chat each, one source and one key.
  // That makes two hooks, four runs and four linked chats in all.
  for (const id of ['gone', 'kept']) {
    add(id);
    db.insert(hooks)
      .values({
        id: `hook of ${id}`,
        workspaceId: 'w',
        name: '',
        type: 'schedule',
        playbookId: id,
        createdAt: now,
      })
      .run();
    // One finished run and one still going, since only the latter has to be cancelled.
    for (const status of ['completed', 'running'] as const) {
      const run = `${status} run of ${id}`;
      db.insert(workflowRuns)
        .values({ id: run, workspaceId: 'w', playbookId: id, agentId: 'a', status, startTime: now })
        .run();
      db.insert(chatSessions)
        .values({ id: `chat on ${run}`, workspaceId: 'w', sourceRunId: run, createdAt: now, updatedAt: now })
        .run();
    }
    db.insert(playbookSources)
      .values({
        id: `source of ${id}`,
        playbookId: id,
        workspaceId: 'w',
        mcpId: 'm',
        sourceTypeId: 's',
        label: '',
        createdAt: now,
        updatedAt: now,
      })
      .run();
    // The key's name holds the id of the source, by which the deletion has to find it.
    storeNamedCredential('w', `source-source of ${id}`, 'key', 'a long secret');
  }
  // Forgets calls made while the rows were set up, but keeps the mock's answer, so the tests count
  // only what the deletion records.
  auditStrict.mockClear();
}

/**
 * Counts what both playbooks still have, so that the state before and after can be compared as one
 * value. The playbook id of the last run shows that the list gives each playbook a run of its own.
 */
const left = () => {
  const db = getDb();
  return {
    playbooks: listPlaybooks('w').map(({ id, lastRun }) => [id, lastRun?.playbookId]),
    hooks: db.select().from(hooks).all().length,
    runs: db.select().from(workflowRuns).all().length,
    linkedChats: db
      .select()
      .from(chatSessions)
      .all()
      .filter(({ sourceRunId }) => sourceRunId).length,
    keys: ['gone', 'kept'].filter((id) => getNamedCredential('w', `source-source of ${id}`, 'key')),
  };
};

it('deletes a playbook with all that hangs from it, and records each run', () => {
  addWithRuns();
  const cancelRun = vi.fn<(id: string) => void>();
  // Only cancelRun is provided; the cast stands in for the rest of the engine.
  onTestFinished(provide(executionEngine, { cancelRun } as Partial<ExecutionEngine> as ExecutionEngine));
  // The running run of each playbook, the deleted one first; the results below come in this order.
  const tasks = ['gone', 'kept'].map((id) => ({ workspaceId: 'w', runId: `running run of ${id}` }));
  for (const task of tasks) runWorkbench.writeEvidence({ task, sourceTool: 'fetch_web', content: 'A page' });
  for (const task of tasks) {
    recordContractEvent({
      ...task,
      kind: 'policy_allowed',
      mode: 'enforced',
      reasonCode: 'recipient_is_self',
    });
  }
  const item = { workspaceId: 'w', itemKey: 'news', topic: 'News', teaser: '', createdAt: timestamp() };
  const news = tasks.map(({ runId }) => ({ ...item, id: runId, runId, headline: runId }));
  // Belongs to the run that is deleted, but has a record type, which keeps it active when plain
  // news of that run is archived.
  const result = {
    ...item,
    id: 'card',
    runId: tasks[0]!.runId,
    itemKey: 'card',
    headline: 'A card of a room',
  };
  getDb()
    .insert(feedItems)
    .values([...news, { ...result, recordType: 'opportunity' }])
    .run();
  deletePlaybook('gone');
  const shown = getDb().select().from(feedItems).where(eq(feedItems.state, 'active')).all();
  expect(shown.map(({ headline }) => headline)).toEqual(['running run of kept', 'A card of a room']);
  // The evidence of the deleted run is gone, and that of the other is still there.
  expect(tasks.map((task) => runWorkbench.listEvidence(task).length)).toEqual([0, 1]);

  // Half of everything is left. The chats themselves stay, but those on deleted runs have lost
  // their link.
  expect(left()).toEqual({
    playbooks: [['kept', 'kept']],
    hooks: 1,
    runs: 2,
    linkedChats: 2,
    keys: ['kept'],
  });
  // The completed run is not cancelled, and no run of the other playbook is.
  expect(cancelRun.mock.calls).toEqual([['running run of gone']]);
  // The observed event outlives its run and is stamped with the time of the deletion; the other
  // keeps null.
  expect(recordedEvents().map(({ runDeletedAt }) => runDeletedAt)).toEqual([expect.any(String), null]);
  const events = auditStrict.mock.calls.map(([, event]) => event);
  // The playbook's entry comes first, since it is written before anything is deleted; then one for
  // each run, and one for the key.
  expect(events.map(({ action }) => action)).toEqual([
    'playbook.delete',
    'run.delete',
    'run.delete',
    'credential.delete',
  ]);
  expect(events[0]).toMatchObject({ objectName: 'gone', details: { cascadedRunCount: 2 } });
});

it('deletes nothing when something fails on the way', () => {
  addWithRuns();
  const before = left();
  // The first call, for the playbook, goes through; the second, for its first run, throws inside
  // the transaction.
  auditStrict.mockReturnValueOnce(null).mockImplementation(() => {
    throw new Error('The disk is full');
  });
  expect(() => deletePlaybook('gone')).toThrow('The disk is full');
  // Hooks, runs, links and keys of both playbooks are compared, not just the playbook's own row.
  expect(left()).toEqual(before);
});
