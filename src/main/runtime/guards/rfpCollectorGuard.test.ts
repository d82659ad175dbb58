/*
 * Checks how a collector run is held to its own source: in the tools it is offered, in the calls
 * it is denied, and in the sources filled into a search. Each test works on four saved runs that
 * differ in their role, expected sources and version.
 */
import { beforeEach, expect, test } from 'vitest';
import { getDb, rfpScans, rfpScanTasks, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { Turn } from '../turn/turn.ts';
import { rfpCollectorGuard } from './rfpCollectorGuard.ts';
import { filterRfpTaskTools, rfpTaskToolDenial } from './rfpTaskScope.ts';

useTestDatabase();

beforeEach(() => {
  const createdAt = timestamp();
  // Saves a scan and its task under one id, which is the run id too, so a test names a case by a
  // single word.
  const addTask = (runId: string, task: Partial<typeof rfpScanTasks.$inferInsert>, version?: string) => {
    getDb()
      .insert(rfpScans)
      .values({
        id: runId,
        workspaceId: 'w',
        requestKey: runId,
        profile: { orchestrationVersion: version },
        lifecycle: 'running',
        createdAt,
      })
      .run();
    getDb()
      .insert(rfpScanTasks)
      .values({
        id: runId,
        workspaceId: 'w',
        scanId: runId,
        channel: 'federal',
        reservedRunId: runId,
        runId,
        status: 'running',
        createdAt,
        updatedAt: createdAt,
        ...task,
      })
      .run();
  };
  const today = 'parallel-discovery-reducer-v1';
  // 'federal' has a saved role, and the role of 'web' follows from its expected source. 'old' has
  // no version and is therefore not restricted. 'lost' has the version but neither role nor
  // source.
  addTask('federal', { sourceRole: 'federal' }, today);
  addTask('web', { expectedSources: ['public-web'] }, today);
  addTask('old', { sourceRole: 'federal' });
  addTask('lost', {}, today);
});

/**
 * One tool for each rule: the web, the API search, one kept for the reducer, and one open to all.
 */
const tools = ['web_search', 'mcp_a_search_rfps', 'finalize_records', 'get_entity'].map((name) => ({
  name,
  description: name,
}));
const offered = (runId?: string) => filterRfpTaskTools('w', runId, tools).map(({ name }) => name);

test('a collector is offered the tools of its own source', () => {
  expect(offered('federal')).toEqual(['mcp_a_search_rfps', 'get_entity']);
  expect(offered('web')).toEqual(['web_search', 'get_entity']);
  // The web search is filtered out, so the API search comes first.
  expect(filterRfpTaskTools('w', 'federal', tools)[0]?.description).toContain(
    'Managed scan scope: this collector is restricted to govcon.api.',
  );
  // toBe asks for the very same array: a run that is no versioned collector gets its tools back
  // untouched.
  for (const run of ['old', 'none', undefined]) expect(filterRfpTaskTools('w', run, tools)).toBe(tools);
  expect(() => offered('lost')).toThrow('Versioned RFP collector has no valid saved source role');
});

// Sources may be ids or objects with an id. The 3 is neither and gets the whole call refused,
// though a valid source stands beside it. The prefix of 'mcp_x_mark_seen' does not hide the
// reserved name.
test.each<[string, string, unknown, string | undefined]>([
  ['federal', 'search_rfps', {}, undefined],
  ['federal', 'search_rfps', { sources: ['govcon.api', { id: 'govcon.api' }] }, undefined],
  [
    'federal',
    'search_rfps',
    { sources: ['govcon.api', 3] },
    'The federal collector may search only govcon.api.',
  ],
  ['federal', 'fetch_web', {}, "Public-web tools are outside the federal collector's saved source scope."],
  ['federal', 'mcp_x_mark_seen', {}, 'Tool "mark_seen" is reserved for the code-owned RFP reducer.'],
  ['web', 'search_rfps', {}, 'The public-web collector cannot call the structured RFP API search.'],
  ['old', 'fetch_web', {}, undefined],
])('the run %s calls %s with %j', (runId, toolName, args, denial) => {
  expect(rfpTaskToolDenial({ workspaceId: 'w', runId, toolName, args })).toBe(denial);
});

test('a search without a source is bound to that of the collector', () => {
  const call = { name: 'mcp_a_search_rfps', input: { query: 'chairs' } };
  void rfpCollectorGuard.prepareCall?.({ task: { workspaceId: 'w', runId: 'federal' } } as Turn, call);
  // The query is kept and only the missing sources are added.
  expect(call.input).toEqual({ query: 'chairs', sources: ['govcon.api'] });
});
