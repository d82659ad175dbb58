/*
 * Checks Home in a real browser page, against answers that the tests hold in memory. Most tests
 * open the whole screen through one helper, act on it as the owner would, and read the card titles
 * back; some then swap the answers to play a refresh. The last few call the pure functions for
 * chips, groups and held order directly. Because the screen settles asynchronously, titles are
 * mostly polled, and a plain expect is used where the state must hold already.
 */
import { page, userEvent, type Locator } from 'vitest/browser';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';
import type { HomeCandidate, HomeFeedItem } from '#shared/home/index.ts';
import { HomeScreen } from '../HomeScreen.tsx';
import { fitChips } from './FeedChipRow.tsx';
import { explainGroups } from './HomeRanking.tsx';
import { holdOrder } from './useSteadyOrder.ts';

// Wider than the 68.75rem below which the page moves its side column under the list, which is 1100
// pixels at a root size of 16.
beforeEach(() => page.viewport(1300, 900));

/**
 * A finance briefing that is not parked. Tests override just the fields they are about, mostly the
 * score, which decides the place in the list.
 */
const briefing = (id: string, more: Partial<HomeFeedItem> = {}) => ({
  id,
  headline: `Briefing ${id}`,
  teaser: `About ${id}`,
  topic: 'Cash',
  category: 'finance',
  kind: 'brief',
  narrative: [],
  highlights: [],
  keyFacts: [],
  sources: [],
  previews: [],
  actions: [],
  runId: null,
  runSiblingCount: 1,
  recordType: null,
  playbookId: null,
  createdAt: new Date().toISOString(),
  effectiveScore: 60,
  band: 'worth_knowing',
  homeKey: `feed:${id}`,
  ...more,
});

/**
 * The tests pass these with rising ranks, in the order in which they expect them on screen. The
 * single action resolves at once, so a press on "Mark done" shows up as a recorded call.
 */
const todo = (id: string, rank = 1100): Partial<DecisionCard> => ({
  id: `todo:${id}`,
  kind: 'todo',
  lifecycle: 'manual_task',
  source: { type: 'todo', id },
  title: `Do ${id}`,
  rank,
  ageMs: 60_000,
  teammate: null,
  actions: [
    { id: 'done', label: 'Mark done', tone: 'primary', resolves: { via: 'todos.complete', todoId: id } },
  ],
});

/**
 * Opens Home with the given cards and items, and returns the screen together with a reader for the
 * titles and a way to change the answers.
 */
async function home({ cards = [] as object[], items = [] as object[] }) {
  // The answers below read this object when they are called, so replacing its fields changes what
  // the next request gets.
  const state = { cards, items };
  const opened = await renderInWindow(<HomeScreen />, {
    answers: {
      'artifacts.createTextArtifact': () => ({ id: 'list', name: 'Open invoices' }),
      'chat.listSessions': () => [],
      'home.decisionStack': () => ({ cards: state.cards }),
      'feed.listItems': () => ({ items: state.items, total: state.items.length, hasMore: false }),
      'programs.list': () => [
        { id: 'sales', name: 'Sales', route: '/programs/sales', contributingPackIds: [] },
      ],
      'home.setCardDismissed': (input) => {
        const { key, dismissed } = input as { key: string; dismissed: boolean };
        // Starts from the items that the test opened with, so an undo gives back the whole list in
        // its first order.
        state.items = items.filter((item) => !dismissed || (item as HomeFeedItem).homeKey !== key);
        return dismissed ? [key] : [];
      },
    },
  });
  // Reads the main sheet alone, so the parked fold and the side column do not count.
  const titles = () =>
    [...opened.screen.container.querySelectorAll('[data-tour=briefings] h3')].map(
      ({ textContent }) => textContent,
    );
  // Changes the answers first and then marks the queries as stale, so that the refetch finds the
  // new ones. An empty object merely causes a refetch.
  const change = (next: Partial<typeof state>) => {
    Object.assign(state, next);
    // Not awaited: what nobody answers stays open.
    void opened.queryClient.invalidateQueries();
  };
  return { ...opened, titles, change };
}

/** The owner's hand stays there, however long a busy machine takes. */
async function stayAt(place: Locator) {
  // One hover would count as a hand at the list for a limited time at best, so a move is repeated
  // every half second. It bubbles from the row up to the list, which is why the row chosen must be
  // one that stays in the document.
  await place.hover();
  const element = place.element();
  const hand = setInterval(
    () => element.dispatchEvent(new PointerEvent('pointermove', { bubbles: true })),
    500,
  );
  // Registered with the test, so the timer also ends when an expectation fails midway.
  onTestFinished(() => clearInterval(hand));
}

// One to-do and nine briefings make ten rows, of which eight are shown: the to-do and seven
// briefings. The parked one is counted in neither number and has its own button.
it('shows a few of many, and all of them when asked', async () => {
  const items = Array.from({ length: 9 }, (_, at) =>
    briefing(`${at}`, { effectiveScore: 70 - at, homeKey: `${at}` }),
  );
  const parked = briefing('parked', { band: 'low', effectiveScore: 10 });
  const { screen, titles } = await home({ cards: [todo('rent')], items: [...items, parked] });
  await expect.poll(titles).toHaveLength(8);
  expect(titles()[0]).toBe('Do rent');
  await expect.element(screen.getByRole('button', { name: /1 parked briefing$/ })).toBeVisible();

  await screen.getByRole('button', { name: 'Show all 10' }).click();
  await expect.poll(titles).toHaveLength(10);
  // Matches the teaser "About 8" in spite of the capital letter. The total in "1 of 10" stays that
  // of the whole list.
  await screen.getByRole('searchbox').fill('about 8');
  await expect.poll(titles).toEqual(['Briefing 8']);
  await expect.element(screen.getByText('1 of 10 briefings')).toBeVisible();
  await screen.getByRole('button', { name: 'Clear' }).click();
  await expect.poll(titles).toHaveLength(10);
});

// The drop is dispatched on a card and has to bubble up to the area around the list and the
// compose bar. The chip is named after the answer of createTextArtifact, "Open invoices", not
// after the file with its ending.
it('takes a file that is dropped on it into a new chat, with what is written already', async () => {
  const { screen, main } = await home({ cards: [todo('rent')] });
  await screen.getByRole('textbox', { name: 'What should get done?' }).fill('Remind these');
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['Harbour Cafe;1250'], 'Open invoices.csv'));
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
  screen.getByText('Do rent').element().dispatchEvent(drop);
  await expect.element(screen.getByRole('button', { name: 'Remove Open invoices' })).toBeVisible();
  await expect.element(screen.getByRole('combobox', { name: 'Message' })).toHaveValue('Remind these');
  // The file and the text are only put into the new chat; sending them is left to the owner.
  expect(main.calls.filter(({ path }) => path === 'chat.sendMessage')).toEqual([]);
});

it('lets no text, however long, push the other cards out of sight', async () => {
  // 17 characters 600 times, so 10,200 in a row of ordinary words that can wrap.
  const headline = 'approve this now '.repeat(600);
  const question = {
    ...todo('ask'),
    kind: 'question',
    title: headline,
    what: headline,
    panel: { inputId: 'i', panelType: 'ask_user', props: { question: headline } },
  };
  const { screen } = await home({
    cards: [question, { ...todo('long'), title: headline, meta: headline }],
    items: [briefing('a', { headline, teaser: headline, effectiveScore: 99 }), briefing('b')],
  });
  // The two cards and the briefing with score 99 stand before this one with 60, so it is in view
  // only if all three are kept short.
  await expect.element(screen.getByText('Briefing b')).toBeInViewport();
});

it('finds by search what the few cards do not show', async () => {
  // Scores fall from 70 to 62, so "Briefing 8" is last and not among the seven that are shown at
  // first.
  const items = Array.from({ length: 9 }, (_, at) => briefing(`${at}`, { effectiveScore: 70 - at }));
  const { screen, titles } = await home({ items });
  await screen.getByRole('button', { name: 'Search briefings' }).click();
  await userEvent.keyboard('about 8{Enter}');
  await expect.poll(titles).toEqual(['Briefing 8']);
  await screen.getByRole('button', { name: 'Edit search "about 8"' }).click();
  // Selects the old text and types over it, so the search becomes "nothing" and not "about
  // 8nothing".
  await userEvent.keyboard('{Control>}a{/Control}nothing');
  await expect.element(screen.getByText('No items match the current filters.')).toBeVisible();
  // Escape empties the search, and with it the list goes back to the seven rows of the short view.
  await userEvent.keyboard('{Escape}');
  await expect.poll(titles).toHaveLength(7);
});

// Nine rows of one category give no chips, as Money would show the same as Everything. The guest
// from another category makes ten, and Money with 9 of 10 now tells rows apart. Choosing it shows
// all nine, beyond the seven of the short view.
it('a category shows all that is of it, and is offered only where it tells rows apart', async () => {
  const items = Array.from({ length: 9 }, (_, at) => briefing(`${at}`, { effectiveScore: 70 - at }));
  const { screen, titles, change } = await home({ items });
  await expect.poll(titles).toHaveLength(7);
  await expect.element(screen.getByRole('button', { name: 'Everything' })).not.toBeInTheDocument();
  change({ items: [...items, briefing('guest', { category: 'customers', effectiveScore: 50 })] });
  await screen.getByRole('button', { name: 'Money 9' }).click();
  await expect.poll(titles).toHaveLength(9);
  await screen.getByRole('button', { name: 'Everything' }).click();
  await expect.poll(titles).toHaveLength(7);
});

it('nothing moves under the pointer: what leaves keeps its place, what comes waits', async () => {
  const { screen, titles, change } = await home({
    cards: [todo('first'), todo('second', 1200), todo('third', 1300)],
  });
  await expect.element(screen.getByText('Do third')).toBeVisible();
  const third = screen.getByText('Do third');
  await stayAt(third);
  // Measured before the change, so that the comparison below shows any shift, even of a pixel.
  const top = third.element().getBoundingClientRect().top;

  // Two things happen in one refresh: "first" is gone and "new" arrives above the others. The
  // title of the first leaves, but its space must stay, or the third would move up under the
  // pointer.
  change({ cards: [todo('new', 1000), todo('second', 1200), todo('third', 1300)] });
  await expect.poll(titles).toEqual(['Do second', 'Do third']);
  expect(third.element().getBoundingClientRect().top).toBe(top);
  // The click on the button is the owner's consent to move: the gap closes and the new card takes
  // its place at the top.
  await screen.getByRole('button', { name: '1 new' }).click();
  await expect.poll(titles).toEqual(['Do new', 'Do second', 'Do third']);
});

it('the first thing that waits for the owner does not take away the list that they are at', async () => {
  const { screen, change } = await home({ items: [briefing('a')] });
  const shown = screen.getByText('Briefing a');
  await stayAt(shown);
  const element = shown.element();
  change({ cards: [todo('rent')] });
  await screen.getByRole('button', { name: '1 new' }).click();
  await expect.element(screen.getByText('Do rent')).toBeVisible();
  // The very same node must still be in the document. A list that was rebuilt would show the same
  // text but lose its place and the hand on it.
  expect(element.isConnected).toBe(true);
});

it('a press does not reach what has just come under the pointer, until the owner aims anew', async () => {
  const { screen, main, change } = await home({
    cards: [todo('first'), todo('second', 1200), todo('third', 1300)],
  });
  await expect.element(screen.getByText('Do third')).toBeVisible();
  // Detail 1 marks the click as one from a pointer; a click caused by the keyboard has 0.
  const press = (at: number) => {
    const button = screen.getByRole('button', { name: 'Mark done' }).nth(at).element();
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }));
  };
  // At once, however slow the machine.
  const moved = new Promise<void>((resolve) => {
    // The observer is called right after the change to the document, before the test could react
    // by polling. That makes the press land in the moment when "second" has just moved to where
    // "first" was.
    const observer = new MutationObserver(() => {
      if (document.body.textContent.includes('Do first')) return;
      // Stops first, so that changes caused by the press cannot call it again.
      observer.disconnect();
      press(0);
      resolve();
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  change({ cards: [todo('second', 1200), todo('third', 1300)] });
  await moved;
  // A move of the pointer stands for aiming anew, after which presses count again.
  screen
    .getByText('Do third')
    .element()
    .dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
  // Two buttons are left, so index 1 is that of "third".
  press(1);
  const decided = () =>
    main.calls.flatMap(({ path, input }) =>
      path === 'home.recordDecision' ? (input as { cardId: string }).cardId : [],
    );
  // "second" is missing because the first press was swallowed; had it gone through, its id would
  // stand before this one.
  await expect.poll(decided).toEqual(['todo:third']);
});

// With 60 against 55, "a" comes first, so the first dismiss button is its own. After the undo it
// must be above "b" again, not at the end.
it('a card that was taken away comes back to its place', async () => {
  const { screen, titles } = await home({ items: [briefing('a'), briefing('b', { effectiveScore: 55 })] });
  await screen
    .getByRole('button', { name: /^Dismiss from Home/ })
    .first()
    .click();
  await expect.poll(titles).toEqual(['Briefing b']);
  await screen.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(titles).toEqual(['Briefing a', 'Briefing b']);
});

it('keeps showing what it has when a refresh fails', async () => {
  const { screen, main, titles, change } = await home({ items: [briefing('a')] });
  await expect.poll(titles).toEqual(['Briefing a']);
  // Replaced after the first load has succeeded, so there are rows to keep when the refetch fails.
  main.answer('feed.listItems', () => Promise.reject(new Error('The disk is full.')));
  change({});
  await expect.element(screen.getByText(/may be out of date/)).toBeVisible();
  expect(titles()).toEqual(['Briefing a']);
});

// The widths add up to 180, which fits into 200 but not into 150. In the last case the chosen chip
// "c" keeps its room and "a" gives way, although it comes earlier.
it.each([
  [200, undefined, ['a', 'b', 'c']],
  [150, undefined, ['a']],
  [150, 'c', ['c']],
])('in %i pixels with %s chosen, %j have room', (available, active, shown) => {
  const chips = Object.entries({ a: 50, b: 60, c: 70 }).map(([key, width]) => ({
    key,
    width,
    active: key === active,
  }));
  expect([...fitChips(chips, available, 40)]).toEqual(shown);
});

it('explains the order by group, the most shown first', () => {
  // Has just the three fields that explainGroups reads from a selected card, hence the cast.
  const shown = (groupLabel: string | null, critical = false) =>
    ({ groupKey: String(groupLabel), groupLabel, critical }) as HomeCandidate<unknown>;
  const left = { groupKey: 'Stocks', groupLabel: 'Stocks', groupHref: '/', count: 4 };
  const selected = [shown('Sales'), shown(null), shown('Inbox', true), shown('Sales'), shown('Inbox')];
  // The card without a label is skipped. Inbox and Sales tie with 2 shown and 0 more, so the name
  // decides; Stocks has 4 more but 0 shown and comes last.
  expect(
    explainGroups({ selected, overflow: [left] }).map(({ label, shown: count, critical, more }) => [
      label,
      count,
      critical,
      more,
    ]),
  ).toEqual([
    ['Inbox', 2, 1, 0],
    ['Sales', 2, 0, 0],
    ['Stocks', 0, 0, 4],
  ]);
});

it('what comes after all others joins a list that is held', () => {
  const rows = (keys: string) => keys.split('').map((key) => ({ key }));
  // "a" has left and keeps its place, shown in brackets. "b" and "c" stay in the held order
  // although the new one has them reversed. "y" and "z" come after all held rows and are appended,
  // while "x" would push the others down and has to wait.
  const { slots, waiting } = holdOrder(rows('abc'), rows('xcbyz'));
  expect(slots.map(({ row, isGone }) => (isGone ? `(${row.key})` : row.key)).join('')).toBe('(a)bcyz');
  expect(waiting).toEqual(rows('x'));
});

// "email" shares its series with "role", so it takes over that slot instead of leaving a gap there
// and waiting as a new row.
it('the next step of a series takes the place of the last, even before others', () => {
  const step = (key: string) => ({ key, series: 'setup' });
  const { slots, waiting } = holdOrder([step('role'), { key: 'a' }], [step('email'), { key: 'a' }]);
  expect(slots).toEqual([
    { row: step('email'), isGone: false },
    { row: { key: 'a' }, isGone: false },
  ]);
  expect(waiting).toEqual([]);
});
