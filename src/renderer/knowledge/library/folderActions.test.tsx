/*
 * Browser tests of how a document is made from the folder menu and from the add dialog. Server
 * answers are held back with promises where the test needs something to happen while a call is
 * still running. They cover a double click, typing during a save, and a draft that outlives its
 * dialog.
 */
import { useLocation } from 'react-router';
import { expect, test } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { AddKnowledgeModal } from './add/AddKnowledgeModal.tsx';
import { LibraryFolderActions, request } from './folderActions.tsx';

/**
 * Prints the query string, so that a test can read where the app has navigated.
 */
const Address = () => <output>{useLocation().search}</output>;

test('a double click makes one document, and opens it', async () => {
  // Left unresolved until after both clicks, so the second one meets a pending call.
  const made = Promise.withResolvers<object>();
  const { screen, main } = await renderInWindow(
    <>
      <button onClick={() => request({ kind: 'new', folder: 'Prices' })}>New doc</button>
      <LibraryFolderActions />
      <Address />
    </>,
    { answers: { 'knowledgeDocs.create': () => made.promise } },
  );
  await screen.getByRole('button', { name: 'New doc' }).dblClick();
  made.resolve({ id: 'untitled', folder: 'Prices' });
  // `%3A` is the encoded colon of the selection key `manual:Prices`.
  await expect.element(screen.getByRole('status')).toHaveTextContent('?folder=manual%3APrices&doc=untitled');
  expect(main.calls.filter(({ path }) => path === 'knowledgeDocs.create')).toHaveLength(1);
});

test('what is typed while a text is added stays for the next document', async () => {
  const stored = Promise.withResolvers();
  const { screen, main } = await renderInWindow(
    <AddKnowledgeModal suggestedFolder="Prices" onCreated={() => {}} onClose={() => {}} />,
    { answers: { 'knowledgeDocs.create': () => stored.promise } },
  );
  const field = screen.getByRole('textbox', { name: 'Or type or paste a text' });
  await field.fill('Letters cost 4 each');
  await screen.getByRole('button', { name: 'Add text' }).click();
  // The call must have left before the field changes; otherwise the new text could be what is
  // sent.
  await expect.poll(() => main.calls.map(({ path }) => path)).toContain('knowledgeDocs.create');
  await field.fill('Paint dries in a day');
  stored.resolve({ id: 'new', folder: 'Prices' });
  await expect.element(screen.getByText('Filed in Prices.')).toBeVisible();
  await expect.element(field).toHaveValue('Paint dries in a day');
  // The draft outlasts the dialog, as the next test shows, so it is emptied here to keep it out of
  // that test.
  await field.fill('');
});

test('a text for a new document outlasts the dialog until it is added', async () => {
  // Each call renders a fresh dialog, so text found in the second one cannot come from component
  // state.
  const open = async () => {
    const { screen } = await renderInWindow(
      <AddKnowledgeModal suggestedFolder="Prices" onCreated={() => {}} onClose={() => {}} />,
      { answers: { 'knowledgeDocs.create': () => ({ id: 'new', folder: 'Prices' }) } },
    );
    return { screen, field: screen.getByRole('textbox', { name: 'Or type or paste a text' }) };
  };
  const first = await open();
  await first.field.fill('Letters cost 4 each');
  await first.screen.unmount();
  const { screen, field } = await open();
  await expect.element(field).toHaveValue('Letters cost 4 each');
  await screen.getByRole('button', { name: 'Add text' }).click();
  // Once stored, the draft has to go, or it would be offered again for the next document.
  await expect.element(field).toHaveValue('');
});
