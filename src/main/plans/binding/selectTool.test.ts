/*
 * Pins down how a search comes to its tool: which input takes the words, in what order candidates
 * stand, what the health of a connection changes, and where a pinned tool or a source reference
 * leads. The fixtures offer tools by connection, so `search` of connection `fine` is called
 * `mcp_fine_search`. The health test also needs rows in the test database, which is set up before
 * the tests.
 */
import { expect, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { offered, op, requirementsWith, workspaceWith } from '../compile.fixture.ts';
import { getConnectionHealthSnapshot } from '../context/connectionHealth.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import { selectRecordTool } from './selectTool.ts';
import { buildSearchCandidatePool, searchToolQueryField } from './toolPools.ts';

useTestDatabase();

const catalogOf = (...tools: CatalogTool[]) => new Map(tools.map((tool) => [tool.name, tool]));
const text = { type: 'string' };

// An empty schema falls back to `query`, and case does not matter in `Keywords`. A field with an
// unfamiliar name counts only when it is required, and dates, enums and ids are passed over, which
// leaves `phrase` in the last row.
test.each([
  [{}, 'query'],
  [{ properties: { limit: { type: 'number' }, Keywords: text } }, 'Keywords'],
  [{ properties: { phrase: text } }, null],
  [
    {
      properties: { day: { ...text, format: 'date' }, kind: { ...text, enum: ['a'] } },
      required: ['day', 'kind'],
    },
    null,
  ],
  [
    { properties: { after: { ...text, description: 'ISO 8601' } }, required: ['after', 'userId', 'phrase'] },
    'phrase',
  ],
])('a tool that takes %j is searched by %s', (inputSchema, field) =>
  expect(searchToolQueryField({ name: 'search', description: '', inputSchema })).toBe(field),
);

// The tools are offered out of order, so the result cannot come from insertion order. `schema`
// belongs to another domain and still goes first, because its output schema is the one asked for.
test('the pool goes from the curated tools of the domain over the open web to the rest', () => {
  const curated = { curationTier: 'curated' };
  const { availableTools } = workspaceWith([
    offered('untagged', 'search'),
    offered('foreign', 'search', {}, { ...curated, domain: 'accounting' }),
    offered('web', 'search', {}, { curationTier: 'open-web' }),
    offered('brave', 'brave_web_search', {}, { curationTier: 'open-web' }),
    offered('general', 'search', {}, curated),
    offered('schema', 'search', {}, { ...curated, domain: 'grants', outputSchemaRef: 'RfpRecord' }),
    offered('domain', 'search', {}, { ...curated, domain: 'rfp' }),
  ]);
  const pool = buildSearchCandidatePool(availableTools, { domain: 'rfp', outputSchemaRef: 'RfpRecord' });
  expect(pool.map(({ tool }) => tool.connectionId ?? tool.name).join(' ')).toBe(
    'schema domain general web_search brave web foreign untagged',
  );
});

test('a healthy connection goes before a preferred one, and with none the owner is asked', () => {
  const config = { transport: 'builtin', integrationId: 'x' } as const;
  const statuses = { slow: 'connected', fine: 'connected', starting: 'connecting' } as const;
  for (const [id, status] of Object.entries(statuses)) addConnection(id, config, { status });
  // Both connections have the status `connected`, so only this spy sets them apart. It must be in
  // place before the snapshot below is taken.
  vi.spyOn(mcpBridge, 'isServiceDegraded').mockImplementation((id) => id === 'slow');
  const health = getConnectionHealthSnapshot('default');
  const among = (...ids: string[]) =>
    selectRecordTool(op('a', 'search_records'), [], catalogOf(...ids.map((id) => offered(id, 'search'))), {
      health,
    });
  expect(among('slow', 'fine').decision).toMatchObject({
    detail: 'search_records → mcp_fine_search (preferred mcp_slow_search but it is degraded)',
    silent: false,
  });
  // `starting` is not connected yet and `deleted` has no row at all, so neither can be used.
  // `toEqual` also makes sure that no tool comes along with the question.
  expect(among('starting', 'deleted')).toEqual({
    question: expect.objectContaining({
      id: 'tool_health',
      target: { operationId: 'a', toolName: 'mcp_starting_search' },
    }),
  });
});

/**
 * One source gives a bare name with its connection, one the full name, and one a tool that is
 * offered nowhere below.
 */
const { sources } = requirementsWith({
  sources: [
    { id: 'first', label: 'First', kind: 'mcp_tool', toolName: 'search_rfps', connectionId: 'a' },
    { id: 'second', label: 'Second', kind: 'mcp_tool', toolName: 'mcp_b_search_rfps' },
    { id: 'absent', label: 'Absent', kind: 'mcp_tool', toolName: 'search_grants' },
  ],
});

// The expected text is a tool's name or a question's id. `'2'` is a position counted from zero, so
// it means `absent` and ends in `tool_health`.
test.each<[Partial<SemanticOperation>, string]>([
  [{}, 'web_search'],
  [{ entityType: 'rfp_record' }, 'mcp_b_search_rfps'],
  [{ sourceRefs: ['first'] }, 'mcp_a_search_rfps'],
  [{ sourceRefs: ['requirements.sources[1]'] }, 'mcp_b_search_rfps'],
  [{ sourceRefs: ['2'] }, 'tool_health'],
  [{ sourceRefs: ['first', 'second'] }, 'tool_disambiguation'],
  [{ inferredTools: ['search_rfps'] }, 'tool_disambiguation'],
  [{ inferredTools: ['search_rfps'], sourceRefs: ['second'] }, 'mcp_b_search_rfps'],
  [{ inferredTools: ['mcp_c_search_rfps'] }, 'tool_health'],
  [{ inferredTools: ['brave_web_search'] }, 'web_search'],
])('a search with %j comes to %s', (rest, outcome) => {
  const { availableTools } = workspaceWith([
    offered('a', 'search_rfps'),
    offered('b', 'search_rfps', {}, { curationTier: 'curated', domain: 'rfp' }),
  ]);
  // Rows without references get no sources. Otherwise the first row would take the domain `rfp`
  // from the tool of `second` and come to `mcp_b_search_rfps`.
  const known = 'sourceRefs' in rest ? sources : [];
  const { tool, question } = selectRecordTool(op('a', 'search_records', rest), known, availableTools);
  expect(tool?.name ?? question?.id).toBe(outcome);
});
