/*
 * Checks where tool results end up: as staged records, as evidence or nowhere. The `stage` helper
 * sends a search result through maybeAutoStage with defaults that a case can override, and the
 * last table goes through externalizeMcpResult instead. The `staged` and `evidence` readers then
 * look at what was really written. Cases compare whole tables, so each depends on starting from an
 * empty store.
 */
import { expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, stagedRecords } from '#main/db/index.ts';
import { runWorkbench, type ToolDefinition } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { externalizeMcpResult } from './externalizeMcpResult.ts';
import { maybeAutoStage, type FetchedResult } from './maybeAutoStage.ts';
import { compactRow, extractRecordList, MAX_STAGE_PER_CALL } from './routeList.ts';

useTestDatabase();

const staged = () => getDb().select().from(stagedRecords).all();
/**
 * The 's' is the sessionId of `task` below; the two have to change together.
 */
const evidence = () => runWorkbench.listEvidenceContent('s', false).toReversed();

const task: AgentTask = { type: 'chat', workspaceId: 'w', agentId: 'sam', sessionId: 's' };
const definition = (fields: Partial<ToolDefinition> = {}): ToolDefinition => ({
  name: 'search_bids',
  description: '',
  inputSchema: {},
  execute: async () => null,
  ...fields,
});
/**
 * Overrides replace a default as a whole: a case that passes `input` loses the default query, it
 * is not merged.
 */
const stage = (result: unknown, fields: Partial<FetchedResult> = {}) =>
  maybeAutoStage({
    task,
    toolName: 'search_bids',
    toolDef: definition(),
    input: { query: 'Road paving' },
    result,
    ...fields,
  });

test('the same search lands in one collection under the same keys, with a handle to read it back', () => {
  // One hit has an address and the other has nothing to name it; both must count.
  const hits = [
    { url: 'https://a.org/1', title: 'Paving', description: 'x'.repeat(1000) },
    { note: 'no id' },
  ];
  // 'Road paving' and 'paving, ROAD!' differ in case, punctuation, word order and input field, yet
  // must give the same collection name.
  const [first, second] = [stage({ hits }), stage({ hits }, { input: { q: 'paving, ROAD!' } })];
  expect(first).toMatchObject({
    route: 'staged_records',
    collection: 'search_bids_paving_road',
    count: 2,
    handle: {
      staged: { collection: 'search_bids_paving_road', count: 2, keyField: 'url' },
      preview: [{ title: 'Paving', url: 'https://a.org/1' }, {}],
      truncated: false,
      hint: expect.stringContaining('query_records({ collection: "search_bids_paving_road" })'),
    },
  });
  expect(second).toEqual(first);
  // Two calls with two hits each leave two rows, not four, so the hit without an address must also
  // get the same key both times.
  expect(staged()).toHaveLength(2);
  expect(staged()[0]).toMatchObject({
    keyOriginal: 'https://a.org/1',
    fields: { title: 'Paving', stagedBy: 'auto' },
  });
});

test('a step says where its records go, and what names them', () => {
  const outcome = stage(
    { bids: [{ no: 0 }, { no: '' }, { no: 7 }] },
    { task: { ...task, stagingTarget: { collection: 'bids', identityField: 'no' } } },
  );
  expect(outcome).toMatchObject({ collection: 'bids', handle: { staged: { keyField: 'no' } } });
  // Zero is a usable key, while the empty string is not: that record gets 64 hex digits instead.
  expect(staged().map((row) => row.keyOriginal)).toEqual(['0', expect.stringMatching(/^[\da-f]{64}$/), '7']);
});

test('long lists are staged up to a limit, and say so', () => {
  // One more than the limit is the shortest list that gets cut.
  const results = Array.from({ length: MAX_STAGE_PER_CALL + 1 }, (_, id) => ({ id }));
  expect(stage({ results })).toMatchObject({ count: MAX_STAGE_PER_CALL, handle: { truncated: true } });
});

// Each row gives a name, the result, the overrides and the expected outcome, where undefined means
// that nothing is answered. In the failure row an error outweighs the record beside it, and in the
// next one a single string disqualifies the whole list.
test.each<[string, unknown, Partial<FetchedResult>, object | undefined]>([
  ['nothing found', { results: [] }, {}, { route: 'empty', count: 0 }],
  ['a failure', { results: [{ id: 1 }], error: 'late' }, {}, undefined],
  ['no list of records', { results: [{ id: 1 }, 'x'] }, {}, undefined],
  ['a tool that fetches nothing', { results: [{ id: 1 }] }, { toolName: 'draw' }, undefined],
  [
    'the verdicts on staged records',
    { records: [{ id: 'r', url: 'https://a.org/1', verified: true }] },
    { toolName: 'verify_records', toolDef: definition({ producesExternalRecords: true }) },
    undefined,
  ],
  ['an incognito chat', { results: [{ id: 1 }] }, { task: { ...task, incognito: true } }, undefined],
])('%s stages no record', (_, result, fields, outcome) => {
  const given = stage(result, fields);
  if (outcome) expect(given).toMatchObject(outcome);
  else expect(given).toBeUndefined();
  // Holds for the row with an outcome too: an empty search is reported but leaves no row.
  expect(staged()).toEqual([]);
});

test('the first list of records counts, and a preview names a record by three fields at most', () => {
  const perItem = definition({ executionMode: { kind: 'per_item', sourceField: 'bids' } });
  // The string in `records` keeps that list from qualifying. `bids` is read only when the tool
  // names it as its source field; otherwise `results` is taken, though it stands second.
  const result = { bids: [{ id: 1 }], results: [{ id: 2 }], records: ['x'] };
  expect(extractRecordList(result, perItem)).toEqual([{ id: 1 }]);
  expect(extractRecordList(result, definition())).toEqual([{ id: 2 }]);
  expect(
    compactRow({ noticeId: 'n', id: 1, link: {}, url: 'u', name: 'a', title: 't', summary: 's' }),
  ).toEqual({
    title: 't',
    name: 'a',
    url: 'u',
    snippet: 's',
  });
});

test('a page is kept as evidence once', () => {
  const raw = { toolDef: definition({ outputClass: 'raw' }) };
  // The letter is one character but two bytes in UTF-8, so 600 of them tell the size of 1200 bytes
  // apart from the preview's 500 characters.
  const page = { url: 'https://a.org', title: 'Bids', content: 'é'.repeat(600) };
  expect(stage(page, raw)).toMatchObject({
    route: 'evidence',
    handle: {
      evidenceId: expect.any(String) as string,
      url: 'https://a.org',
      bytes: 1200,
      previewSnippet: 'é'.repeat(500),
    },
  });
  expect(stage({ ...page, evidenceId: 'known', contentChars: 9 }, raw)).toMatchObject({
    handle: { evidenceId: 'known', bytes: 9 },
  });
  expect(stage({ url: 'https://a.org' }, raw)).toBeUndefined();
  // Three calls leave one page: the second brought its own id and the third had no text.
  expect(evidence()).toEqual([page]);
});

// Each row lists the address and text of the evidence expected. Of two records with the same
// address, the one with a body is kept. An address in plain text takes 2000 of the 4000 characters
// before it along, and its second mention adds nothing.
test.each<[string, unknown, [url: string | undefined, content: string][]]>([
  [
    'records in blocks of JSON',
    [
      {
        type: 'text',
        text: '{"items":[{"link":"https://a.org/1","body":"One"},{"link":"https://a.org/1"}]}',
      },
    ],
    [['https://a.org/1', 'One']],
  ],
  [
    'addresses in a text',
    `${'-'.repeat(4000)}https://a.org/1 twice: https://a.org/1 ${'-'.repeat(4000)}`,
    [['https://a.org/1', expect.stringMatching(/^-{2000}https.*-$/)]],
  ],
  [
    'a long text',
    { content: [{ type: 'text', text: 'word '.repeat(50) }] },
    [[undefined, 'word '.repeat(50)]],
  ],
  ['a short text', 'Done.', []],
  ['a failure', { error: 'See https://a.org/1' }, []],
])('of a connection’s result with %s the useful part is kept', (_, result, kept) => {
  const outcome = externalizeMcpResult(task, 'mcp_a_read', result);
  expect(evidence().map(({ url, content }) => [url ?? undefined, content])).toEqual(kept);
  // No outcome at all counts as zero kept pieces.
  expect(outcome?.count ?? 0).toBe(kept.length);
});
