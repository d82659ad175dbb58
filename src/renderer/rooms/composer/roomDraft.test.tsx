import { afterEach, expect, it } from 'vitest';
import { createRoomDraft } from './roomDraft.ts';

afterEach(() => localStorage.clear());

it('what was typed about a card waits there, and goes to no other card', () => {
  const room = { workspaceId: 'shop', programId: 'orders' };
  let draft = createRoomDraft(room);
  const shownFor = (card: string | undefined) => {
    draft.turnTo(card);
    return draft.store.getState().content;
  };
  draft.setInput('Shorter, please');
  // Typed before any card was open, it may be meant for this one.
  expect(shownFor('a')).toBe('Shorter, please');
  draft.setInput('Offer ten percent');
  expect(shownFor(undefined)).toBe('Offer ten percent');
  expect(shownFor('b')).toBe('');
  draft.setInput('Decline');

  // The owner has left the room and comes back.
  draft = createRoomDraft(room);
  expect(shownFor('a')).toBe('Offer ten percent');
  draft.clearSent({ content: 'Offer ten percent' });
  expect(shownFor('b')).toBe('Decline');
  expect(shownFor('a')).toBe('');
});
