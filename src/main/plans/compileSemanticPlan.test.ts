/*
 * Runs whole compiles against a small made-up workspace and checks what comes out: status, errors,
 * questions, saved answers, the plan's hash and the text of its steps. No workspace state is read,
 * because the context is handed in through `compileInContext`. Most cases use a plan whose output
 * is a document, which keeps questions about recipients out of the results. The expansion of date
 * and workspace placeholders is tested on a hand-made plan, without a compile.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FieldMapping } from '#shared/schemas/semanticCompileResult.ts';
import { expandPhysicalPlanTemplates } from './assembly/staticPlaceholders.ts';
import {
  DOCUMENT,
  offered,
  op,
  requirementsWith,
  semanticPlan,
  stepOf,
  workspaceWith,
} from './compile.fixture.ts';
import { compileInContext } from './compileSemanticPlan.ts';
import { judgment, planOf } from './plans.fixture.ts';

/**
 * Without a step id the answer holds for the tool's field in whichever step calls it; with one,
 * for that step.
 */
const answer = (value: string, stepId?: string): FieldMapping => ({
  toolName: 'mcp_s_search_messages',
  field: 'channel',
  value,
  answeredAt: '2026-01-01T00:00:00.000Z',
  ...(stepId && { stepId }),
});

/**
 * Two searches share one tool: "a" lacks its channel and "b" has a fixed one, so a single compile
 * shows both what is filled in and what is left alone. `policy` says who has to supply the
 * channel.
 */
function searchChannels(policy: 'user' | 'upstream', mappings: FieldMapping[]) {
  const inputs = { query: 'string', channel: 'string' };
  const tool = offered('s', 'search_messages', inputs, { requiredInputSources: { channel: policy } });
  const pinned = { inferredTools: ['search_messages'] };
  const plan = semanticPlan('record_pipeline', [
    op('a', 'search_records', pinned),
    op('b', 'search_records', { ...pinned, toolArgs: { channel: '#fixed' } }),
    op('join<a,b', 'aggregate'),
  ]);
  return compileInContext(plan, requirementsWith({ output: DOCUMENT }), mappings, workspaceWith([tool]));
}

test("an input that is the owner's is asked for until this step has an answer; any other blocks", () => {
  // The answer belongs to "b", so "a" still lacks a channel. The missing input appears as a
  // question and no longer as an error.
  expect(searchChannels('user', [answer('#other', 'b')])).toMatchObject({
    status: 'needs_input',
    errors: [],
    questions: [
      {
        prompt: 'mcp_s_search_messages requires "channel" but no value was provided. What should be used?',
        target: { operationId: 'a', field: 'channel' },
      },
    ],
  });
  // The same gap, but an earlier step should have filled it. The owner cannot answer that, so the
  // error stays and blocks.
  expect(searchChannels('upstream', [])).toMatchObject({
    status: 'blocked',
    errors: [{ code: 'required_input_unwired' }],
    questions: [],
  });
});

// Of two general answers the later one wins. An answer for the step itself wins over a general
// one, even though the general one comes later in the list.
test.each([
  [[answer('#old'), answer('#all')], '#all'],
  [[answer('#mine', 'a'), answer('#all')], '#mine'],
])('saved answers reach the call, and fill only what is missing', (mappings, channel) => {
  const result = searchChannels('user', mappings);
  expect(result).toMatchObject({ status: 'compiled', fieldMappings: mappings });
  // "b" keeps "#fixed" in both rows: a general answer does not overwrite an argument that the plan
  // has set.
  expect(['a', 'b'].map((id) => stepOf(result, id)?.staticInputs?.channel)).toEqual([channel, '#fixed']);
});

const draft = op('a', 'draft_artifact');
const compile = (...plan: Parameters<typeof semanticPlan>) =>
  compileInContext(semanticPlan(...plan), requirementsWith({ output: DOCUMENT }), [], workspaceWith());

// The rows fail at different stages: no binder for the archetype, no steps after binding, two
// operations with the id "a", and two that wait for each other. The circle is tried under both a
// record and a document archetype because these use different binders.
test.each<[...Parameters<typeof semanticPlan>, string]>([
  ['custom', [draft], 'Archetype "custom" is not yet supported'],
  ['record_pipeline', [], 'no step to run'],
  ['document_update', [draft, draft], 'must be unique'],
  ['record_pipeline', [op('a<b', 'aggregate'), op('b<a', 'aggregate')], 'must resolve to an earlier step'],
  ['document_update', [op('a<b', 'draft_artifact'), op('b<a', 'verify')], 'must resolve to an earlier step'],
])('a %s plan that cannot run is blocked', (archetype, operations, message) => {
  const { status, errors } = compile(archetype, operations);
  expect([status, errors[0]?.message]).toEqual(['blocked', expect.stringContaining(message)]);
});

test('the hash follows what the plan says, however its members are ordered', () => {
  const { goal, ...rest } = draft;
  // `same` has `goal` moved to the front and a member that is explicitly undefined. Neither
  // changes what the plan says, so its hash must equal the first one.
  const [first, same, other] = [draft, { goal, ...rest, query: undefined }, { ...draft, goal: 'Other.' }].map(
    (operation) => compile('document_update', [operation]).physicalPlan,
  );
  expect(same?.compiledFromHash).toBe(first?.compiledFromHash);
  // The id is new with each compile, so it cannot serve to recognise an unchanged plan; the hash
  // can.
  expect(same?.id).not.toBe(first?.id);
  expect(other?.compiledFromHash).not.toBe(first?.compiledFromHash);
});

test('an archetype that the plan does not look like is noted, and compiled all the same', () => {
  const { status, decisions } = compile('document_update', [draft]);
  expect([status, decisions[0]?.detail]).toEqual([
    'compiled',
    'planner declared "document_update"; signals score "single_call_delivery" higher (high confidence; drafts one result; has at most one source). Scores: single_call_delivery=5.',
  ]);
});

// In "{{date:iso}}" the inner braces are expanded and the outer pair stays. 2025-03-09 is a
// Sunday, so its week began on Monday the 3rd; a Monday is its own start. "$&" has a meaning in
// replacement strings and must come out literally. "{constructor}" is a name that plain objects
// inherit, and must not be found as a placeholder.
test.each([
  ['{date:long} {{date:iso}}', '2025-03-07', 'March 7, 2025 {2025-03-07}'],
  ['{week_of_monday}', '2025-03-09', '2025-03-03'],
  ['{week_of_monday}', '2025-03-03', '2025-03-03'],
  ['{runId} {workspace.name}', '2025-03-03', '{{runtime.runId}} $& Co'],
  ['{user.email} {constructor} { date:iso }', '2025-03-03', undefined],
])("%s in the owner's evening of %s becomes %s", (text, day, expanded) => {
  // 23:59 in New York is already the next day in UTC. Counted in UTC, the evening of Sunday the
  // 9th would be Monday the 10th and give the wrong week.
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  // The text stands in the goal, in a key of the inputs and in an object within an array, so
  // expansion has to reach all three and leave the number 1 alone.
  const planWith = (goal: string) =>
    planOf([judgment('a', { goal, staticInputs: { [text]: [{ goal }, 1] } })]);
  const plan = planWith(text);
  const result = expandPhysicalPlanTemplates(plan, {
    now: new Date(`${day}T23:59:00`),
    workspaceName: '$& Co',
  });
  // With nothing to expand, the very same plan object must come back, hence `toBe`.
  if (expanded) expect(result).toEqual(planWith(expanded));
  else expect(result).toBe(plan);
});

test("an operation's own conditions and title stand in its step", () => {
  const list = op('list', 'write_artifact', { title: 'List them', constraints: ['Leave out newsletters'] });
  expect(stepOf(compile('single_call_delivery', [list]), 'list')).toMatchObject({
    title: 'List them',
    goal: 'Do list.\n- Leave out newsletters',
  });
});
