/*
 * Runs the document editor in a real browser page against a main process whose answers are made up
 * by the test. Most tests open a stored row through one helper, act by mouse and keyboard, and
 * then look at the page and at the calls that were sent. An answer can be replaced halfway, which
 * is how failures, versions and mailboxes come and go. Stores, local storage and editing sessions
 * are shared by the tests, so document ids must not be reused.
 */
import { Route, Routes, useParams } from 'react-router';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ArtifactUpdatedBridge } from '../session/ArtifactUpdatedBridge.tsx';
import { ArtifactEditor } from './ArtifactEditor.tsx';

const content = JSON.stringify({
  schemaVersion: 1,
  blocks: [{ id: 'p', type: 'paragraph', content: [{ type: 'text', text: 'Brass letters' }] }],
});

/** Sessions outlive a test, so each has a document of its own. */
async function open(id: string, fields: object = {}, onAskChat: (message: string) => void = () => {}) {
  await page.viewport(1280, 800);
  const time = '2026-03-01T10:00:00.000Z';
  const row = {
    id,
    name: 'Quote',
    type: 'note',
    content,
    contentFormat: 'blocknote',
    tags: ['shop'],
    createdAt: time,
    lastModified: time,
    ...fields,
  };

  // ArtifactUpdatedBridge is mounted next to the editor, outside of it. The three answers cover
  // loading and saving; a test that needs more adds them through main.
  const { main, screen } = await renderInWindow(
    <>
      <ArtifactUpdatedBridge />
      <ArtifactEditor id={id} onAskChat={onAskChat} />
    </>,
    {
      answers: {
        'artifacts.getById': () => row,
        'artifacts.saveDraft': () => ({}),
        'artifacts.update': () => row,
      },
    },
  );
  // Reads the recorded calls afresh each time, so it can be polled, and gives their inputs in the
  // order in which they were sent.
  const sent = (name: string) =>
    main.calls.filter(({ path }) => path === `artifacts.${name}`).map(({ input }) => input);
  return { main, screen, sent };
}

const see = (text: string) => expect.element(page.getByText(text, { exact: false }).first()).toBeVisible();
const press = (name: string) => page.getByRole('button', { name }).click();

test('a failed save keeps the text, holds back a rewrite, and is made up for when the tab is closed', async () => {
  const { main, sent } = await open('failing');
  // The helper renders the editor without a tab, so one is opened here for the unsaved mark to
  // appear on.
  useWorkbenchTabs.getState().openInPreview('failing', { name: 'Quote', type: 'note' });
  const isTabDirty = () => useWorkbenchTabs.getState().tabs[0]?.isDirty;
  main.answer('artifacts.update', () => Promise.reject(new Error('The disk is full.')));
  await page.getByText('Brass letters').click();
  await userEvent.keyboard('{End}, polished');
  // The rewrite needs the text saved first. That save is refused, so no aiAssist call may go out,
  // and both the typed words and the mark on the tab have to stay.
  await press('Improve the whole document');
  await see('Not saved, but your changes are kept. The disk is full.');
  await see('Brass letters, polished');
  expect(sent('aiAssist')).toEqual([]);
  expect(isTabDirty()).toBe(true);

  // From here on saving works. The event is the request to save that names this document; the mark
  // on the tab goes once the save has succeeded, so it is polled.
  main.answer('artifacts.update', () => ({ contentModifiedAt: '2026-03-01T11:00:00.000Z' }));
  window.dispatchEvent(new CustomEvent('workbench-save-request', { detail: { artifactId: 'failing' } }));
  await expect.poll(isTabDirty).toBe(false);
  expect(JSON.stringify(sent('update').at(-1))).toContain('polished');
});

test('a name or tag that is taken back, blank or known is not written, and a copy is readable text', async () => {
  const { sent } = await open('named');
  const name = page.getByRole('textbox', { name: 'Document name' });
  // Three attempts that must not write anything: a name taken back with Escape, a name of one
  // space, and " shop ", which equals the existing tag once its spaces are gone. The empty list of
  // updates below covers them together.
  await name.fill('Other');
  await userEvent.keyboard('{Escape}');
  await name.fill(' ');
  await userEvent.keyboard('{Enter}');
  await see('Document name is required');
  await press('Add tag');
  await userEvent.keyboard(' shop {Enter}');
  await see('Tag already exists');
  await userEvent.keyboard('{Escape}');
  expect(sent('update')).toEqual([]);

  // The clipboard is replaced by a spy, so the copied text can be read from its last call. It has
  // to be Markdown with the name, type, tags and dates above a rule, not the stored JSON blocks.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await press('More');
  await page.getByRole('menuitem', { name: 'Copy formatted' }).click();
  expect(copied.mock.lastCall?.[0]).toMatch(
    /^# Quote\n\n\*\*Type:\*\* Note\n\*\*Tags:\*\* shop\n\*\*Created:.+\n\*\*Modified:.+\n\n---\nBrass letters\s*$/,
  );
});

test('a name that is still being typed is kept when a key switches to another document', async () => {
  const { screen, sent } = await open('switched');
  await page.getByRole('textbox', { name: 'Document name' }).fill('Brass quote');
  // The name was neither confirmed with Enter nor left, so unmounting is its last chance to be
  // saved. The check does not poll: exactly one update must have been sent by then.
  await screen.unmount();
  expect(sent('update')).toEqual([{ id: 'switched', name: 'Brass quote' }]);
});

test('a new text waits in its own workspace until its first save', async () => {
  // Changes the active workspace in the store, then waits until a name field is on the page before
  // the test goes on.
  const openIn = async (activeProjectId: string) => {
    useUIStore.setState({ activeProjectId });
    await expect.element(page.getByRole('textbox', { name: 'Document name' })).toBeVisible();
  };
  const { sent } = await open('new', {});
  await openIn('shop');
  await page.getByRole('textbox', { name: 'Document name' }).fill('Price list');
  await userEvent.keyboard('{Enter}');
  // The other workspace has to show an untouched new text. Back in the first one the typed name
  // must still be there, and the single create call must carry that workspace's id.
  await openIn('studio');
  await expect.element(page.getByRole('textbox', { name: 'Document name' })).toHaveValue('Untitled');
  await openIn('shop');
  await press('Save');
  await expect.poll(() => sent('create')).toMatchObject([{ workspaceId: 'shop', name: 'Price list' }]);
});

test('what is typed while a new text is being stored goes on where the cursor was, in its own document', async () => {
  // The id comes from the address, so after a navigation the same component gets another id. The
  // shared helper passes a fixed id and would not show this.
  const Page = () => <ArtifactEditor id={useParams().id ?? ''} onAskChat={() => {}} />;
  let finish = () => {};
  // Holds back the answer to the create call until finish is called, which leaves time to type
  // while the document is being stored.
  const stored = new Promise<void>((resolve) => (finish = resolve));
  let row = {};
  const { main } = await renderInWindow(
    <Routes>
      <Route path="/artifacts/:id" element={<Page />} />
    </Routes>,
    {
      address: '/artifacts/new',
      answers: {
        'artifacts.create': async (fields) => {
          const time = '2026-03-01T10:00:00.000Z';
          // The row repeats what the first save sent, so loading it later returns the text without
          // the words typed in between. Those have to come from the running editor.
          row = {
            ...(fields as object),
            id: 'made',
            contentFormat: 'blocknote',
            createdAt: time,
            lastModified: time,
          };
          await stored;
          return row;
        },
        'artifacts.getById': () => row,
        'artifacts.saveDraft': () => ({}),
      },
    },
  );
  const text = page.getByRole('textbox', { name: 'Document text' });
  await text.click();
  // Seven steps left from the end of "Brass letters" put the cursor right before "letters"; then
  // Ctrl+S saves. "and " is typed during the save and "steel " after it, which gives "Brass and
  // steel letters" only if the cursor stays in place.
  await userEvent.keyboard('Brass letters{ArrowLeft>7/}{Control>}s{/Control}');
  await expect.poll(() => main.calls.some(({ path }) => path === 'artifacts.create')).toBe(true);
  await userEvent.keyboard('and ');
  finish();
  await see('Document saved');
  await expect.element(page.getByRole('button', { name: 'More' })).toBeVisible();
  await userEvent.keyboard('steel ');
  await expect.element(text).toHaveTextContent('Brass and steel letters');
  // The next new text begins afresh.
  expect(JSON.stringify(localStorage)).not.toContain('Brass');
});

// Two warnings are stored but the button counts one: the undated claim is not shown to the owner.
// The text appears as written, with its "#", because it was not turned into blocks.
test('text that was never converted is read-only, under the warnings that concern the owner', async () => {
  await open('legacy', {
    content: '# Old',
    contentFormat: 'markdown_legacy',
    warnings: [
      { kind: 'undated_claim' },
      { kind: 'fabricated_url', url: 'https://a.example', repair_failed: true },
    ],
  });
  await see("This document couldn't be converted");
  await see('# Old');
  await press('Verification warnings (1)');
  await see('URL not verified: https://a.example (repair failed)');
});

test('a Word file that came in without a choice is shown as it is, with its versions', async () => {
  // A null docxMode is the missing choice. The text content is there too, but the page has to say
  // that the file keeps its own formatting.
  const word = {
    fileFormat: 'docx',
    filePath: '/files/quote.docx',
    docxMode: null,
    contentFormat: 'markdown',
  };
  await open('word', { ...word, content: 'Brass letters' });
  await see('This Word file keeps its own formatting');
  await press('More');
  await expect.element(page.getByRole('menuitem', { name: 'Versions…' })).toBeVisible();
});

test('an earlier version comes back once what was typed since is saved', async () => {
  const { main, sent } = await open('versions');
  // The summary is stored with an underscore and shown with a space, hence "improve writing" in
  // the button names below.
  const kept = { id: 'v1', changeSummary: 'Before: improve_writing', createdAt: '2026-03-01T09:00:00.000Z' };
  const preview = { kind: 'text', lines: [{ kind: 'paragraph', text: 'Steel letters' }] };
  main.answer('artifacts.listVersions', () => [{ ...kept, preview }]);
  main.answer('artifacts.restoreVersion', () => ({ success: true }));
  // The two texts differ in the middle paragraph alone. In the comparison the old and the new word
  // stand next to each other, so the changed line reads "BrassSteel letters, polished".
  const now = 'Title\n\nBrass letters, polished\n\nEnd';
  main.answer('artifacts.compareVersion', () => ({ now, version: 'Title\n\nSteel letters\n\nEnd' }));
  await page.getByText('Brass letters').click();
  await userEvent.keyboard('{End}, polished');
  await press('More');
  await page.getByRole('menuitem', { name: 'Versions…' }).click();
  await see('Steel letters');
  await press('Compare: Before: improve writing');
  const changes = page.getByRole('dialog').getByRole('listitem');
  await expect.element(changes).toHaveTextContent('BrassSteel letters, polished');
  await press('All versions');
  await press('Restore: Before: improve writing');
  await see('Version restored');
  // The typed words were not saved by hand. They must have reached an update, or restoring would
  // lose them.
  expect(JSON.stringify(sent('update'))).toContain('polished');
  expect(sent('restoreVersion')).toEqual([{ artifactId: 'versions', versionId: 'v1' }]);
});

test('an e-mail draft is sent as it is shown, by the chat that asks first', async () => {
  const ask = vi.fn();
  const { main } = await open('mail', { name: 'Brass quote', type: 'email_draft' }, ask);
  // Makes a connection whose integrationId points to an entry of the catalog, where the categories
  // tell whether it is for mail.
  const builtIn = (integrationId: string) => ({
    status: 'connected',
    config: { transport: 'builtin', integrationId },
  });
  main.answer('connections.catalog', () => [
    { id: 'files', name: 'Files', categories: ['files'] },
    { id: 'post', name: 'Post', categories: ['email'] },
  ]);
  // Neither counts as a mailbox: "files" is connected but not for mail, and "post" is for mail but
  // has to be signed in to again. Nothing may be asked of the chat.
  main.answer('connections.list', () => [builtIn('files'), { ...builtIn('post'), status: 'needs_reauth' }]);
  await page.getByText('Brass letters').click();
  await userEvent.keyboard('{End}, polished');
  await press('Send');
  await see('No mailbox is connected yet');
  expect(ask).not.toHaveBeenCalled();

  main.answer('connections.list', () => [builtIn('post')]);
  await press('Send');
  // The message names the document and ends with the text as it is on screen, including words that
  // were just typed. It is sent after some asynchronous work, so the check is repeated until it
  // holds.
  await vi.waitFor(() =>
    expect(ask).toHaveBeenCalledExactlyOnceWith(
      expect.stringMatching(/"Brass quote".*\n\nBrass letters, polished$/),
    ),
  );
});
