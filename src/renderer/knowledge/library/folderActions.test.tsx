import { useLocation } from 'react-router';
import { expect, test } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { LibraryFolderActions, request } from './folderActions.tsx';

const Address = () => <output>{useLocation().search}</output>;

test('a double click makes one document, and opens it', async () => {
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
  await expect.element(screen.getByRole('status')).toHaveTextContent('?folder=manual%3APrices&doc=untitled');
  expect(main.calls.filter(({ path }) => path === 'knowledgeDocs.create')).toHaveLength(1);
});
