/*
 * Drives the new-room form in a browser page, from a typed description or a stored draft to a made
 * room. `open` mounts the form with an answer for each procedure that it calls, and hands back
 * helpers to fill, press, look and read the inputs that were sent. What should outlast a visit
 * lies in storage, so several tests seed the draft key first, or unmount and open again. An answer
 * can be swapped midway to play another window or a second try.
 */
import { Link, useLocation } from 'react-router';
import { beforeEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { PLAN } from './draft.fixture.ts';
import { NewProgramView } from './NewProgramView.tsx';

const proposal = {
  name: 'Orders',
  roomHandle: '#orders',
  description: '',
  goalText: PLAN.goalText,
  guardrailsText: '',
  criteriaGuideline: '',
  firstWorkflowIntent: '',
};
/**
 * Revision 1 is where the counting starts: a copy taken from this setup expects 1 until a revise
 * or a save moves it on. Its empty notes parse to empty lists.
 */
const setup = {
  id: 's',
  status: 'draft',
  currentRevision: 1,
  proposal,
  operationalPlan: PLAN,
  capabilityNotes: {},
};
/**
 * The key under which `useSetupDraft` remembers the setup to resume. It is a function because the
 * active project is read from the store at the time of the call.
 */
const draftKey = () => `tavrin.room-setup.${useUIStore.getState().activeProjectId}`;

/**
 * Stands in for the app's routes. Any address but the form's is printed, so a test sees where it
 * was sent, and the link leads back without a new mount of the window.
 */
function Screen() {
  const { pathname } = useLocation();
  if (pathname === '/programs/new') return <NewProgramView />;
  return (
    <>
      <p>At {pathname}</p>
      <Link to="/programs/new">New room</Link>
    </>
  );
}

/**
 * The answers are keyed by procedure path. Those of the test are spread last, so they win over the
 * defaults, which describe one active agent, no packs and the interview turned off.
 */
async function open(search: string, answers: Record<string, () => unknown>) {
  const { screen, main } = await renderInWindow(<Screen />, {
    address: `/programs/new${search}`,
    answers: {
      'settings.getRoomSetupInterviewEnabled': () => false,
      'settings.getOneTeammateEnabled': () => true,
      'agents.list': () => [{ id: 'ada', name: 'Ada', role: ' Keeps the books ', status: 'active' }],
      'solutionPacks.list': () => [],
      'programs.listArchived': () => [],
      ...answers,
    },
  });
  return {
    main,
    screen,
    // `expect.element` tries again until the text shows or time runs out, so no test needs a wait
    // of its own after a press.
    see: (text: string) => expect.element(screen.getByText(text)).toBeVisible(),
    // Without `exact`, a name would also match buttons that merely contain it.
    press: (name: string) => screen.getByRole('button', { name, exact: true }).click(),
    field: (name: string) => screen.getByRole('textbox', { name, exact: true }),
    // The calls are filtered when this is called, so it has to come after the step that sends
    // them.
    inputsOf: (name: string) =>
      main.calls.filter(({ path }) => path === `programs.${name}`).map(({ input }) => input),
  };
}

beforeEach(() => page.viewport(1200, 1100));

// The draft goes through three revisions: 1 as stored, 2 from the new goal, 3 from the other
// window. The first change must keep the typed name, and the second must replace the copy.
it('keeps what was typed across a new goal, and follows a revision that another window saved', async () => {
  localStorage.setItem(draftKey(), 's');
  const operationalPlan = { ...PLAN, goalText: 'Track bills' };
  const revised = { proposal: { ...proposal, goalText: 'Track bills' }, operationalPlan };
  const { main, screen, press, field, see, inputsOf } = await open('', {
    'programs.getRoomSetup': () => setup,
    'programs.reviseRoomSetupGoal': () => ({ ...revised, setupId: 's', setupRevision: 2 }),
    'programs.saveRoomSetupPlan': () =>
      Promise.reject(new Error('This room setup changed in another window.')),
  });
  await field('Room name').fill('Bills');
  await field('Goal').fill('Track bills');
  await press('Update plan for this goal');
  // The reload after the revise still answers with revision 1. That is not above the copy's 2, so
  // the typed name stays.
  await expect.element(screen.getByRole('button', { name: 'Continue' })).toBeEnabled();
  await expect.element(field('Room name')).toHaveValue('Bills');
  await press('Continue');
  await expect.element(screen.getByRole('combobox', { name: 'When' })).toHaveTextContent('Every evening');

  await field('Responsibility').fill('Mine');
  // Swapped before the press: the refused save makes the form load the setup again, and it must
  // then find revision 3.
  main.answer('programs.getRoomSetup', () => ({ ...setup, ...revised, currentRevision: 3 }));
  await press('Continue');
  // Revision 3 is above the copy's 2, so the stored plan takes the place of "Mine", while the
  // message stays to explain it.
  await expect.element(field('Responsibility')).toHaveValue('Watch orders');
  await see('This room setup changed in another window.');
  // Matching a list of one also proves that the save was sent once. It expected 2, the revision
  // that the revise had returned.
  expect(inputsOf('saveRoomSetupPlan')).toMatchObject([{ expectedRevision: 2 }]);
});

it('makes one room of a double click', async () => {
  const { field, screen, see, inputsOf } = await open('', {
    'settings.getRoomSetupInterviewEnabled': () => true,
    'programs.createFromIntent': () => ({ kind: 'created', programId: 'orders' }),
  });
  await field('What should this room look after?').fill('Late sign orders');
  // The bare element takes both events in one go. A locator's click is asynchronous and would let
  // the page draw in between.
  const button = screen.getByRole('button', { name: 'Create room' }).element();
  // The second press comes before a busy page has drawn what the first one did.
  for (const detail of [1, 2]) button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  await see('At /programs/orders');
  expect(inputsOf('createFromIntent')).toHaveLength(1);
});

// The form keeps its copy on each change, and a new mount prefers it while the setup id is equal
// and its revision is not behind the stored one, here 1 against 1.
it('keeps what was typed while the owner is away to connect an account', async () => {
  localStorage.setItem(draftKey(), 'left');
  const answers = { 'programs.getRoomSetup': () => ({ ...setup, id: 'left' }) };
  const { screen, field } = await open('', answers);
  await field('Room name').fill('Bills');
  await screen.unmount();
  const back = await open('', answers);
  await expect.element(back.field('Room name')).toHaveValue('Bills');
});

// Without a query the draft is resumed, and its activation result leads on to the room. With
// `fresh=1` the empty form shows instead. In both cases the draft's key must be gone.
it.each([
  ['', 'At /programs/orders'],
  ['?fresh=1', 'What should this room look after?'],
])('a visit "%s" after the draft became a room forgets the draft', async (search, shown) => {
  localStorage.setItem(draftKey(), 's');
  const { see } = await open(search, {
    'programs.getRoomSetup': () => ({
      ...setup,
      status: 'activated',
      activationResult: { programId: 'orders' },
    }),
  });
  await see(shown);
  expect(localStorage.getItem(draftKey())).toBeNull();
});

// With the interview on, the description becomes a room at once; with it off, it becomes a draft
// to look over. The text must last until then and no longer.
it.each([
  [true, 'Create room', 'At /programs/books'],
  [false, 'Draft my room', 'Review your room'],
])('keeps a description until it has become a room or a draft (%s)', async (interview, action, done) => {
  // Each visit mounts the form anew, so only storage links one to the next. `fresh=1` shows the
  // description even when a draft has just been stored.
  const visit = async () => {
    const opened = await open('?fresh=1', {
      'settings.getRoomSetupInterviewEnabled': () => interview,
      'programs.createFromIntent': () => ({ kind: 'existing_room', route: '/programs/books' }),
      'programs.proposeFromIntent': () => ({
        setupId: 's',
        setupRevision: 1,
        proposal,
        operationalPlan: PLAN,
        source: 'llm',
        capabilityNotes: { workFrom: [], gaps: [] },
        packSuggestion: null,
      }),
      'programs.getRoomSetup': () => setup,
    });
    return { ...opened, description: opened.field('What should this room look after?') };
  };
  const first = await visit();
  await first.description.fill('Late invoices');
  await first.screen.unmount();
  const second = await visit();
  await expect.element(second.description).toHaveValue('Late invoices');
  await second.press(action);
  await second.see(done);
  await second.screen.unmount();
  await expect.element((await visit()).description).toHaveValue('');
});

it('does not offer to make a room again while it is being made', async () => {
  // Held open by the test, so that the form can be left and entered again while the call is still
  // running.
  const made = Promise.withResolvers();
  const { screen, field, press, see, inputsOf } = await open('?fresh=1', {
    'settings.getRoomSetupInterviewEnabled': () => true,
    'programs.createFromIntent': () => made.promise,
  });
  // A locator looks its element up at each use, so this one still works after the form has been
  // left and drawn again.
  const description = field('What should this room look after?');
  await description.fill('Late invoices');
  await press('Create room');
  await see('Setting up the room…');
  await press('Cancel');
  // `Screen` draws this link only away from the form, so finding it proves that Cancel has left.
  await screen.getByRole('link', { name: 'New room' }).click();
  await see('Setting up the room…');
  made.resolve({ kind: 'created', programId: 'invoices' });
  await expect.element(description).toHaveValue('');
  expect(inputsOf('createFromIntent')).toHaveLength(1);
});

// The lead's role, with its outer spaces trimmed, is the first text of the description. Nothing is
// typed here, so both tries send that text.
it('gives an agent a room, and keeps the text when that fails', async () => {
  const { main, press, field, see, inputsOf } = await open('?lead=ada', {
    'settings.getRoomSetupInterviewEnabled': () => true,
    'programs.directAgentMembership': () => ({ leads: null }),
    'programs.createFromIntent': () => Promise.reject(new Error('The disk is full.')),
  });
  await press('Create room');
  await see('The disk is full.');
  await expect.element(field('What should Ada look after?')).toHaveValue('Keeps the books');
  main.answer('programs.createFromIntent', () => ({ kind: 'existing_room', route: '/programs/books' }));
  await press('Create room');
  await see('At /programs/books');
  // The refused try is among the calls too, hence the last one.
  expect(inputsOf('createFromIntent').at(-1)).toMatchObject({
    intent: 'Keeps the books',
    leadAgentId: 'ada',
  });
});
