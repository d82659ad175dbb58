/*
 * Drives the whole card panel as an owner would, against faked procedures, and checks both what it
 * shows and what it sends. openCard holds one card that saves and outside changes both rewrite
 * with a higher revision, so the tests can set the owner's edits against a card that moves on.
 * Calls are recorded and read back through inputsOf. The cache of unsent drafts outlives a mounted
 * panel and is emptied before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { api } from '#renderer/shell/procedures/index.ts';
import { useDraftCache } from '#renderer/shell/unsentWork.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { candidateOf, importOf } from '#shared/expenses/expense.fixture.ts';
import { REASSIGN } from '#shared/expenses/index.ts';
import { resultStatus, type CardButton, type ListedRoomResult } from '#shared/rooms/index.ts';
import { readableSource } from '../InboxEmailText.tsx';
import { DAY, listedCard } from '../listedCard.fixture.ts';
import type { PanelInputs } from './panelInputs.ts';
import { RoomResultPanel } from './RoomResultPanel.tsx';

const room = { workspaceId: 'default', programId: 'orders' };

/**
 * Takes the card from the query and not from a prop, so that a refetch reaches the panel as a poll
 * would. The given inputs are spread last and can replace the defaults.
 */
function Host(inputs: Partial<PanelInputs>) {
  const [result] = api.programs.roomResults.useQuery(room).data ?? [];
  return (
    result && (
      <RoomResultPanel
        {...room}
        result={result}
        leadName="Penny"
        busy={false}
        onSendAnswers={async () => true}
        {...inputs}
      />
    )
  );
}

async function openCard(
  fields: Partial<ListedRoomResult> = {},
  inputs: Partial<PanelInputs> = {},
  answers = {},
) {
  let card = listedCard(fields);
  // Each write raises the revision by one, so an untouched card has revision 1 and one changed
  // once has 2. The revisions expected further down count on this.
  const write = (change: Partial<ListedRoomResult>) => {
    card = listedCard({ ...card.record, ...change, revision: card.record.revision + 1 });
    return card.record;
  };
  // The two procedures listed after the spread win over answers of the same name from a test. To
  // replace them, a test calls main.answer later.
  const { screen, main, queryClient } = await renderInWindow(<Host {...inputs} />, {
    answers: {
      ...answers,
      'programs.roomResults': () => [card],
      'programs.editRoomRecord'(input) {
        const { revision, draft, values, reviewed } = input as ListedRoomResult;
        // An edit of an older revision is refused, so a save passes only if the panel has taken up
        // the latest card.
        if (revision !== card.record.revision) throw new Error('This result changed.');
        return write({
          draft,
          values,
          reviewed,
          status: resultStatus({ ...card.record, draft, values, reviewed }),
        });
      },
    },
  });
  await expect.element(screen.getByText(card.summary)).toBeVisible();
  // The exact match keeps 'Resume' apart from 'Resume this card'.
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  return {
    screen,
    main,
    button,
    reply: screen.getByRole('textbox', { name: 'Reply' }),
    see: (text: string) => expect.element(screen.getByText(text, { exact: false })).toBeVisible(),
    // Gives the inputs of the calls to one procedure in the order in which they were made.
    inputsOf: (path: string) =>
      main.calls.filter((call) => call.path === path).map(({ input }) => input as Record<string, unknown>),
    /** Somebody else writes the card, and a poll brings it. */
    async moveOn(change: Partial<ListedRoomResult>) {
      // The refetch is awaited, so the query has the new card before the test goes on.
      write(change);
      await queryClient.refetchQueries({ queryKey: [['programs', 'roomResults']] });
    },
  };
}

const expense = (candidate: Parameters<typeof candidateOf>[0], more: Partial<ListedRoomResult> = {}) => ({
  workType: 'expense_candidate' as const,
  expenseCandidate: candidateOf(candidate),
  ...more,
});

// The second argument replaces the state instead of merging into it. Without this, text left
// unsent by one test would turn up in the next.
beforeEach(() => useDraftCache.setState({}, true));

it('follows the card until the owner edits it, and then drops neither side unasked', async () => {
  const { reply, button, see, moveOn, inputsOf } = await openCard({ missing: [DAY] });
  await moveOn({ draft: 'They come this week.' });
  await expect.element(reply).toHaveValue('They come this week.');
  await reply.fill('They come on Friday.');
  await button('Friday').click();
  // This is the second change from outside and brings the card to revision 3. It also takes away
  // the question that the owner has just answered.
  await moveOn({ draft: 'Rewritten by the room.', missing: [] });

  await see('This card changed while you were editing it.');
  await expect.element(reply).toHaveValue('They come on Friday.');
  // Nothing can be reviewed until the owner has chosen a side.
  await expect.element(button('Review reply')).toBeDisabled();
  await button('Keep my changes').click();
  await button('Review reply').click();
  await expect.element(button('Send email')).toBeEnabled();
  const [saved] = inputsOf('programs.editRoomRecord');
  // Keeping the changes moves them onto the latest card: the save carries revision 3 with the
  // owner's words. The answer 'Friday' is gone, because its question is no longer asked.
  expect(saved).toMatchObject({ revision: 3, draft: 'They come on Friday.', reviewed: true });
  expect(saved?.values).toEqual({});
});

it('keeps what is typed during a save, and shows it when the card is closed elsewhere', async () => {
  const { reply, button, see, main, moveOn } = await openCard();
  const saved = Promise.withResolvers<object>();
  // Holds the save open, so that the next lines happen while it is still under way.
  main.answer('programs.editRoomRecord', () => saved.promise);
  await button('Review reply').click();
  await reply.fill('One more thing.');
  // The poll brings the saved card before the save itself answers. Both say revision 2, so neither
  // may wipe out what was typed in between.
  await moveOn({ status: 'ready', reviewed: true });
  saved.resolve(listedCard({ status: 'ready', reviewed: true, revision: 2 }).record);
  // The words typed during the save are not part of what was reviewed, so the reply has to be
  // reviewed again before it can go.
  await expect.element(button('Review reply')).toBeEnabled();
  await expect.element(button('Send email')).toBeDisabled();

  // A completed card is locked. The unsent words can no longer be saved, only shown.
  await moveOn({ status: 'completed', receipt: 'sent' });
  await see('They were not sent');
  await see('One more thing.');
});

it('says what keeps a draft from review, and never sends words that the owner has not seen', async () => {
  const { screen, reply, button, see, moveOn } = await openCard({ draft: 'They come on [day].' });
  await see('Replace draft placeholders');
  await expect.element(button('Review reply')).toBeDisabled();
  await reply.fill('They come on Friday.');
  await button('Review reply').click();
  await button('Send email').click();
  // The card changes while the dialog is open. The dialog must go on showing the words that the
  // owner approved, add that the card has changed, and refuse to send.
  await moveOn({ draft: 'Pay 900 dollars.' });
  const dialog = screen.getByRole('alertdialog');
  await expect
    .poll(() => dialog.query()?.textContent)
    .toMatch(/dana@shop.example.*They come on Friday.*This card changed/);
  await expect.element(dialog.getByRole('button', { name: 'Send email' })).toBeDisabled();
});

it('asks about a promise of the room, which the owner may send anyway, and about none of their own', async () => {
  const { screen, reply, button, see, inputsOf } = await openCard({ draft: 'I will send it today.' });
  await see('Is that right?');
  await expect.element(button('Review reply')).toBeDisabled();
  await button('Send anyway').click();
  const dialog = screen.getByRole('alertdialog');
  await expect.poll(() => dialog.query()?.textContent).toContain('I will send it today.');
  // Sending anyway saves the reply as reviewed and marks it as written, which records that the
  // owner accepted the promise as it stands.
  expect(inputsOf('programs.editRoomRecord')).toMatchObject([{ reviewed: true, asWritten: true }]);
  await dialog.getByRole('button', { name: 'Not now' }).click();
  // The owner's own promise needs no such question, so the plain review is open at once.
  await reply.fill('I will bring it today.');
  await expect.element(button('Review reply')).toBeEnabled();
});

it('saves a guess before it sends it, and says so when the room does not take it', async () => {
  // The room refuses the first sending and takes those after it.
  const onSendAnswers = vi
    .fn<NonNullable<PanelInputs['onSendAnswers']>>()
    .mockResolvedValueOnce(false)
    .mockResolvedValue(true);
  const { button, see, inputsOf } = await openCard(
    { missing: [DAY], status: 'needs_input' },
    { onSendAnswers },
  );
  // No choice was clicked, so 'Tuesday' is the suggested answer. It is saved first, which brings
  // the card to revision 2.
  await button('Update reply').click();
  await see('Answers were not sent.');
  await button('Update reply').click();
  await see('Answers sent to the room. It will rewrite the reply.');
  await expect.element(button('Update reply')).toBeDisabled();
  // There is one save for two clicks: the second finds the guess already saved and only sends
  // again, naming revision 2.
  expect(inputsOf('programs.editRoomRecord')).toMatchObject([
    { values: { day: 'Tuesday' }, reviewed: false },
  ]);
  expect(onSendAnswers.mock.lastCall?.[1]).toEqual({ kind: 'record', id: 'card', revision: 2 });
});

it('does not close a card with the second half of a double click on its answers', async () => {
  const { button, see, inputsOf } = await openCard({ workType: 'decision', missing: [DAY] });
  // The first click sends the answers, after which another button may stand under the pointer. The
  // second click must not close the card.
  await button('Use these answers').dblClick({ delay: 50 });
  await see('Answers sent to the room.');
  expect(inputsOf('programs.acknowledgeRoomRecord')).toEqual([]);
});

it('takes a suggested answer alone where it may settle what else is asked', async () => {
  const PAYER = { key: 'payment_account', label: 'Which card or account paid for this?', open: true };
  const { button, inputsOf } = await openCard({
    workType: 'expense_candidate',
    missing: [DAY, PAYER],
    status: 'needs_input',
  });
  await button('Send answers').click();
  // The open question goes out as an empty string instead of holding the answers back, since the
  // day alone may be enough for the room.
  await expect
    .poll(() => inputsOf('programs.submitRoomResultAnswers'))
    .toMatchObject([{ values: { day: 'Tuesday', payment_account: '' } }]);
});

it('repeats the request id of unchanged expense answers only', async () => {
  const { button, see, main, inputsOf } = await openCard({ workType: 'expense_candidate', missing: [DAY] });
  // Every submission fails, so each round of the loop is a repeat by the owner.
  main.answer('programs.submitRoomResultAnswers', () => Promise.reject(new Error('The disk is full.')));
  for (const choice of ['Tuesday', 'Tuesday', 'Friday']) {
    await button(choice).click();
    await button('Send answers').click();
    await see('The disk is full.');
  }
  // The same id for the same answers lets a repeat be known as such, while 'Friday' makes it a new
  // request.
  const [first, same, changed] = inputsOf('programs.submitRoomResultAnswers').map(
    (input) => input.clientRequestId,
  );
  expect(same).toBe(first);
  expect(changed).not.toBe(first);
});

it('defers a card only once its to-do is made, and makes no second one', async () => {
  const { screen, main, button, see, inputsOf } = await openCard(
    { priority: 'high' },
    {},
    { 'todos.list': () => [] },
  );
  // Creating the to-do makes it appear in the list with the same context, which is how the card
  // can find it again.
  main.answer('todos.create', (input) => {
    const suggestionContext = JSON.stringify((input as { suggestionContext: object }).suggestionContext);
    main.answer('todos.list', () => [{ id: 'todo', suggestionContext }]);
  });
  // The second step fails after the first has succeeded. The menu must then offer the existing
  // to-do and not make another.
  main.answer('programs.deferRoomRecord', () => Promise.reject(new Error('This result changed.')));
  await button('More').click();
  await screen.getByRole('menuitem', { name: 'Add to To-Do' }).click();
  await see('This result changed.');
  expect(inputsOf('todos.create')).toMatchObject([{ priority: 'high', tags: ['needs-you', 'orders'] }]);
  await button('More').click();
  await see('View To-Do');
});

const proposal = (more: Partial<CardButton>): CardButton => ({
  key: 'file',
  label: 'File it',
  objective: 'File it',
  summary: '',
  primary: false,
  status: 'available',
  ...more,
});

it('puts a new proposal where the owner is not about to press', async () => {
  const { button, moveOn } = await openCard({ workType: 'decision' });
  const leftOf = (name: string) => button(name).element().getBoundingClientRect().left;
  await expect.element(button('Mark handled')).toBeVisible();
  // The position is compared before and after, because a button that moves under the pointer would
  // take a click meant for another.
  const before = leftOf('Mark handled');
  await moveOn({ proposedActions: [proposal({})] });
  await expect.element(button('File it')).toBeVisible();
  expect(leftOf('Mark handled')).toBe(before);
  expect(leftOf('File it')).toBeGreaterThan(before);
});

it('shows the tool and arguments of a direct call before it runs', async () => {
  // The input names a message and a label that appear nowhere in the button's own label, so the
  // dialog has to show the call itself.
  const fastPath = {
    tool: 'gmail_modify_labels',
    input: { messageId: 'other', add: ['SPAM'] },
    connectionId: 'gmail',
  };
  const { screen, button, inputsOf } = await openCard({
    workType: 'decision',
    proposedActions: [proposal({ fastPath })],
  });
  await button('File it').click();
  await expect
    .poll(() => screen.getByRole('alertdialog').query()?.textContent)
    .toMatch(/gmail_modify_labels.*other.*SPAM/);
  // The first click only asks; the call is made by the button in the dialog.
  expect(inputsOf('programs.executeRoomProposedActionFast')).toEqual([]);
  await button('Run action').click();
  await vi.waitFor(() =>
    expect(inputsOf('programs.executeRoomProposedActionFast')).toMatchObject([{ key: 'file', revision: 1 }]),
  );
});

const lostConnection = {
  kind: 'connection',
  explanation: 'Signed out.',
  nextAction: 'Sign in.',
  runId: 'run',
  connectionId: 'books',
} as const;
/**
 * The run's status is left to each case, as it decides the way out: 'interrupted' gives Resume,
 * 'failed' gives a retry, though the state is 'failed' in both.
 */
const progress = { runId: 'run', requestId: 'request', kind: 'answer', state: 'failed' } as const;

// Each row gives the card's fields, the button to press, the procedure that must be called and the
// part of its input that matters.
it.each<[Partial<ListedRoomResult>, string, string, object]>([
  [{ status: 'unconfirmed' }, 'Check Gmail', 'checkRoomRecordReply', { id: 'card' }],
  [{ status: 'unconfirmed' }, 'Not sent', 'resolveUnconfirmedRoomRecord', { outcome: 'not_sent' }],
  [
    { status: 'unconfirmed', proposedActions: [proposal({ status: 'unconfirmed' })] },
    'It was done',
    'resolveUnconfirmedRoomRecord',
    { outcome: 'sent' },
  ],
  [
    { answerProgress: { ...progress, runStatus: 'interrupted' } },
    'Resume',
    'resumeStoppedRoomRequest',
    { requestId: 'request' },
  ],
  [
    { answerProgress: { ...progress, runStatus: 'failed' } },
    'Retry resolution',
    'submitRoomRequest',
    { target: { id: 'card', revision: 1 } },
  ],
  [
    expense({}, { answerProgress: { ...progress, kind: 'case', runStatus: 'failed' } }),
    'Retry resolution',
    'retryRoomCase',
    { revision: 1 },
  ],
  [expense({ amount: null }), 'Resolve', 'submitRoomRequest', { target: { id: 'card' } }],
  [
    expense({ status: 'possible_duplicate' }),
    'Not a duplicate',
    'clearExpenseDuplicateFlag',
    { revision: 1 },
  ],
  [
    expense({ action: importOf('failed_before_submission') }),
    'Import to QuickBooks',
    'prepareExpenseAction',
    { revision: 1 },
  ],
  [
    expense({ action: importOf('pending_approval') }),
    'Change or close',
    'withdrawUnapprovedExpenseAction',
    { revision: 1 },
  ],
  [
    { workType: 'expense_candidate', resolutionBlocker: lostConnection },
    'Resume this card',
    'recoverRoomItem',
    { blockedRunId: 'run', connectionId: 'books' },
  ],
  [expense({}, { status: 'deferred' }), 'Reopen card', 'takeUpRoomRecord', { revision: 1 }],
])('a card that is stuck has a way out (%#)', async (fields, label, path, input) => {
  const { button, inputsOf } = await openCard(fields);
  await button(label).click();
  // The array must match in length too, so a click that called the procedure twice would fail
  // here.
  await vi.waitFor(() => expect(inputsOf(`programs.${path}`)).toMatchObject([input]));
});

it('takes up a card that was set aside with a half-written reply, which waits there', async () => {
  const { reply, button, see, inputsOf, moveOn } = await openCard();
  await reply.fill('Half a thought');
  // Setting the card aside raises it to revision 2, which is the one that reopening must name.
  await moveOn({ status: 'deferred' });
  await button('Reopen card').click();
  await vi.waitFor(() => expect(inputsOf('programs.takeUpRoomRecord')).toMatchObject([{ revision: 2 }]));
  // The card is open again at a newer revision than the half-written reply was based on, so the
  // owner is asked which to keep.
  await moveOn({ status: 'needs_review' });
  await see('Your changes are still here.');
  await expect.element(reply).toHaveValue('Half a thought');
});

it('asks for approval of the write itself, and only of the revision that it shows', async () => {
  // The write says 9.10 and the reading 900. The dialog has to show the amount that would be
  // posted.
  const action = importOf('pending_approval', {
    payload: { purchase: { TotalAmt: 9.1, CurrencyRef: { value: 'USD' } } },
  });
  const { screen, button, moveOn } = await openCard(expense({ amount: 900, action }));
  await button('Import to QuickBooks').click();
  await expect.element(screen.getByRole('alertdialog').getByText('$9.10')).toBeVisible();
  // The dialog keeps the entry it was opened with, and the approval is withdrawn because the card
  // is no longer that revision.
  await moveOn(expense({ action: importOf('pending_approval') }));
  await expect.element(button('Approve and post')).toBeDisabled();
  await expect.element(screen.getByRole('alertdialog').getByText('$9.10')).toBeVisible();
});

it('lets an import in doubt be given up only after QuickBooks has said that it is missing', async () => {
  const inDoubt = expense({ action: importOf('outcome_unknown') }, { status: 'unconfirmed' });
  const { main, button, see, inputsOf } = await openCard(inDoubt);
  const answer = (outcome: string) => () => ({
    outcome,
    message: `Said ${outcome}`,
    result: listedCard(inDoubt).record,
  });
  // A check that failed says nothing about whether the purchase exists, so neither giving up nor
  // importing again may be offered.
  main.answer('programs.checkExpenseStatus', answer('problem'));
  await button('Check status').click();
  await see('Said problem');
  await expect.element(button('Mark as not posted')).not.toBeInTheDocument();
  await expect.element(button('Import to QuickBooks')).not.toBeInTheDocument();

  // Now QuickBooks has been asked and does not have the purchase, which opens the way to give it
  // up.
  main.answer('programs.checkExpenseStatus', answer('not_found'));
  await button('Check status').click();
  await button('Mark as not posted').click();
  await see('Mark it as not posted?');
  // The button in the dialog bears the same name as the one on the card, and the dialog comes
  // later in the page.
  await button('Mark as not posted').last().click();
  await vi.waitFor(() => expect(inputsOf('programs.markExpenseNotPosted')).toMatchObject([{ revision: 1 }]));
});

it('claims no vendor and no answers for a receipt that is being read for the first time', async () => {
  const unread = { vendor: 'Forwarded receipt', vendorRef: null, amount: 7.5 };
  // The progress is of kind 'answer', so it is the lack of any saved value that must keep 'Answers
  // saved' from being said.
  const answerProgress = { ...progress, state: 'working', runStatus: 'running' } as const;
  const { screen, see } = await openCard(expense(unread, { answerProgress }));
  await see('The room is working on this expense.');
  await expect.element(screen.getByText(/Answers saved|Forwarded receipt/)).not.toBeInTheDocument();
});

it('says once that an attempt left the card as it was', async () => {
  const { screen, button, see } = await openCard({
    answerProgress: {
      ...progress,
      runStatus: 'completed',
      error: 'The room finished without updating this card.',
    },
    resolutionBlocker: {
      kind: 'implementation',
      explanation: 'The attempt ended without a verified card publication.',
      nextAction: 'Retry resolution on this card.',
      retryRequired: true,
    },
  });
  await expect.element(button('Retry resolution')).toBeVisible();
  await see('The room finished without updating this card.');
  // The pattern covers both other voices: the blocker's own explanation and the general sentence
  // for a blocker of this kind. The attempt's error is the one that stays.
  await expect.element(screen.getByText(/verified card publication|cannot fix/)).not.toBeInTheDocument();
});

it('gives a case whose lead has left to another teammate', async () => {
  // An 'owner_input' blocker usually steps back behind the card's questions, but this next action
  // must bring up the picker for a new lead.
  const resolutionBlocker = { kind: 'owner_input', explanation: '', nextAction: REASSIGN } as const;
  const { screen, inputsOf } = await openCard(
    expense({}, { resolutionBlocker }),
    {},
    {
      'programs.roomCaseOwners': () => [{ id: 'mara', name: 'Mara' }],
    },
  );
  await screen.getByRole('combobox', { name: 'Change case lead' }).click();
  await screen.getByRole('option', { name: 'Mara' }).click();
  await vi.waitFor(() =>
    expect(inputsOf('programs.reassignRoomCaseOwner')).toMatchObject([{ ownerAgentId: 'mara' }]),
  );
});

it("answers the approval of a button's run on the card, and no other run's", async () => {
  const gate = (runId: string) => ({
    source: { type: 'workflow_run', id: runId },
    what: `Pay ${runId}?`,
    actions: [
      {
        id: 'yes',
        label: 'Approve',
        tone: 'primary',
        resolves: { via: 'runs.approve', runId, stepId: `step of ${runId}`, approved: true },
      },
    ],
  });
  const { main, button, see, moveOn, inputsOf } = await openCard();
  // The foreign approval comes first in the list, so a panel that simply took the first one would
  // fail.
  main.answer('home.decisionStack', () => ({ cards: [gate('other'), gate('run')] }));
  await moveOn({
    cardAction: { runId: 'run', label: 'Pay it', state: 'needs_ok' } as ListedRoomResult['cardAction'],
  });
  await see('Pay run?');
  await button('Approve').click();
  // The comparison is exact: one call, with the run and step of the card's own action.
  await vi.waitFor(() =>
    expect(inputsOf('runs.approve')).toEqual([
      { runId: 'run', stepId: 'step of run', approved: true, origin: 'room' },
    ]),
  );
});

// Angle brackets in plain text must survive, also around an address. Only real markup is taken
// out, a script goes with its content, and a run of blank lines shrinks to one.
it.each([
  ['3 < 4 and 5 > 2', '3 < 4 and 5 > 2'],
  ['Dana <dana@shop.example> wrote', 'Dana <dana@shop.example> wrote'],
  ['<p>One  \n\n\n\n\nTwo</p><script>alert(1)</script>', 'One\n\nTwo'],
])('reads the source %j', (text, readable) => expect(readableSource(text)).toBe(readable));

it('keeps an instruction that was not sent when its card is closed', async () => {
  const asking = { onEnd: vi.fn() };
  // Opens the card anew within the same test. The draft cache is not emptied in between, so what
  // was typed can come back.
  const open = async () => {
    const opened = await openCard({}, { asking }, { 'programs.runCardAction': () => ({}) });
    return { ...opened, field: opened.screen.getByRole('textbox', { name: 'Tell the room what to do' }) };
  };
  const first = await open();
  await first.field.fill('Ask for a photo first');
  // Closes the panel without sending, which must keep the instruction.
  await first.screen.unmount();
  const { screen, field, button } = await open();
  await expect.element(field).toHaveValue('Ask for a photo first');
  await button('Send to the room').click();
  await expect.poll(() => asking.onEnd.mock.calls.length).toBe(1);
  await screen.unmount();
  // Once sent, the instruction is gone from the cache too, so a third opening starts with an empty
  // field.
  await expect.element((await open()).field).toHaveValue('');
});
