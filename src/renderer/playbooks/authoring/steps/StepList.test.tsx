/*
 * Drives the step list through clicks in a rendered window and checks what reaches the track's
 * callbacks. A helper builds the track from overrides, renders it in a host and returns locators
 * for a step's row and buttons. The host holds the confirmation state, since the track only
 * carries it and its callbacks have to change it. The cases cover guarded writes, the order of
 * testing, repairs, evidence, alternatives and the masking of values.
 */
import { useState } from 'react';
import { expect, it } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { JobStepTrack } from '../stepTrack.ts';
import { StepList } from './StepList.tsx';
import { card, row, trackWith } from './steps.fixture.ts';
import { safeWorkflowValue } from './values.tsx';

function Host({ planSteps, track }: { planSteps: PlanStepView[]; track: JobStepTrack }) {
  // Holds one key at most, so asking about one step closes the question of another.
  const [asked, setAsked] = useState<string[]>([]);
  const asking = {
    needsConfirmFor: new Set(asked),
    onRequestConfirm: (key: string) => setAsked([key]),
    onCancelConfirm: () => setAsked([]),
  };
  // The host's part is spread last, so that its live set and handlers replace those of the track.
  return <StepList planSteps={planSteps} track={{ ...track, ...asking }} onAskAboutStep={() => {}} />;
}

async function list(planSteps: PlanStepView[], more: Partial<JobStepTrack>, answers = {}) {
  const track = trackWith(more);
  const { screen, main } = await renderInWindow(<Host planSteps={planSteps} track={track} />, { answers });
  const of = (key: string) => screen.getByRole('listitem', { name: `Do ${key}` });
  // Without exact, "Test" would also match "Test record".
  const button = (key: string, name: string) => of(key).getByRole('button', { name, exact: true });
  return { screen, main, track, of, button };
}

it('writes only after "Run for real", shows what it sends, and asks anew each time', async () => {
  const { screen, track, button } = await list([card('mail', { detail: { writes: true } })], {
    steps: [
      row('mail', {}, { toolName: 'mcp_c_send', staticInputs: { to: 'ann@example.com', apiKey: 'k-1' } }),
    ],
    sampleInputs: [{ name: 'week', type: 'number', sampleValue: 7 }],
  });
  await screen.getByRole('combobox').click();
  await screen.getByRole('option', { name: 'week' }).click();
  const question = screen.getByRole('group', { name: 'This step has side effects' });
  await expect.element(question.getByText('ann@example.com')).toBeVisible();
  // The recipient must be readable before the write, but the key's value must not appear.
  expect(question.element().textContent).not.toContain('k-1');
  expect(track.onTestStep).not.toHaveBeenCalled();

  // Even a double click may send the write only once.
  await button('mail', 'Run for real').dblClick();
  expect(track.onTestStep).toHaveBeenCalledExactlyOnceWith('mail', 'real', {
    sampleInputs: { week: 7 },
    confirmWrite: true,
  });

  // The earlier consent does not carry over, so Test asks again; a mock run goes without options
  // and closes the question.
  await button('mail', 'Test').click();
  await button('mail', 'Mock this step').click();
  expect(track.onTestStep).toHaveBeenLastCalledWith('mail', 'mock', undefined);
  await expect.element(question).not.toBeInTheDocument();
});

it('tests the steps before a step whose data is not there yet', async () => {
  const from = (fromStepId: string) => ({ inputSources: [{ fromStepId, fromField: 'x', toField: 'y' }] });
  // Step a is validated, so b has its data and is tested alone; c reads from b, which is not
  // validated, so its button tests the steps up to c.
  const { track, button } = await list([card('a'), card('b'), card('c')], {
    steps: [row('a', { state: 'validated' }), row('b', {}, from('a')), row('c', {}, from('b'))],
  });
  await button('b', 'Test').click();
  await button('c', 'Test').click();
  expect(track.onTestStep).toHaveBeenCalledExactlyOnceWith('b', 'real', undefined);
  expect(track.onTestGraphPrefix).toHaveBeenCalledExactlyOnceWith('c');
});

it('asks the planner only for what it can fix, and only three times', async () => {
  const error = (errorId: string, code: string) => ({ errorId, code, message: errorId }) as CompilationError;
  // Only the first is for the planner to fix; the policy error must stay out of the call, though
  // step a is blocked by both.
  const compilationErrors = [
    error('wire', 'required_input_unwired'),
    error('policy', 'side_effect_policy_violation'),
  ];
  // Step a has attempts left, while b has used up its three. As b is validated, its two errors are
  // called remarks. Step c has used three as well, but its failed test is mended through another
  // callback, which the limit does not stop.
  const { track, button, of } = await list(
    ['a', 'b', 'c'].map((key) => card(key)),
    {
      compilationErrors,
      steps: [
        row('a', { state: 'blocked', blockingErrorIds: ['wire', 'policy'] }),
        row('b', { state: 'validated', blockingErrorIds: ['wire', 'policy'], compileFixAttempts: 3 }),
        row('c', { state: 'failed', blockingErrorIds: ['gone'], compileFixAttempts: 3, lastTestRunId: 'r' }),
      ],
    },
  );
  await button('a', 'Fix it').click();
  expect(track.onFixInChat).toHaveBeenCalledWith('a', [compilationErrors[0]]);
  await expect.element(button('a', 'Test')).toBeDisabled();
  await expect.element(button('b', 'Fix limit reached')).toBeDisabled();
  await expect.element(button('b', '2 remarks')).toBeVisible();
  await button('c', 'Fix it').click();
  expect(track.onFixStepFailure).toHaveBeenCalledWith({
    stepId: 'c',
    toolName: 'search',
    lastTestRunId: 'r',
  });
  // No compilation error has the id 'gone', yet the step must still count it and say that its
  // details are unavailable.
  await button('c', '1 problem').click();
  await expect.element(of('c').getByText(/Error details unavailable/)).toBeVisible();
});

it('shows the output of a real test, and never that of a mock as proof', async () => {
  const tested = (validationMode: string) => ({
    state: 'validated',
    lastTestStatus: 'succeeded',
    lastTestRunId: 'r',
    validationMode,
  });
  // Both rows name the same run and get the same summary, so it is the validation mode that keeps
  // the output out of b.
  const { of } = await list(
    [card('a'), card('b')],
    {
      steps: [row('a', tested('sandbox_validated'), { toolName: 'mcp_c_list' }), row('b', tested('mocked'))],
    },
    {
      'connections.list': () => [{ id: 'c', name: 'Files', status: 'needs_reauth' }],
      'runs.getRehearsalSummary': () => ({
        status: 'completed',
        costUsd: 0.0042,
        outputPreview: { kind: 'array', items: [{ label: 'Bakery' }], totalCount: 40 },
      }),
    },
  );
  // The cost stands inside this disclosure, which has to be opened before the text can be visible.
  await of('a').getByRole('button', { name: 'Test record' }).click();
  for (const text of ['Output · top 1 of 40', '0.0042', '⚠ needs re-auth']) {
    await expect.element(of('a').getByText(text)).toBeVisible();
  }
  expect(of('b').element().textContent).toContain('Not run: an example stands in for its result');
  expect(of('b').element().textContent).not.toContain('Bakery');
});

it('asks for alternatives once, and applies one against the revision that it was made for', async () => {
  const alternative = { label: 'Search everywhere', rationale: '', risk: 'low', toolName: 'find' };
  const { screen, main, track } = await list(
    [card('a')],
    { steps: [row('a')], pendingAlternativesStepId: 'a' },
    {
      'authoring.proposeAlternatives': () => ({ ran: true, alternatives: [alternative] }),
      'authoring.applyAlternative': () => ({}),
    },
  );
  await screen.getByRole('button', { name: 'Use this approach' }).click();
  await expect.poll(() => track.onAlternativeApplied).toHaveBeenCalled();
  // toMatchObject also compares the length of arrays, so a second request for proposals would fail
  // here.
  expect(main.calls.filter(({ path }) => path.startsWith('authoring'))).toMatchObject([
    { path: 'authoring.proposeAlternatives' },
    { input: { stepId: 'a', expectedRevision: 4, alternative } },
  ]);
});

// In turn: a secret known by its key, an array shown by index, a text of 401 characters cut to 400
// and an ellipsis, and a value that is not there.
it.each([
  [{ api_key: 'k' }, '{"api_key":"Hidden sensitive value"}'],
  [['a', 'b'], '{"0":"a","1":"b"}'],
  ['x'.repeat(401), `${'x'.repeat(400)}…`],
  [undefined, 'Not set'],
])('bounds a value and hides its secrets (%#)', (value, text) => expect(safeWorkflowValue(value)).toBe(text));
