/*
 * Checks how long unsent text lives: it survives a closed window and a full storage, and goes when
 * it is sent or when its room or workspace is forgotten. Two tests fill the storage directly and
 * call the forget functions; the others type into `Fields`, which uses both hooks, and mount it
 * again to see what comes back.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { useUIStore } from './uiStore.ts';
import {
  forgetFieldTexts,
  forgetUnsentOfRoom,
  forgetUnsentOfWorkspace,
  newDocumentKey,
  roomDraftKey,
  useDraftCache,
  useUnsentEdits,
  useUnsentText,
} from './unsentWork.ts';

/**
 * "orders" and "elsewhere" share a `programId` in different workspaces, so forgetting a room by
 * that id alone would wrongly take both.
 */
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
    // The draft differs from its empty `base`, which makes it an unsent change. Each room gets two
    // traces, "Dear" in the draft cache and "Hello" under its own key, and both have to go.
    useDraftCache.setState({ [name]: { ...room, ...base, draft: `Dear ${name}`, revision: 1, base } });
    localStorage.setItem(roomDraftKey(room), `Hello ${name}`);
  }
  forget();
  // Searches all stored values as one string, so a leftover is found under whatever key it lies.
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

// Puts the real `setItem` back and drops the remembered field texts, so that neither reaches the
// next test.
afterEach(() => {
  vi.restoreAllMocks();
  forgetFieldTexts();
});

function Fields() {
  // "Net 30" is the text shown while nothing has been typed. The tests tell by it that a typed
  // text is gone or belongs to another workspace.
  const [note, setNote, forgetSent] = useUnsentText('note', 'Net 30');
  const [edits, setEdits] = useUnsentEdits<{ role: string }>('agent');
  return (
    <>
      <input aria-label="Note" value={note} onChange={({ target }) => setNote(target.value)} />
      <input
        aria-label="Role"
        value={edits.role ?? ''}
        onChange={({ target }) => setEdits({ role: target.value })}
      />
      <button onClick={() => forgetSent('Net 14')}>Sent</button>
    </>
  );
}

it('what is typed outlasts the window, stays in its workspace, and is gone once it was sent', async () => {
  const { screen } = await renderInWindow(<Fields />);
  const note = screen.getByRole('textbox', { name: 'Note' });
  const role = screen.getByRole('textbox', { name: 'Role' });
  // An emptied field is a typed text too and must stay empty instead of falling back to "Net 30".
  await note.fill('');
  await expect.element(note).toHaveValue('');
  await note.fill('Net 14');
  await role.fill('Answers the post');
  await screen.unmount();
  // Drops what is remembered outside the storage, as a closed window would, so the texts expected
  // below have to come from `localStorage`.
  forgetFieldTexts();

  const { screen: next } = await renderInWindow(<Fields />);
  const again = next.getByRole('textbox', { name: 'Note' });
  await expect.element(again).toHaveValue('Net 14');
  await expect.element(next.getByRole('textbox', { name: 'Role' })).toHaveValue('Answers the post');
  const { activeProjectId } = useUIStore.getState();
  // The same field in another workspace shows its own initial text; switching back lets the sent
  // text be forgotten where it was typed.
  useUIStore.setState({ activeProjectId: 'another' });
  await expect.element(again).toHaveValue('Net 30');
  useUIStore.setState({ activeProjectId });
  await next.getByRole('button', { name: 'Sent' }).click();
  await expect.element(again).toHaveValue('Net 30');
  expect(JSON.stringify(localStorage)).not.toContain('Net 14');
});

it('a text that finds no room in the storage is still there on the next visit, and not an older one', async () => {
  const { screen } = await renderInWindow(<Fields />);
  // Stored while writing still works, so that an older text is there to be confused with the newer
  // one.
  await screen.getByRole('textbox', { name: 'Note' }).fill('Net 10');
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('The quota has been exceeded.', 'QuotaExceededError');
  });
  await screen.getByRole('textbox', { name: 'Note' }).fill('Net 14');
  // No `forgetFieldTexts` here: "Net 14" could not be stored, so the next mount has to get it from
  // memory and prefer it to the stored "Net 10".
  await screen.unmount();
  const { screen: next } = await renderInWindow(<Fields />);
  await expect.element(next.getByRole('textbox', { name: 'Note' })).toHaveValue('Net 14');
});
