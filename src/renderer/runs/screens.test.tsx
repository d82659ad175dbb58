/*
 * Drives the run canvas and the run button in a real browser page, with the answers of the main
 * process replaced by functions. A test draws a screen through watch or runNow, presses buttons by
 * name, and then compares both what is visible and which calls were made. Swapping an answer
 * halfway with main.answer lets one test go through a refusal and then a success. Calls are
 * compared as whole lists, so one call too many fails a test as well.
 */
import { toast } from 'sonner';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { useRunNow } from './jobs/useRunNow.tsx';
import { RunCanvas } from './monitor/RunCanvas.tsx';
import { stored } from './runs.fixture.ts';

// Toasts are held outside the drawn component, so one left from a test would still be found by its
// text in the next.
afterEach(() => void toast.dismiss());

const done = () => ({ success: true });
const refuse = () => Promise.reject(new Error('The disk is full.'));

/**
 * Draws the canvas for one stored run. Answers given by a test are spread last, so they can also
 * replace the watch itself.
 */
async function watch(run: Partial<RunState>, answers = {}) {
  // In a page that is narrower than any window, a toast lies over the buttons.
  await page.viewport(900, 600);
  const drawn = await renderInWindow(<RunCanvas runId="run" onClose={() => {}} />, {
    answers: { 'runs.watch': () => stored(run), ...answers },
  });
  // The canvas makes these reads by itself. Without them the list holds what the presses caused,
  // though a test that leads to other reads has to filter further.
  const sent = () => drawn.main.calls.filter(({ path }) => !/watch|explain/.test(path));
  // The exact name matters, since Ask is also the beginning of Ask about this.
  const press = (name: string) => drawn.screen.getByRole('button', { name, exact: true }).click();
  return { ...drawn, sent, press };
}

const awaitingApproval: Partial<RunState> = {
  status: 'awaiting_approval',
  steps: [{ id: 'step', name: 'Pay', status: 'awaiting_approval' }],
};

// The order guards the owner's intent: an approval sent before its instruction was stored could
// let the step run without it.
it('approves with an instruction only once the instruction is stored', async () => {
  const { screen, main, sent, press } = await watch(awaitingApproval, {
    'runs.steer': refuse,
    'runs.approve': done,
  });
  await press('Edit & Approve');
  await screen.getByRole('textbox').fill('Only half');
  await press('Submit');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  main.answer('runs.steer', done);
  await press('Submit');
  // Three calls in all: the first steer was refused and no approval followed it, the second was
  // stored and the approval came after. The text was typed once, so the refusal must have left it
  // in the box.
  await expect
    .poll(sent)
    .toMatchObject([
      { path: 'runs.steer' },
      { path: 'runs.steer', input: { message: 'Only half' } },
      { path: 'runs.approve', input: { stepId: 'step', approved: true } },
    ]);
});

// With forceConfirm the question has to be decided for this one call, so the panel must not offer
// to allow everything from now on.
it('warns of a call that may have been made, and asks again when the answer is lost', async () => {
  const reason = 'This may have been sent already.';
  const props = {
    toolName: 'gmail_send',
    args: { to: 'a@b.example', subject: 'Hi', body: 'Hi' },
    reason,
    forceConfirm: true,
  };
  const pendingInput = { inputId: 'q', panelType: 'tool_approval', props };
  const { screen, sent, press } = await watch(
    { status: 'awaiting_input', pendingInput },
    { 'runs.provideInput': refuse },
  );
  await expect.element(screen.getByText(reason)).toBeVisible();
  expect(document.body.textContent).not.toMatch(/Allow everything|message box/);
  await press('Not now');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  await expect.element(screen.getByText(reason)).toBeVisible();
  // Not now is sent as an answer too, a JSON text that marks the question as cancelled. As it was
  // refused, the run still waits, and the question has to be on the screen again.
  expect(sent()).toMatchObject([{ input: { inputId: 'q', answer: '{"_cancelled":true}' } }]);
});

// The watch fails at once, so what is first seen comes from runs.getStored.
it('shows what is stored when the connection is lost, and what was missed after reconnecting', async () => {
  const { screen, main, press } = await watch(
    {},
    { 'runs.watch': refuse, 'runs.getStored': () => stored(awaitingApproval).stored },
  );
  await expect.element(screen.getByText('Approval required')).toBeVisible();
  // While the page was cut off, the approval was answered elsewhere. The new snapshot must replace
  // the old state: the request disappears, and the notice says that the run waits for a free
  // place.
  main.answer('runs.watch', () => stored({ ...awaitingApproval, isAnswered: true }));
  await press('Reconnect');
  await expect
    .element(screen.getByText('The run goes on as soon as a place is free', { exact: false }))
    .toBeVisible();
  expect(document.body.textContent).not.toMatch(/Approval required|no longer live/);
});

// The second press sends the same note without any typing, which shows that the refusal kept it.
// It is trimmed on sending and the box is emptied only after success, so the owner never has to
// write it twice.
it('offers a failed step for a retry, and keeps the note of one that was refused', async () => {
  const { screen, main, sent, press } = await watch(
    { status: 'failed', steps: [{ id: 'step', name: 'Pay', status: 'failed' }] },
    { 'runs.retryStep': refuse },
  );
  await expect.element(screen.getByText('Run failed')).toBeVisible();
  const note = screen.getByRole('textbox');
  await note.fill('  Use the other account ');
  await press('Retry');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  main.answer('runs.retryStep', done);
  await press('Retry');
  await expect.element(note).toHaveValue('');
  const retried = { input: { stepId: 'step', note: 'Use the other account' } };
  expect(sent()).toMatchObject([retried, retried]);
});

// A run that held something back has the status completed_with_errors, yet hasHeldBack changes how
// it is told: the button is called Review, as the message promises, and the heading speaks of no
// failure.
it('names the button to which a run sends the owner that held something back', async () => {
  const progress = {
    runStatus: 'completed_with_errors',
    totalRepairs: 1,
    successfulRepairs: 1,
    outstandingApprovals: 0,
    steps: [],
  };
  const { screen, sent, press } = await watch(
    {
      status: 'completed_with_errors',
      hasHeldBack: true,
      error:
        'The message to dana@harbour.example was held back. Choose Review to read it, and send it or not.',
      steps: [{ id: 'step', name: 'Write', status: 'completed' }],
    },
    { 'runs.retryStep': done, 'runs.explainProgress': () => progress },
  );
  await expect.element(screen.getByText('Choose Review', { exact: false })).toBeVisible();
  // Nothing went wrong, on no part of the screen.
  await expect.element(screen.getByText('Run held something back with 1 repair')).toBeVisible();
  // Review goes through the same call as a retry; the name on the button is what differs.
  await press('Review');
  await expect.poll(() => sent().at(-1)).toMatchObject({ path: 'runs.retryStep', input: { runId: 'run' } });
});

// The outputs mix text and links, and the reply takes the link, passing it on whole so that its
// threadRef tells which thread to answer.
it('replies to the first source of a result, and answers a question about it in place', async () => {
  const link = {
    kind: 'slack',
    url: 'https://slack.com/archives/C1/p1',
    label: '#bills',
    direction: 'inbound',
    threadRef: { kind: 'slack', channelId: 'C1', ts: '1' },
  };
  const { screen, sent, press } = await watch(
    { status: 'completed', outputs: ['Paid.', link] },
    {
      'runs.draftReply': () => ({ runId: 'reply' }),
      'runs.askAboutCard': () => ({ runId: 'child' }),
      'runs.getById': () => ({ id: 'child', status: 'completed', outputs: ['Sixty dollars.'] }),
    },
  );
  await press('Reply in Slack');
  await press('Ask about this');
  // The question is trimmed before it is sent. It starts a run of its own, child, whose output is
  // then read through runs.getById and shown under the result.
  await screen.getByRole('textbox').fill(' How much? ');
  await press('Ask');
  await expect.element(screen.getByText('Sixty dollars.')).toBeVisible();
  // Reading the child run is also recorded as a call, and how often that happens is of no interest
  // here, so the two actions are picked out.
  expect(sent().filter(({ path }) => /draftReply|askAboutCard/.test(path))).toMatchObject([
    { path: 'runs.draftReply', input: { runId: 'run', sourceLink: link } },
    { path: 'runs.askAboutCard', input: { runId: 'run', question: 'How much?' } },
  ]);
});

/**
 * Gives the hook a component to live in. The dialogs must be drawn along with the button, as
 * warnings and inputs are asked for in them.
 */
function RunNow({ inputs, onRunStarted }: { inputs: PlaybookParam[]; onRunStarted: () => void }) {
  const playbook = { id: 'bills', name: 'Bills', inputs };
  const { runNow, dialogs } = useRunNow({ workspaceId: 'w', playbookId: 'bills', playbook, onRunStarted });
  return (
    <>
      <button type="button" onClick={runNow}>
        Run now
      </button>
      {dialogs}
    </>
  );
}

/**
 * Presses Run now for a playbook whose inputs are required numbers. The report is laid over a
 * validation without findings, and lastInputs are those of an earlier manual run.
 */
async function runNow(report: object, inputNames: string[] = [], lastInputs: object = {}) {
  const onRunStarted = vi.fn<() => void>();
  const inputs = inputNames.map(
    (name) => ({ kind: 'prompt', id: name, name, label: name, type: 'number', required: true }) as const,
  );
  const { screen, main } = await renderInWindow(<RunNow inputs={inputs} onRunStarted={onRunStarted} />, {
    answers: {
      'playbooks.validate': () => ({ errors: [], warnings: [], ...report }),
      'runs.start': () => ({ runId: 'new' }),
      'runs.list': () => [{ triggerKind: 'manual', inputs: lastInputs }],
    },
  });
  await screen.getByText('Run now').click();
  const starts = () => main.calls.flatMap(({ path, input }) => (path === 'runs.start' ? [input] : []));
  return { screen, starts, onRunStarted };
}

const issues = [{ code: 'x', severity: 'warning', message: 'Gmail is off.' }];
const ofPlaybook = { workspaceId: 'w', playbookId: 'bills' };

// The second playbook passes validation, but its input boundArtifactId can only be filled by an
// open document, so the owner is sent there and not asked for a value.
it.each([
  ['errors', { errors: issues }, ['Limit'], "Can't run this workflow yet"],
  [
    'a document of its own',
    {},
    ['boundArtifactId'],
    'Run this app from its working surface (open it to run).',
  ],
])('does not start a playbook with %s', async (_, report, inputs, told) => {
  const { screen, starts } = await runNow(report, inputs);
  await expect.element(screen.getByText(told)).toBeVisible();
  expect(starts()).toEqual([]);
});

// Warnings hold the start back until they are accepted, and force tells the main process that they
// were. The callback gets the id of the new run, once.
it('starts a playbook with warnings once the owner has accepted them', async () => {
  const { screen, starts, onRunStarted } = await runNow({ warnings: issues });
  await screen.getByText('Run anyway').click();
  await expect.poll(() => onRunStarted.mock.calls).toEqual([['new']]);
  expect(starts()).toEqual([{ ...ofPlaybook, force: true }]);
});

// An empty box is refused, but 0 is a value, so a check for falsy inputs would wrongly reject it.
// It is sent as a number, not as the text that was typed.
it('asks for the inputs of a playbook, of which 0 is one', async () => {
  const { screen, starts } = await runNow({}, ['Limit']);
  const run = screen.getByRole('button', { name: 'Run', exact: true });
  await run.click();
  await expect.element(screen.getByText('Limit is required')).toBeVisible();
  await screen.getByLabelText('Limit').fill('0');
  await run.click();
  await expect.poll(starts).toEqual([{ ...ofPlaybook, inputs: { Limit: 0 } }]);
});

// The dialog still opens, already filled with the 12 of the last manual run, so one press is
// enough.
it('does not ask again for what was typed the last time', async () => {
  const { screen, starts } = await runNow({}, ['Limit'], { Limit: 12 });
  await expect.element(screen.getByLabelText('Limit')).toHaveValue(12);
  await screen.getByRole('button', { name: 'Run', exact: true }).click();
  await expect.poll(starts).toEqual([{ ...ofPlaybook, inputs: { Limit: 12 } }]);
});

it('leads to the document that a run has made', async () => {
  const { screen } = await watch({ status: 'completed', outputs: ['The draft is ready.'], artifactId: 'd' });
  await expect
    .element(screen.getByRole('link', { name: 'Open document' }))
    .toHaveAttribute('href', '/artifacts/d');
});

// The notice uses the name that comes back with the answer, as the text itself has none.
it('keeps the text of a result as a document', async () => {
  const { screen, press } = await watch(
    { status: 'completed', outputs: ['Three vans are due.'] },
    { 'runs.saveOutputAsDocument': () => ({ artifactId: 'd', name: 'Vans', created: true }) },
  );
  await press('Save as document');
  await expect.element(screen.getByText('Saved as “Vans”')).toBeVisible();
});
