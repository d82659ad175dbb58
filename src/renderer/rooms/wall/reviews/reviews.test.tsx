/*
 * Checks the sender cards on the wall and on Home, and the pure rules that word and group a
 * digest's sources. The rendered tests run against procedures answered by path: lineOf and viewOf
 * build the sender view, and main.answer replaces an answer in mid-test to make a call fail or
 * succeed. The recorded calls then show what was really sent. The rule tests need only refOf, with
 * no window.
 */
import { useLocation } from 'react-router';
import { expect, it, vi } from 'vitest';
import { ProgramSenderHomeCard } from '#renderer/cards/senders/ProgramSenderHomeCard.tsx';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { ProgramWorkSourceRef, SenderCard, SenderLine } from '#shared/rooms/index.ts';
import type { Room } from '../../screen/roomContext.ts';
import { clearanceRowChip, groupSourcesByActor } from './clearanceRules.ts';
import { ProgramSenderCards } from './ProgramSenderCards.tsx';

const room = { workspaceId: 'default', programId: 'orders' };
const MARK = 'programs.applyWorkProviderAction';

const lineOf = (id: string, more: Partial<SenderLine> = {}): SenderLine => ({
  sourceItemId: id,
  workSessionId: 'review',
  title: `Mail ${id}`,
  summary: null,
  occurredAt: null,
  sourceMessageId: id,
  needsYou: false,
  cardId: null,
  deliverableId: `digest-${id}`,
  deliverableRevision: 1,
  stage: { kind: 'no_action' },
  menu: [],
  ...more,
});
/**
 * Returns a function because answers are given as handlers. The targets stay at revision 1
 * whatever deliverableRevision a line has, so a test can tell which of the two a later call took
 * its revision from.
 */
function viewOf(lines: SenderLine[]) {
  const targets = lines.map(({ sourceItemId: id }) => ({
    workSessionId: 'review',
    deliverableId: `digest-${id}`,
    revision: 1,
    sourceItemIds: [id],
  }));
  const sender: SenderCard = {
    senderKey: 'mill',
    name: 'Mill',
    address: null,
    count: lines.length,
    firstAt: null,
    lastAt: null,
    summary: null,
    summaryFrom: null,
    lines,
    visibleLines: 3,
    markRead: { count: lines.length, label: 'Mark all read', targets },
    preference: null,
    preferenceTarget: null,
  };
  return () => ({ workSessionId: 'review', cards: [sender], otherCardIds: [] });
}
const showList = (lines: SenderLine[], onSendAnswers: Room['sendResultAnswers'] = async () => true) =>
  renderInWindow(
    <ProgramSenderCards
      {...room}
      workSessionId="review"
      openCardId={undefined}
      scrollToTop={false}
      onToggleCard={() => {}}
      renderCard={() => null}
      renderOtherCard={() => null}
      openCard={async () => {}}
      onSendAnswers={onSendAnswers}
    />,
    { answers: { 'programs.roomSenderCards': viewOf(lines) } },
  );

it('offers no undo of a mark-all that failed half-way, and keeps an undo that failed', async () => {
  const { screen, main } = await showList([lineOf('a'), lineOf('b')]);
  const refuse = (message: string) =>
    main.answer(MARK, (input) => {
      // Only calls that mention digest-b fail. The one for digest-a goes through, which is what
      // makes the mark-all stop half-way.
      if (JSON.stringify(input).includes('digest-b')) throw new Error(message);
    });
  const undo = screen.getByRole('button', { name: 'Undo' });
  refuse('Gmail is down.');
  await screen.getByText('Mark all read').click();
  await expect.element(screen.getByText('Gmail is down.')).toBeVisible();
  // One message was marked and one was not, and in that state no undo may be offered.
  await expect.element(undo).not.toBeInTheDocument();

  main.answer(MARK, () => null);
  await screen.getByText('Mark all read').click();
  await expect.element(undo).toBeVisible();
  // Now the undo itself fails in part. The button has to survive this, since it is clicked again
  // below.
  refuse('Still down.');
  await undo.click();
  await expect.element(screen.getByText('Still down.')).toBeVisible();

  main.answer(MARK, () => null);
  // The digest of b moves on to revision 4 between the failed undo and the next try, while its
  // mark-read target still says 1.
  main.answer('programs.roomSenderCards', viewOf([lineOf('a'), lineOf('b', { deliverableRevision: 4 })]));
  await undo.click();
  await expect.element(undo).not.toBeInTheDocument();
  // findLast skips the earlier marks and undos. Revision 4 proves that the retry read the line as
  // it is now, not the target kept from the marking.
  expect(main.calls.findLast(({ path }) => path === MARK)?.input).toMatchObject({
    action: 'mark_members_unread',
    deliverableId: 'digest-b',
    revision: 4,
  });
});

it('sends a suggestion without a tool to the room on a new card, and shows a refusal', async () => {
  // Stands in for a room that refuses: the reason goes through onRefused and the result is false,
  // so the card has to show the text itself.
  const send = vi.fn<Room['sendResultAnswers']>(async (_text, _target, options) => {
    options?.onRefused?.('Set up AI first.');
    return false;
  });
  const stage = {
    kind: 'proposed',
    label: 'Compare',
    objective: 'Compare prices.',
    tool: null,
    error: null,
  } as const;
  const { screen, main } = await showList([lineOf('a', { stage })], send);
  // The suggestion belongs to a mail without a card, so it is promoted first. The id and revision
  // returned here must reappear as the target of the message.
  main.answer('programs.promoteWorkMember', () => ({
    classifications: [{ sourceItemId: 'a', workItemId: 'card', workItemRevision: 3 }],
  }));
  await screen.getByRole('button', { name: 'Compare' }).click();
  await expect.element(screen.getByText('Set up AI first.')).toBeVisible();
  // Matching the whole list of calls also proves that there was just one. The text is the label, a
  // blank line and the objective.
  expect(send.mock.calls).toMatchObject([
    ['Compare\n\nCompare prices.', { kind: 'record', id: 'card', revision: 3 }, { cardAction: true }],
  ]);
});

/**
 * Prints the query string, so that a test can see where a click has led.
 */
const Address = () => <output>{useLocation().search}</output>;

it('shows on Home only what needs the owner, and leads into the room', async () => {
  // Only a needs the owner, so b and c make up the "+2 more" that leads to the queue.
  const lines = [lineOf('a', { needsYou: true, cardId: 'card' }), lineOf('b'), lineOf('c')];
  const { screen } = await renderInWindow(
    <>
      <ProgramSenderHomeCard {...room} senderKey="mill" />
      <Address />
    </>,
    { answers: { 'programs.roomSenderCards': viewOf(lines) } },
  );
  await screen.getByText('Mail a').click();
  await expect.element(screen.getByText('?result=card')).toBeVisible();
  await expect.element(screen.getByText(/Mail b|Mark all/)).not.toBeInTheDocument();
  await screen.getByText('+2 more from Mill').click();
  await expect.element(screen.getByText('?wall=queue')).toBeVisible();
});

/**
 * The cast lets a reference carry just the fields that the rules under test read.
 */
const refOf = (more: Partial<ProgramWorkSourceRef>, facts: string[] = []) =>
  ({ sourceItemId: 'a', confidence: null, evidence: { facts }, ...more }) as ProgramWorkSourceRef;

// In order: three facts are cut to two, no facts fall back to 'Fact', the lowest confidence is
// rounded (0.734 to 73%), and without a confidence no percentage is added.
it.each([
  ['fact_routine', [refOf({}, ['One', 'Two', 'Three'])], 'One · Two'],
  ['fact_answered', [refOf({})], 'Fact'],
  ['judgment', [refOf({ confidence: 0.9 }), refOf({ confidence: 0.734 })], 'Agent judgment · 73%'],
  ['conflict', [refOf({})], 'Signals disagree'],
] as const)('words the chip of a %s row', (evidenceClass, refs, label) => {
  expect(clearanceRowChip({ actor: 'Mill', evidenceClass, sourceItemIds: ['a'] }, refs).label).toBe(label);
});

it('groups by sender, the largest first and then by name', () => {
  // The blank, null and empty names form a group of three. 'Ann ' joins 'Ann' for two, which ties
  // with Zoe, and the name decides.
  const refs = ['Zoe', ' ', 'Ann ', null, 'Zoe', 'Ann', ''].map((actor) => refOf({ actor }));
  expect(groupSourcesByActor(refs).map(({ actor }) => actor)).toEqual(['Other senders', 'Ann', 'Zoe']);
});
