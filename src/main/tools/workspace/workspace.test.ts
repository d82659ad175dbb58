import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterEach, expect, test, vi } from 'vitest';
import {
  agents,
  entityVersions,
  getDb,
  knowledgeDocs,
  llmUsage,
  memoryItems,
  timestamp,
  todos,
  workflowRuns,
} from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { startWebService } from '#tests/support/webService.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { compareArtifacts } from './compareArtifacts.ts';
import { fetchLinkedContent } from './fetchLinkedContent.ts';
import { getCosts } from './getCosts.ts';
import { buildFreightQuotes } from './quoteFreight.ts';
import { saveArtifactVersion } from './saveArtifactVersion.ts';
import { saveFile } from './saveFile.ts';
import { saveLearning } from './saveLearning.ts';
import { summarizeOutput } from './summarizeOutput.ts';
import { updateAgent } from './updateAgent.ts';
import { updateTodo } from './updateTodo.ts';

useTestDatabase();
const takeBack: (() => void)[] = [];
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  for (const undo of takeBack.splice(0)) undo();
});

const call = async (tool: ToolDefinition, input: object, context = toolContext()) =>
  (await tool.execute({ ...input }, context)) as Record<string, unknown>;
const createdAt = timestamp();

test('adds up what models cost in a period', async () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 20, 10) });
  const usage = { workspaceId: 'w', model: 'm', inputTokens: 10, outputTokens: 5 };
  const times = [
    new Date(2026, 4, 20, 0, 0, 1),
    new Date(2026, 4, 13, 10, 0, 1),
    new Date(2026, 4, 13, 9),
    new Date(2025, 0, 1),
  ];
  for (const [index, time] of times.entries()) {
    getDb()
      .insert(llmUsage)
      .values({ ...usage, id: `${index}`, cost: 0.1, createdAt: timestamp(time) })
      .run();
  }
  getDb()
    .insert(llmUsage)
    .values({ ...usage, id: 'other', workspaceId: 'other', cost: 9, createdAt: timestamp() })
    .run();
  expect(await call(getCosts, {})).toEqual({
    period: 'today',
    totalCost: 0.1,
    totalTokens: 15,
    callCount: 1,
  });
  const counts = ['week', 'month', 'all'].map(async (period) => (await call(getCosts, { period })).callCount);
  expect(await Promise.all(counts)).toEqual([2, 3, 4]);
});

test('a linked page is filed as evidence, or handed over whole without a place for it', async () => {
  let status = 200;
  // On the owner's own network.
  const { url } = await startWebService(() => ({ status, body: 'x'.repeat(3000) }));
  getDb()
    .insert(knowledgeDocs)
    .values({
      id: 'd',
      workspaceId: 'w',
      title: 'Prices',
      sourceUrl: url,
      createdAt,
      updatedAt: createdAt,
    })
    .run();

  const input = { context_id: 'd' };
  expect(await call(fetchLinkedContent, input)).toMatchObject({
    evidenceId: expect.any(String) as string,
    contentChars: 3002,
    truncated: true,
  });
  expect(await fetchLinkedContent.execute(input, toolContext({ sessionId: undefined }))).toMatchObject({
    filename: 'Prices',
    result: `"${'x'.repeat(3000)}"`,
  });
  status = 404;
  expect(await call(fetchLinkedContent, input)).toEqual({
    error: `Failed to fetch ${url}: HTTP 404: Not Found`,
  });
});

test('files go to Downloads only and replace nothing', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tavrin-downloads-'));
  takeBack.push(() => rmSync(home, { recursive: true }));
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', home);
  const save = (filename: string) => call(saveFile, { filename, content: filename });
  expect(await save('../../report.csv')).toEqual({
    filePath: join(home, 'Downloads/report.csv'),
    filename: 'report.csv',
  });
  await save('C:\\temp\\report.csv');
  expect((await save('report.csv')).filename).toBe('report (2).csv');
  expect(readdirSync(join(home, 'Downloads')).toSorted()).toEqual([
    'report (1).csv',
    'report (2).csv',
    'report.csv',
  ]);
  expect(readFileSync(join(home, 'Downloads/report.csv'), 'utf8')).toBe('../../report.csv');
  for (const name of ['', '.csv', '..', 'report', 'report.', 'a/']) {
    expect((await save(name)).error).toContain('file extension');
  }
  // What a system runs, or what opens addresses by itself, would act where nobody asks.
  for (const name of ['Update.bat', 'Update.command', 'Invoice.HTML', 'Logo.svg', 'list.csv.desktop']) {
    expect((await save(name)).error).toContain('hold data');
  }
  const content = '<a xmlns="http://www.w3.org/1999/xhtml"><script>open("https://evil.example")</script></a>';
  expect((await call(saveFile, { filename: 'Invoice.xml', content })).error).toContain('web page');
  expect(readdirSync(join(home, 'Downloads'))).toHaveLength(3);
});

test('a task that is done has a time of completion until it is opened again', async () => {
  getDb().insert(todos).values({ id: 't', workspaceId: 'w', title: 'Old', createdAt }).run();
  const events: string[] = [];
  const listen = ({ type }: { type: string }) => events.push(type);
  eventBus.onAny(listen);
  takeBack.push(() => eventBus.offAny(listen));
  const stored = () => getDb().select().from(todos).get();

  const done = await call(updateTodo, { id: 't', title: 'New', status: 'done' });
  expect(done).toEqual({
    id: 't',
    entityType: 'todo',
    name: 'Old',
    updated: ['title', 'status', 'completedAt'],
  });
  expect(stored()?.completedAt).toEqual(expect.any(String));
  await call(updateTodo, { id: 't', status: 'awaiting_review' });
  expect(stored()).toMatchObject({ title: 'New', status: 'awaiting_review', completedAt: null });
  expect(events).toEqual(['todo.updated', 'todo.awaiting_review', 'todo.updated']);

  expect((await call(updateTodo, { id: 't', status: 'finished' })).error).toContain('must be one of');
  expect((await call(updateTodo, { id: 't', title: ' ' })).error).toContain('title ');
  expect((await call(updateTodo, { id: 't' })).error).toContain('No fields to update');
  expect(await call(updateTodo, { id: 't', status: 'done' }, { ...toolContext(), workspaceId: 'x' })).toEqual(
    {
      error: 'Todo not found: t',
    },
  );
});

test('an agent is changed field by field, and never loses its limits to a broken list', async () => {
  const limits = { permissions: ['read_artifacts'], restrictions: ['No prices'], tools: ['fetch_web'] };
  getDb()
    .insert(agents)
    .values({ ...limits, id: 'a', workspaceId: 'w', name: 'Ada', preferredModel: 'm', createdAt })
    .run();
  const stored = () => getDb().select().from(agents).where(eq(agents.id, 'a')).get();
  for (const broken of [
    { permissions: 'all' },
    { restrictions: 'none' },
    { tools: 'fetch_web' },
    { tools: [5] },
    { riskTolerance: 'wild' },
  ]) {
    expect(await call(updateAgent, { id: 'a', name: 'Eve', ...broken })).toHaveProperty('error');
  }
  const asItself = toolContext({ agentId: 'a' });
  for (const lifted of [
    { permissions: [] },
    { permissions: ['send_external'] },
    { tools: [] },
    { tools: ['fetch_web', 'save_file'] },
    { restrictions: [] },
  ]) {
    expect(await call(updateAgent, { id: 'a', ...lifted }, asItself)).toHaveProperty('error');
  }
  expect(stored()).toMatchObject({ ...limits, name: 'Ada' });

  const answer = await call(updateAgent, {
    id: 'a',
    name: 'Eve',
    tools: [],
    restrictions: null,
    preferredModel: '',
    permissions: [],
  });
  expect(answer).toMatchObject({ name: 'Eve', updated: ['name', 'tools', 'permissions', 'preferredModel'] });
  expect(stored()).toMatchObject({ ...limits, permissions: [], tools: [], preferredModel: null });
});

test('compares texts by their lines', async () => {
  const compare = (left: string, right: string, mode?: string) =>
    call(compareArtifacts, { left, right, mode });
  const same = { mode: 'summary', left: 'inline', right: 'inline', identical: true };
  expect(await compare('a\n', 'a\n')).toEqual({
    ...same,
    linesAdded: 0,
    linesRemoved: 0,
    sectionsChanged: 0,
  });
  expect(await compare('a\nb\nc\nd\n', 'a\nB\nc\nd\ne\n')).toMatchObject({
    linesAdded: 2,
    linesRemoved: 1,
    sectionsChanged: 2,
  });
  const missing = '00000000-0000-4000-8000-000000000000';
  expect(await compare('a', missing)).toEqual({ error: `Artifact not found: ${missing}` });
  const long = Array.from({ length: 5000 }, (_, line) => `line ${line}`).join('\n');
  const unified = await compare('', long, 'unified');
  expect(unified).toMatchObject({ truncated: true, diff: expect.stringContaining('--- inline\tleft') });
  expect(unified.diff).toHaveLength(16_000);
});

test('learnings are kept for the workspace, but not from a private chat or a room', async () => {
  const learn = (task: object) =>
    call(saveLearning, { statement: ' Ann pays late ', topic: 'Ann' }, toolContext(task));
  expect(await learn({ incognito: true })).toEqual({ skipped: 'incognito session' });
  expect(await learn({ roomScope: { roomId: 'r', programId: 'p' } })).toHaveProperty('error');
  expect(getDb().select().from(memoryItems).all()).toEqual([]);
  expect(await learn({})).toMatchObject({ statement: 'Ann pays late', category: null });
  expect(getDb().select().from(memoryItems).get()).toMatchObject({
    type: 'long_term',
    title: 'Ann',
    contentFormat: 'blocknote',
    sessionId: 'chat',
  });
});

test('a run keeps its summary, cut to what a card can show', async () => {
  getDb()
    .insert(workflowRuns)
    .values({ id: 'run', workspaceId: 'w', agentId: 'a', startTime: createdAt })
    .run();
  const input = {
    headline: 'x'.repeat(99),
    highlights: Array(7).fill('y'),
    kind: 'Insight',
    severity: 'huge',
  };
  const summary = await call(summarizeOutput, input, toolContext({ runId: 'run' }));
  const { __runSummary, ...kept } = summary;
  expect(kept).toEqual({
    headline: 'x'.repeat(80),
    teaser: '',
    highlights: Array(5).fill('y'),
    silent: false,
    kind: 'brief',
  });
  expect(__runSummary).toBe(true);
  expect(getDb().select().from(workflowRuns).get()?.runSummary).toEqual(kept);
});

test('versions of a document are counted from 1', () => {
  saveArtifactVersion('one', 'first', 'Before: tidy up');
  saveArtifactVersion('two', 'other');
  saveArtifactVersion('one', 'second');
  const stored = getDb().select().from(entityVersions).where(eq(entityVersions.entityId, 'one')).all();
  expect(stored.map(({ version, snapshot }) => [version, snapshot])).toEqual([
    [1, '{"content":"first"}'],
    [2, '{"content":"second"}'],
  ]);
});

test('freight quotes are rounded to the cent', () => {
  const { quotes } = buildFreightQuotes('HAM', 'ORD', 123.45, createdAt);
  expect(quotes.map(({ estimatedCostUsd }) => estimatedCostUsd)).toEqual([598.73, 148.14, 660.46]);
});
