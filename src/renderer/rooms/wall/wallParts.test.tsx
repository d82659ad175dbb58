/*
 * Drives parts of the wall in a browser window: the tab strip, the card of a stopped run, the
 * choice of a mailbox and the joint posting of receipts. Rooms are cast from the few fields that a
 * part needs, and procedures are answered by path. Several tests change an answer between two
 * clicks, so the order of those lines is part of the test.
 */
import { expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { expenseCardOf, importOf } from '#shared/expenses/expense.fixture.ts';
import type { ListedCard, ProgramRoomRequest } from '#shared/rooms/index.ts';
import { RoomContext, type Room } from '../screen/roomContext.ts';
import { ProgramSources } from './ProgramSources.tsx';
import { ProgramWallTabs } from './ProgramWallTabs.tsx';
import { ReadyExpenses } from './ReadyExpenses.tsx';
import { RoomStoppedRunCard } from './RoomStoppedRunCard.tsx';
import { wallTabsFor } from './wallTabs.ts';

it('shows only the active label while space is short, and closes a tab without selecting it', async () => {
  const [onSelect, onClose] = [vi.fn(), vi.fn()];
  const pinned = {
    id: 'prices',
    kind: 'object',
    params: {},
    title: 'Prices',
    origin: 'user',
    pinned: true,
  } as const;
  // The pinned tab stands before the standard ones, so the strip holds a tab that can be closed
  // beside others that can be selected.
  const tabs = [pinned, ...wallTabsFor({ email: undefined })];
  const { screen } = await renderInWindow(
    <div data-testid="wall" style={{ width: 240 }}>
      <ProgramWallTabs activeId="prices" {...{ tabs, onSelect, onClose }} />
    </div>,
  );
  await expect.element(screen.getByText('Artifacts')).not.toBeVisible();
  await expect.element(screen.getByText('Prices')).toBeVisible();
  // The width is changed on the element itself, without a new render from the test, so the labels
  // have to follow the space they are given.
  screen.getByTestId('wall').element().style.width = '600px';
  await expect.element(screen.getByText('Artifacts')).toBeVisible();

  await screen.getByTitle('Close Prices').click();
  // The only selection recorded must come from this key press. Had the click on the close button
  // also selected the tab, 'prices' would be in the list too.
  await userEvent.keyboard('{ArrowRight}');
  expect([onClose.mock.calls, onSelect.mock.calls]).toEqual([[['prices']], [['queue']]]);
});

it('raises the budget far enough for the stopped step, and for those after it', async () => {
  const room = {
    key: { workspaceId: 'default', programId: 'orders' },
    // Does nothing here, but is there for a card that asks the room to reload after an action.
    refresh: async () => {},
  } as unknown as Room;
  const request = {
    id: 'request',
    state: 'paused',
    stop: { cause: 'budget', resumable: true, neededCredits: 30.2 },
  };
  // One object that the test changes: the budget query returns it, and the answer to setRoomBudget
  // writes to it.
  const budget = { monthlyLimitCredits: 10, spentCredits: 9, reservedCredits: 0, remainingCredits: 1 };
  const { screen, main } = await renderInWindow(
    <RoomContext value={room}>
      <RoomStoppedRunCard request={request as ProgramRoomRequest} />
    </RoomContext>,
    { answers: { 'programs.roomBudget': () => budget } },
  );
  main.answer('programs.setRoomBudget', (input) => {
    // Works out what is left from the limit that was sent, so the next read of the budget sees the
    // raise.
    budget.remainingCredits = (input as typeof budget).monthlyLimitCredits - budget.spentCredits;
  });
  await screen.getByRole('button', { name: 'Raise budget' }).click();
  // A limit of 311 less the 9 already spent leaves 302, ten times the 30.2 that the stopped step
  // needs. Covering that step alone would take only 39.2.
  await expect.element(screen.getByRole('alertdialog').getByRole('textbox')).toHaveValue('311');
  await screen.getByRole('alertdialog').getByRole('button', { name: 'Raise budget' }).click();
  // Resume can appear only after the card has read the budget again and found that it covers the
  // step.
  await expect.element(screen.getByRole('button', { name: 'Resume' })).toBeVisible();
});

it("answers Home's set-up step only once the mailbox has passed its check", async () => {
  const account = {
    id: 'gmail',
    name: 'Ada',
    status: 'connected',
    config: { integrationId: 'google-workspace' },
  };
  const { screen, main } = await renderInWindow(
    <RoomContext value={{ workspaceId: 'default' } as Room}>
      <ProgramSources programId="orders" sourceKey="mail" />
    </RoomContext>,
    { answers: { 'connections.list': () => [account], 'programs.sourceBindings': () => [] } },
  );
  // A function, because the list of calls grows and has to be filtered afresh at each check.
  const answered = () => main.calls.filter(({ path }) => path === 'home.answerSetupCard');
  main.answer('programs.verifyEmailSource', () => Promise.reject(new Error('No access.')));
  await screen.getByRole('button', { name: 'Use Ada' }).click();
  await expect.element(screen.getByText('No access.')).toBeVisible();
  // The check of the mailbox failed, so the set-up step must still be open.
  expect(answered()).toEqual([]);

  const binding = { sourceKey: 'mail', connectionId: 'gmail', verifiedAt: '2030-01-01' };
  // The binding appears only as a result of the check: answering it swaps the answer of the
  // bindings query, which was an empty list until then.
  main.answer('programs.verifyEmailSource', () => main.answer('programs.sourceBindings', () => [binding]));
  await screen.getByRole('button', { name: 'Use Ada' }).click();
  await expect.element(screen.getByText('This room reads its mail from Ada.')).toBeVisible();
  // Matching the full list also proves that the step was answered once, not once for each click.
  expect(answered()).toMatchObject([{ input: { step: 'connect_email', outcome: 'answered' } }]);
});

it('posts the receipts that the owner has left ticked, and says which were not posted', async () => {
  // The amount is given both to the purchase that would be posted and to the card around it, so
  // the two agree. The vendor is new in each case, which the checkbox names show.
  const receipt = (id: string, amount: number): ListedCard => {
    const payload = {
      purchase: { TotalAmt: amount, TxnDate: '2030-01-02', CurrencyRef: { value: 'USD' } },
      newVendor: { DisplayName: id },
    };
    const record = expenseCardOf(
      { title: id },
      { amount, action: importOf('pending_approval', { payload }) },
    );
    return {
      kind: 'record',
      id,
      title: id,
      summary: '',
      content: '',
      at: '',
      record,
    } as unknown as ListedCard;
  };
  // The three add up to 124.50, and without Shoes to 60.50. These are the totals expected before
  // and after the box is cleared.
  const cards = [receipt('Fuel', 40), receipt('Paper', 20.5), receipt('Shoes', 64)];
  const room = { key: { workspaceId: 'default', programId: 'books' }, refresh: async () => {} };
  const { screen, main } = await renderInWindow(
    <RoomContext value={room as unknown as Room}>
      <ReadyExpenses cards={cards} />
    </RoomContext>,
  );
  main.answer('programs.prepareReadyExpenses', () => cards);
  // The answer lists only what was not posted. Paper comes back with a reason, and Fuel is absent
  // because it went through.
  main.answer('programs.approveExpenses', () => [{ id: 'Paper', reason: 'May be a duplicate.' }]);
  await expect.element(screen.getByText('3 purchases ready for QuickBooks, $124.50')).toBeVisible();
  await screen.getByRole('button', { name: 'Post together…' }).click();
  await screen.getByRole('checkbox', { name: 'Shoes (new vendor)' }).click();
  await expect.element(screen.getByText('Together $60.50')).toBeVisible();
  await screen.getByRole('button', { name: 'Approve and post 2' }).click();
  await expect.element(screen.getByText('May be a duplicate.')).toBeVisible();
  // The array has to match in length as well, so this also proves that the unticked Shoes was not
  // sent.
  expect(main.calls.find(({ path }) => path === 'programs.approveExpenses')?.input).toMatchObject({
    cards: [
      { id: 'Fuel', revision: 2 },
      { id: 'Paper', revision: 2 },
    ],
  });
});
