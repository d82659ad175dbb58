/*
 * Puts rows of older shapes into a test database, runs `migrateOldRows` over them and compares
 * what the tables then hold. Each test goes through `migrate`, which runs the migration twice and
 * fails if the second run writes anything. Most cases set rows that must change beside near misses
 * that must not, so a condition that is too wide shows up as well as one that is too narrow.
 */
import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { DARAR_TODO_ID } from '#shared/darar.ts';
import { RETIRED_SOURCE_TYPE_ID, RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDb, getSqlite } from '../connection/current.ts';
import {
  agents,
  credentialHostBindings,
  credentials,
  hooks,
  memoryItems,
  playbooks,
  playbookSources,
  todos,
  workflowRuns,
} from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { migrateOldRows } from './migrateOldRows.ts';

useTestDatabase();

const now = timestamp();
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };

/**
 * Counts the rows written since the connection was opened, so even an update that stores the same
 * value again is noticed.
 */
const changes = () => getSqlite().prepare('SELECT total_changes()').pluck().get();

/** The second opening finds nothing to do, whatever the first has done. */
function migrate(): void {
  const connection = { db: getDb(), sqlite: getSqlite() };
  migrateOldRows(connection);
  const before = changes();
  migrateOldRows(connection);
  expect(changes()).toBe(before);
}

/**
 * Each to-do repeats unless its values say otherwise: they are spread last, so `recurrenceHookId:
 * null` makes one that does not.
 */
function addTodos(given: Record<string, Partial<typeof todos.$inferInsert>>): void {
  for (const [id, values] of Object.entries(given)) {
    getDb()
      .insert(todos)
      .values({ ...row, id, title: `To do ${id}`, recurrenceHookId: 'hook', ...values })
      .run();
  }
}

it('makes a playbook of a repeating task, and its hook and runs follow', () => {
  addTodos({
    quick: {
      kind: 'quick',
      quickPrompt: 'Look at prices',
      failurePauseThreshold: 3,
      quickTaskReadOnly: true,
      playbookInputs: '{"successCriteria":["Names a price",""]}',
    },
    below: { parentTaskId: 'quick', recurrenceHookId: null },
  });
  getDb()
    .insert(hooks)
    .values({
      ...row,
      id: 'hook',
      name: 'Daily',
      type: 'schedule',
      action: { type: 'run_task', todoId: 'quick' },
    })
    .run();
  getDb()
    .insert(workflowRuns)
    .values({ ...row, id: 'run', agentId: 'a', startTime: now, taskId: 'quick' })
    .run();
  migrate();

  const playbook = getDb().select().from(playbooks).get();
  expect(playbook).toMatchObject({
    name: 'To do quick',
    instructions: 'Look at prices',
    listed: false,
    status: 'active',
    defaultAgentId: '__assistant__',
  });
  // The empty criterion is dropped, `quickTaskReadOnly` becomes `readOnly`, and what the to-do
  // never set is written out as false, null or an empty list.
  expect(playbook?.taskConfig).toEqual({
    kind: 'quick',
    failurePauseThreshold: 3,
    silenceWhenUnchanged: false,
    notifyOnBrief: false,
    outputDestination: null,
    autoApprovedToolNames: [],
    readOnly: true,
    successCriteria: ['Names a price'],
  });
  const playbookId = playbook?.id;
  // The hook keeps its row; both its column and its action now name the playbook, since the to-do
  // they pointed to is gone.
  expect(getDb().select().from(hooks).get()).toMatchObject({
    playbookId,
    action: { type: 'run_playbook', playbookId },
  });
  // The run outlives its to-do, so it keeps the title in place of the id.
  expect(getDb().select().from(workflowRuns).get()).toMatchObject({ taskId: null, taskTitle: 'To do quick' });
  // The subtask stays, but without a parent, as its parent is no longer there.
  expect(getDb().select().from(todos).all()).toMatchObject([{ id: 'below', parentTaskId: null }]);
});

it('copies the playbook that a repeating to-do ran; one that is gone leaves the to-do alone', () => {
  getDb()
    .insert(playbooks)
    .values({
      ...row,
      id: 'source',
      name: 'Source',
      description: 'What it does',
      instructions: 'Do it',
      defaultAgentId: 'ada',
      guardrails: ['Be kind'],
      approvalRequired: true,
    })
    .run();
  const inputs = { playbookInputs: '{"city":"Rome"}' };
  addTodos({
    a: { playbookId: 'source', ...inputs },
    b: { playbookId: 'source', assignedAgentId: 'bo' },
    c: { playbookId: 'gone', description: 'Mine', ...inputs },
  });
  migrate();
  const copy = { description: 'What it does', instructions: 'Do it', guardrails: ['Be kind'] };
  const taskConfig = { kind: 'playbook', inputs: { city: 'Rome' } };
  // By name, `Source` comes before the `To do` rows. The agent assigned to `b` wins over `ada` of
  // the source, while `a` has none and takes hers. For `c` there is nothing to copy, so it keeps
  // its own description and has neither instructions nor steps, yet its inputs are carried over.
  expect(getDb().select().from(playbooks).orderBy(playbooks.name).all()).toMatchObject([
    { id: 'source', listed: true },
    { ...copy, name: 'To do a', defaultAgentId: 'ada', approvalRequired: true, taskConfig },
    { ...copy, name: 'To do b', defaultAgentId: 'bo', taskConfig: { kind: 'playbook' } },
    { name: 'To do c', description: 'Mine', instructions: null, steps: null, taskConfig },
  ]);
});

it('leaves other to-dos as they are', () => {
  // Each of these misses one thing: `done` is finished, `once` has no hook, `blank` has an empty
  // prompt, `none` names no playbook, and the last has an id that is exempt.
  addTodos({
    done: { kind: 'quick', quickPrompt: 'x', status: 'done' },
    once: { kind: 'quick', quickPrompt: 'x', recurrenceHookId: null },
    blank: { kind: 'quick', quickPrompt: '' },
    none: { kind: 'playbook' },
    [DARAR_TODO_ID]: { kind: 'quick', quickPrompt: 'x' },
  });
  migrate();
  expect(getDb().select().from(todos).all()).toHaveLength(5);
  expect(getDb().select().from(playbooks).all()).toEqual([]);
});

it('gives parameters a kind, and tells the owner which playbooks cannot run by themselves any more', () => {
  // Parameters of the old shape have no `kind`, which the types now demand; hence the casts to
  // `never` below.
  const city = { id: 'c', name: 'city', type: 'text', label: 'City' };
  const year = { id: 'y', name: 'year', type: 'number', label: 'Year', defaultValue: 2026 };
  const scheduled = { type: 'schedule', enabled: true } as const;
  const add = (id: string, values: Partial<typeof playbooks.$inferInsert>) =>
    getDb()
      .insert(playbooks)
      .values({ ...row, id, name: `Playbook ${id}`, inputs: [city, year] as never, ...values })
      .run();
  add('asks', { trigger: scheduled });
  add('draft', { trigger: scheduled, status: 'draft' });
  add('knows', { trigger: scheduled, inputs: [year] as never });
  add('manual', { trigger: { ...scheduled, enabled: false } });
  add('new', { inputs: [{ ...city, kind: 'prompt' }] as never });
  migrate();

  const prompt = { ...city, kind: 'prompt' };
  const constant = { kind: 'constant', value: 2026 };
  // A schedule has nobody to ask. So `year`, with its default, becomes the constant 2026, while
  // `city` has no value and turns `asks` into a draft. `knows` needs only the year and stays
  // active. The trigger of `manual` is off, so its year remains a question with 2026 as the
  // default.
  expect(getDb().select().from(playbooks).all()).toMatchObject([
    { id: 'asks', status: 'draft', inputs: [prompt, constant] },
    { id: 'draft', status: 'draft', inputs: [prompt, constant] },
    { id: 'knows', status: 'active', inputs: [constant] },
    { id: 'manual', status: 'active', inputs: [prompt, { kind: 'prompt', defaultValue: 2026 }] },
    { id: 'new', status: 'active' },
  ]);
  // `draft` could not run by itself before either, so only `asks` is reported, with the parameter
  // that lacks a value.
  expect(getDb().select().from(todos).all()).toMatchObject([
    { title: expect.stringContaining('"Playbook asks"'), description: expect.stringContaining(': city.') },
  ]);
});

it('removes the retired source with its keys, and nobody else’s', () => {
  getDb()
    .insert(playbooks)
    .values({ ...row, id: 'p', name: 'P' })
    .run();
  const source = { ...row, workspaceId: 'w_1', playbookId: 'p', label: 'SAM', mcpId: RFP_APIS_MCP_ID };
  // `b` differs from the retired source only in its `mcpId` and `c` only in its type, so both must
  // match before a row is removed.
  getDb()
    .insert(playbookSources)
    .values([
      { ...source, id: 'a', sourceTypeId: RETIRED_SOURCE_TYPE_ID },
      { ...source, id: 'b', sourceTypeId: RETIRED_SOURCE_TYPE_ID, mcpId: 'other' },
      { ...source, id: 'c', sourceTypeId: 'grants.gov' },
    ])
    .run();
  // Each key is a near miss for a `LIKE` pattern: `source-A` if case is ignored, `source-ab` if
  // the id is taken for a prefix, and `wx1` if the underscore in `w_1` counts as a wildcard. They
  // stand in the order of the sorted query below.
  const kept = ['named:w_1:source-A:apiKey', 'named:w_1:source-ab:apiKey', 'named:wx1:source-a:apiKey'];
  getDb()
    .insert(credentials)
    .values(['named:w_1:source-a:apiKey', ...kept].map((key) => ({ ...row, key, encrypted: 'x' })))
    .run();
  const binding = { host: 'sam.test', source: 'declared' as const, approvedAt: now };
  // Both bindings have the same credential name, so only the workspace tells them apart.
  getDb()
    .insert(credentialHostBindings)
    .values(['w_1', 'w'].map((workspaceId) => ({ ...binding, workspaceId, credentialName: 'source-a' })))
    .run();
  migrate();
  const read = (sql: string) => getSqlite().prepare(sql).pluck().all();
  expect(read('SELECT id FROM playbook_sources ORDER BY id')).toEqual(['b', 'c']);
  expect(read('SELECT key FROM credentials ORDER BY key')).toEqual(kept);
  expect(read('SELECT workspace_id FROM credential_host_bindings')).toEqual(['w']);
});

it('renames the coordinator of a pilot that nobody has heard of yet', () => {
  getSqlite().exec(`
    DROP TABLE IF EXISTS rfp_email_outbox;
    DROP TABLE IF EXISTS rfp_email_pilots;
    CREATE TABLE rfp_email_pilots (id TEXT PRIMARY KEY, config TEXT NOT NULL);
    CREATE TABLE rfp_email_outbox (pilot_id TEXT, kind TEXT, state TEXT);
    INSERT INTO rfp_email_pilots VALUES
      ('fresh', '{"coordinatorName":" Lisel ","dailyHour":7}'), ('known', '{"coordinatorName":"Lisel"}'),
      ('own', '{"coordinatorName":"lisel"}'), ('broken', 'Lisel');
    INSERT INTO rfp_email_outbox VALUES
      ('fresh', 'verification', 'sent'), ('fresh', 'digest', 'pending'), ('known', 'digest', 'unconfirmed');`);
  migrate();
  // In `fresh` the digest is still pending, and a sent verification does not count, so its name
  // changes despite the spaces around it. An unconfirmed digest may have arrived, so `known` keeps
  // its name. `own` differs in case, and `broken` is no JSON: it must stay as it is and not stop
  // the others.
  expect(getSqlite().prepare('SELECT config FROM rfp_email_pilots ORDER BY rowid').pluck().all()).toEqual([
    '{"coordinatorName":"Tamsin","dailyHour":7}',
    '{"coordinatorName":"Lisel"}',
    '{"coordinatorName":"lisel"}',
    'Lisel',
  ]);
});

const memory = { ...row, type: 'long_term' as const, content: 'Tea' };

it('links agents to what their shadow memories stood for', () => {
  getDb()
    .insert(memoryItems)
    .values([
      { ...memory, id: 'm1', source: 'knowledge:claim:c1' },
      { ...memory, id: 'm2', source: 'agent' },
      { ...memory, id: 'm3', source: 'knowledge:source:s1' },
    ])
    .run();
  const agent = { ...row, name: 'Ada' };
  getDb()
    .insert(agents)
    .values([
      { ...agent, id: 'a', linkedMemoryItems: ['m1', 'm2', 'm3', 'gone'], linkedKnowledgeIds: ['entity:e1'] },
      { ...agent, id: 'b', linkedGuidelines: ['g1', 'g2'], linkedContextFiles: ['g2', 'c1'] },
      { ...agent, id: 'c', linkedGuidelines: ['g1'], linkedKnowledgeDocIds: ['d1'] },
    ])
    .run();
  migrate();
  // `m1` stood for a claim and becomes `claim:c1`; `m2` is a real memory, and `m3` and `gone` stay
  // in the list too. Guidelines and context files merge into one list in which `g2` appears once.
  // Agent `c` already has such a list, so its `g1` is not added.
  expect(getDb().select().from(agents).all()).toMatchObject([
    { linkedMemoryItems: ['m2', 'm3', 'gone'], linkedKnowledgeIds: ['entity:e1', 'claim:c1'] },
    { linkedKnowledgeDocIds: ['g1', 'g2', 'c1'], linkedGuidelines: ['g1', 'g2'] },
    { linkedKnowledgeDocIds: ['d1'] },
  ]);
  // `m3` loses its row as well, although the link to it stays.
  expect(getDb().select().from(memoryItems).all()).toMatchObject([{ id: 'm2' }]);
});

it('keeps the shadow memories when the agents cannot be written', () => {
  getDb()
    .insert(memoryItems)
    .values({ ...memory, id: 'm1', source: 'knowledge:claim:c1' })
    .run();
  getDb()
    .insert(agents)
    .values({ ...row, id: 'a', name: 'Ada', linkedMemoryItems: ['m1'] })
    .run();
  // Makes each update of an agent fail, while deleting memories would still work.
  getSqlite().exec(`CREATE TRIGGER full BEFORE UPDATE ON agents BEGIN SELECT RAISE(ABORT, 'full'); END`);
  migrate();
  // Until the agent is written, this row alone tells that `m1` means claim `c1`; deleting it first
  // would lose the link.
  expect(getDb().select().from(memoryItems).where(eq(memoryItems.id, 'm1')).all()).toHaveLength(1);
});

it('writes the first long-term memory of a category as its topic, in words', () => {
  const block = { id: 'b', type: 'paragraph', content: [{ type: 'text', text: 'Sells tea' }] };
  const content = JSON.stringify({ schemaVersion: 1, blocks: [block] });
  const business = { ...memory, source: 'agent', category: 'business' };
  getDb()
    .insert(memoryItems)
    .values([
      { ...business, id: 'off', enabled: false },
      { ...business, id: 'private', private: true },
      { ...business, id: 'z', content, contentFormat: 'blocknote' },
      { ...business, id: 'a', content: 'Later' },
      { ...business, id: 'b', category: null },
      { ...business, id: 'c', workspaceId: 'other', content: 'Elsewhere' },
    ])
    .run();
  migrate();
  // Each workspace gets a topic of its own, and `other` sorts before `w`. The stored document
  // arrives as its plain words, not as JSON.
  expect(
    getSqlite().prepare('SELECT id, key, title, body FROM knowledge_projections ORDER BY workspace_id').all(),
  ).toEqual([
    {
      id: expect.stringMatching(/^proj-business-other-/),
      key: 'business',
      title: 'business',
      body: 'Elsewhere',
    },
    { id: expect.any(String), key: 'business', title: 'business', body: 'Sells tea' },
  ]);
});
