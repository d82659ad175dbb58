/*
 * Drives the whole room screen in a real browser, with the procedures behind it answered by the
 * tests. `openRoom` renders the room beside a readout of the address and buttons that leave it,
 * then waits for the composer. A test replaces single answers at the start or midway, acts as the
 * owner would, and checks the screen, the address or the recorded calls. Promises that are
 * resolved by hand hold an answer back, so that something can happen while it is pending.
 */
import { useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { listedCard } from '#renderer/cards/room/listedCard.fixture.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { toProgramDefinition, type ProgramRoomRequest, type RoomSetupItem } from '#shared/rooms/index.ts';
import { GenericProgramView } from './GenericProgramView.tsx';

/**
 * The id recurs in `requestOf`, in the addresses and in the rendered view, so these must change
 * together.
 */
const program = toProgramDefinition({
  id: 'orders',
  name: 'Orders',
  roomHandle: '#orders',
  description: '',
  usesCompanyState: false,
  personas: [{ name: 'Penny', role: 'Clerk', iconKey: 'user', colorKey: 'teal' }],
});

/**
 * One number feeds the ids, the sequence and the texts: `requestOf(3)` is `request-3` of `run-3`,
 * with "Question 3" and "Answer 3". The time of acceptance is the same for each unless overridden,
 * so their order rests on the sequence number.
 */
const requestOf = (number: number, more: Partial<ProgramRoomRequest> = {}): ProgramRoomRequest => ({
  id: `request-${number}`,
  roomId: 'room',
  programId: 'orders',
  acceptanceSequence: number,
  clientRequestId: `client-${number}`,
  kind: 'conversation',
  objective: `Question ${number}`,
  requester: { kind: 'local_user', accountId: null },
  runId: `run-${number}`,
  state: 'completed',
  acceptedAt: '2030-01-01T09:00:00.000Z',
  startedAt: null,
  completedAt: null,
  output: `Answer ${number}`,
  error: null,
  costUsd: 0,
  ...more,
});

/**
 * Shows the query decoded, so that tests can compare `object:artifact:doc-2` without escapes for
 * the colons.
 */
const Address = () => <output data-testid="address">{decodeURIComponent(useLocation().search)}</output>;
/**
 * Makes the error when the procedure is called, not when the test is set up, so no rejected
 * promise lies about unhandled.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

/**
 * Leaving unmounts the room but neither the router nor what surrounds it, so what is still there
 * after coming back was kept outside the room's components. "Found card" follows the same link
 * again, even when the address already names the card.
 */
function RoomAndElsewhere() {
  const [isThere, setThere] = useState(true);
  const navigate = useNavigate();
  return (
    <>
      <button onClick={() => void navigate('/programs/orders?result=card')}>Found card</button>
      <button onClick={() => void navigate('/programs/orders')}>Elsewhere</button>
      <button onClick={() => setThere(!isThere)}>{isThere ? 'Leave' : 'Come back'}</button>
      {isThere && <GenericProgramView programId="orders" />}
    </>
  );
}

/**
 * The given answers are spread last and so replace the defaults of the same path. A test that
 * passes `programs.roomRequests` itself makes `requests` without effect.
 */
async function openRoom({
  requests = [] as ProgramRoomRequest[],
  search = '',
  sharedChat = false,
  answers = {},
} = {}) {
  // The fixed height bounds the log, so that a long conversation scrolls inside it.
  const shown = await renderInWindow(
    <div style={{ height: 700 }}>
      <RoomAndElsewhere />
      <Address />
    </div>,
    {
      address: `/programs/orders${search}`,
      answers: {
        'programs.getById': () => ({ ...program, installed: true }),
        'programs.getRoomSession': () => ({ roomId: 'room', sessionId: 'chat', agentId: 'penny' }),
        'settings.getRoomScreenFlags': () => ({
          wallTabs: true,
          sharedChat,
          setupConversation: true,
          quietHeader: true,
        }),
        'settings.getApiKeyStatus': () => ({ anthropic: true }),
        'programs.roomRequests': () => requests,
        'programs.roomConversation': () => ({ entries: [], nextCursor: null }),
        'programs.roomExtras': () => ({
          materials: [{ artifactId: 'terms' }],
          standingRules: [],
          wallTabs: [],
        }),
        'artifacts.list': () => [
          { id: 'prices', name: 'Prices', type: 'note' },
          { id: 'terms', name: 'Terms', type: 'note' },
        ],
        ...answers,
      },
    },
  );
  // A locator looks its element up at each use, so `field` still works after the room was left and
  // mounted anew.
  const field = shown.screen.getByRole('combobox', { name: 'Message the room' });
  await expect.element(field).toBeVisible();
  // Exact, because a name would otherwise also match buttons that merely contain it, such as "Open
  // Quote 1" for "Quote".
  const press = (name: string) => shown.screen.getByRole('button', { name, exact: true }).click();
  // Gives the inputs recorded so far, in order of the calls. It is a snapshot, so waiting tests
  // call it again on each try.
  const inputsOf = (path: string) =>
    shown.main.calls
      .filter((call) => call.path === `programs.${path}`)
      .map(({ input }) => input as Record<string, unknown>);
  return { ...shown, field, press, inputsOf };
}

// Sets the size before each test, as one of them narrows the window.
beforeEach(() => page.viewport(1300, 800));

it('keeps a message that was refused, sends it again under the same id, and keeps what is typed meanwhile', async () => {
  const { screen, main, field, press, inputsOf } = await openRoom({
    answers: { 'programs.submitRoomRequest': refuse('The disk is full.') },
  });
  await field.fill('Which orders are open?');
  await press('Send');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  // Holds the second attempt open, so that the next text is typed while the message is still on
  // its way.
  const accepted = Promise.withResolvers<object>();
  main.answer('programs.submitRoomRequest', () => accepted.promise);
  await press('Send');
  await field.fill('And which are late?');
  // The list must contain the request before the sending resolves, or a reading that follows would
  // not find "Answer 1".
  main.answer('programs.roomRequests', () => [requestOf(1)]);
  accepted.resolve({ request: requestOf(1) });

  await expect.element(screen.getByText('Answer 1')).toBeVisible();
  await expect.element(field).toHaveValue('And which are late?');
  const [first, ...again] = inputsOf('submitRoomRequest');
  // Demands exactly one repetition with an equal input, the client's request id included. A new id
  // or a third call would fail here.
  expect(again).toEqual([first]);
});

it('a message that is accepted once the owner has been elsewhere does not wait to be sent again', async () => {
  const accepted = Promise.withResolvers<object>();
  const { field, press, inputsOf } = await openRoom({
    answers: { 'programs.submitRoomRequest': () => accepted.promise },
  });
  await field.fill('Order vinyl');
  await press('Send');
  // The call has to be on its way before the room is left; otherwise this would test an unsent
  // draft.
  await vi.waitFor(() => expect(inputsOf('submitRoomRequest')).toHaveLength(1));
  await press('Leave');
  await press('Come back');
  // While the outcome is open the text is still in the composer, and Enter must not send it a
  // second time.
  await expect.element(field).toHaveValue('Order vinyl');
  await field.click();
  await userEvent.keyboard('{Enter}');
  expect(inputsOf('submitRoomRequest')).toHaveLength(1);
  accepted.resolve({ request: requestOf(1) });
  // The sending began in a room since unmounted, yet its success must empty the composer of the
  // one now shown.
  await expect.element(field).toHaveValue('');
});

it('tells of a message that was refused also when the owner has left the room', async () => {
  const accepted = Promise.withResolvers<object>();
  const { screen, field, press, inputsOf } = await openRoom({
    answers: { 'programs.submitRoomRequest': () => accepted.promise },
  });
  await field.fill('Order vinyl');
  await press('Send');
  await vi.waitFor(() => expect(inputsOf('submitRoomRequest')).toHaveLength(1));
  await press('Leave');
  // Rejected after the room is gone, so the message has to be shown by something that outlives it.
  // Its text names what failed, as the composer is no longer there to explain it.
  accepted.reject(new Error('The disk is full.'));
  await expect.element(screen.getByText('Your message was not sent: The disk is full.')).toBeVisible();
});

// Both cases have the same resumable stopped request. Without a card in the address the message
// resumes it; with one the card takes precedence and a new request is submitted for its revision.
it.each([
  ['carries stopped work on', '', 'resumeStoppedRoomRequest', { requestId: 'request-1', message: 'Go on' }],
  ['about a card is new work', '?result=card', 'submitRoomRequest', { target: { id: 'card', revision: 3 } }],
])('a message %s', async (_name, search, path, input) => {
  const { field, press, inputsOf } = await openRoom({
    search,
    requests: [requestOf(1, { state: 'interrupted', stop: { cause: 'stopped', resumable: true } })],
    answers: {
      'programs.roomResults': () => [listedCard({ revision: 3 })],
    },
  });
  await field.fill('Go on');
  await press('Send');
  // An array of one matches only a single call, so a message sent twice would fail as well.
  await vi.waitFor(() => expect(inputsOf(path)).toMatchObject([input]));
});

it('what the owner writes answers the question that is open', async () => {
  const panel = { panelType: 'ask_user', inputId: 'colour', props: { question: 'Which colour?' } };
  // The source id equals the `runId` of `requestOf(1)`, which ties the question to the request
  // that needs input.
  const asked = { id: 'c', kind: 'input', programId: 'orders', ageMs: 1, source: { id: 'run-1' }, panel };
  const { field, main } = await openRoom({
    requests: [requestOf(1, { state: 'needs_input', output: null })],
    answers: {
      'home.decisionStack': () => ({ cards: [{ ...asked, actions: [] }] }),
      'runs.provideInput': () => ({ success: true }),
    },
  });
  // The placeholder shows that the question has been read. Text entered earlier could go out as an
  // ordinary message.
  await expect.element(field).toHaveAttribute('placeholder', 'Answer the room here, or above');
  await field.fill('Red');
  await userEvent.keyboard('{Enter}');
  // Looks in the calls directly, since `inputsOf` covers just the `programs.` paths. The answer
  // travels as a JSON string, not as an object.
  await vi.waitFor(() =>
    expect(main.calls.find(({ path }) => path === 'runs.provideInput')?.input).toMatchObject({
      runId: 'run-1',
      inputId: 'colour',
      answer: '{"answer":"Red"}',
    }),
  );
  await expect.element(field).toHaveValue('');
});

it('opens a card from its link each time the link is followed, and only then', async () => {
  const { screen, press } = await openRoom({
    search: '?result=card',
    answers: { 'programs.roomResults': () => [listedCard()] },
  });
  // This button stands for the open card: it is there while messages are aimed at the card and
  // gone once the owner has left it.
  const leave = screen.getByRole('button', { name: 'Write to the whole room instead' });
  await leave.click();
  await screen.getByRole('tab', { name: 'Artifacts' }).click();
  // The address still names the card after the change of tab, so the next line proves that a
  // lingering parameter does not open it again.
  await expect.element(screen.getByTestId('address')).toHaveTextContent('?result=card&wall=documents');
  await expect.element(leave).not.toBeInTheDocument();
  // Goes to an address with the same `result`, and that must count as following the link anew.
  await press('Found card');
  await expect.element(leave).toBeVisible();
});

it('takes what is written after a card is finished for the whole room', async () => {
  const { screen, field, press, inputsOf } = await openRoom({
    search: '?result=card',
    answers: { 'programs.roomResults': () => [listedCard({ status: 'completed' })] },
  });
  await field.fill('Archive the newsletters');
  // The link names the card, but a completed one must not become the target of the message.
  await expect.element(screen.getByText(/^About /)).not.toBeInTheDocument();
  await press('Send');
  await vi.waitFor(() =>
    expect(inputsOf('submitRoomRequest')).toMatchObject([{ objective: 'Archive the newsletters' }]),
  );
  // `toMatchObject` ignores additional properties, so the check above would pass with a target
  // too. This one rules it out.
  expect(inputsOf('submitRoomRequest')).not.toMatchObject([{ target: { id: 'card' } }]);
});

it('what was typed about a card is still about it when the owner comes back to the room', async () => {
  const { screen, field, press, inputsOf } = await openRoom({
    search: '?result=card',
    answers: { 'programs.roomResults': () => [listedCard({ revision: 3 })] },
  });
  await expect.element(screen.getByText(/^About /)).toBeVisible();
  await field.fill('Make it shorter');
  await press('Leave');
  // Takes `result` out of the address while the room is away. The target found after coming back
  // can therefore come only from the kept draft, not from the link.
  await press('Elsewhere');
  await press('Come back');
  await expect.element(screen.getByText(/^About /)).toBeVisible();
  await press('Send');
  await vi.waitFor(() =>
    expect(inputsOf('submitRoomRequest')).toMatchObject([
      { objective: 'Make it shorter', target: { id: 'card', revision: 3 } },
    ]),
  );
});

it('sends a file with the message until the room has really kept it, and never one that it keeps', async () => {
  const { screen, main, field, press, inputsOf } = await openRoom({
    answers: { 'programs.addMaterial': refuse('Not now.') },
  });
  const mentioned = screen.getByRole('list', { name: 'Mentioned' });
  // Picks Terms, which the room already keeps, and then Prices, which it does not. The option must
  // be visible before Tab is pressed, or Tab would have nothing to choose.
  for (const typed of ['@ter', '@pri']) {
    await field.fill(typed);
    await expect.element(screen.getByRole('option')).toBeVisible();
    await userEvent.keyboard('{Tab}');
  }
  await press('Keep with room');
  await expect.element(screen.getByText('Not now.')).toBeVisible();
  await field.fill('Quote it');
  // Refused on purpose: the mention then survives the sending and can still be kept with the room
  // below.
  main.answer('programs.submitRoomRequest', refuse('Busy.'));
  await press('Send');
  // The array must match in length, so Prices is sent because keeping it failed, and Terms is not
  // sent at all.
  await vi.waitFor(() =>
    expect(inputsOf('submitRoomRequest')).toMatchObject([{ contextRefs: [{ id: 'prices' }] }]),
  );

  main.answer('programs.addMaterial', () => []);
  await press('Keep with room');
  // Once keeping succeeds nothing is left to send along, and the list itself disappears.
  await expect.element(mentioned).not.toBeInTheDocument();
});

it('takes the files of a drop that it can read, and says why not the others', async () => {
  const { screen, field } = await openRoom({
    answers: {
      'artifacts.createTextArtifact': (input: unknown) => ({
        id: 'new',
        name: (input as { name: string }).name,
      }),
    },
  });
  const dataTransfer = new DataTransfer();
  // One file for each outcome: a lone space counts as empty, `.PNG` is refused and named in lower
  // case, and `rates.v2.txt` loses just its last extension and becomes `rates.v2`.
  for (const [name, text] of Object.entries({
    'blank.md': ' ',
    'logo.PNG': 'x',
    'rates.v2.txt': 'Brass 40',
  })) {
    dataTransfer.items.add(new File([text], name));
  }
  // The event must bubble to reach a handler that sits above the field.
  field.element().dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  await expect.element(screen.getByRole('button', { name: 'Remove rates.v2' })).toBeVisible();
  await expect.element(screen.getByText('blank.md is empty.')).toBeInTheDocument();
  await expect.element(screen.getByText(/^Can't read \.png files/)).toBeInTheDocument();
});

it('shows a new document on the wall, but no old one, and not against a later choice of the owner', async () => {
  const made = (number: number, acceptedAt: string) =>
    requestOf(number, {
      acceptedAt,
      artifact: { id: `doc-${number}`, revision: '1', title: `Quote ${number}` },
    });
  // The array is added to later. The answer returns a copy, so each reading gets a new list and
  // not one that changes under the cache.
  const requests = [made(1, '2020-01-01T09:00:00.000Z')];
  const { screen, press, queryClient } = await openRoom({
    requests,
    answers: { 'programs.roomRequests': () => [...requests] },
  });
  const address = screen.getByTestId('address');
  // Adds a finished document, has the requests read again and waits for its answer to appear. The
  // query key is a prefix, so it matches whatever input the screen used.
  const arrives = async (number: number) => {
    requests.push(made(number, '2020-01-02T09:00:00.000Z'));
    void queryClient.invalidateQueries({ queryKey: [['programs', 'roomRequests']] });
    await expect.element(screen.getByText(`Answer ${number}`)).toBeInTheDocument();
  };
  await expect.element(screen.getByText('Answer 1')).toBeVisible();
  // The first document was there when the room opened, so it must not turn the wall.
  await expect.element(address).toBeEmptyDOMElement();
  await arrives(2);
  await expect.element(address).toHaveTextContent('?wall=object:artifact:doc-2&peek=object:artifact:doc-2');
  // The owner's own choice. The document that arrives next must leave the address at `doc-1`.
  await press('Open Quote 1');
  await arrives(3);
  await expect.element(address).toHaveTextContent('?wall=object:artifact:doc-1&peek=object:artifact:doc-1');
});

it('keeps what the wall shows when a document was finished while the owner was elsewhere', async () => {
  const listed = Promise.withResolvers<ProgramRoomRequest[]>();
  const { screen, main, press } = await openRoom({
    requests: [requestOf(1, { state: 'working', output: null })],
  });
  await expect.element(screen.getByText('Question 1')).toBeVisible();
  await press('Leave');
  // Set while the room is away, so that its first reading after the return stays pending.
  main.answer('programs.roomRequests', () => listed.promise);
  await press('Come back');
  // With the new list still held back, this can come only from what was read before. The document
  // then arrives as a change to a request already on the screen, which must not pass for one
  // finished before the owner's eyes.
  await expect.element(screen.getByText('Question 1')).toBeVisible();
  listed.resolve([requestOf(1, { artifact: { id: 'quote', revision: '1', title: 'Quote' } })]);
  await expect.element(screen.getByRole('button', { name: 'Open Quote' })).toBeVisible();
  // The wall would turn to the document within a moment.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await expect.element(screen.getByTestId('address')).toBeEmptyDOMElement();
});

it('opens a long conversation at its end, in order, and reads the logs only of the replies in view', async () => {
  // Newest first: the entry at 0 is request 500 and the one at 499 is request 1. As their times
  // are equal, the timeline has to order them by sequence number.
  const entries = Array.from({ length: 500 }, (_, at) => ({
    id: `turn-${at}`,
    kind: 'work',
    request: requestOf(500 - at),
  }));
  const { screen, inputsOf } = await openRoom({
    sharedChat: true,
    answers: { 'programs.roomConversation': () => ({ entries, nextCursor: null }) },
  });
  await expect.element(screen.getByText('Answer 500')).toBeInViewport();
  // The log of a reply is read when its row is drawn. Fewer than 20 readings for 500 rows shows
  // that the rest are still blanks.
  expect(inputsOf('roomConversationSource').length).toBeLessThan(20);
  screen
    .getByRole('log')
    .element()
    .dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
  screen.getByRole('log').element().scrollTo({ top: 0 });
  // Exact, because "Answer 1" is also contained in "Answer 10" and "Answer 100".
  await expect.element(screen.getByText('Answer 1', { exact: true })).toBeInViewport();
});

it('shows a card that waits for the owner, also when they have scrolled away from it', async () => {
  const requests = Array.from({ length: 30 }, (_, at) => requestOf(at + 1));
  const { screen } = await openRoom({ answers: { 'programs.roomRequests': () => [...requests] } });
  await expect.element(screen.getByText('Answer 30')).toBeInViewport();
  const log = screen.getByRole('log').element();
  // Scrolling by script sends no wheel event, so the owner's own movement is imitated before the
  // jump to the top.
  log.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
  log.scrollTo({ top: 0 });
  await expect.element(screen.getByText('Answer 1', { exact: true })).toBeInViewport();

  const payload = { purpose: 'initial', goal: 'Answer every order.' } as const;
  const card = { id: 'card', kind: 'settings', state: 'open', payload } as unknown as RoomSetupItem;
  // Index 29 holds request 30, the last row and far from the view. Nothing asks for a new reading
  // here, so the card arrives with the screen's own polling, hence the long timeout.
  requests[29] = requestOf(30, { setupItems: [card] });
  await expect
    .element(screen.getByRole('button', { name: 'Looks good' }), { timeout: 15_000 })
    .toBeInViewport();
});

it('tells of a rule below the conversation only where no card of it shows it', async () => {
  const payload = { purpose: 'initial', rules: ['Never write twice.'] } as const;
  const card = { id: 'card', kind: 'settings', state: 'applied', payload } as unknown as RoomSetupItem;
  // An hour after the request was accepted, which puts the rule below it.
  const at = '2030-01-01T10:00:00.000Z';
  const { screen } = await openRoom({
    answers: {
      'programs.roomRequests': () => [requestOf(1, { setupItems: [card] })],
      'programs.roomExtras': () => ({
        materials: [],
        standingRules: [
          { id: 'one', at, text: 'Never write twice.' },
          { id: 'two', at, text: 'Sign as Penny.' },
        ],
        wallTabs: [],
      }),
    },
  });
  await expect.element(screen.getByText('Standing rule Sign as Penny.')).toBeVisible();
  // The one place is the card. A row for the same rule would make it two.
  expect(screen.getByText('Never write twice.').elements()).toHaveLength(1);
});

it('starts a first task only once it is saved, and offers it no more once it has run', async () => {
  const setup = { task: 'Chase quotes', source: { sourceMode: 'connected' }, sourceReady: true };
  const { screen, main, press, inputsOf } = await openRoom({
    answers: {
      'programs.roomRunSetup': () => setup,
      'programs.submitRoomRequest': () => ({ request: requestOf(1) }),
      'programs.saveRoomRunSetup': refuse('The disk is full.'),
    },
  });
  await press('Run first task');
  await screen.getByRole('textbox', { name: 'What the room should do' }).fill('Chase late quotes');
  await press('Start');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  // The failed saving must stop the start before any request is submitted.
  expect(inputsOf('submitRoomRequest')).toEqual([]);
  main.answer('programs.saveRoomRunSetup', () => null);
  // Changed before the second start, so that a reading of the setup after the run finds `hasRun`
  // and the offer goes away.
  main.answer('programs.roomRunSetup', () => ({ ...setup, hasRun: true }));
  await press('Start');
  await vi.waitFor(() =>
    expect(inputsOf('submitRoomRequest')).toMatchObject([
      { kind: 'finite_preparation', objective: expect.stringContaining('Chase late quotes') },
    ]),
  );
  await expect.element(screen.getByRole('button', { name: 'Run first task' })).not.toBeInTheDocument();
});

it('closes the wall when the window gets narrow, and keeps the composer under it when it is opened there', async () => {
  const { screen, field, press } = await openRoom({
    answers: { 'programs.submitRoomRequest': () => ({ request: requestOf(1) }) },
  });
  const wall = screen.getByRole('complementary', { name: 'Wall' });
  await expect.element(wall).toBeVisible();
  await page.viewport(900, 600);
  await expect.element(wall).not.toBeInTheDocument();
  // Opening it by hand in the narrow window must work even though narrowing closed it.
  await press('Work');
  await expect.element(wall).toBeVisible();
  await field.fill('Which orders are open?');
  await press('Send');
  // Sending closes the wall here, so that the conversation with the reply is visible again.
  await expect.element(wall).not.toBeInTheDocument();
  await expect.element(screen.getByRole('log')).toBeVisible();
});

it('polls nothing while the window is hidden', async ({ onTestFinished }) => {
  // Only intervals are faked. Timeouts stay real, as `polled` itself waits on one.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  // Hidden from before the first render, and restored when the test finishes, even if it fails.
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  onTestFinished(() => visibility.mockRestore());
  // The open Activity tab and a working request give the screen something to keep up to date, so
  // silence is not merely due to an idle room.
  const { main } = await openRoom({
    search: '?wall=activity',
    requests: [requestOf(1, { state: 'working', output: null })],
  });
  /** What is asked for in a minute. */
  async function polled() {
    // Counts from here, so that the calls of loading are left out. The real pause after the minute
    // lets requests that were set off get recorded.
    const before = main.calls.length;
    await vi.advanceTimersByTimeAsync(60_000);
    await new Promise((resolve) => setTimeout(resolve, 100));
    return main.calls.slice(before).map(({ path }) => path);
  }
  // Once the room has loaded. A poll would ask in every minute.
  await expect.poll(polled).toEqual([]);
  // The counterpart: the same measurement does see polling in a visible window, so the empty
  // result above means something.
  visibility.mockReturnValue('visible');
  await expect.poll(polled).toContain('programs.roomRequests');
});
