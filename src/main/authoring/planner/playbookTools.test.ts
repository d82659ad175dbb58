/*
 * These tests run the planner's two changing tools through callAsPlanner against a test database
 * and then read back what was stored. Before each test three playbooks are inserted, one of them
 * with a schedule hook. The draft tests make their own sessions with sessionWith and read them
 * again through session.read, while the tests of saved playbooks go through getPlaybook or the
 * table itself. The table of refusals at the end also compares all rows before and after, so a
 * refusal that had already written something would fail.
 */
import { beforeEach, expect, test } from 'vitest';
import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { ensurePlannerAgent, getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { getPlaybook } from '#main/runtime/index.ts';
import type { ToolInput } from '#main/tools/index.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { callAsPlanner } from './planner.fixture.ts';

useTestDatabase();

/**
 * The session comes after the input because update_playbook finds its playbook by id, so most of
 * its tests leave it out. The task overrides single fields, such as the workspace or the
 * permissions.
 */
const call = (name: string, input: ToolInput, sessionId = '', task: Partial<AgentTask> = {}) =>
  callAsPlanner(sessionId, name, input, task);

beforeEach(() => {
  const now = timestamp();
  const defaultAgentId = ensurePlannerAgent('default');
  const playbook = {
    workspaceId: 'default',
    name: 'Digest',
    defaultAgentId,
    createdAt: now,
    lastModified: now,
  };
  // Each row differs in what the tool checks: "plain" has instructions and no plan, "compiled" has
  // planData and so refuses new steps, and "scheduled" gets the hook below.
  getDb()
    .insert(playbooks)
    .values([
      { ...playbook, id: 'plain', instructions: 'Sum up.' },
      { ...playbook, id: 'compiled', planData: { steps: [{}] } },
      { ...playbook, id: 'scheduled' },
    ])
    .run();
  // The hook sets no active flag, so it counts as active only through the column's default. The
  // refusal of a change to "scheduled" with nobody present rests on that.
  const hook = { workspaceId: 'default', name: 'Daily', type: 'schedule', createdAt: now } as const;
  getDb()
    .insert(hooks)
    .values({ ...hook, id: 'daily', playbookId: 'scheduled' })
    .run();
});

test('a draft takes the given fields of its own session, and only a valid whole', async () => {
  const [session, other] = [sessionWith(), sessionWith()];
  const revise = (input: ToolInput, task = {}) => call('revise_draft_playbook', input, session.id, task);
  // The input names the other session, but the tool takes the session from its context, so the
  // answer names the first one. The revised fields come in the order of the tool's schema, not of
  // the input, with the agent last.
  expect(
    await revise({
      authoringSessionId: other.id,
      guardrails: ['Short', 3],
      name: 'Bids',
      defaultAgentId: 'sam',
    }),
  ).toEqual({
    ok: true,
    authoringSessionId: session.id,
    revisedFields: ['name', 'guardrails', 'defaultAgentId'],
  });
  // An empty name passes the tool's input and fails only when the whole draft is validated, so
  // "Bids" stays stored.
  expect(await revise({ name: '' })).toMatchObject({ issues: [{ path: 'name' }] });
  // The blank is trimmed away and an empty agent is dropped, which leaves no change at all.
  expect(await revise({ defaultAgentId: ' ' })).toEqual({
    error: expect.stringContaining('No fields to revise'),
  });
  expect(await revise({ name: 'x' }, { workspaceId: 'other' })).toEqual({
    error: expect.stringContaining('not found'),
  });
  // Null is a change, unlike the blank above: it removes the agent and leaves the other settings
  // alone.
  await revise({ defaultAgentId: null });
  expect(session.read().playbookDraft).toMatchObject({ name: 'Bids', guardrails: ['Short', '3'] });
  expect(session.read().playbookDraft?.defaultAgentId).toBeUndefined();
  expect(other.read().playbookDraft).toBeUndefined();
});

test('a change of a draft takes along what would contradict it', async () => {
  const session = sessionWith();
  const revise = (input: ToolInput) => call('revise_draft_playbook', input, session.id);
  const requirementsJson = irRequirementsToSession(
    AuthoringRequirementsSchema.parse({
      cadence: { kind: 'schedule', cron: '0 9 * * 1', timezone: 'Europe/Berlin', humanLabel: 'Mondays' },
      output: { shape: 'none', destination: { kind: 'none' } },
      constraints: ['Only open invoices.', 'Promise no date.'],
    }),
  );
  // Equal texts are what make the tool take the instructions for a copy of the description, to be
  // changed along with it.
  const texts = { description: 'On Mondays.', instructions: 'On Mondays.' };
  updateSessionRow(getDb(), session.id, { requirementsJson, playbookDraftJson: { name: 'Bills', ...texts } });

  // The call gives no time zone, so the agreed Europe/Berlin is filled in. The new guardrails
  // leave out "Only open invoices.", so that constraint goes, while the new guardrail about paid
  // invoices does not become a constraint.
  await revise({
    trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 5' },
    description: 'On Fridays.',
    guardrails: ['Promise no date.', 'Name paid invoices too.'],
  });
  expect(session.read()).toMatchObject({
    playbookDraft: { instructions: 'On Fridays.', trigger: { timezone: 'Europe/Berlin' } },
    requirements: { constraints: ['Promise no date.'] },
  });
  // Once the instructions differ from the description, the next change of the description must
  // leave them as they are.
  await revise({ instructions: 'Be brief.' });
  await revise({ description: 'On Fridays, at nine.' });
  expect(session.read().playbookDraft?.instructions).toBe('Be brief.');
});

test('a playbook changes only in the given fields', async () => {
  const steps = [{ id: 's1', type: 'action', name: 'Read' }];
  // A null name counts as not given and keeps "Digest", whereas a null agent clears the one that
  // was set.
  await call('update_playbook', { id: 'plain', steps, defaultAgentId: null, name: null });
  expect(getPlaybook('plain')).toMatchObject({
    name: 'Digest',
    instructions: 'Sum up.',
    steps,
    defaultAgentId: null,
  });
});

test('a job saves documents once the owner has asked for them', async () => {
  await call('update_playbook', { id: 'scheduled', savesDocument: true });
  expect(getPlaybook('scheduled')?.outputDestination).toEqual({ kind: 'workspace_folder' });
  // With no condition this sets all three rows, "scheduled" among them. A result that goes out by
  // mail must not be redirected by savesDocument.
  getDb()
    .update(playbooks)
    .set({ outputDestination: { kind: 'email_recipient', target: 'rosa@mail.example' } })
    .run();
  expect(await call('update_playbook', { id: 'scheduled', savesDocument: true })).toHaveProperty('error');
});

test('a workflow goes on writing unasked to whom the owner has allowed, once he has approved its change', async () => {
  const ofWorkflow = eq(playbooks.id, 'scheduled');
  const { version } = getDb().select().from(playbooks).where(ofWorkflow).get()!;
  // The permission carries the version of the playbook it was given for. An update raises that
  // version by one, so the permission has to be raised with it to go on matching.
  const allowed = { tool: 'mcp_mail_send', people: ['rosa@mail.example'], version };
  getDb()
    .update(playbooks)
    .set({ taskConfig: { allowedMessages: [allowed] } })
    .where(ofWorkflow)
    .run();
  await call('update_playbook', { id: 'scheduled', instructions: 'Rosa does all flats.' });
  expect(getPlaybook('scheduled')).toMatchObject({
    version: version + 1,
    taskConfig: { allowedMessages: [{ ...allowed, version: version + 1 }] },
  });
});

// Each row holds a part of the expected error, the input and the task's overrides. The input is
// spread after the id "plain", so a row can name another playbook. The two rows with nobody
// present differ in cause: one changes a playbook that has an active hook, the other switches on a
// trigger where there was none.
test.each<[string, ToolInput, Partial<AgentTask>]>([
  ['not found', { name: 'x' }, { workspaceId: 'other' }],
  ['execute_playbooks', { instructions: 'Mail it all' }, { agentPermissions: ['write_artifacts'] }],
  ['what you lack', { instructions: 'Mail it all' }, { agentToolWhitelist: ['update_playbook'] }],
  ['Nobody is present', { id: 'scheduled', instructions: 'Mail it all' }, { unattended: true }],
  [
    'Nobody is present',
    { trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 1' } },
    { isSubAgent: true },
  ],
  ['no agent', { defaultAgentId: 'nobody' }, {}],
  ['compiled and tested plan', { id: 'compiled', steps: [] }, {}],
  [
    'no schedule',
    { defaultAgentId: null, trigger: { type: 'schedule', enabled: true, schedule: 'often' } },
    {},
  ],
])('a change is refused with "%s"', async (error, input, task) => {
  // The last row clears the agent together with a bad schedule, so this comparison would also show
  // an agent cleared before the schedule was checked.
  const before = getDb().select().from(playbooks).all();
  expect(await call('update_playbook', { id: 'plain', ...input }, '', task)).toEqual({
    error: expect.stringContaining(error),
  });
  expect(getDb().select().from(playbooks).all()).toEqual(before);
});
