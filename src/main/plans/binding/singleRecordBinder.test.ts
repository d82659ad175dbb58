import { expect, test } from 'vitest';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import {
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

test.each<[string | undefined, string[], string, boolean]>([
  ['ada@example.org', [], 'ada@example.org', false],
  ['bob@example.org', ['email'], 'bob@example.org', true],
  ['id-alexAddress', ['alexAddress'], '{{ inputs.alexAddress }}', true],
  ['{{inputs.x}}', [], '{{inputs.x}}', true],
  [undefined, ['topic', 'recipientEmail'], '{{ inputs.recipientEmail }}', true],
  [undefined, ['photo', 'sendTo'], '{{ inputs.sendTo }}', true],
  [undefined, ['photo', 'topic'], 'the configured recipient', true],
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

test('a search keeps what the plan says to look for', () => {
  const inputs = { query: 'string', 'maxResults?': 'number' };
  const search = op('find', 'search_records', {
    query: 'is:unread',
    toolArgs: { maxResults: 5, folder: 'x' },
    inferredTools: ['gmail_search'],
  });
  const result = compile([search, op('list<find', 'write_artifact')], {}, [
    offered('g', 'gmail_search', inputs),
  ]);
  expect(stepOf(result, 'find')?.staticInputs).toEqual({ query: 'is:unread', maxResults: 5 });
});

test('a send takes the tool of its channel; without one it promises nothing, and says so', () => {
  const output = { shape: 'slack_message', destination: { kind: 'slack', target: '#bids' } };
  expect(stepOf(compile(MESSAGE, { output }), 'send')?.toolName).toBe('mcp_s_slack_post_message');
  const unbound = compile(MESSAGE, {}, SENDERS.slice(0, 2));
  expect(unbound.errors).toEqual([]);
  expect(unbound.physicalPlan?.steps.map(({ goal, allowedTools }) => [goal, allowedTools])).toEqual([
    ['Prepare a reminder.', undefined],
    ['Prepare it to them.', undefined],
  ]);
  expect(unbound.decisions).toContainEqual(
    expect.objectContaining({
      silent: false,
      detail: expect.stringContaining('nothing connected sends by email'),
    }),
  );
});

test('a step that only drafts is never allowed the sender that its operation names', () => {
  const result = compile([op('text', 'draft_message', { inferredTools: ['get_entity', 'gmail_send'] })]);
  expect(stepOf(result, 'text')?.allowedTools).toEqual(['get_entity']);
});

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
  expect(questions).toMatchObject([
    { id: 'archetype_fit', prompt: expect.stringContaining('Should this be a record_pipeline instead') },
    { id: 'unbindable_operations', prompt: expect.stringContaining('"ask_approval" (ask)') },
    { id: 'missing_required_operation' },
  ]);
});
