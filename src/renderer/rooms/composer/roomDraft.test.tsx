/*
 * Pins down how a room's draft moves between the composer, the cards and storage. Creating a
 * second draft for the same room stands for a return visit, so those steps also prove that text
 * and card were stored.
 */
import { expect, it } from 'vitest';
import { createRoomDraft, roomDraftOf } from './roomDraft.ts';

it('what was typed about a card waits there, and goes to no other card', () => {
  const room = { workspaceId: 'shop', programId: 'orders' };
  let draft = createRoomDraft(room);
  // Opens a card, or none, and gives what the composer then holds. The calls change the draft, so
  // their order is part of the test.
  const shownFor = (card: string | undefined) => {
    draft.turnTo(card);
    return draft.store.getState().content;
  };
  draft.setInput('Shorter, please');
  // Typed before any card was open, it may be meant for this one.
  expect(shownFor('a')).toBe('Shorter, please');
  draft.setInput('Offer ten percent');
  // Closing the card through turnTo alone leaves the text in place; it is put away when card b
  // opens.
  expect(shownFor(undefined)).toBe('Offer ten percent');
  expect(shownFor('b')).toBe('');
  draft.setInput('Decline');

  // The owner has left the room and comes back.
  draft = createRoomDraft(room);
  expect(shownFor('a')).toBe('Offer ten percent');
  draft.clearSent({ content: 'Offer ten percent' });
  expect(shownFor('b')).toBe('Decline');
  expect(shownFor('a')).toBe('');

  // Another card is opened while the message is on its way.
  draft.setInput('Offer five percent');
  // Taken before card c opens, so it still names card a. clearSent needs that to find the copy
  // that was put away there, or it would come back on the next visit to a.
  const sent = draft.store.getState();
  expect(shownFor('c')).toBe('');
  draft.clearSent(sent);
  expect(shownFor('a')).toBe('');
});

it('what was typed about a card leaves the composer with it, unless it is for the whole room', () => {
  const draft = createRoomDraft({ workspaceId: 'shop', programId: 'orders' });
  const shown = () => draft.store.getState().content;
  draft.turnTo('a');
  draft.setInput('Offer ten percent');
  draft.leaveCard();
  draft.turnTo(undefined);
  expect(shown()).toBe('');
  draft.turnTo('a');
  expect(shown()).toBe('Offer ten percent');
  // From here the text belongs to no card, so leaveCard finds nothing to put away.
  draft.turnToRoom();
  draft.turnTo(undefined);
  draft.leaveCard();
  expect(shown()).toBe('Offer ten percent');
});

it('a suggestion replaces another one, but nothing that was typed', () => {
  const draft = createRoomDraft({ workspaceId: 'shop', programId: 'orders' });
  draft.suggest('Which orders are late?');
  draft.suggest('Please change ');
  expect(draft.store.getState().content).toBe('Please change ');
  draft.setInput('Penny should write shorter');
  draft.suggest('Please change ');
  draft.suggest('Please add ');
  // The typed text stays, a blank line follows, and the second suggestion takes the place of the
  // first.
  expect(draft.store.getState().content).toBe('Penny should write shorter\n\nPlease add ');
});

it('what was sent with a mention takes it along, also when the owner has been elsewhere meanwhile', () => {
  const room = { workspaceId: 'shop', programId: 'orders' };
  const draft = roomDraftOf(room);
  draft.addMentions([{ type: 'artifact', id: 'prices', name: 'Prices' }]);
  draft.setInput('Order vinyl');
  const sent = draft.store.getState();
  // The same object as before, read again from storage. Clearing removes the mention of prices
  // that was sent, and keeps colours, which came later.
  const shown = roomDraftOf(room);
  shown.addMentions([{ type: 'artifact', id: 'colours', name: 'Colours' }]);
  draft.clearSent(sent);
  expect(shown.store.getState()).toMatchObject({ content: '', mentions: [{ id: 'colours' }] });
});
