import { expect, it } from 'vitest';
import {
  forgetUnsentOfRoom,
  forgetUnsentOfWorkspace,
  newDocumentKey,
  roomDraftKey,
  useDraftCache,
} from './unsentWork.ts';

const ROOMS = {
  orders: { workspaceId: 'shop', programId: 'orders' },
  inbox: { workspaceId: 'shop', programId: 'inbox' },
  elsewhere: { workspaceId: 'shop-2', programId: 'orders' },
};

it.each([
  ['a room', () => forgetUnsentOfRoom(ROOMS.orders), ['inbox', 'elsewhere']],
  ['a workspace', () => forgetUnsentOfWorkspace('shop'), ['elsewhere']],
])('what was typed in %s leaves the storage with it, and nothing else does', (_name, forget, kept) => {
  const base = { draft: '', values: {} };
  for (const [name, room] of Object.entries(ROOMS)) {
    useDraftCache.setState({ [name]: { ...room, ...base, draft: `Dear ${name}`, revision: 1, base } });
    localStorage.setItem(roomDraftKey(room), `Hello ${name}`);
  }
  forget();
  const stored = Object.values(localStorage).join();
  for (const word of ['Dear', 'Hello']) {
    expect(Object.keys(ROOMS).filter((name) => stored.includes(`${word} ${name}`))).toEqual(kept);
  }
});

it('a text that was never saved as a document leaves the storage with its workspace', () => {
  for (const workspaceId of ['shop', 'shop-2']) localStorage.setItem(newDocumentKey(workspaceId), 'Prices');
  forgetUnsentOfWorkspace('shop');
  expect(localStorage.getItem(newDocumentKey('shop'))).toBeNull();
  expect(localStorage.getItem(newDocumentKey('shop-2'))).toBe('Prices');
});
