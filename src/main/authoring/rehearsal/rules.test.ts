/*
 * Pins down, mostly as tables, the rules that take a draft to a scheduled playbook: how inputs get
 * their values from the goal, which action is recommended next, how a cadence becomes a cron
 * expression and a number of runs, what a run may cost, and how steps are batched for a rehearsal.
 * Apart from the cost test, which stores a session and its history, the cases pass literal values
 * straight to the function under test.
 */
import { expect, test } from 'vitest';
import { PlaybookParamSchema, promptParamsOnUnattendedTrigger } from '#shared/schemas/playbookParam.ts';
import { SessionRequirementsSchema } from '#shared/schemas/sessionRequirements.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { computeRehearsalBatchPlan } from './batchPlan.ts';
import { cadenceToRunsPerMonth, synthesizeTriggerFromRequirements } from './cadence.ts';
import { computeCostEstimate } from './costEstimate.ts';
import { resolvePromotedParams } from './promotedParams.ts';
import { buildReadinessDecision, type ReadinessFacts } from './readiness.ts';

useTestDatabase();

const GOAL = 'Find senior engineer jobs in Austin, TX and mail them to ada@example.com.';

// The last column is either the value found in the goal or the reason for asking. Names that
// merely mention sending or mail, such as email_subject, must not receive the address. A second
// address makes the recipient ambiguous. 'capacity' ends in 'city' but must not be read as one,
// and 'in Slack' must not be taken for a place.
test.each([
  ['recipientEmail', GOAL, 'ada@example.com'],
  ['send_to', GOAL, 'ada@example.com'],
  ['recipient', `${GOAL} Copy bob@example.com`, 'ambiguous'],
  ['channel_to_notify', GOAL, 'consequential'],
  ['email_subject', GOAL, 'consequential'],
  ['items_to_send', GOAL, 'consequential'],
  ['capacity', GOAL, 'not_found'],
  ['city', GOAL, 'Austin, TX'],
  ['city', 'Bids in Austin and Dallas', 'ambiguous'],
  ['city', 'Post the bids in Slack', 'not_found'],
  ['job_title', GOAL, 'senior engineer'],
  ['start_date', GOAL, 'time_varying'],
])('on a schedule, %s of "%s" is %s', (name, goalText, expected) => {
  const draftInputs = [PlaybookParamSchema.parse({ id: name, name, label: name, type: 'text' })];
  const trigger = { type: 'schedule', enabled: true } as const;
  const { params, openQuestions } = resolvePromotedParams({ draftInputs, trigger, goalText });
  // The value is looked at first, so an input that was wrongly filled in fails with that value in
  // the message.
  expect(params[0]?.value ?? openQuestions[0]?.reason).toBe(expected);
});

test('an input with a value is no question, whatever it is called', () => {
  const draftInputs = [
    PlaybookParamSchema.parse({
      id: 'd',
      name: 'lookback_days',
      label: 'Days',
      type: 'number',
      defaultValue: 30,
    }),
  ];
  const trigger = { type: 'schedule', enabled: true } as const;
  const { params, openQuestions } = resolvePromotedParams({ draftInputs, trigger, goalText: '' });
  expect([params[0], openQuestions]).toMatchObject([{ kind: 'constant', value: 30 }, []]);
  // The check on the shared schema has to agree with the resolver: an input with a default does
  // not prompt on a schedule.
  expect(promptParamsOnUnattendedTrigger(draftInputs, trigger)).toEqual([]);
});

/**
 * Passes each gate of the decision, so a row below needs to name only what it breaks. As
 * groundedReady is false, the passed rehearsal alone opens that gate, and a 'stale' one closes it.
 */
const READY: ReadinessFacts = {
  compileVerdict: 'clean',
  atRisk: [],
  hardSafetyBlock: [],
  openQuestionsCount: 0,
  outputContract: { status: 'present' },
  totalSteps: 2,
  validatedSteps: 2,
  semanticCompileStatus: 'compiled',
  activeCompileSessionId: null,
  chainRehearsal: { status: 'passed' },
  groundedReady: false,
  cadence: { kind: 'daily' },
  hasDestination: true,
  cta: 'save_and_schedule',
};

// The second row shows that a question outranks a risk while both are still reported and the risk
// forbids a run. The last row shows a draft that can run now but has no destination for its daily
// result, so it can only be saved.
test.each<[Partial<ReadinessFacts>, string, boolean, string[]]>([
  [{ cadence: { kind: 'manual' }, cta: 'save_playbook' }, 'promote', true, []],
  [{ openQuestionsCount: 1, atRisk: [1] }, 'answer_questions', false, ['at_risk', 'open_questions']],
  [{ compileVerdict: 'blocked' }, 'fix_blockers', false, ['compile_blocked']],
  [{ hardSafetyBlock: [1] }, 'fix_blockers', false, ['hard_safety_block']],
  [{ validatedSteps: 1 }, 'start_build', true, []],
  [{ chainRehearsal: { status: 'stale' } }, 'run_rehearsal', true, []],
  [{ hasDestination: false }, 'save_draft', true, ['missing_output_destination', 'schedule_incomplete']],
])('with %j the next thing is %s', (facts, recommendedNextAction, canRunNow, reasonCodes) => {
  const decision = buildReadinessDecision({ ...READY, ...facts });
  expect(decision).toMatchObject({ recommendedNextAction, canRunNow, reasonCodes });
});

// Cron puts the minute first, so 17:30 becomes '30 17'. There is no hour 25, and the expected
// schedule is then nine o'clock.
test.each([
  ['17:30', '30 17 * * *'],
  ['25:00', '0 9 * * *'],
])('daily at %s runs at %s', (timeOfDay, schedule) => {
  const requirements = SessionRequirementsSchema.parse({
    cadence: { kind: 'daily', timeOfDay },
    outputShape: 'none',
    outputDestination: { kind: 'none' },
  });
  expect(synthesizeTriggerFromRequirements(requirements)).toMatchObject({ schedule });
});

// A month counts as 30 days: each minute is 60 × 24 × 30 = 43,200 runs, and twice a day is 60. A
// weekly run counts 4 times, and text that is no cron expression counts 0.
test.each([
  ['* * * * *', 43_200],
  ['0 0,12 * * *', 60],
  ['0 9 * * 1', 4],
  ['0 8 1 * *', 1],
  ['mondays', 0],
])('%s runs %d times a month', (expression, runs) => {
  expect(cadenceToRunsPerMonth({ kind: 'cron', expression })).toBe(runs);
});

test('the bounds of the cost come from the last tests, then from the quartiles of their history', () => {
  const session = sessionWith(['a']);
  // The costs add up to 0.03. The expected bounds are 1.25 and 2.75 times that sum, and 1.35 a
  // month equals 30 × 0.045.
  const steps = [0.01, 0.02, 0].map((lastTestCostUsd) => ({ lastTestCostUsd }));
  expect(computeCostEstimate(session.id, steps, { kind: 'daily' })).toMatchObject({
    perRunUsdLow: expect.closeTo(0.0375, 6),
    perRunUsdHigh: expect.closeTo(0.0825, 6),
    monthlyUsd: expect.closeTo(1.35, 6),
    caveat: expect.stringContaining('Need 3+'),
  });
  // Sorted, this history is 0.01, 0.02, 0.03, 0.05. The expected low bound is its second value, so
  // the last test cost of 1 must not set it.
  const history = [0.05, 0.01, 0.03, 0.02].map((costUsd) => ({ runId: 'r', ts: '', costUsd }));
  session.set('a', { testCostHistoryJson: history });
  expect(
    computeCostEstimate(session.id, [{ lastTestCostUsd: 1, lastTestRunId: 'gone' }], undefined),
  ).toMatchObject({
    perRunUsdLow: expect.closeTo(0.02, 6),
    caveat: expect.stringContaining('telemetry'),
  });
});

// Both 'a' and 'b' send, so they land in different groups, while 'c' does not send and can join
// the first. In 'x<y' the step x waits for y. As y also waits for x, neither can start, and z is
// blocked with them although it is not part of the cycle.
test('writes through one tool take turns, and a cycle blocks what follows it', () => {
  const send = (id: string) => step(id, { actionType: 'send' });
  const steps = [send('a'), send('b'), step('c'), step('x<y'), step('y<x'), step('z<y')];
  expect(computeRehearsalBatchPlan(steps, 3)).toEqual({
    groups: [['a', 'c'], ['b']],
    blocked: ['x', 'y', 'z'],
  });
});
