import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { classifyTestStepFailure } from './failures.ts';
import { resolveRehearsalToolArgs, setByPath, type Args } from './inputs.ts';
import { deriveObservationEvidence } from './observation.ts';
import { classifyAttemptForDependents, compactOutputPreview } from './outputs.ts';
import { validateRehearsalResult } from './validators.ts';

useTestDatabase();

const bids = { query: 'roofing bids' };

test.each<[string, string, Args, unknown, string]>([
  ['web_search', 'fetch_records', { query: ' ' }, {}, 'empty_or_generic_query'],
  ['mcp_c1_tavily_search', '', { query: 'kittens' }, {}, 'search_query_misaligned'],
  ['web_search', 'search_records', { query: 'kittens' }, {}, 'missing_required_constraint'],
  ['web_search', '', bids, { error: 'rate limited', results: [] }, 'search_returned_error'],
  ['web_search', '', bids, { results: [] }, 'low_relevance_results'],
  ['web_search', 'search_records', bids, { hits: [{ title: 'Cats' }] }, 'result_entity_mismatch'],
  ['web_search', '', bids, { hits: [{ content: 'A bid' }] }, 'full'],
  ['t', 'search_records', bids, { error: 'rate limited', records: [] }, 'records_returned_error'],
  ['t', 'search_records', { query: 'is:unread' }, { records: [] }, 'zero_records_first_run'],
  ['t', '', {}, { results: [{ name: 'bids.pdf' }] }, 'full'],
  ['t', 'fetch_records', {}, { status: 404 }, 'fetch_returned_nothing'],
  ['t', 'fetch_records', {}, { content: 'Cats' }, 'fetch_entity_mismatch'],
  ['t', 'send_message', { to: ['a@example.com'] }, {}, 'none'],
  ['t', 'send_message', { totalAmount: 5, channel_id: 'C1' }, {}, 'none'],
  ['t', 'send_message', { to: [], totalAmount: 5 }, {}, 'send_returned_error'],
  ['t', 'send_message', {}, { ok: false }, 'send_returned_error'],
  ['run_code', '', {}, { exitCode: 2 }, 'code_execution_error'],
  ['t', 'verify', {}, 'fine', 'judgment_missing_decision'],
  ['llm_judgment', 'rank_records', {}, { results: [{ score: 1 }] }, 'none'],
  ['t', 'verify', {}, { _truncated: true, preview: '{"verdict"' }, 'none'],
])('%s for "%s" with %j and the output %j: %s', (toolName, type, resolvedToolArgs, toolOutput, expected) => {
  const { validator } = validateRehearsalResult({
    physicalStep: { id: 's', goal: 'Find bids', toolName },
    operation: type ? { type, entityType: 'bid' } : undefined,
    resolvedToolArgs,
    toolOutput,
  });
  expect(validator.severity === 'pass' ? validator.coverage : validator.code).toBe(expected);
});

test.each([
  ['Missing required field: subject (quota 5)', 'compile_miss', 'subject'],
  ['collection: is required', 'compile_miss', 'collection'],
  ['Invalid input: expected string, received undefined at path', 'compile_miss', 'path'],
  ["must have required property 'to'", 'compile_miss', 'to'],
  ['Rate limit: quota exceeded', 'runtime_quota', undefined],
  ['HTTP 429', 'runtime_rate_limit', undefined],
  ['Authentication is required', 'runtime_auth', undefined],
  ['Invoice 401 was not found', 'runtime_external', undefined],
])('"%s" is a %s', (message, failureClass, field) => {
  const diagnostic = classifyTestStepFailure(message, {});
  expect([diagnostic?.class, diagnostic?.field]).toEqual([failureClass, field]);
});

test('samples fill placeholders and override, but an empty one hides nothing', () => {
  const fixed = { q: ['{{ inputs.n }} of {{inputs.gone}} {{ inputs.toString }}'], to: 'ada', cc: 'bo' };
  expect(resolveRehearsalToolArgs({ n: 5, to: '', cc: 'cy' }, fixed)).toEqual({
    q: ['5 of {{inputs.gone}} {{ inputs.toString }}'],
    to: 'ada',
    cc: 'cy',
    n: 5,
  });
});

test("a model's path changes neither the prototype nor an earlier output", () => {
  const earlier = { a: 1 };
  const target: Args = { inputs: earlier };
  for (const path of ['__proto__.x', 'constructor.prototype.x', 'inputs.b']) setByPath(target, path, 2);
  expect([target, earlier, 'x' in {}]).toEqual([{ inputs: { a: 1, b: 2 } }, { a: 1 }, false]);
});

test('an output is cut only above the cap', () => {
  expect(compactOutputPreview('abc', 3)).toBe('abc');
  expect(compactOutputPreview('abcd', 3)).toEqual({ _truncated: true, bytes: 4, preview: 'abc' });
  const awkward = [
    'first text',
    'a "b" \\ [c]\n\u0001 é 😀',
    '\ud83d apart \ude00',
    { at: new Date(0), n: 1 },
  ];
  const json = JSON.stringify(awkward);
  for (let cap = 0; cap < json.length; cap++) {
    const cut = { _truncated: true, bytes: json.length, preview: json.slice(0, cap) };
    expect(compactOutputPreview(awkward, cap)).toEqual(cut);
  }
});

test.each([
  [null, 'empty_but_validated'],
  [[], 'empty_but_validated'],
  [{ mine: [], results: [1] }, 'empty_but_validated'],
  [{ mine: [1], results: [] }, 'producing'],
  ['text', 'producing'],
])('the output %j is %s', (output, expected) => {
  expect(classifyAttemptForDependents({ status: 'succeeded', output }, 'mine')).toBe(expected);
});

test('null makes no field mixed, and a missing one makes it partial', () => {
  const output = [3, { a: null, b: 1, c: [] }, { a: 1, b: 'x' }];
  expect(deriveObservationEvidence({ output, runId: 'r', observedAt: 'now' })).toMatchObject({
    fields: [
      { name: 'a', kind: 'number', presence: 'always' },
      { name: 'b', kind: 'unknown' },
      { name: 'c', kind: 'array', presence: 'partial' },
    ],
    sample: [{ c: '[array]' }, { b: 'x' }],
  });
});
