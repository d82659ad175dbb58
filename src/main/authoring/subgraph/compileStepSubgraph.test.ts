/*
 * Checks how a session's steps become a plan: the whole compile first, then the values taken from
 * the goal, then the identity of steps. Plans are built from small `call` steps, whose wires read
 * `find.results>items`, meaning field `results` of step `find` into input `items`. The tools come
 * from a test catalog, so each expected value follows from the goal, the run inputs and the tool
 * schemas given here.
 */
import { expect, test } from 'vitest';
import { call, catalogWith, planOf, tool } from '#main/plans/plans.fixture.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import { WorkSpecSchema } from '#shared/schemas/workSpec.ts';
import { compileStepSubgraph } from './compileStepSubgraph.ts';
import { prefillFromGoal } from './prefillFromGoal.ts';
import { behavioralFingerprint, computeAffectedSlice, hashSteps } from './stepIdentity.ts';

/**
 * Every spec forbids `fetch_web`, so a plan with no forbidden actions shows that they were left
 * out and not that there were none.
 */
const workSpecOf = (raw: string) =>
  WorkSpecSchema.parse({
    wesVersion: WES_VERSION,
    id: 'w',
    createdAt: '',
    intent: {
      wesVersion: WES_VERSION,
      raw,
      objective: raw,
      capturedAt: '',
      source: 'playbook',
      sessionId: 'chat',
    },
    successCriteria: [],
    context: { entities: [], runInputs: {} },
    constraints: { forbid: ['fetch_web'] },
  });

test('steps are wired and prefilled before they are judged, and problems come back as data', () => {
  // The second step names a field, `results`, that must be corrected to `hits`, and lacks inputs
  // that must be filled. The third uses a tool the catalog does not have.
  const steps = [
    call('find', 'web_search', 'search', { query: 'bids' }),
    { ...call('new', 'filter_unseen', 'transform', {}, 'find.results>items'), goal: 'Keep the new links.' },
    { ...call('odd', 'invented'), riskLevel: 'critical' as const },
  ];
  const result = compileStepSubgraph({
    steps,
    workSpec: workSpecOf('Find bids'),
    changedStepId: 'find',
    availableTools: catalogWith(),
    revisionAtStart: 4,
    playbookName: ' Weekly Ohio Bids! ',
  });
  // The stream is made from the playbook's name, trimmed, in lower case and with hyphens.
  expect(result.physicalPlan.steps[1]).toMatchObject({
    staticInputs: { stream: 'weekly-ohio-bids', keyField: 'url' },
    inputSources: [{ fromField: 'hits' }],
    dependsOn: ['find'],
  });
  // Only `new` reads from `find`, so `odd` is not affected. The forbidden actions are empty
  // because `bindPlannerIntent` was not set.
  expect(result).toMatchObject({
    affectedStepIds: ['find', 'new'],
    physicalPlan: {
      id: 'authoring-plan-chat',
      forbiddenActions: [],
      riskSummary: { highRiskSteps: ['odd'] },
    },
  });
  expect(result.errors).toContainEqual(expect.objectContaining({ code: 'tool_unresolved', stepId: 'odd' }));
  // Were the checks run before the filling, the inputs of `new` would be reported as missing.
  expect(result.errors.map(({ code }) => code)).not.toContain('required_input_unwired');
  // The compile works on its own copy: the caller's step is still without inputs.
  expect(steps[1]?.staticInputs).toEqual({});
});

const send = call('s', 'gmail_send');

// Each row gives the goal, the step, the run inputs and the values that must be filled in. An
// empty list means that nothing may be guessed.
test.each<[string, string, PhysicalStep, Record<string, unknown>, string[]]>([
  ['the one address of the goal', 'Mail it to <ada@example.org>.', send, {}, ['ada@example.org']],
  ['not one of two addresses', 'From bob@example.org to ada@example.org', send, {}, []],
  ["the owner's own", 'Sum up the bids and mail me at ada@example.org', send, {}, ['ada@example.org']],
  ['not a sender', 'Sum up the mails from bob@example.org and mail me', send, {}, []],
  ['not somebody who is only named', 'When bob@example.org writes, mail me', send, {}, []],
  ['not over an empty value', 'To ada@example.org', { ...send, staticInputs: { to: '' } }, {}, []],
  ['not beside a wire', 'To ada@example.org', call('s', 'gmail_send', 'transform', {}, 'a.b>to'), {}, []],
  ['a run input', 'Mail it', send, { recipient_email: ' ', email: 'ada@example.org' }, ['ada@example.org']],
  ["the goal's last words", 'Find Ohio, bids!', call('s', 'query_records'), {}, ['ohio_bids']],
  ['nothing by a guessed schema', 'Find bids', call('s', 'stage_record'), {}, []],
])('prefill takes %s', (_, goal, step, runInputs, values) => {
  // The schema of `stage_record` is only inferred, which is too weak a ground for filling its
  // `collection`.
  const tools = catalogWith(
    tool('gmail_send', { to: 'string' }),
    tool('stage_record', { collection: 'string' }, { schemaConfidence: 'inferred' }),
  );
  const { fills } = prefillFromGoal(
    planOf([step]),
    { workSpec: workSpecOf(goal), runInputs, playbookName: '' },
    tools,
  );
  expect(fills.map(({ value }) => value)).toEqual(values);
});

test('what a change reaches, and what counts as one', () => {
  const reading = (id: string, ...wires: string[]) => call(id, 't', 'transform', {}, ...wires);
  // Steps b and c read from each other, so the walk must end in spite of the circle. The changed
  // step is itself no longer in the list.
  const circle = [reading('c', 'b.x>y'), reading('b', 'gone.x>y', 'c.x>z'), reading('d')];
  expect(computeAffectedSlice(circle, 'gone')).toEqual(['c', 'b']);
  expect(hashSteps([])).toBe('sub-5975e3');
  const fingerprint = behavioralFingerprint(reading('a', 'p.x>y', 'p.x>z'));
  // Neither the step's own id, nor the id of its source, nor the order of the wires counts. The
  // input that a wire feeds does, as the next check shows.
  expect(behavioralFingerprint(reading('b', 'q.x>z', 'q.x>y'))).toEqual(fingerprint);
  expect(behavioralFingerprint(reading('a', 'p.x>y', 'p.x>w'))).not.toEqual(fingerprint);
});
