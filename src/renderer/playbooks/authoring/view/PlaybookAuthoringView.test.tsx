/*
 * Runs the authoring view in a browser window whose main process is replaced by a table of
 * answers, keyed by procedure path. A test gives an address and its answers, acts through roles
 * and labels as an owner would, then checks what is drawn and which inputs reached the procedures.
 * Most of the draft tests share one ready-made draft and override only the part they are about.
 * Requests are sent some time after a press, so they are polled for; a check that something was
 * not sent comes after a wait for something that was.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { rememberPlacement } from '../draftPlacement.ts';
import { useDraftRun } from '../useDraftRun.tsx';
import { PlaybookAuthoringView } from './PlaybookAuthoringView.tsx';

/**
 * Exact matching matters here: a loose match for "Run" would also find "Save and run", since names
 * otherwise match on a part and without regard to case.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });

async function open(
  address: string,
  answers: Record<string, (input: unknown) => unknown>,
  view = <PlaybookAuthoringView />,
) {
  // The returned function filters the recorded calls anew each time it is called, so polling it
  // also sees requests that were made after the first render. The inputs keep the order in which
  // they were sent.
  const { main } = await renderInWindow(view, { address, answers });
  return (path: string) => main.calls.filter((call) => call.path === path).map(({ input }) => input);
}

/** A draft of one step that sends a mail, at revision 4. */
function openDraft({ session = {}, pendingInput = [] as object[], writes = true, answers = {} } = {}) {
  // The overrides are spread last. A field in `session` replaces that one field of the
  // `authoring.get` answer, while an entry in `answers` replaces a whole procedure. `writes` ends
  // up in the plan step's detail, where it tells whether running the step changes anything
  // outside.
  const physicalStepSnapshot = { id: 'mail', goal: 'Mail it', toolName: 'send', actionType: 'send' };
  return open('/playbooks/new?authoringSessionId=s', {
    'authoring.get': () => ({
      id: 's',
      workspaceId: 'default',
      chatSessionId: 'c',
      state: 'drafting',
      revision: 4,
      lastEventSequence: -1,
      intent: { raw: 'Mail me', objective: 'Mail me' },
      intendedApprovalPolicy: 'interactive',
      activeCompileSessionId: null,
      singleBusEnabled: true,
      ...session,
    }),
    'authoring.listSteps': () => [
      { stepId: 'mail', state: 'proposed', blockingErrorIds: [], physicalStepSnapshot },
    ],
    'authoring.planView': () => ({
      steps: [
        {
          key: 'mail',
          label: 'Mail it',
          status: 'planned',
          origin: 'validated',
          dependsOn: [],
          toolName: 'send',
          detail: { writes },
        },
      ],
      pendingInput,
      cta: 'test_before_saving',
    }),
    'chat.getMessages': () => [],
    ...answers,
  });
}

test('a start is sent once, and again only after it has failed', async () => {
  // Does nothing until the start is requested; then it becomes the reject function of that
  // request's promise. The request therefore stays pending until the test lets it fail.
  let refuse = (_error: Error) => {};
  const sent = await open('/playbooks/new?goal=+Mail+me+', {
    'authoring.start': () => new Promise((_, reject) => (refuse = reject)),
  });
  // A name of blanks counts as no name. It is sent as undefined, which `toEqual` treats like an
  // absent key, so the expected input below has no title. The goal's plus signs decode to spaces,
  // and the outer ones are trimmed.
  await page.getByLabelText('Short name (optional)').fill('  ');
  await page.getByLabelText('Goal', { exact: true }).click();
  // Two presses while the first request is still pending must give one request.
  await userEvent.keyboard('{Enter}{Enter}');
  await expect
    .poll(() => sent('authoring.start'))
    .toEqual([{ workspaceId: 'default', createdBy: 'user', goal: 'Mail me' }]);
  refuse(new Error('The disk is full'));
  // Seeing the alert proves that the failure has arrived. A click before that would be swallowed
  // by the form's guard against a second start.
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full');
  await button('Draft the steps').click();
  await expect.poll(() => sent('authoring.start')).toHaveLength(2);
});

test('a wish from Home is drafted without another press', async () => {
  // The promise never settles, so the form stays in place and nothing navigates away while the
  // request is checked.
  const sent = await open('/playbooks/new?goal=Mail+me&start=1', {
    'authoring.start': () => new Promise(() => {}),
  });
  await expect.poll(() => sent('authoring.start')).toMatchObject([{ goal: 'Mail me' }]);
});

test('a goal that was not sent is still there when the owner comes back', async () => {
  // The address has no goal, so on the second visit the text can only come from what was kept when
  // the first form was unmounted.
  const visit = () => renderInWindow(<PlaybookAuthoringView />, { address: '/playbooks/new' });
  const { screen } = await visit();
  await screen.getByLabelText('Goal', { exact: true }).fill('Mail me');
  await screen.unmount();
  await visit();
  await expect.element(page.getByLabelText('Goal', { exact: true })).toHaveValue('Mail me');
});

test('whoever goes back to a deleted draft reads that it is gone', async () => {
  await open('/playbooks/new?authoringSessionId=s', {
    'authoring.get': () => {
      // The view chooses its text by `code`; the message stands for wording that the owner must
      // not see.
      throw Object.assign(new Error('authoring session s not found'), { code: 'NOT_FOUND' });
    },
  });
  await expect.element(page.getByText('It was deleted, or it belongs to another workspace.')).toBeVisible();
  // Checked after the friendly text has appeared. Earlier it would also pass on the loading
  // spinner, and so prove nothing.
  await expect.element(page.getByText('authoring session')).not.toBeInTheDocument();
});

test('the schedule that the planner has given the draft is shown in place of an earlier one', async () => {
  // The last cron field is the weekday: 1 is Monday and 2 is Tuesday. The two schedules differ
  // only there, so "Tuesday" shows that the draft's trigger has won over the cadence in the
  // requirements.
  const cadence = { kind: 'cron', expression: '0 9 * * 1' };
  const trigger = { type: 'schedule', enabled: true, schedule: '0 9 * * 2' };
  await openDraft({
    session: {
      requirements: { cadence, outputDestination: { kind: 'none' }, surfaceToPulse: true },
      playbookDraft: { name: 'Mail', description: '', instructions: '', trigger },
    },
  });
  await button('Edit trigger: Tuesdays at 9:00 AM').click();
  await expect.element(page.getByRole('dialog').getByText('Tuesday')).toBeVisible();
});

test('only "Run for real" lets a test write', async () => {
  const sent = await openDraft({
    answers: { 'authoring.runBuildStep': () => ({ ok: true }), 'authoring.testStep': () => ({}) },
  });
  // The input that both ways of testing share. `toEqual` then pins the rest, so a mocked run that
  // carried `confirmWrite: true` would fail.
  const ofStep = { workspaceId: 'default', authoringSessionId: 's', stepId: 'mail' };
  await page.getByRole('tab', { name: 'Plan' }).click();
  await button('Test').click();
  await button('Mock this step').click();
  await expect.poll(() => sent('authoring.runBuildStep')).toEqual([{ ...ofStep, mock: true }]);
  // Read after the mocked run has been recorded, so the choice has already taken effect when this
  // finds no real test.
  expect(sent('authoring.testStep')).toEqual([]);
  await button('Test').click();
  await button('Run for real').click();
  // A real run carries the explicit consent to write, and revision 4, which is the one the draft
  // was loaded with.
  await expect
    .poll(() => sent('authoring.testStep'))
    .toEqual([{ ...ofStep, confirmWrite: true, expectedRevision: 4 }]);
});

// The flag is the step's `writes`. The recommended action is the card's first button, so looking
// at that button tells the two cases apart.
test.each([
  [true, 'Skip this step Recommended'],
  [false, 'Edit step Recommended'],
])(
  'a step that has used up its budget may be skipped only if it writes (%s)',
  async (writes, recommended) => {
    // Belongs to the compile session `b`, which is also the draft's active one. A cost of 2
    // dollars is worded as about 20 credits, ten to the dollar, and one attempt as "1 time" in the
    // singular.
    const halt = {
      kind: 'convergence',
      compileSessionId: 'b',
      stepId: 'mail',
      reason: 'max_cost',
      costUsd: 2,
      attempts: 1,
    };
    const sent = await openDraft({ writes, session: { activeCompileSessionId: 'b' }, pendingInput: [halt] });
    const card = page.getByRole('region', { name: '"Mail it" has used up its budget' });
    await expect.element(card.getByText(/^Tavrin tried 1 time \(about 20 credits so far\)/)).toBeVisible();
    await expect.element(card.getByRole('button').first()).toHaveTextContent(recommended);
    // Stopping is offered in both cases, and sends `cancel` with the ids taken from the halt.
    await button('Stop build').click();
    await expect
      .poll(() => sent('authoring.resolveConvergence'))
      .toMatchObject([{ compileSessionId: 'b', stepId: 'mail', decision: 'cancel' }]);
  },
);

test("an answer fills its question's field, and a cancelled renaming sends nothing", async () => {
  // The target names the tool and the field that the answer is for. Both must come back with the
  // answer, next to the question's id.
  const questions = [{ id: 'q', prompt: 'To whom?', target: { toolName: 'send', field: 'to' } }];
  const sent = await openDraft({
    session: { semanticCompileResult: { status: 'needs_input', questions } },
    pendingInput: [{ kind: 'compile_question' }],
  });
  // The blanks around the answer are typed on purpose: the value that is sent has to be trimmed.
  await page.getByLabelText('To whom?').fill(' a@example.com ');
  await userEvent.keyboard('{Enter}');
  await expect
    .poll(() => sent('authoring.answerCompileQuestion'))
    .toMatchObject([{ questionId: 'q', toolName: 'send', field: 'to', value: 'a@example.com' }]);

  // Each round types the same new name and ends differently: the first two give it up, and only
  // Enter saves it.
  for (const finish of [
    () => button('Cancel').click(),
    () => userEvent.keyboard('{Escape}'),
    () => userEvent.keyboard('{Enter}'),
  ]) {
    await button('Edit workflow name').click();
    await page.getByLabelText('Workflow name', { exact: true }).fill(' Weekly mail ');
    await finish();
  }
  // `toMatchObject` also compares the length of an array, so a request from one of the cancelled
  // rounds would show up as an extra entry.
  await expect
    .poll(() => sent('authoring.updatePlaybookDisplayTitle'))
    .toMatchObject([{ playbookDisplayTitle: 'Weekly mail', expectedRevision: 4 }]);
});

/** Every step has passed. */
const readyTo = (recommendedNextAction: string) => () => ({
  totalSteps: 1,
  validatedSteps: 1,
  untested: [],
  atRisk: [],
  decision: { recommendedNextAction },
});

test('the owner decides about the result of the rehearsal, with the document and the mail that were held back', async () => {
  // Used both as the rehearsal's answer and as the body of the mail. That equality is what makes
  // the mail's card say "As above" instead of repeating the text.
  const text = 'Two customers wait.';
  const mail = { to: 'ada@example.com', subject: 'Quotes', body: text };
  const payload = { name: 'Quotes', type: 'report', content: '| Who |\n|---|\n| Priya |' };
  await openDraft({
    answers: {
      'authoring.promoteReadiness': readyTo('promote'),
      'authoring.getOutputPreview': () => ({
        kind: 'rehearsed',
        runId: 'r',
        text,
        acts: [
          { toolName: 'output', args: { kind: 'artifact', payload } },
          { toolName: 'mcp_gmail_gmail_send', integrationId: 'google-workspace', args: mail },
        ],
        lastUpdated: '',
      }),
    },
  });
  await expect.element(page.getByText("This is what you'll get")).toBeVisible();
  // A table cell exists only if the document's content was rendered as Markdown; shown as plain
  // text, it would have no such role.
  await expect.element(page.getByRole('cell', { name: 'Priya' })).toBeVisible();
  // The mail's text is the answer, which stands there already.
  await expect
    .element(page.getByRole('article').last())
    .toMatchTextContent(/^Send this email.*ada@example\.com.*Quotes.*As above$/);
});

test('a rehearsal that failed can be repeated', async () => {
  // The failed status and the recommended next action together describe a draft whose steps have
  // passed but whose rehearsal has not.
  const sent = await openDraft({
    session: { chainRehearsalStatus: 'failed' },
    answers: {
      'authoring.promoteReadiness': readyTo('run_rehearsal'),
      'authoring.startChainRehearsal': () => ({ runId: 'r', revision: 4 }),
    },
  });
  await button('Rehearse again').click();
  // The input is pinned to the two ids; unlike a real step test, it carries no expected revision.
  await expect
    .poll(() => sent('authoring.startChainRehearsal'))
    .toEqual([{ workspaceId: 'default', authoringSessionId: 's' }]);
});

/**
 * Gives the hook a component to live in. The dialogs have to be rendered too, or its question
 * about untested steps would never reach the page.
 */
function RunButton() {
  const { handleRunNow, dialogs } = useDraftRun('default');
  return (
    <>
      <button onClick={() => handleRunNow('task')}>Run</button>
      {dialogs}
    </>
  );
}

test('running an untested draft asks once, saves it for its room, and stops at errors', async () => {
  // Stored under the draft's id before anything runs, as the start form does after a start. The
  // save below is expected to pick the room up from here.
  rememberPlacement('task', { programId: 'room' });
  // Changed by the `authoring.promote` answer, so that a later `authoring.get` reports a draft
  // that is already saved. This lets the second run differ from the first.
  let state = 'ready';
  const answers = {
    'authoring.promoteReadiness': () => ({ untested: [{}] }),
    'authoring.get': () => ({ state, promotedPlaybookId: 'p' }),
    'authoring.promote'() {
      state = 'promoted';
      return { ok: true, playbookId: 'p' };
    },
    'playbooks.validate': () => ({ errors: [{ message: 'No mailbox' }, {}], warnings: [] }),
  };
  const sent = await open('/', answers, <RunButton />);
  await button('Run').click();
  await expect.element(page.getByText('1 step is untested.')).toBeVisible();
  // Asking must not save anything yet; only the owner's consent does.
  expect(sent('authoring.promote')).toEqual([]);
  await button('Save and run').click();
  // Both errors are counted, though the second has no message and so adds nothing to the text.
  await expect.element(page.getByText('2 issues block this run: No mailbox')).toBeVisible();
  // Now the draft is saved, so this press leads to validation with no question in between.
  await button('Run').click();
  // Waiting for the second validation means that both runs have got that far when the counts below
  // are read: one save in all, and no run started past the errors.
  await expect.poll(() => sent('playbooks.validate')).toHaveLength(2);
  expect(sent('authoring.promote')).toMatchObject([{ programId: 'room' }]);
  expect(sent('runs.start')).toEqual([]);
});

test('the owner can have a plan that does not work thought through again', async () => {
  const sent = await openDraft({
    answers: { 'authoring.rethinkPlan': () => ({ affected: 1, newRevision: 5 }) },
  });
  await button('Rethink the plan').click();
  // The first press only asks. The request goes out after this confirmation, with the revision the
  // owner was looking at.
  await button('Clear the steps').click();
  await expect.poll(() => sent('authoring.rethinkPlan')).toMatchObject([{ expectedRevision: 4 }]);
});
