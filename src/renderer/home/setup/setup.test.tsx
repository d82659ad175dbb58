/*
 * Renders one set-up step at a time in a browser, with the main process replaced by a table of
 * answers, and checks what the step sends. showStep does the mounting and returns helpers to press
 * buttons, read the recorded calls and wait for the card to be resolved. Many tests swap an answer
 * midway, from a refusal to a success, to show that the same button can be pressed again and what
 * is then repeated or not. The compose bar and the current address are rendered beside the card,
 * because some steps end there.
 */
import { useLocation } from 'react-router';
import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { SetupCardDetails } from '#shared/feed/index.ts';
import { ComposeBar } from '../compose/ComposeBar.tsx';
import { productSentenceIssue } from './HeroBody.tsx';
import { SetupCardBody } from './SetupCardBody.tsx';

/**
 * Keyed by procedure path; each handler gets the input of the call.
 */
type Answers = Record<string, (input: unknown) => unknown>;
/**
 * Gives back a handler rather than a promise, so the rejection arises only when the call is made.
 * A promise rejected up front would be reported as unhandled.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));
/**
 * Passes productSentenceIssue: at 38 characters it is over the minimum of 15, and 'hospitals' is
 * not a word after which a sentence goes on.
 */
const SENTENCE = 'We make wayfinding signs for hospitals';
/**
 * The status and config.integrationId are among the things isWorkingGmail looks at; with another
 * integration id it would pass over this entry.
 */
const GMAIL = {
  id: 'gmail',
  name: 'Google Workspace',
  status: 'connected',
  config: { transport: 'builtin', integrationId: 'google-workspace' },
};
/**
 * Paths that done() leaves out, so that its lists hold just the changes a test is about. Names are
 * matched at the end of the path, which also drops programs.getRoomSession although it is sent as
 * a mutation. The last two alternatives are writes left out on purpose by name.
 */
const READS = /\.(get\w*|list|catalog|waitingCount)$|recordDecision|startFirstSourceReview/;

/**
 * An output element has the implicit role 'status', by which a test can read the current path.
 */
const Address = () => <output>{useLocation().pathname}</output>;

/**
 * Mounts the card for one step. The answers given by a test are spread last, so they replace the
 * defaults of the same path; main.answer can replace them again after mounting.
 */
async function showStep(setup: SetupCardDetails, answers: Answers = {}) {
  let resolved = 0;
  const { screen, main } = await renderInWindow(
    <>
      <SetupCardBody setup={setup} onResolved={() => (resolved += 1)} exit="Skip" />
      <ComposeBar />
      <Address />
    </>,
    {
      answers: {
        'home.answerSetupCard': () => ({}),
        'home.recordDecision': () => null,
        'companyState.captureMany': () => [],
        'companyState.confirm': () => null,
        'companyState.deprecate': () => null,
        'companyState.startResearch': () => ({ started: true }),
        'onboarding.profile.get': () => ({ priorities: ['inbox', 'weekly-brief'], profileText: 'Signs' }),
        'onboarding.profile.upsert': () => ({}),
        'solutionPacks.install': (input) => ({
          landingPlaybookId: `${(input as { packId: string }).packId}-landing`,
        }),
        'connections.list': () => [GMAIL],
        'connections.catalog': () => [],
        'programs.getRoomSession': () => ({}),
        'programs.startFirstSourceReview': () => ({ requestId: 'review' }),
        'programs.verifyEmailSource': () => ({}),
        'rfp.startScan': () => ({ scanId: 'scan', runIds: [], errors: [] }),
        'runs.start': () => ({ runId: 'run' }),
        'settings.getApiKeyStatus': () => ({ anthropic: true }),
        'auth.getStatus': () => ({ user: null }),
        'settings.getGuidedFirstRunEnabled': () => true,
        'settings.getRoomSetupInterviewEnabled': () => true,
        ...answers,
      },
    },
  );
  // Exact, because by default a name also matches buttons that merely contain it, and the compose
  // bar brings buttons of its own.
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click();
  // The inputs of all calls to one path, oldest first. Refused calls count too, so a retry shows
  // up as a second entry.
  const sent = (path: string) => main.calls.flatMap((call) => (call.path === path ? [call.input] : []));
  return {
    screen,
    main,
    press,
    sent,
    /** What was changed, in order. */
    done: () => main.calls.flatMap(({ path }) => (READS.test(path) ? [] : path)),
    // Names in the latest capture. Before any capture this is undefined, which is why it can be
    // polled until the facts arrive.
    facts: () =>
      (sent('companyState.captureMany') as { facts: { name: string }[] }[])
        .at(-1)
        ?.facts.map(({ name }) => name),
    // Waits for a count of exactly one: a card that had already resolved twice would stand at 2
    // and fail.
    isResolved: () => expect.poll(() => resolved).toBe(1),
  };
}

// The first two rows press 'None of these' after and before a registration, and the later press
// wins both times. The deal_band row starts from the two preset bands: '$100K–1M' is taken out and
// '$5M+' added, which leaves '$1M–5M' and '$5M+'.
it.each<[SetupCardDetails['step'], string[], string[]]>([
  [
    'certifications',
    ['SAM.gov', '8(a)', 'None of these'],
    ['Holds no registrations or set-aside certifications'],
  ],
  ['certifications', ['None of these', '8(a)'], ['Holds the 8(a) certification']],
  ['deal_band', ['$100K–1M', '$5M+'], ['Contract sizes worth a bid: $1M–5M, $5M+']],
  [
    'geography_runway',
    ['Nationwide', '30 days'],
    ['Delivers nationwide', 'Needs at least 30 days to respond to a bid'],
  ],
])('keeps what was chosen for %s by %j', async (step, choices, facts) => {
  const card = await showStep({ step });
  // One press at a time, since each click handler works from the list of the last render.
  for (const choice of choices) await card.press(choice);
  expect(accessibilityFindings(document.body)).toEqual([]);
  await card.press('Save');
  await card.isResolved();
  expect(card.facts()).toEqual(facts);
  // Equality on the whole list shows that the step was settled once, and without a route.
  expect(card.sent('home.answerSetupCard')).toEqual([{ workspaceId: 'default', step, outcome: 'answered' }]);
});

it('reads the states as they are typed, and saves nothing without an answer', async () => {
  const { screen, press, facts } = await showStep({ step: 'geography_runway' });
  await expect.element(screen.getByRole('button', { name: 'Save' })).toBeDisabled();
  await screen.getByLabelText('States').fill('OH, IN  MI');
  // Takes the preset of 7 days away, so the capture holds the states and no fact about response
  // time.
  await press('No minimum');
  await press('Save');
  await expect.poll(facts).toEqual(['Delivers in OH, IN, MI']);
});

it('settles the facts once each has its answer', async () => {
  const candidates = ['Signs', 'Chairs', 'Banners'].map((name) => ({
    entityId: name,
    categoryKey: 'products_services',
    name,
    note: null,
  }));
  const { screen, main, press, sent, isResolved } = await showStep({ step: 'confirm_facts', candidates });
  // The refusal is set after mounting and lifted below, so the same button is tried under both
  // answers.
  main.answer('companyState.deprecate', refuse('Not now.'));
  await press('Not us: Chairs');
  await expect.element(screen.getByText('Not now.')).toBeVisible();
  main.answer('companyState.deprecate', () => null);
  await press('Not us: Chairs');
  await expect.element(screen.getByText('Removed')).toBeVisible();
  await press('Confirm all');
  await isResolved();
  // 'Confirm all' covers only what is still open: Chairs was removed and must not be confirmed.
  // toMatchObject also compares the length of the array, so a third call would fail here.
  expect(sent('companyState.confirm')).toMatchObject([{ entityId: 'Signs' }, { entityId: 'Banners' }]);
  expect(sent('home.answerSetupCard')).toHaveLength(1);
});

it('adds a role’s priorities to the stored ones, and waits until these are known', async () => {
  const { screen, main, press, sent, isResolved } = await showStep(
    { step: 'role' },
    { 'onboarding.profile.get': refuse('The profile is being read.') },
  );
  const owner = screen.getByRole('button', { name: 'Business owner' });
  await expect.element(owner).toBeDisabled();
  // A promise held open keeps the second read pending, so the state between the retry and its
  // result can be looked at.
  const stored = Promise.withResolvers();
  main.answer('onboarding.profile.get', () => stored.promise);
  await press('Try again');
  await expect.element(screen.getByRole('button', { name: 'Try again' })).not.toBeInTheDocument();
  // The error is gone but the priorities are still unknown. A choice made now would be merged into
  // an empty list and send that in place of the stored ones.
  await expect.element(owner).toBeDisabled();
  stored.resolve({ priorities: ['inbox', 'weekly-brief'] });
  await expect.element(owner).toBeEnabled();
  await owner.click();
  await isResolved();
  // Stored priorities come first and the one the role suggests is added at the end.
  expect(sent('onboarding.profile.upsert')).toMatchObject([
    { role: 'founder', priorities: ['inbox', 'weekly-brief', 'competitors'] },
  ]);
});

it.each([
  ['starts the first review', {}, /Ivo is reviewing your inbox/],
  ['starts none without a model', { 'settings.getApiKeyStatus': () => ({}) }, /^Gmail connected$/],
  [
    'stays connected when none can start',
    { 'programs.startFirstSourceReview': refuse('No access.') },
    /^Gmail connected$/,
  ],
])('connects Gmail and %s', async (_, answers, notice) => {
  // Holds back whether a model key exists until the button has been pressed. A step that took the
  // unknown state for a no would start no review and fail the first row.
  const keys = Promise.withResolvers();
  const { screen, press, isResolved } = await showStep(
    { step: 'connect_email' },
    { 'settings.getApiKeyStatus': () => keys.promise, ...answers },
  );
  await press('Connect Google');
  // On a slow computer it is known only now whether there is a model.
  keys.resolve({ anthropic: true });
  await expect.element(screen.getByText(notice)).toBeVisible();
  await isResolved();
});

it('leaves the card where no folder was picked', async () => {
  const { screen, press, done } = await showStep(
    { step: 'import_notes' },
    { 'knowledgeDocs.startFolderImport': () => ({ canceled: true }) },
  );
  await press('Choose a folder');
  await expect.element(screen.getByRole('button', { name: 'Choose a folder' })).toBeEnabled();
  // The button being enabled again shows that the import call has come back, so the list is
  // complete: no home.answerSetupCard follows a cancelled picker.
  expect(done()).toEqual(['knowledgeDocs.startFolderImport']);
});

it('keeps what the owner said before it starts a search, and starts only one', async () => {
  const { screen, main, press, sent, done, facts, isResolved } = await showStep(
    { step: 'hero' },
    { 'settings.getRoomSetupInterviewEnabled': () => false },
  );
  // Settling is the last call, so refusing it leaves a card whose work is done but which still
  // stands open.
  main.answer('home.answerSetupCard', refuse('The disk is full.'));
  await press('Government contracts');
  await screen.getByLabelText('What do you sell, and who buys it?').fill(SENTENCE);
  await press('Find bids');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  // The order matters: the sentence is captured before the scan starts, and the card is settled
  // last. If settling came earlier, a later failure would have no card left to try again from.
  expect(done()).toEqual([
    'solutionPacks.install',
    'solutionPacks.install',
    'companyState.captureMany',
    'onboarding.profile.upsert',
    'rfp.startScan',
    'companyState.startResearch',
    'home.answerSetupCard',
  ]);
  expect(facts()).toEqual([SENTENCE]);
  // The owner's own description stays.
  expect(sent('onboarding.profile.upsert')).toEqual([{ workspaceId: 'default', priorities: ['rfp'] }]);

  main.answer('home.answerSetupCard', () => ({}));
  await press('Find bids');
  await isResolved();
  // Two presses but one scan: the second press only has to get past the settling that failed.
  expect(sent('rfp.startScan')).toHaveLength(1);
  expect(sent('home.answerSetupCard').at(-1)).toMatchObject({ step: 'hero', route: 'rfp' });
});

it('starts the first brief on stocks once, whatever fails after it', async () => {
  const { screen, main, press, sent, isResolved } = await showStep(
    { step: 'hero' },
    { 'solutionPacks.saveSetupInput': () => ({ value: 'AAPL' }) },
  );
  main.answer('home.answerSetupCard', refuse('The disk is full.'));
  await press('Stock briefs');
  await screen.getByLabelText('Which stocks do you hold?').fill('AAPL');
  await press('Start the morning brief');
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  main.answer('home.answerSetupCard', () => ({}));
  await press('Start the morning brief');
  await isResolved();
  // Both presses save the stocks, but only the first asks for a run. The retry sends runFirst:
  // false, so the owner does not get a second brief.
  expect(sent('solutionPacks.saveSetupInput')).toMatchObject([{ runFirst: true }, { runFirst: false }]);
});

it('searches one market with its pack alone where the search is not guided', async () => {
  const { screen, press, sent, isResolved } = await showStep(
    { step: 'hero' },
    {
      'settings.getRoomSetupInterviewEnabled': () => false,
      'settings.getGuidedFirstRunEnabled': () => false,
    },
  );
  await press('Government contracts');
  await screen.getByLabelText('What do you sell, and who buys it?').fill(SENTENCE);
  // Takes this market out of the choice, which leaves the federal pack as the only one installed
  // below.
  await press('State and local');
  await press('Find bids');
  await isResolved();
  expect(sent('solutionPacks.install')).toMatchObject([{ packId: 'federal-rfp', skipBundle: true }]);
  // The playbook id comes from the install answer in showStep, which adds '-landing' to the pack
  // id. It shows that the run uses what the install returned.
  expect(sent('runs.start')).toMatchObject([
    { playbookId: 'federal-rfp-landing', inputs: { products: SENTENCE }, force: true },
  ]);
});

// The room interview is enabled in the default answers, so the card asks for no sentence here and
// goes straight to the room.
it.each([
  ['Government contracts', 'Open the RFP room', '/programs/rfp', 'rfp'],
  ['Inbox triage', 'Open the Inbox room', '/programs/inbox', 'inbox'],
])('leaves the questions for %s to the room that asks them', async (useCase, button, address, route) => {
  const { screen, press, sent, isResolved } = await showStep({ step: 'hero' });
  await press(useCase);
  await press(button);
  // The address is rendered as text by Address, so finding it proves the navigation.
  await expect.element(screen.getByText(address)).toBeVisible();
  await isResolved();
  expect(sent('home.answerSetupCard')).toMatchObject([{ route }]);
  expect(sent('onboarding.profile.upsert')).toMatchObject([{ priorities: [route] }]);
});

it('takes the key of an AI provider where it asks for it', async () => {
  const { screen, press, main, sent, isResolved } = await showStep(
    { step: 'model_key' },
    { 'settings.tryApiKey': refuse('Google did not accept this key.') },
  );
  // Its beginning says whose it is.
  await screen.getByLabelText('Key').fill('AIzaHalf');
  await press('Save');
  await expect.element(screen.getByRole('alert')).toMatchTextContent(/did not accept/);
  main.answer('settings.tryApiKey', () => ({ ok: true, latencyMs: 1 }));
  await press('Save');
  await isResolved();
  // The last call is the retry. The test never picks a provider, so 'google' has to come from the
  // key itself.
  expect(sent('settings.tryApiKey').at(-1)).toEqual({ provider: 'google', key: 'AIzaHalf' });
});

it('has the owner go on in the bar where all work begins, and keeps the words that stand there', async () => {
  const { screen, press, sent } = await showStep({ step: 'hero' });
  const bar = screen.getByRole('textbox', { name: 'What should get done?' });
  await press('Competitor tracking');
  await expect.element(bar).toHaveFocus();
  // Typed through the keyboard rather than filled into the field, so the words land at the caret.
  // The value expected next shows that the caret stood behind the prepared beginning.
  await userEvent.keyboard('Northsign');
  await expect.element(bar).toHaveValue('Find out what is new at Northsign');
  expect(sent('onboarding.profile.upsert')).toMatchObject([{ priorities: ['competitors'] }]);
  await press('Something else');
  await expect.element(bar).toHaveFocus();
  // Words the owner has added to survive a change of choice.
  await expect.element(bar).toHaveValue('Find out what is new at Northsign');
  // Second case: the bar is emptied and nothing is typed after 'Meeting prep', so 'Something else'
  // has no words of the owner's to keep and must leave the bar empty.
  await bar.fill('');
  await press('Meeting prep');
  await press('Something else');
  await expect.element(bar).toHaveValue('');
  expect(accessibilityFindings(document.body)).toEqual([]);
});

it('keeps Home open while a start fails', async () => {
  const { screen, press, sent } = await showStep(
    { step: 'hero' },
    { 'solutionPacks.install': refuse('The pack could not be read.') },
  );
  await press('Inbox triage');
  await press('Open the Inbox room');
  await expect.element(screen.getByText('The pack could not be read.')).toBeVisible();
  // The path is still '/', so the step did not navigate before the install had succeeded.
  await expect.element(screen.getByRole('status')).toMatchTextContent('/');
  // A failed start must not settle the card, or the owner could not try again.
  expect(sent('home.answerSetupCard')).toEqual([]);
});

// 'Signs' has 5 characters and falls short of 15. The second text is long enough but ends in
// 'the'. The third has no issue, so undefined is expected.
it.each([
  ['Signs', /a little more/],
  ['We make wayfinding signs for the', /^Finish the sentence/],
  [SENTENCE, undefined],
])('says of the sentence “%s” what is missing', (sentence, issue) => {
  const found = productSentenceIssue(sentence);
  if (issue) expect(found).toMatch(issue);
  else expect(found).toBeUndefined();
});
