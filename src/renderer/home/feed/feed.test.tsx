/*
 * Draws feed cards in a window whose procedures are answered by the test, clicks what a reader
 * would click, and checks what appears and which procedures were called. `draw` lays a test's own
 * fields over one plain briefing, so a test names only what it is about. The table at the end
 * checks `sourceText` alone, without drawing.
 */
import { expect, it } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { HomeFeedItem } from '#shared/home/index.ts';
import { PublisherFeedCard } from './PublisherFeedCard.tsx';
import { sourceText } from './recordFacts.ts';

const LINK = {
  kind: 'gmail',
  url: 'https://mail.google.com/mail/u/0/#all/t',
  label: 'Open in Gmail',
  direction: 'inbound',
  threadRef: { kind: 'gmail', threadId: 't' },
} as const;

/**
 * It has a run but no actions, no source and no record type, and it is the only card of its run. A
 * test that needs one of these has to bring it.
 */
const item: HomeFeedItem = {
  id: 'i',
  workspaceId: 'default',
  runId: 'run',
  playbookId: null,
  isScheduled: false,
  topic: 'Cash',
  category: 'finance',
  headline: 'Cash covers payroll',
  teaser: 'Two invoices are late.',
  lede: null,
  narrative: [],
  highlights: [],
  keyFacts: [],
  recommendation: null,
  sources: [],
  actions: [],
  kind: 'brief',
  severity: null,
  importance: 82,
  feedback: null,
  whyReason: null,
  recordScope: null,
  previews: [],
  sourceRef: null,
  recordType: null,
  payload: null,
  dedupKey: null,
  openedAt: null,
  actedAt: null,
  createdAt: new Date().toISOString(),
  effectiveScore: 82,
  band: 'needs_you',
  runSiblingCount: 1,
  homeKey: 'feed:i',
};

/**
 * The fields in `more` replace those of `item` whole, nothing is merged within them. `answers`
 * maps the path of a procedure to the function that answers it.
 */
const draw = (more: Partial<HomeFeedItem>, selected = false, answers = {}) =>
  renderInWindow(
    <PublisherFeedCard item={{ ...item, ...more }} surface="home" selected={selected} onClick={() => {}} />,
    { answers },
  );
const mail = {
  recordType: 'email_triage',
  sourceRef: LINK,
  payload: {
    messageId: 'm',
    sender: 'Dana <dana@shop.example>',
    suggestedAction: 'Confirm Thursday',
    whyItMatters: 'The shop opens.',
  },
} satisfies Partial<HomeFeedItem>;

// The first card has a run but no link, the second no run. Opening a source is tried before the
// run is looked at, so each gets its own notice.
it.each([
  [{ type: 'open_source', label: 'Open source' }, {}, 'No source link'],
  [
    { type: 'run_query', label: 'Look into this', query: 'Who is late?' },
    { runId: null },
    'No linked run for this action',
  ],
] as const)('says why %j can not be done', async (action, more, notice) => {
  const { screen } = await draw({ actions: [{ ...action, enabled: true, sourceLink: null }], ...more });
  await screen.getByRole('button', { name: action.label }).click();
  await expect.element(screen.getByText(notice)).toBeVisible();
});

it('asks what its writer proposed, and shows the answer', async () => {
  const query = {
    type: 'run_query',
    label: 'Look into this',
    query: 'Who is late?',
    enabled: true,
    sourceLink: null,
  } as const;
  // Asking gives back the id of another run, and the answer is read from the outputs of that run,
  // here already completed.
  const { screen, main } = await draw({ actions: [query] }, false, {
    'runs.askAboutCard': () => ({ runId: 'child' }),
    'runs.getById': () => ({ id: 'child', status: 'completed', outputs: [{ content: 'Riverton is late.' }] }),
  });
  await screen.getByRole('button', { name: 'Look into this' }).click();
  await expect.element(screen.getByText('Riverton is late.')).toBeVisible();
  expect(main.calls).toContainEqual({
    path: 'runs.askAboutCard',
    input: { runId: 'run', question: 'Who is late?' },
  });
  // A question settles nothing: the card keeps its place.
  expect(main.calls.some(({ path }) => path === 'feed.markActed')).toBe(false);
});

it('shows the whole result in the open card, and goes on from it in a chat that can act', async () => {
  const followUp = {
    type: 'ask_followup',
    label: 'Ask a follow-up',
    enabled: true,
    sourceLink: null,
  } as const;
  // Drawn open, because `StandardPublisherFeedCard` leaves `ask_followup` out of a closed card.
  // The quoted line of the answer must show up without its `>`.
  const { screen, main } = await draw({ actions: [followUp], highlights: ['Riverton'] }, true, {
    'feed.result': () => ({
      answer: 'Riverton is late.\n\n> Hi Tom, did our invoice reach you?',
      documents: [{ id: 'd', name: 'Overdue invoices' }],
    }),
    'chat.createSessionFromRun': () => ({ id: 'chat' }),
    'chat.sendMessage': () => ({ userMessageId: 'm', queued: false }),
  });
  await expect.element(screen.getByText('Hi Tom, did our invoice reach you?')).toBeVisible();
  await expect
    .element(screen.getByRole('link', { name: 'Overdue invoices' }))
    .toHaveAttribute('href', '/artifacts/d');
  await screen.getByRole('button', { name: 'Ask a follow-up' }).click();
  await screen.getByRole('textbox', { name: 'About this result' }).fill('Write Riverton a reminder');
  await screen.getByRole('button', { name: 'Send' }).click();
  // The message goes to the session that `chat.createSessionFromRun` has just named, so it can
  // only follow that call, some time after the click. Once it is there, the earlier call can be
  // checked without waiting.
  await expect
    .poll(() => main.calls.find(({ path }) => path === 'chat.sendMessage')?.input)
    .toMatchObject({
      sessionId: 'chat',
      content: 'Write Riverton a reminder',
    });
  expect(main.calls.find(({ path }) => path === 'chat.createSessionFromRun')?.input).toMatchObject({
    sourceRunId: 'run',
  });
});

// An address that is not a web page leaves its title as plain text: "Trap" can be read, yet the
// whole card holds just one link.
it('links only web pages that a stranger may have written', async () => {
  const previews = [
    { title: 'Notice', url: 'https://county.example/n' },
    { title: 'Trap', url: 'javascript:alert(1)' },
  ];
  const { screen } = await draw({ previews }, true);
  await expect
    .element(screen.getByRole('link', { name: 'Notice' }))
    .toHaveAttribute('href', previews[0]?.url);
  await expect.element(screen.getByText('Trap')).toBeVisible();
  expect(screen.getByRole('link').elements()).toHaveLength(1);
});

// The two values lie on either side of the border: 82 is the first importance that makes the
// priority high.
it.each([
  [81, 'medium'],
  [82, 'high'],
])('makes a to-do of a mail of importance %i', async (importance, priority) => {
  const { screen, main } = await draw({ ...mail, importance }, false, {
    'todos.create': () => ({}),
    'feed.dismissItem': () => ({}),
  });
  await screen.getByRole('button', { name: 'More' }).click();
  await screen.getByRole('menuitem', { name: 'Add to To-Do' }).click();
  await expect.element(screen.getByText('Added to To-Do with a link to this item.')).toBeVisible();
  // The description joins the proposed action, the reason and the sender, with an empty line
  // between them. `toMatchObject` lets the input hold further fields.
  expect(main.calls.find(({ path }) => path === 'todos.create')?.input).toMatchObject({
    priority,
    dueDate: null,
    description: 'Confirm Thursday\n\nThe shop opens.\n\nSource: Dana <dana@shop.example>',
    suggestionContext: { feedItemId: 'i', recordType: 'email_triage', sourceRef: LINK },
  });
  // The notice on the page does not prove that this call has been made, so it is waited for.
  await expect.poll(() => main.calls).toContainEqual({ path: 'feed.dismissItem', input: { id: 'i' } });
});

it('marks a mail read in Gmail only when the owner confirms, and takes it back', async () => {
  // Both calls must carry this same input, the undoing one too.
  const message = { workspaceId: 'default', id: 'i', confirmed: true };
  const { screen, main } = await draw(mail, false, {
    'feed.markEmailRead': () => ({}),
    'feed.undoEmailRead': () => ({}),
  });
  await screen.getByRole('button', { name: 'Mark read' }).click();
  // The first click may only open the dialog. The next lookup is confined to that dialog, since
  // its button has the same name as the one on the card.
  expect(main.calls.map(({ path }) => path)).not.toContain('feed.markEmailRead');
  await screen.getByRole('alertdialog').getByRole('button', { name: 'Mark read' }).click();
  await screen.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(() => main.calls).toContainEqual({ path: 'feed.undoEmailRead', input: message });
  expect(main.calls).toContainEqual({ path: 'feed.markEmailRead', input: message });
});

it('marks where the title of a record was cut', async () => {
  // The whole title has 103 characters; cut to 100 it ends in "traffic cont". At that length the
  // last, broken word is dropped and the mark follows "traffic".
  const title = `${'Replacement of guide signs '.repeat(3)}and of traffic control`.slice(0, 100);
  const { screen } = await draw({ recordType: 'rfp_opportunity', headline: title });
  await expect.element(screen.getByText(/traffic…$/)).toBeVisible();
});

it('a record that can not be read is shown as what it always has', async () => {
  // The payload is not one its record type can be drawn from, so the teaser has to show instead of
  // an error.
  const { screen } = await draw({ recordType: 'knowledge_gap', payload: { gapId: 7 } });
  await expect.element(screen.getByText('Two invoices are late.')).toBeVisible();
});

// The address goes before the label, and blank text counts as none: a `url` of one space gives way
// to "Gmail". What is neither a record nor text reads as undefined.
it.each([
  [{ url: ' ', label: 'Gmail' }, 'Gmail'],
  [{ url: 'https://a.example', label: 'A' }, 'https://a.example'],
  ['  ', undefined],
  [7, undefined],
])('the source %j reads %j', (source, text) => {
  expect(sourceText(source)).toBe(text);
});
