/*
 * Drives the Inbox panel, its Home card, its Gmail settings and a single email in a rendered
 * window, where each test supplies the answers that the main process would give. Most tests go
 * through showWork, which draws the panel and returns only after the opening check has settled, so
 * that later calls belong to the test itself. A test sets a new answer with main.answer before the
 * click or refetch that will ask for it. It then polls what the page shows, and reads from the
 * recorded calls what was sent.
 */
import { onTestFinished, expect, test, vi } from 'vitest';
import { useLocation } from 'react-router';
import { RoomContext, type Room } from '#renderer/rooms/screen/roomContext.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { SenderCard, SenderLineRow } from '#shared/rooms/index.ts';
import { InboxLineEmail } from './email/InboxLineEmail.tsx';
import { InboxGmailSettings } from './InboxGmailSettings.tsx';
import { InboxHomeSenderCard } from './InboxHomeSenderCard.tsx';
import { InboxWorkPanel } from './work/InboxWorkPanel.tsx';
import { lineOf, senderOf, viewOf } from './work/sender.fixture.ts';

/**
 * Spread as props and also nested as the key of the room, so that the panel and its room context
 * name the same place.
 */
const key = { workspaceId: 'default', programId: 'inbox' };
/**
 * Keyed by procedure path, such as inbox.work. An answer may also be a promise that rejects, which
 * is how refuse plays a failure.
 */
type Answers = Record<string, (input: unknown) => unknown>;

/**
 * The defaults describe a quiet Inbox, with the first run finished and no check running, so a test
 * spells out just the part it is about.
 */
const workOf = (cards: SenderCard[], running = false) => ({
  view: viewOf(...cards),
  counts: { needYou: 0 },
  firstRun: { phase: 'finished', olderLeft: 0 },
  statusLines: [],
  tabs: { short: 'Primary' },
  account: 'sam@shop.example',
  running,
});
/**
 * Starts from a line that offers no action at all. The given fields are spread last and so win
 * over these defaults.
 */
const rowWith = (more: Partial<SenderLineRow>): SenderLineRow => ({
  main: null,
  markRead: false,
  done: false,
  archive: false,
  more: [],
  gmailUrl: null,
  ...more,
});
/**
 * Gives back a function, so the rejected promise is made when the procedure is called. One made in
 * advance would count as an unhandled rejection until somebody asked for it.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));
/**
 * The selector yields elements in document order, so the labels come back in the order in which
 * the senders are drawn, and comparing the array checks the sorting.
 */
const senders = () => [...document.querySelectorAll('[data-sender-key]')].map(({ ariaLabel }) => ariaLabel);

/**
 * The test's own answers are spread last and can replace the two defaults, inbox.work included.
 * The cards given here then no longer matter.
 */
async function showWork(cards: SenderCard[], answers: Answers = {}) {
  const room = { ...key, key, results: [] } as unknown as Room;
  const { screen, main, queryClient } = await renderInWindow(
    <RoomContext value={room}>
      <InboxWorkPanel {...key} openCardId={undefined} onToggleCard={() => {}} renderCard={() => null} />
    </RoomContext>,
    { answers: { 'inbox.work': () => workOf(cards), 'inbox.check': () => null, ...answers } },
  );
  // Filters the recorded calls afresh each time it runs, so a poll around it sees calls that were
  // made later.
  const sent = (path: string) => main.calls.filter((call) => call.path === path).map(({ input }) => input);
  // At least one sender has to be drawn, whether from the cards or from an inbox.work answer of
  // the test. With neither, this wait would time out.
  await expect.poll(senders).not.toEqual([]);
  // The check with which the list opens waits for an idle moment, and reads the list once more.
  await expect.poll(() => sent('inbox.check')).toHaveLength(1);
  // A recorded call may still be waiting for its answer. Without this wait, the end of the opening
  // check could fall among the test's own steps and redraw the list there.
  await expect.poll(() => queryClient.isMutating()).toBe(0);
  return {
    screen,
    main,
    sent,
    // Plays one later read of the list. The answer is replaced before the query is invalidated, or
    // the refetch would bring the old cards again. The key holds the procedure path alone, so it
    // matches the query whatever its input is, and the promise resolves after the refetch.
    async poll(next: SenderCard[], running = false) {
      main.answer('inbox.work', () => workOf(next, running));
      await queryClient.invalidateQueries({ queryKey: [['inbox', 'work']] });
    },
  };
}

// While the pointer rests on ana's mail, the newcomer cy is merely counted as "1 new" and the
// order stays ana, bo. Hovering over the search box takes the pointer off the list and lets cy,
// bo, ana through.
test('a check that ends under the pointer reorders the list only once the pointer has left', async () => {
  const [ana, bo, cy] = [senderOf('ana', ['a']), senderOf('bo', ['b']), senderOf('cy', ['c'])];
  const { screen, poll } = await showWork([ana, bo]);
  await screen.getByText('Mail a').hover();
  await poll([cy, bo, ana], true);
  await expect.element(screen.getByText('1 new')).toBeVisible();
  await poll([cy, bo, senderOf('ana', [lineOf('a', { note: 'Checked' })])]);
  await expect.element(screen.getByText('Checked')).toBeVisible();
  // Stands after the wait for "Checked", which comes with the same answer as the new order. The
  // list has therefore drawn the new data, and the old order is held on purpose, not just stale.
  expect(senders()).toEqual(['ana', 'bo']);
  await screen.getByRole('searchbox').hover();
  await expect.poll(senders).toEqual(['cy', 'bo', 'ana']);
});

// Here the inbox.work answer supplies ana, so the empty card list is never used. The next poll
// ends the first run but leaves the check running, and ana must still move from Handled to Needs
// you at once.
test('what the first review has sorted does not wait for the check that follows it', async () => {
  const firstRun = { phase: 'running', olderLeft: 0 };
  const { screen, poll } = await showWork([], {
    'inbox.work': () => ({ ...workOf([senderOf('ana', ['a'])], true), firstRun }),
  });
  await expect.element(screen.getByRole('heading', { name: /Handled/ })).toBeVisible();
  await poll([senderOf('ana', [lineOf('a', { needsYou: true })])], true);
  await expect.element(screen.getByRole('heading', { name: /Needs you/ })).toBeVisible();
});

test('a hidden window asks nothing', async () => {
  // Has to come before showWork, because an interval started with the real timer would not follow
  // the faked clock. Timeouts stay real, so waits that use them still pass.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { sent } = await showWork([senderOf('ana', ['a'])]);
  const hidden = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  // The opening has already read the list, so the test compares against this count and not against
  // zero.
  const asked = sent('inbox.work').length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sent('inbox.work')).toHaveLength(asked);
  hidden.mockRestore();
  // Restoring the spy fires no visibilitychange event, so the next read has to come from the
  // interval, within 15 seconds of faked time.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(sent('inbox.work').length).toBeGreaterThan(asked);
});

test('a rank note keeps its reason through a failure, moves its sender on request, and undoes its own rules', async () => {
  const [ana, bo] = [senderOf('ana', ['a']), senderOf('bo', ['b'])];
  const { screen, main, sent } = await showWork([ana, bo], {
    'inbox.rankSender': () => ({ ids: ['rule'] }),
    'inbox.noteRules': refuse('The disk is full.'),
    'inbox.undoRank': () => null,
  });
  // Set before the click, so whichever read follows the ranking already puts bo first. The list
  // must nevertheless stay ana, bo until "Move now" is pressed.
  main.answer('inbox.work', () => workOf([bo, { ...ana, rankedLower: true }]));
  await screen.getByRole('button', { name: 'Rank ana lower' }).click();
  await screen.getByLabelText('Why? (optional)').fill('Only offers');
  await screen.getByRole('button', { name: 'Save' }).click();
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  // A failed save leaves the note in its asking phase, so the form is not taken down and the typed
  // reason is still there for another try.
  await expect.element(screen.getByLabelText('Why? (optional)')).toHaveValue('Only offers');
  expect(senders()).toEqual(['ana', 'bo']);

  await screen.getByRole('button', { name: 'Move now' }).click();
  await expect.poll(senders).toEqual(['bo', 'ana']);
  await screen.getByRole('button', { name: 'Undo' }).click();
  await expect.element(screen.getByRole('article', { name: 'ana' }).getByText('Undone.')).toBeVisible();
  // The id is the one that inbox.rankSender answered with, which shows that the undo names the
  // rules this click stored and no others.
  expect(sent('inbox.undoRank')).toEqual([{ workspaceId: 'default', ids: ['rule'] }]);
});

// The same button is pressed twice. The first answer refuses, and the alert has to appear inside
// bo's own card with a way to the room. The second succeeds while bo leaves the list, so its note
// must stand without the card.
test('a refusal stands at its line with the next step, and a note stays where its card was', async () => {
  const row = rowWith({
    main: { action: 'send_to_room:books', label: 'Send it' },
    more: [{ action: 'send_to_room:books', label: 'Books' }],
  });
  const [ana, cy] = [senderOf('ana', ['a']), senderOf('cy', ['c'])];
  const { screen, main } = await showWork([ana, senderOf('bo', [lineOf('b', { row })]), cy], {
    'inbox.sendToRoom': refuse('Books is paused.'),
  });
  const bo = screen.getByRole('article', { name: 'bo' });
  await bo.getByRole('button', { name: 'Send it' }).click();
  await expect.element(bo.getByRole('alert')).toHaveTextContent('Books is paused.');
  await expect.element(bo.getByRole('button', { name: 'Open Books' })).toBeVisible();

  main.answer('inbox.sendToRoom', () => ({ cardId: 'made', programId: 'books', note: 'Sent to Books.' }));
  main.answer('inbox.work', () => workOf([ana, cy]));
  await bo.getByRole('button', { name: 'Send it' }).click();
  // The lookahead demands that "Mail b" appears nowhere after "Mail a". The rest of the pattern
  // then puts the note between ana and cy, exactly where bo's card stood.
  await expect.poll(() => document.body.textContent).toMatch(/Mail a(?!.*Mail b).*Sent to Books\..*Mail c/);
});

// In a URL, what stands before an @ is user information, so the first link leads to the host after
// it. The second host merely begins with a familiar name. Both must be shown by their real, full
// host, and the optional space in the patterns leaves room for either way of joining label and
// host.
test('a link shows where it leads, on its button and in the menu', async () => {
  const row = rowWith({
    main: { action: 'next_link', label: 'Open your bank', href: 'https://bank.example@evil.example/in' },
    more: [{ action: 'next_track', label: 'Track UPS package', href: 'https://ups.com.thief.example/1Z' }],
  });
  const { screen } = await showWork([senderOf('bo', [lineOf('b', { row })])]);
  await expect.element(screen.getByRole('button', { name: /^Open your bank ?evil\.example$/ })).toBeVisible();
  await screen.getByText('More', { exact: true }).click();
  await expect
    .element(screen.getByRole('menuitem', { name: /package ?ups\.com\.thief\.example$/ }))
    .toBeVisible();
});

test('an archived line can be put back', async () => {
  const { screen, sent } = await showWork(
    [senderOf('bo', [lineOf('b', { row: rowWith({ archive: true }) })])],
    {
      'inbox.lineAction': () => ({ notice: null }),
      'inbox.undoArchive': () => null,
    },
  );
  await screen.getByRole('button', { name: 'Archive' }).click();
  await screen.getByRole('button', { name: 'Undo' }).click();
  // Compares part of the input, so the call must name row b but may carry other fields too.
  await expect.poll(() => sent('inbox.undoArchive')).toMatchObject([{ rowId: 'b' }]);
});

test('an unsubscribe waits until the owner has read whom it writes to', async () => {
  const row = rowWith({ more: [{ action: 'unsubscribe', label: 'Unsubscribe' }] });
  const { screen, sent } = await showWork([senderOf('bo', [lineOf('b', { row })])], {
    'inbox.lineAction': () => ({ notice: null }),
    'inbox.unsubscribeAddress': () => 'leave@shop.example',
  });
  const dialog = screen.getByRole('alertdialog');
  // Cancel comes first on purpose. In the second round the check for no inbox.lineAction calls
  // also proves that cancelling sent nothing, and only the last press may lead to the single call
  // expected below.
  for (const answer of ['Cancel', 'Unsubscribe']) {
    await screen.getByText('More', { exact: true }).click();
    await screen.getByRole('menuitem', { name: 'Unsubscribe' }).click();
    await expect.element(dialog.getByText(/from your Gmail account to leave@shop\.example/)).toBeVisible();
    expect(sent('inbox.lineAction')).toEqual([]);
    await dialog.getByRole('button', { name: answer }).click();
  }
  await expect.poll(() => sent('inbox.lineAction')).toMatchObject([{ rowId: 'b', action: 'unsubscribe' }]);
});

// Of three emails, c fails to be marked, so the note counts one failure and the first undo names a
// and b. Gmail takes back a alone, which leaves b: the note now speaks of one email, and the
// second undo must name only b.
test('what Gmail did not mark, or did not take back, is told and can still be undone', async () => {
  const { screen, main, sent } = await showWork([senderOf('ana', ['a', 'b', 'c'])], {
    'inbox.markSenderRead': () => ({ rowIds: ['a', 'b'], failed: ['c'] }),
    'inbox.undoSenderRead': () => ({ rowIds: ['a'] }),
  });
  await screen.getByRole('button', { name: 'More for ana' }).click();
  await screen.getByRole('menuitem', { name: 'Mark all read' }).click();
  await expect
    .element(screen.getByText('Gmail could not mark 1 of them read.', { exact: false }))
    .toBeVisible();
  await screen.getByRole('button', { name: 'Undo' }).click();
  await expect.element(screen.getByText('Marked 1 email from ana read')).toBeVisible();
  main.answer('inbox.undoSenderRead', () => ({ rowIds: ['b'] }));
  await screen.getByRole('button', { name: 'Undo' }).click();
  await expect
    .poll(() => sent('inbox.undoSenderRead'))
    .toMatchObject([{ rowIds: ['a', 'b'] }, { rowIds: ['b'] }]);
});

test('the list never gets shorter while more senders are drawn at its end', async () => {
  const { screen } = await showWork(
    Array.from({ length: 60 }, (_, place) => senderOf(`p${place}`, [`m${place}`])),
  );
  // The observer adds the page height after each batch of DOM changes, so a brief shrink between
  // two polls is caught as well.
  const heights = [0];
  const observer = new MutationObserver(() => heights.push(document.documentElement.scrollHeight));
  observer.observe(document.body, { childList: true, subtree: true });
  await expect
    .poll(() => {
      // Each poll scrolls to the bottom again, since drawing more senders moves the end of the
      // page further down.
      window.scrollTo(0, document.documentElement.scrollHeight);
      return senders().length;
    })
    .toBe(60);
  await expect.element(screen.getByText('Show more senders')).not.toBeInTheDocument();
  observer.disconnect();
  // At the very end the button goes.
  const growing = heights.slice(0, heights.indexOf(Math.max(...heights)));
  // Heights are compared up to the first time the peak is reached, so the drop when the button
  // goes is left out. With 0, 900, 850, 1500, 1460 the part checked is 0, 900, 850, which differs
  // from its sorted copy and fails.
  expect(growing).toEqual(growing.toSorted((a, b) => a - b));
});

test('an email that could not load is asked for again', async () => {
  const { screen, main } = await renderInWindow(
    <InboxLineEmail workspaceId="default" rowId="a" gmailUrl={null} />,
    { answers: { 'inbox.email': refuse('Gmail is busy.'), 'inbox.original': () => ({ kind: 'none' }) } },
  );
  await expect.element(screen.getByRole('alert')).toBeVisible();
  // The new answer is in place before "Try again" is pressed, so the email can appear only if the
  // button really asks a second time.
  main.answer('inbox.email', () => ({ from: 'Ana', receivedAt: null, text: 'Is the sign ready?' }));
  await screen.getByRole('button', { name: 'Try again' }).click();
  await expect.element(screen.getByText('Is the sign ready?')).toBeVisible();
});

/**
 * Draws the query string of the router's location, so a test can read from the page where a button
 * has led.
 */
const Address = () => <output>{useLocation().search}</output>;

test('Home shows only what needs the owner, and leaves the reply to the room', async () => {
  const row = rowWith({
    main: { action: 'ask', label: 'Ask' },
    more: [
      { action: 'reply', label: 'Reply' },
      { action: 'save_knowledge', label: 'Save to Knowledge' },
    ],
  });
  const ana = senderOf('ana', [lineOf('a', { cardId: 'c/1', row }), 'b', 'c']);
  const { screen, main } = await renderInWindow(
    <>
      <InboxHomeSenderCard {...key} senderKey="ana" />
      <Address />
    </>,
    { answers: { 'inbox.work': () => workOf([ana]) } },
  );
  await screen.getByRole('button', { name: 'Reply' }).click();
  await expect.element(screen.getByText('?result=c%2F1&reply=1')).toBeVisible();
  // The full list of buttons proves what is left out: "Ask" and "Save to Knowledge" are not
  // offered here, and lines b and c shrink into one "+2 more" button.
  expect(
    screen
      .getByRole('button')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['Mail a', 'Reply', '+2 more from ana']);
  // Reply on Home just opens the card in the room, with its id encoded from c/1 to c%2F1. Nothing
  // may be sent from here.
  expect(main.calls.map(({ path }) => path)).not.toContain('inbox.reply');
});

// The updates tab is read but is not among the shown ones, so it has no part in what can be
// ticked. It must still be in the input when Promotions is added, or saving would silently stop
// reading it.
test('the last offered tab stays checked, and a tab that Gmail hides stays read', async () => {
  const { screen, main } = await renderInWindow(<InboxGmailSettings workspaceId="default" />, {
    answers: {
      'inbox.gmailTabs': () => ({
        tabs: ['primary', 'updates'],
        shown: ['promotions'],
        account: 'sam@shop.example',
      }),
      'inbox.setGmailTabs': refuse('Not now.'),
    },
  });
  await screen.getByLabelText('Promotions').click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Not now.');
  // After the refusal Primary is again the one offered tab that is checked, so it is locked
  // against being unticked.
  await expect.element(screen.getByLabelText('Primary')).toBeDisabled();
  expect(main.calls.find(({ path }) => path === 'inbox.setGmailTabs')?.input).toMatchObject({
    tabs: ['primary', 'updates', 'promotions'],
  });
});
