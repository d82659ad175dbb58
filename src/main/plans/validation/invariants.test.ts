/*
 * Runs small plans through the invariant checks and the warnings and compares what comes back.
 * Steps made by the fixture helpers go through `check`, which puts them in a context with the
 * catalog below and returns the errors. One table holds plans that must give none, the next pairs
 * a plan with the single error it must give. The tests after them cover declared key fields, order
 * and ids, circular wires and the scope text, and the last group covers the warnings.
 */
import { describe, expect, test } from 'vitest';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import {
  call,
  catalogWith,
  contextOf,
  filter,
  judgment,
  mark,
  observed,
  recordPipeline,
  schemaOf,
  search,
  stage,
  tool,
  wires,
} from '../plans.fixture.ts';
import { runInvariants } from './runInvariants.ts';
import { runInvariantWarnings, runMcpSchemaAdvisories } from './warnings.ts';
import { deriveJudgmentScope } from './wordingChecks.ts';

/**
 * Each tool brings one trait that a plan below needs: `pay` a financial side effect, `guessed` a
 * schema that must not be relied on, and `source` a `credentials` input that no step supplies.
 */
const availableTools = catalogWith(
  tool('pay', {}, { sideEffects: 'financial' }),
  tool(
    'guessed',
    { text: 'string' },
    { schemaConfidence: 'inferred', outputSchema: schemaOf({ n: 'number' }) },
  ),
  tool('source', { credentials: 'object' }),
);
/**
 * Runs the full set of checks, not just the one a case is about, so a plan added to a table must
 * also satisfy the others.
 */
const check = (steps: PhysicalStep[]) => runInvariants(contextOf(steps, { availableTools }));
/**
 * `from` joins a step id and a field: `a.hits` becomes the wire `a.hits>records`, which carries
 * `hits` of step `a` into the input `records`. As `rest` is spread last, it can replace even that
 * wire.
 */
const output = (from: string, rest: Partial<PhysicalStep> = {}) =>
  judgment('doc', { toolName: 'output', inputSources: wires(`${from}>records`), ...rest });
/**
 * Targets the collection `bids` unless `inputs` names another. The stream to promote to is left
 * out by default, and the cases about closing the dedup loop pass it in.
 */
const finalize = (inputs = {}) =>
  call('emit', 'finalize_records', 'create', { collection: 'bids', ...inputs });
/**
 * Names the tool that sends, unlike the steps in the `unbound_delivery_judgment` cases, whose
 * goals speak of sending without naming one.
 */
const mail = (goal: string) => judgment('mail', { toolName: 'gmail_send', goal });

// Many of these are near misses of the table below and show where a rule ends. "Do not send it."
// passes where "send it" is an error, two different tools in a text pass where one tool named
// twice does not, and promoting to `seen` closes the loop that `other` leaves open. With
// `guessed`, even a wire from the undeclared field `anything` passes, because its schema is only
// inferred. A check that becomes too strict fails here.
test.each<[string, PhysicalStep[]]>([
  ['a whole record pipeline', recordPipeline()],
  [
    'reading one report and writing it up',
    [
      judgment('read', { toolName: 'gmail_search', outputKey: 'context', outputKeyRequired: false }),
      call('enrich', 'llm_judgment', 'transform', { goal: 'Add' }, 'read.context>inputs.upstream'),
      judgment('draft', { allowedTools: ['output'], goal: 'Write the email to send.' }),
    ],
  ],
  [
    'two sources joined by an aggregate',
    [
      search('a'),
      search('b'),
      call('all', 'llm_judgment', 'transform', { goal: 'Join' }, 'a.hits>inputs.a', 'b.hits>inputs.b'),
    ],
  ],
  [
    'a stream written by publishing',
    [search('a'), filter('a.hits'), finalize({ promoteToSeenStream: 'seen' })],
  ],
  ['a key read through the filter', [search('a'), filter('a.hits'), mark('filter.unseen')]],
  [
    'a document of a staged collection',
    [search('a'), stage('a.hits'), output('a.hits', { outputKey: 'bids' })],
  ],
  ['a guessed schema', [call('g', 'guessed'), filter('g.n', 'sku'), mark('g.anything', 'sku')]],
  ['an input that the dispatch fills', [call('s', 'source')]],
  ['a plain text that is no expression', [judgment('j', { successCriteria: ['C++ ('] })]],
  ['a draft', [judgment('j', { goal: 'Draft a note to post in Slack.' })]],
  [
    'a draft of what another step sends',
    [judgment('j', { actionType: 'draft', goal: 'Write the mail that asks Ann to send her receipts.' })],
  ],
  ['a denied delivery', [judgment('j', { goal: 'Summarise the email the customer wrote. Do not send it.' })]],
  ['two tools named', [judgment('j', { goal: 'Call web_search, then use fetch_web.' })]],
  ['a dependency listed twice', [judgment('a'), judgment('b', { dependsOn: ['a', 'a', 'gone'] })]],
])('nothing is wrong with %s', (_, steps) => expect(check(steps)).toEqual([]));

// Each row gives the code, a plan and a part of the message. A code has several rows when it has
// several causes: `forward_reference` covers a step that reads itself, where index 0 would have to
// be below 0, and one that reads a step that doesn't exist. In the `dag_cycle` row `b` and `c`
// wait for each other while `a` can be resolved, hence two steps and not three.
test.each<[string, PhysicalStep[], string]>([
  ['tool_unresolved', [call('s', 'mcp_c9_gmail_send')], 'tool "mcp_c9_gmail_send" which is not'],
  [
    'invalid_regex',
    [judgment('j', { successCriteria: [{ pattern: '/a(/i' }] })],
    '"/a(/i" that does not compile: Invalid',
  ],
  [
    'dag_cycle',
    [judgment('a'), judgment('b', { dependsOn: ['a', 'c'] }), judgment('c', { dependsOn: ['b'] })],
    '(2 steps unresolved)',
  ],
  ['forward_reference', [judgment('j', { inputSources: wires('j.a>b') })], 'at index 0 (must be < 0)'],
  ['forward_reference', [judgment('j', { inputSources: wires('x.a>b') })], 'unknown step "x"'],
  ['unsupported_action_type', [judgment('j', { actionType: 'loop' })], '"loop"'],
  ['side_effect_policy_violation', [call('s', 'pay')], 'financial side effect'],
  [
    'side_effect_policy_violation',
    [judgment('j', { toolName: 'output', actionType: 'delete' })],
    'destructive action',
  ],
  ['action_type_tool_mismatch', [call('s', 'gmail_search', 'create')], 'internal_write or external_write'],
  [
    'missing_staging',
    [search('a'), judgment('j', { inputSources: wires('a.hits>in') }), output('j.text')],
    'Step a fetches external records and reaches output_artifact (doc)',
  ],
  [
    'staging_collection_misalignment',
    [search('a'), finalize(), stage('a.hits'), call('q', 'query_records', 'query', { collection: 'rfps' })],
    'reads from "rfps"',
  ],
  [
    'fromfield_unreachable',
    [search('a'), judgment('j', { inputSources: wires('a.results>in') })],
    'Available fields: hits.',
  ],
  ['outputkey_judgment_no_staging', [judgment('j', { outputKey: 'bids' })], 'outputKey "bids"'],
  [
    'required_input_unwired',
    [call('f', 'filter_unseen', 'query', { stream: '', keyField: '' })],
    'upstream step output',
  ],
  [
    'raw_without_extractor',
    [
      call('page', 'fetch_web', 'read', { url: 'x' }),
      call('m', 'merge_records', 'transform', {}, 'page.a>source0', 'page.b>source1'),
    ],
    'Step m reads from raw-output step page',
  ],
  ['unbound_delivery_judgment', [judgment('j', { goal: 'Draft a note and send it.' })], 'Step j ("j")'],
  ['unbound_delivery_judgment', [judgment('j', { goal: 'Email the summary to Ann.' })], 'Step j ("j")'],
  [
    'judgment_with_imperative_goal',
    [judgment('j', { judgmentScope: 'Call gmail_search, and gmail_search again.' })],
    'names tool "gmail_search"',
  ],
  [
    'delivery_before_artifact',
    [mail('Point to the report in the workspace.'), judgment('doc', { toolName: 'output' })],
    'step doc appears later',
  ],
  [
    'finalize_after_consumer',
    [mail('Tell Ann.'), finalize()],
    'at position 1, but emit (finalize_records) runs later at position 2',
  ],
  [
    'missing_multi_source_merge',
    [search('a'), search('b'), call('one', 'llm_judgment', 'transform', { goal: 'Rank' }, 'a.hits>inputs.a')],
    '(a, b) but no merge_records',
  ],
  [
    'missing_multi_source_merge',
    [search('a'), search('b'), call('m', 'merge_records'), call('n', 'merge_records')],
    '2 merge_records steps (m, n)',
  ],
  ['unreachable_identity_field', [search('a'), mark('a.hits', 'sku')], 'keyField "sku"'],
  [
    'unreachable_identity_field',
    [call('q', 'query_records', 'query', { collection: 'bids' }), mark('q.records')],
    'keyField "url"',
  ],
  [
    'dedup_loop_open',
    [search('a'), filter('a.hits'), finalize({ promoteToSeenStream: 'other' })],
    'stream "seen"',
  ],
  [
    'dataflow_shape_mismatch',
    [search('a'), judgment('j', { toolName: 'fetch_web', inputSources: wires('a.hits>url') })],
    'hits:array from step a into input url:string',
  ],
])('%s is found (case %#)', (code, steps, message) => {
  // Matching against an array of one also fixes its length, so a second error fails the case just
  // as a missing one does.
  expect(check(steps)).toMatchObject([{ code, message: expect.stringContaining(message) }]);
});

test('a key field that the requirements declare is reachable', () => {
  // The same two steps give `unreachable_identity_field` in the table above. Here the declared
  // `sku` lets them pass, though no tool output has to list it.
  const context = contextOf([search('a'), mark('a.hits', 'sku')], { declaredFieldNames: new Set(['sku']) });
  expect(runInvariants(context)).toEqual([]);
});

test('errors come by check before step, under ids that never change', () => {
  // The bad action type is in the first step and the unknown tool in the second, yet the tool's
  // error comes first, which shows that the check decides the order. The count mismatch comes from
  // a logical plan with no steps against three physical ones. The id is spelled out so that a
  // change in how ids are derived fails the test.
  const steps = [judgment('a', { actionType: 'branch' }), call('b', 'gone'), mail('Tell Ann.')];
  expect(
    runInvariants(contextOf(steps, { logicalPlan: { steps: [] } }, { allowExternalSend: false })),
  ).toMatchObject([
    { code: 'step_count_mismatch' },
    { code: 'tool_unresolved', errorId: '2966f570d8485eb5cffc3879d9d51e5156a15c7b', overridable: false },
    { code: 'unsupported_action_type' },
    { policyReason: 'external_send_not_allowed', severity: 'likely_fail', overridable: true },
  ]);
});

test('wires that run in a circle end every search', () => {
  // The filter reads its own `unseen` as well as the hits of `a`, so a walk up the wires comes
  // back to where it started. Without a memory of the steps it has visited, such a walk would not
  // end.
  const circle = [
    search('a'),
    { ...filter('filter.unseen'), inputSources: wires('filter.unseen>items', 'a.hits>more') },
  ];
  // Only the presence of this code is asserted; what else the checks say about such a plan is left
  // open.
  expect(check(circle).map(({ code }) => code)).toContain('forward_reference');
});

// The dot inside `v1.2` must not end the sentence. A text of 300 characters is cut to 239 plus the
// ellipsis, 240 in all, and a blank one gets a fixed sentence.
test.each([
  [' Read v1.2 first. Then write. ', 'Read v1.2 first.'],
  ['x'.repeat(300), `${'x'.repeat(239)}…`],
  [' ', 'Apply judgment per the step instructions.'],
])('the scope of text %# is its first sentence', (text, scope) =>
  expect(deriveJudgmentScope(text)).toBe(scope),
);

describe('warnings', () => {
  test('name prose in a value, a goal that contradicts a value, and missing criteria', () => {
    // Five characters sixty times make 300, the length that the message quotes.
    const long = 'word '.repeat(60);
    // `since` and `Body` hold the same long text, but only `since` is expected in the warnings:
    // prose is normal in a body. The goal names the stream `old` while the input says `new`, which
    // is the contradiction.
    const step = judgment('j', {
      goal: `Use stream: 'old'`,
      staticInputs: { stream: 'new', since: long, Body: long },
    });
    const context = contextOf([step]);
    expect(
      runInvariantWarnings({ ...context, workSpec: { ...context.workSpec, successCriteria: [] } }),
    ).toMatchObject([
      { code: 'missing_criteria' },
      { code: 'prose_in_value_field', message: expect.stringContaining('staticInputs.since = 300') },
      { code: 'prose_value_contradiction', message: expect.stringContaining('stream "old"') },
    ]);
  });

  // Fields are keyed by the step that was seen to produce them. In the first row `b` was not
  // observed, so `record.title` can't be judged and only the template that names `a` is reported.
  // In the second both sources are known and neither has `title`, so the message joins their
  // fields. In the third `b` has it, and one source is enough.
  test.each([
    [{ a: ['url'] }, ['items[0] = "{{a.link}}", but step "a" was run and observed to produce {url}']],
    [
      { a: ['link'], b: ['url', 'link'] },
      ['fields.t = "{{record.title}}", but its upstream was run and observed to produce {link, url}'],
    ],
    [{ a: ['link'], b: ['title'] }, []],
    [{}, []],
  ])('judge templates only by what was observed: %o', (fields, messages) => {
    // Only the first of the three templates in `items` refers to a step; the other two must stay
    // out of the warnings. The message gives it as `{{a.link}}`, without the spaces and the
    // `steps.` prefix.
    const inputs = {
      items: ['{{ steps.a.link }} {{inputs.x}} {{derived:f}}'],
      fields: { t: '{{record.title}}' },
    };
    // Both searches are wired into `s`, so a `record` in its templates may come from either.
    const steps = [
      search('a'),
      search('b'),
      call('s', 'stage_record', 'create', inputs, 'a.hits>x', 'b.hits>y'),
    ];
    // An empty `messages` becomes an empty array, which demands that there be no warning at all.
    expect(runInvariantWarnings(contextOf(steps, { observations: observed(fields) }))).toMatchObject(
      messages.map((message) => ({ stepId: 's', message: expect.stringContaining(message) })),
    );
  });

  test('name each step with a guessed schema once', () => {
    // Both `g` steps share an id and a tool and must yield a single advisory, while the search
    // step must yield none.
    const context = contextOf([search('a'), call('g', 'guessed'), call('g', 'guessed')], { availableTools });
    expect(runMcpSchemaAdvisories(context)).toMatchObject([{ stepId: 'g', toolName: 'guessed' }]);
  });
});
