/*
 * Checks coverage from the bottom up: how single outputs are classified, how a search over several
 * sources is split, how a report is rendered, and how a whole trace becomes a report. Small
 * builders supply reports, events and tasks with only the fields that matter to a case. The output
 * of a search over several sources is shared by the splitting test and the trace test, so a change
 * to it affects both.
 */
import { expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { AgentEvent, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildRunCoverage } from './buildRunCoverage.ts';
import { classifyOkOutput, perSourceOutcomes } from './classifyOutput.ts';
import { renderCoverageMarkdown, type CoverageReport } from './coverageReport.ts';

useTestDatabase();

/**
 * Adds 200 characters of filler that match no pattern. This lifts a text over the 120 that
 * productive output needs, so the wording alone decides the case.
 */
const page = (text: string) => `${text} ${'word '.repeat(40)}`;

// The rows pin the order of the checks. The first has a title and two links but opens with an
// error, so it fails; the third says "No results" but has a title, so it is productive. The two
// short rows show that a refusal is still recognised below the minimum length, while a lone link
// is not enough.
test.each([
  [page('Error: the search failed. title: Bids https://a.org https://b.org'), 'failed'],
  [page('Bids: https://a.org and https://b.org'), 'productive'],
  [page('Title: Paving of main street. No results were left out.'), 'productive'],
  [{ hits: [{ name: 'x'.repeat(200) }] }, 'productive'],
  [page('An API key is required for this source.'), 'blocked'],
  ['HTTP 403: see https://a.org', 'blocked'],
  ['See https://a.org', 'empty'],
  [page('No matching records in this period.'), 'empty'],
  [page('The council meets on Monday.'), 'productive'],
])('%s is %s', (output, expected) => expect(classifyOkOutput(output)).toBe(expected));

/**
 * Holds the awkward entries: a source with two results, a result without a source, a message
 * longer than a note may be, and an error that names no source.
 */
const multiSource = {
  results: [{ sourceId: 'sam.gov', id: 1 }, { sourceId: 'sam.gov', id: 2 }, {}],
  errors: [
    { source: 'highergov', kind: 'quota', error: 'x'.repeat(200) },
    { source: 'bidnet', error: 'Internal trouble' },
    { error: 'no source' },
  ],
};

test('a search over several sources tells of each', () => {
  // The two sam.gov results become one outcome, the 200 characters are cut to 160, and the
  // nameless entries disappear.
  expect(perSourceOutcomes(multiSource)).toEqual([
    { source: 'sam.gov', kind: 'productive' },
    { source: 'highergov', kind: 'blocked', note: 'x'.repeat(160) },
    { source: 'bidnet', kind: 'failed', note: 'Internal trouble' },
  ]);
  // Without an errors list the output is not taken for a search over several sources.
  expect(perSourceOutcomes({ results: [{ sourceId: 'sam.gov' }] })).toBeUndefined();
});

/**
 * It has no tier, so a report split by tier lists it under the open web.
 */
const source = { source: 'sam.gov', status: 'ok', resultCount: 1 } as const;
const report = (fields: Partial<CoverageReport>): CoverageReport => ({
  totals: { attempted: 2, withResults: 1, empty: 0, blocked: 1, failed: 0 },
  sources: [
    source,
    { source: 'web_search', status: 'blocked', resultCount: 0, note: 'No key', tier: 'open-web' },
  ],
  gaps: [],
  ...fields,
});

// Each text is only a part of the expected markdown. The numbers in the headings come from the
// given tierTotals and are not counted from the sources, so every case must set them to fit.
test.each([
  [
    report({ gaps: ['State portals were not searched.'] }),
    `---
### 🗺️ Coverage Report
_2 source(s) attempted · 1 with results · 1 blocked_

- ✅ **Sam.gov** (1 result)
- 🔒 **Web search** — No key

**Gaps:**
- State portals were not searched.`,
  ],
  [
    report({
      tierTotals: { curated: { attempted: 0, withResults: 0 }, openWeb: { attempted: 2, withResults: 1 } },
    }),
    `**Authoritative connectors** — none used (consider connecting a curated source for this domain)

**Open web** (1/2 with results)
- ✅ **Sam.gov** (1 result)`,
  ],
  [
    report({
      tierTotals: { curated: { attempted: 1, withResults: 1 }, openWeb: { attempted: 0, withResults: 0 } },
      sources: [{ ...source, tier: 'curated', resultCount: 2 }],
    }),
    `**Authoritative connectors** (1/1 with results)
- ✅ **Sam.gov** (2 results)`,
  ],
])('a report reads as its owner expects (%#)', (coverage, text) => {
  expect(renderCoverageMarkdown(coverage)).toContain(text);
  // Without sources nothing is rendered, even when the report has gaps.
  expect(renderCoverageMarkdown({ ...coverage, sources: [] })).toBe('');
});

/**
 * The tool's name doubles as the call id, so two calls of one tool share an id; coverage does not
 * look at ids.
 */
const result = (tool: string, output: unknown, outcome: ToolOutcome = 'ok'): AgentEvent => ({
  type: 'tool_result',
  tool,
  output,
  outcome,
  durationMs: 1,
  id: tool,
});
const task = (fields: Partial<AgentTask> = {}): AgentTask => ({
  type: 'chat',
  workspaceId: 'w',
  agentId: 'sam',
  researchMode: true,
  ...fields,
});

test('the best of several attempts counts, and what was expected and not tried is a gap', async () => {
  // Five results lead to four sources: search_bids gives three and the two web_search calls merge
  // into one. The chart is no search and the rejected call is not counted, so neither shows up.
  const trace = [
    result('search_bids', multiSource),
    result('web_search', { error: 'Too many requests' }, 'error'),
    result('web_search', { hits: [{ title: 'a'.repeat(200) }, { title: 'b' }] }),
    result('draw', 'Title: a chart'),
    result('find_jobs', { error: 'declined' }, 'rejected'),
  ];
  const coverage = await buildRunCoverage(task({ expectedSources: ['sam.gov', 'public-web'] }), trace);
  expect(coverage?.report).toMatchObject({
    totals: { attempted: 4, withResults: 2, empty: 0, blocked: 1, failed: 1 },
    sources: [
      { source: 'sam.gov', status: 'ok', resultCount: 2 },
      { source: 'highergov', status: 'blocked' },
      { source: 'bidnet', status: 'failed' },
      { source: 'web_search', status: 'ok', resultCount: 2, attempts: 2 },
    ],
    gaps: ['Highergov gave no access.', 'Bidnet could not be searched.', 'Public web was not searched.'],
  });
});

// Every row gets the same productive output, so only the tool and the room fields decide. An empty
// roomScope is enough, because only its presence is tested.
test.each([
  ['a chat that searched the workspace', {}, 'search_workspace', true],
  ['a chat that searched nothing', {}, 'draw', false],
  ['a room that went outside', { roomScope: {} }, 'web_search', true],
  ['a room that stayed inside', { roomScope: {} }, 'search_workspace', false],
  ['a talk in a room', { roomScope: {}, roomRequestKind: 'conversation' }, 'web_search', false],
])('%s shows a report: %#', async (_, fields, tool, isShown) => {
  const coverage = await buildRunCoverage(task(fields as Partial<AgentTask>), [result(tool, page('Found'))]);
  expect(coverage !== null).toBe(isShown);
});
