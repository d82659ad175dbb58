/*
 * Compiles small semantic plans as a whole and checks the physical steps, the questions or the
 * fixed inputs that come out. Operations are written in short form: `keep<a,b` is an operation
 * `keep` that depends on `a` and `b`. `outline` gives one line for each step, with its id, its
 * tool or a dash, and its wires as `step.field>input`. Most cases differ in whether binding is
 * strict, since that decides between a plan that helps itself and a question to the planner.
 */
import { expect, test } from 'vitest';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import {
  DOCUMENT,
  offered,
  op,
  outline,
  requirementsWith,
  semanticPlan,
  stepOf,
  workspaceWith,
} from '../compile.fixture.ts';
import { compileInContext } from '../compileSemanticPlan.ts';
import { plannedOutcomeOf } from '../plannedOutcome.ts';
import { observed } from '../plans.fixture.ts';
import type { CompileContext } from './binder.ts';
import { alignCollectionMentions, applyPluralRules } from './collection.ts';

/**
 * The optional `query` of `search_rfps` and its output schema matter below: one case leaves the
 * query out, another ranks its records together with web hits.
 */
const TOOLS = [
  offered('g', 'gmail_send', { to: 'string', body: 'string' }),
  offered('r', 'search_rfps', { 'query?': 'string' }, { outputSchemaRef: 'RfpRecord' }),
];

/**
 * Without a send the plan has to end in a document, so the output is set to match. The case's own
 * `requirements` are spread last and can replace that.
 */
const compile = (operations: SemanticOperation[], requirements = {}, context: Partial<CompileContext> = {}) =>
  compileInContext(
    semanticPlan('record_pipeline', operations),
    requirementsWith({
      ...(!operations.some(({ type }) => type === 'send_message') && { output: DOCUMENT }),
      ...requirements,
    }),
    [],
    workspaceWith(TOOLS, context),
  );

const search = (text: string) => op(text, 'search_records');
/**
 * Serves three tests: merged when not strict, a question when strict, and without its last
 * operation as the start of a plan with an approval.
 */
const TWO_SOURCES = [
  search('a'),
  search('b'),
  op('new<a,b', 'filter_unseen', { onEmpty: 'skip_downstream' }),
  op('keep<new', 'stage_records'),
  op('text<keep', 'draft_message'),
  op('send<text', 'send_message'),
];

// The lines are compared in plan order, so a case also fixes the sequence of the steps. For two
// sources, merge_bids takes a.hits as source0 and b.hits as source1, the filter reads the merged
// results, and marking as seen comes after the send.
test.each<[string, SemanticOperation[], boolean, string[]]>([
  [
    'two sources are merged when binding is not strict',
    TWO_SOURCES,
    false,
    [
      'a web_search',
      'b web_search',
      'merge_bids merge_records a.hits>source0 b.hits>source1',
      'new filter_unseen merge_bids.results>items',
      'keep stage_record new.unseen>results',
      'text llm_judgment new.unseen>inputs.new',
      'send mcp_g_gmail_send text.results>body',
      'mark_bids_seen mark_seen new.unseen>items',
    ],
  ],
  [
    'a plan that keeps no records gets no steps for a collection',
    [search('a'), op('doc<a', 'draft_artifact'), op('send<doc', 'send_message')],
    true,
    ['a web_search', 'doc - a.hits>records', 'send mcp_g_gmail_send doc.draft>body'],
  ],
  [
    'nor does one that only remembers them',
    [
      search('a'),
      op('new<a', 'filter_unseen'),
      op('doc<new', 'write_artifact'),
      op('send<doc', 'send_message'),
    ],
    true,
    [
      'a web_search',
      'new filter_unseen a.hits>items',
      'doc - new.unseen>records',
      'send mcp_g_gmail_send doc.draft>body',
      'mark_bids_seen mark_seen new.unseen>items',
    ],
  ],
  [
    'a draft of collected records is saved',
    [
      search('a'),
      op('keep<a', 'stage_records'),
      op('doc<keep', 'draft_artifact'),
      op('send<doc', 'send_message'),
    ],
    true,
    [
      'a web_search',
      'keep stage_record a.hits>results',
      'doc llm_judgment a.hits>inputs.a',
      'query_bids query_records',
      'doc__save output query_bids.records>records doc.results>draft',
      'send mcp_g_gmail_send doc__save.id>artifactId doc.results>body',
    ],
  ],
  [
    'operations out of order, publishing last, and an id that the binder would use',
    [
      op('doc<query_bids', 'write_artifact'),
      op('query_bids<a', 'stage_records'),
      search('a'),
      op('emit<query_bids', 'emit_records'),
    ],
    true,
    [
      'a web_search',
      'query_bids stage_record a.hits>results',
      'emit finalize_records',
      'query_bids_2 query_records',
      'doc output query_bids_2.records>records',
    ],
  ],
  [
    'a list and what was made of it are no two sources',
    [
      search('a'),
      op('read<a', 'fetch_records'),
      op('keep<a,read', 'stage_records'),
      op('send<keep', 'send_message'),
    ],
    true,
    [
      'a web_search',
      'read fetch_web a.hits>items',
      'keep stage_record read.results>results',
      'query_bids query_records',
      'send mcp_g_gmail_send query_bids.records>records',
    ],
  ],
  [
    'a to-do takes the records and what was drafted for them',
    [
      search('a'),
      op('new<a', 'filter_unseen'),
      op('text<new', 'draft_message'),
      op('todo<text', 'create_todo'),
    ],
    true,
    [
      'a web_search',
      'new filter_unseen a.hits>items',
      'text llm_judgment new.unseen>inputs.new',
      'todo output new.unseen>records text.results>draft',
      'mark_bids_seen mark_seen new.unseen>items',
    ],
  ],
  [
    'a removed producer leaves no wire',
    [op('keep<gone', 'stage_records'), op('emit<keep', 'emit_records')],
    true,
    ['keep stage_record', 'emit finalize_records'],
  ],
])('%s', (_, operations, strict, steps) => {
  const result = compile(operations, {}, { strict });
  // The comparison is exact: an additional step, a missing wire or another order fails the case.
  expect(outline(result)).toEqual(steps);
  expect(result).toMatchObject({ status: 'compiled', errors: [] });
});

test('a watcher says what it compares, and hands on the earlier values', () => {
  // The filter stands before the staging, which is what lets the staged fields include `before`.
  const operations = [
    search('a'),
    op('new<a', 'filter_unseen'),
    op('keep<new', 'stage_records'),
    op('text<keep', 'draft_message'),
    op('send<text', 'send_message'),
  ];
  // Only the entity varies between the calls; `name` is both the one declared field and the
  // identity.
  const watch = (entity: object) =>
    compileInContext(
      semanticPlan('monitoring_watcher', operations),
      requirementsWith({
        entity: {
          type: 'product',
          identityHint: 'name',
          fieldShape: [{ name: 'name', type: 'string' }],
          ...entity,
        },
      }),
      [],
      workspaceWith(TOOLS),
    );
  // A missing `changesIn` is an open question, while an empty list is an answer: nothing is
  // compared and the plan compiles.
  expect(watch({})).toMatchObject({ status: 'needs_input', questions: [{ id: 'watched_fields' }] });
  expect(stepOf(watch({ changesIn: [] }), 'new')?.staticInputs).not.toHaveProperty('changesIn');
  // `price` is not among the declared fields, so this also shows that a watched field is added to
  // what is staged. The filter gets it together with the key field `name`.
  const plan = watch({ changesIn: ['price'] });
  expect(plan).toMatchObject({ status: 'compiled', errors: [] });
  expect(stepOf(plan, 'new')?.staticInputs).toMatchObject({ keyField: 'name', changesIn: ['price'] });
  expect(stepOf(plan, 'keep')?.staticInputs).toMatchObject({
    fields: { name: '{{record.name}}', price: '{{record.price}}', before: '{{record.before}}' },
  });
});

// In the second case b waits for a but does not read its hits, so `keep` has two independent
// sources. The approval case is the one that is not strict: other operations could be dropped
// there, an approval may not.
test.each<[string, SemanticOperation[], boolean, string]>([
  ['sources that nothing joins', TWO_SOURCES, true, 'fanin_aggregator_missing'],
  [
    'a search that only waits for another',
    [search('a'), search('b<a'), op('keep<a,b', 'stage_records')],
    true,
    'fanin_aggregator_missing',
  ],
  ['an edit', [search('a'), op('edit<a', 'edit_artifact')], true, 'unbindable_op'],
  [
    'an approval without a target, even when not strict',
    [
      search('a'),
      op('new<a', 'filter_unseen'),
      op('ask<new', 'ask_approval'),
      op('send<ask', 'send_message'),
    ],
    false,
    'unbindable_op',
  ],
])('the planner is asked about %s, and there is no partial plan', (_, operations, strict, id) => {
  const result = compile(operations, {}, { strict });
  expect(result).toMatchObject({ status: 'needs_input', questions: [{ id, audience: 'planner' }] });
  // A question to the planner withholds the whole plan, even the steps that could be bound.
  expect(result.physicalPlan).toBeUndefined();
});

test('records are marked only after the send, which a quiet run skips and an approval holds', () => {
  // With a target the approval gets bound, and shows up as a property of the send step. The same
  // operation without one is the unbindable case above.
  const gate = op('ask<text', 'ask_approval', { approvalTarget: 'send' });
  // The last operation of the shared plan is swapped for a send that depends on the approval, so
  // the text reaches it through `ask`.
  const result = compile(
    [...TWO_SOURCES.slice(0, -1), gate, op('send<ask', 'send_message')],
    {},
    { strict: false },
  );
  // The pattern is anchored at the start, so the skip condition has to come before anything else
  // in the scope, and it has to name the filter and the collection.
  expect(stepOf(result, 'send')).toMatchObject({
    approvalRequired: true,
    humanApproval: { operationId: 'ask' },
    judgmentScope: expect.stringMatching(/^SKIP CONDITION.*"new".*"No new bids this run\."/),
  });
  // The step needs `new` for its items and `send` for its order. Marked any earlier, records would
  // count as seen although their message had not gone out.
  expect(stepOf(result, 'mark_bids_seen')).toMatchObject({
    goal: expect.stringMatching(/^Only after the message was sent/),
    dependsOn: ['new', 'send'],
    staticInputs: { stream: 'weekly-bids:bid', keyField: 'url' },
  });
});

test('a run owes its to-dos, each once for a record that only comes once', () => {
  const toolArgs = { priority: 'high' };
  const once = compile([
    search('a'),
    op('new<a', 'filter_unseen'),
    op('todo<new', 'create_todo', { toolArgs }),
  ]);
  // Behind the filter the to-do is tied to its record by the identity field, here `url`.
  expect(stepOf(once, 'todo')?.staticInputs).toEqual({ kind: 'todo', about: '{{record.url}}', ...toolArgs });
  expect(plannedOutcomeOf(once.physicalPlan?.steps ?? [])).toMatchObject({ requiredOutputStepIds: ['todo'] });
  // Without a filter the same record may come up in each run, so the to-do has no `about`.
  const weekly = compile([search('a'), op('todo<a', 'create_todo', { toolArgs })]);
  expect(stepOf(weekly, 'todo')?.staticInputs).toEqual({ kind: 'todo', ...toolArgs });
  // An argument that a to-do does not take leads to a question that lists the accepted ones.
  const unknown = compile([search('a'), op('todo<a', 'create_todo', { toolArgs: { remindOn: 'Friday' } })]);
  expect(unknown.questions).toMatchObject([{ prompt: expect.stringContaining('A to-do takes title, ') }]);
});

// The filter comes after the staging here, so the collection holds more than the new records, and
// the draft has to take those by wire.
test('a judgment behind a filter does not read the collection, which still holds what was seen', () => {
  const result = compile([
    search('a'),
    op('keep<a', 'stage_records'),
    op('new<keep', 'filter_unseen'),
    op('text<new', 'draft_message'),
  ]);
  expect(stepOf(result, 'text')?.staticInputs).not.toHaveProperty('collection');
});

test('staged fields are templates by their source, with the identity last', () => {
  // One field for each source: the first has none given and is read from the record, a derived one
  // becomes a `derived:` template, and a static one takes its example as a literal value.
  const fieldShape = [
    { name: 'title', type: 'string' },
    { name: 'score', type: 'number', source: 'derived' },
    { name: 'origin', type: 'string', source: 'static', examples: ['web'] },
  ];
  const result = compile([search('a'), op('keep<a', 'stage_records')], {
    entity: { type: 'bid', fieldShape },
  });
  // Compared as JSON text because the order of the keys counts, which an object comparison would
  // ignore. `url` is not declared and is added at the end as the identity.
  expect(JSON.stringify(stepOf(result, 'keep')?.staticInputs?.fields)).toBe(
    '{"title":"{{record.title}}","score":"{{derived:score}}","origin":"web","url":"{{record.url}}"}',
  );
});

// A blank query falls back to the goal, "Do a.", but is left out for `search_rfps`, where it is
// optional. A query in `toolArgs` wins over the operation's own. The site narrows a search to its
// host, while a fetch gets the full address.
test.each<[Partial<SemanticOperation>, object]>([
  [{ query: ' ' }, { query: 'Do a.' }],
  [{ query: ' ', inferredTools: ['search_rfps'] }, {}],
  [
    { query: 'x', toolArgs: { query: 'y', topic: 'news' } },
    { query: 'y', topic: 'news' },
  ],
  [
    { sourceRefs: ['site'], query: 'x' },
    { query: 'x', include_domains: ['city.example'] },
  ],
  [{ sourceRefs: ['site'], type: 'fetch_records' }, { url: 'https://city.example/bids' }],
])('a source with %j is called with %j', (rest, inputs) => {
  const sources = [{ id: 'site', label: 'City', kind: 'web_source', url: 'https://city.example/bids' }];
  const step = stepOf(compile([op('a', 'search_records', rest)], { sources }), 'a');
  // The step type is checked too, since a fetch without a feed should be one plain tool call and
  // not a step that goes through records.
  expect([step?.stepType, step?.staticInputs]).toEqual(['tool_call', inputs]);
});

// The two rows differ only in `url`. Hits seen without it pass through an added normalize step
// before the ranking, and hits that have it are wired in directly.
test.each([
  [['title', 'sourceId', 'externalId'], 'web__normalize.results>inputs.web__normalize'],
  [['title', 'sourceId', 'externalId', 'url'], 'web.hits>inputs.web'],
])('hits seen to have %j reach the ranking as %s', (fields, wire) => {
  // The observed fields are given for `web` alone; the records of `api` come from a tool that
  // declares the entity's own schema and go to the ranking as they are.
  const result = compile(
    [
      op('api', 'search_records', { inferredTools: ['search_rfps'] }),
      op('web', 'search_records', { inferredTools: ['web_search'] }),
      op('rank<api,web', 'rank_records'),
    ],
    { entity: { type: 'bid', schemaRef: 'RfpRecord' } },
    { observations: observed({ web: fields }) },
  );
  // Only the last line is compared, because the number of steps before it depends on whether a
  // normalize step was added.
  expect(outline(result).at(-1)).toBe(`rank llm_judgment api.results>inputs.api ${wire}`);
  expect(result.errors).toEqual([]);
});

test('collections get plural names, and texts the name of the real one', () => {
  // Covers the y after a consonant and after a vowel, an ending that takes "es", and an irregular
  // word that keeps its capital.
  expect(['category', 'day', 'match', 'Person'].map(applyPluralRules)).toEqual([
    'categories',
    'days',
    'matches',
    'People',
  ]);
  const text =
    'Call stage_record collection "new_rfps"; the `all_rfps` collection, the "Summer" collection, the whole collection.';
  // Names written as identifiers beside the word collection are replaced, while a quoted title
  // such as "Summer" and the plain phrase "the whole collection" stay. The callback tells which
  // words are tool names, so `stage_record` is left alone.
  expect(alignCollectionMentions(text, 'bids', (name) => name === 'stage_record')).toBe(
    'Call stage_record collection "bids"; the `bids` collection, the "Summer" collection, the whole collection.',
  );
});

// The ranking's output becomes the input of the staging, whose templates read `record.title`. If
// the schema used other names, those templates would find nothing.
test('a judgment gives records back under the names by which later steps read them', () => {
  const entity = {
    type: 'bid',
    identityHint: 'url',
    fieldShape: [
      { name: 'title', type: 'string' },
      { name: 'reply', type: 'string', source: 'derived', required: true },
    ],
  };
  const result = compile([search('a'), op('judge<a', 'rank_records'), op('keep<judge', 'stage_records')], {
    entity,
  });
  expect(stepOf(result, 'keep')?.staticInputs?.fields).toMatchObject({ title: '{{record.title}}' });
  // `url` is required as the identity by which records are told apart, and `reply` because its
  // field says so; `title` is listed but may be missing.
  expect(stepOf(result, 'judge')?.staticInputs?.outputSchema).toMatchObject({
    items: { properties: { url: {}, title: {}, reply: {} }, required: ['url', 'reply'] },
  });
});
