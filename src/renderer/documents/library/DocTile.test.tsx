/*
 * Checks a document row in a browser: how clicks on it are told apart, and that its preview
 * follows unsaved typing. Both tests hand the row a partial set of actions, with just what the
 * test needs.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { hydrateFromServer, setDraftContent } from '../session/artifactSessionStore.ts';
import { ArtifactUpdatedBridge } from '../session/ArtifactUpdatedBridge.tsx';
import { DocRow } from './DocTile.tsx';
import { DocumentActionsContext, type DocumentActions } from './documentActions.ts';

const doc = { id: 'd', name: 'Offer', type: 'document', folder: null, fileFormat: null } as const;
const row = { doc: { ...doc, lastModified: null, origin: null }, now: 0, revealed: false, renaming: false };

test('a click opens a document at once, and a second one keeps its tab without touching the page', async () => {
  const [onOpen, onOpenPinned, onPage] = [vi.fn(), vi.fn(), vi.fn()];
  // Opening swaps the row for a button that fills the window, as a page would. The second click of
  // a double click therefore comes when the row is already gone, and would press that button if
  // nothing held it back.
  function List() {
    const [isOpen, setOpen] = useState(false);
    const actions = { folderPaths: [], onOpenPinned, onOpen: () => (onOpen(), setOpen(true)) };
    return (
      <DocumentActionsContext value={actions as Partial<DocumentActions> as DocumentActions}>
        {isOpen ? (
          <button type="button" className="fixed inset-0" onClick={onPage}>
            Delete
          </button>
        ) : (
          <DocRow {...row} showFolder onRenameStart={vi.fn()} onRenameEnd={vi.fn()} />
        )}
      </DocumentActionsContext>
    );
  }
  const { screen } = await renderInWindow(<List />, {
    answers: { 'artifacts.preview': () => ({ kind: 'empty' }) },
  });
  await screen.getByRole('button', { name: 'Offer, Document, You' }).dblClick();
  // One opening, one pinned tab, and no click that reached the page.
  expect([onOpen, onOpenPinned, onPage].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0]);
});

test('a document is drawn with what was typed and not saved', async () => {
  // Stands for the draft in the main process: saving writes it and the preview reads it, so the
  // new text can only appear if the draft was saved and the preview asked for again.
  let text = '';
  const { screen } = await renderInWindow(
    <>
      <ArtifactUpdatedBridge />
      <DocumentActionsContext value={{ folderPaths: [] } as Partial<DocumentActions> as DocumentActions}>
        <DocRow {...row} showFolder onRenameStart={vi.fn()} onRenameEnd={vi.fn()} />
      </DocumentActionsContext>
    </>,
    {
      answers: {
        'artifacts.preview': () =>
          text ? { kind: 'text', lines: [{ kind: 'paragraph', text }], isUnsaved: true } : { kind: 'empty' },
        'artifacts.saveDraft': (input) => {
          text = (input as { draftContent: string }).draftContent;
          return {};
        },
      },
    },
  );
  // Waiting for the empty preview first proves that the later text comes from a second read.
  await expect.element(screen.getByText('Empty')).toBeInTheDocument();
  hydrateFromServer('d', { content: '', contentModifiedAt: null, type: 'note', draftContent: null });
  setDraftContent('d', 'Dear Ines');
  await expect.element(screen.getByText('Dear Ines')).toBeInTheDocument();
  await expect.element(screen.getByText('Unsaved changes')).toBeVisible();
});
