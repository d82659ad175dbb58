/*
 * Runs small hand-written plans through compileInContext and checks the steps, wires, approvals
 * and questions that come out. Each test goes through `compile`, which fixes the archetype and
 * lets a case vary the operations, the requirements and the tools. An operation is written as its
 * id, then `<` and its prerequisites; `outline` gives back a line for each step with its id, its
 * tool or a dash, and its wires. Plans that bind are judged by their steps, the others by the
 * questions asked in place of a physical plan.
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
import type { CatalogTool } from '../context/toolCatalog.ts';

/**
 * The only curated tool stands first and is the expected one in no test, so a choice by tier or by
 * list order alone would already fail the first test.
 */
const SENDERS = [
  offered('q', 'send_invoice', {}, { curationTier: 'curated' }),
  offered('s', 'slack_post_message'),
  offered('g', 'gmail_send'),
];

const compile = (operations: SemanticOperation[], requirements = {}, tools: CatalogTool[] = SENDERS) =>
  compileInContext(
    semanticPlan('single_call_delivery', operations),
    requirementsWith(requirements),
    [],
    workspaceWith(tools),
  );

const MESSAGE = [
  op('text', 'draft_message', { goal: 'Send a reminder.' }),
  op('send<text', 'send_message', { goal: 'Email it to them.' }),
];

test('each step reads its own prerequisites, past those that hand nothing on', () => {
  const result = compile([
    op('a', 'read_artifact'),
    op('b', 'fetch_records'),
    op('join<a,b', 'aggregate'),
    op('one<join', 'draft_message'),
    op('two<join', 'draft_message'),
    op('check<one', 'verify'),
    op('send<check', 'send_message'),
    op('edit', 'edit_artifact'),
  ]);
  // The verify step names no output, so `send` looks behind `check` and finds one.draft. `edit`
  // declares no prerequisite and takes the latest step before it that has an output, two.draft. Of
  // the two wires into `join` the first goes to inputs.upstream, the second to an input named
  // after its step.
  expect(outline(result)).toEqual([
    'a -',
    'b fetch_web',
    'join llm_judgment a.context>inputs.upstream b.context>inputs.b',
    'one -',
    'two -',
    'check -',
    'send mcp_g_gmail_send one.draft>body',
    'edit - two.draft>target',
  ]);
  expect(result).toMatchObject({ status: 'compiled', errors: [] });
});

test('a to-do comes of the text and waits for the yes before it', () => {
  const operations = [
    op('read', 'fetch_records'),
    op('text<read', 'draft_message'),
    op('ask<text', 'ask_approval'),
    op('todo<ask', 'create_todo'),
  ];
  const result = compile(operations, { output: DOCUMENT });
  // The approval becomes no step, so the to-do looks behind `ask` and is wired to the draft of
  // `text`.
  expect(outline(result).at(-1)).toBe('todo output text.draft>draft');
  expect(stepOf(result, 'todo')).toMatchObject({ approvalRequired: true, staticInputs: { kind: 'todo' } });
});

test.each<[string | undefined, string[], string, boolean]>([
  ['ada@example.org', [], 'ada@example.org', false],
  ['bob@example.org', ['email'], 'bob@example.org', true],
  ['id-alexAddress', ['alexAddress'], '{{ inputs.alexAddress }}', true],
  ['{{inputs.x}}', [], '{{inputs.x}}', true],
  [undefined, ['topic', 'recipientEmail'], '{{ inputs.recipientEmail }}', true],
  [undefined, ['photo', 'sendTo'], '{{ inputs.sendTo }}', true],
])('target %s with the inputs %j goes to %s, with approval: %s', (target, names, to, approvalRequired) => {
  const inputs = names.map((name) => ({
    id: `id-${name}`,
    name,
    label: 'What to use',
    type: 'text',
    required: true,
  }));
  const result = compile(MESSAGE, {
    inputs,
    output: { shape: 'email', destination: { kind: 'email', target } },
  });
  expect(stepOf(result, 'send')).toMatchObject({ staticInputs: { to }, approvalRequired });
});

test('a message takes its recipient and its other arguments from the plan, wherever the result goes', () => {
  const toolArgs = { recipient: 'ada@example.org', subject: 'Open invoices' };
  // A feed has no address to offer, so `to` can come only from the argument that the plan calls
  // recipient.
  const result = compile([MESSAGE[0]!, { ...MESSAGE[1]!, toolArgs }], {
    output: { shape: 'records', destination: { kind: 'feed' } },
  });
  expect(stepOf(result, 'send')).toMatchObject({
    title: 'send',
    goal: 'Email it to them.',
    staticInputs: { to: 'ada@example.org', subject: 'Open invoices' },
    approvalRequired: false,
  });
});

const TWO_MAILBOXES = [
  offered('home', 'gmail_send'),
  offered('work', 'gmail_send'),
  offered('work', 'gmail_search', { query: 'string', 'maxResults?': 'number' }),
];

// Each row is a list of arguments, hence the extra brackets: inferredTools is empty in the first
// case and holds gmail_send in the second. That pin settles nothing, as both mailboxes offer the
// tool. Only `work` offers gmail_search, and this decides the send.
test.each([[[]], [['gmail_send']]])(
  'of two mailboxes the one writes that the plan reads (pinned: %j)',
  (inferredTools) => {
    const find = op('find', 'search_records', {
      query: 'is:unread',
      toolArgs: { maxResults: 5 },
      inferredTools: ['gmail_search'],
    });
    const send = op('send<find', 'send_message', { inferredTools, toolArgs: { to: 'bob@example.org' } });
    const result = compile([find, send], {}, TWO_MAILBOXES);
    expect(outline(result)).toEqual([
      'find mcp_work_gmail_search',
      'send mcp_work_gmail_send find.context>body',
    ]);
    expect(stepOf(result, 'find')?.staticInputs).toEqual({ query: 'is:unread', maxResults: 5 });
  },
);

const purchase = offered('q', 'create_purchase', {}, { sideEffects: 'financial' });
const inbox = offered('g', 'gmail_search', { query: 'string' });
const feed = { output: { shape: 'records', destination: { kind: 'feed' } } };

// The last column is just a part of the expected prompt. In the last row no step reads a mailbox
// that could settle the choice, so the question names both tools in full.
test.each<[string, SemanticOperation[], object, CatalogTool[], string]>([
  [
    'an entry in the books',
    [op('post', 'write_artifact', { inferredTools: ['create_purchase'] })],
    feed,
    [purchase],
    'a room with their accounting service',
  ],
  [
    'a tool that no step takes',
    [op('text', 'draft_message', { inferredTools: ['gmail_send'] })],
    feed,
    SENDERS,
    'insists on "gmail_send"',
  ],
  [
    'an argument that the tool does not know',
    [
      op('a', 'search_records', { inferredTools: ['gmail_search'], toolArgs: { folder: 'x' } }),
      op('b<a', 'write_artifact'),
    ],
    feed,
    [inbox],
    'mcp_g_gmail_search takes query',
  ],
  ['a message to nobody', MESSAGE, feed, SENDERS, 'does not say whom it writes to'],
  [
    'a message to a placeholder',
    MESSAGE,
    { output: { shape: 'email', destination: { kind: 'email', target: 'the bookkeeper' } } },
    SENDERS,
    'writes to "the bookkeeper", which is no address',
  ],
  ['a result that nothing sends', [op('list', 'write_artifact')], {}, SENDERS, 'no operation sends it'],
  [
    'one of two mailboxes',
    [op('send', 'send_message', { toolArgs: { to: 'bob@example.org' } })],
    {},
    TWO_MAILBOXES,
    '"mcp_home_gmail_send" for home, "mcp_work_gmail_send" for work',
  ],
])('the planner is told why the steps would not have %s', (_, operations, requirements, tools, words) => {
  const result = compile(operations, requirements, tools);
  // toMatchObject compares the length of arrays too, so a second question would fail the case.
  expect(result).toMatchObject({ status: 'needs_input', questions: [{ audience: 'planner' }] });
  expect(result.questions[0]?.prompt).toContain(words);
  expect(result.physicalPlan).toBeUndefined();
});

test('a send takes the tool of its channel; when there is none, the owner is asked', () => {
  const output = { shape: 'slack_message', destination: { kind: 'slack', target: '#bids' } };
  expect(stepOf(compile(MESSAGE, { output }), 'send')?.toolName).toBe('mcp_s_slack_post_message');
  // The slice leaves out gmail_send. The Slack tool that remains must not stand in for it.
  expect(compile(MESSAGE, {}, SENDERS.slice(0, 2)).questions).toEqual([
    expect.objectContaining({ prompt: expect.stringContaining('Nothing that is connected sends by email') }),
  ]);
});

// With 'send<ask' the message waits for the approval by name. With 'send' nothing waits for it, so
// it guards every later act. Both give the same steps, and `doc`, which comes before the approval,
// stays free.
test.each(['send<ask', 'send'])('an approval holds even a message to the owner (%s)', (send) => {
  const result = compile([
    op('doc', 'draft_artifact'),
    op('ask<doc', 'ask_approval'),
    op(send, 'send_message'),
  ]);
  expect(result.physicalPlan?.steps.map(({ id, approvalRequired }) => [id, approvalRequired])).toEqual([
    ['doc', false],
    ['send', true],
  ]);
});

test('what the binder would drop is asked about', () => {
  const { status, questions } = compile([op('new', 'filter_unseen'), op('ask', 'ask_approval')]);
  expect(status).toBe('needs_input');
  // filter_unseen points to another archetype, `ask` has no act after it to guard, and neither
  // operation is one that the contract requires. The number and the order of the questions are
  // checked as well.
  expect(questions).toMatchObject([
    { id: 'archetype_fit', prompt: expect.stringContaining('Should this be a record_pipeline instead') },
    { id: 'unbindable_operations', prompt: expect.stringContaining('"ask_approval" (ask)') },
    { id: 'missing_required_operation' },
  ]);
});
