/*
 * Tests how the workbench follows links, handles keys, marks tabs that an agent writes and takes
 * dropped files, and how the library adds a document to a room. The components render in a real
 * browser, while `answers` replies to their procedure calls and `main.calls` records them. The tab
 * and UI stores are shared by the tests, so they are reset before each one.
 */
import { Route, Routes, useLocation } from 'react-router';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createStore } from 'zustand';
import { initialLiveTurn, type LiveTurn } from '#renderer/chat/session/liveTurn.ts';
import type { DesktopApi } from '#renderer/shell/desktopApi.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { MAX_TABS, TAB_LIMIT_MESSAGE } from '#renderer/shell/workbenchTabs/tabSet.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DocumentLibraryActions, request } from '../library/DocumentLibraryActions.tsx';
import { markEditedTabs } from './markEditedTabs.ts';
import { useImports } from './useImports.tsx';
import { useRouteDocument } from './useRouteDocument.ts';
import { useWorkbenchKeys } from './useWorkbenchKeys.ts';

/**
 * Reads the store afresh at each call, as a state object kept from before would not show later
 * changes.
 */
const tabs = () => useWorkbenchTabs.getState();
/**
 * The last id ends up active. Pinning one again adds no second tab, so 'a', 'b', 'c', 'a' leaves
 * three tabs with 'a' active.
 */
const pin = (...ids: string[]) => ids.forEach((id) => tabs().openPinned(id, { name: id, type: 'document' }));

beforeEach(() => {
  useUIStore.setState({ activeProjectId: 'home', focusMode: false });
  useWorkbenchTabs.setState({ tabs: [], activeTabId: null, workspaceId: 'home', byWorkspace: {} });
});

function Link() {
  // “/artifacts/theirs” splits into an empty string, “artifacts” and “theirs”; the address of the
  // list has no third part.
  const id = useLocation().pathname.split('/')[2];
  // The list counts as loaded but empty, so each document has to be looked up by its id.
  useRouteDocument(id, []);
  return <p>Showing {id ?? 'the list'}</p>;
}

/**
 * With null as the workspace the lookup answers null, as for a deleted document. Otherwise it
 * finds a document with the id that was asked for.
 */
const follow = (id: string, workspaceId: string | null) =>
  renderInWindow(
    <Routes>
      <Route path="*" element={<Link />} />
    </Routes>,
    {
      address: `/artifacts/${id}`,
      answers: {
        'artifacts.getById': (input) =>
          workspaceId && { ...(input as object), name: 'Quote', type: 'document', workspaceId },
        'projects.setActive': () => ({}),
      },
    },
  );

test('a link into another workspace takes the window, the main process and the tabs there', async () => {
  pin('mine');
  const { main } = await follow('theirs', 'shop');
  // Polled, because the lookup and the change of project both take a few asynchronous steps.
  await expect.poll(() => tabs().tabs.map(({ id }) => id)).toEqual(['theirs']);
  expect(useUIStore.getState().activeProjectId).toBe('shop');
  expect(main.calls).toContainEqual({ path: 'projects.setActive', input: { id: 'shop' } });
  // The tabs of the workspace that was left are put away, not lost.
  expect(tabs().byWorkspace.home?.tabs).toMatchObject([{ id: 'mine' }]);
});

test('a dead link says so and takes its tab away', async () => {
  // The dead document has a tab, and it is the active one. Unless it is closed first, turning back
  // would lead to it again.
  pin('gone');
  await follow('gone', null);
  await expect.element(page.getByText(/^Could not open that file/)).toBeVisible();
  await expect.element(page.getByText('Showing the list')).toBeVisible();
  expect(tabs().tabs).toEqual([]);
});

test('with no tab to give up, the one that was shown stays', async () => {
  // Pinned tabs up to the limit leave none that a preview could replace. The last, t11, is active,
  // and the address has to return to it.
  pin(...Array.from({ length: MAX_TABS }, (_, index) => `t${index}`));
  await follow('one-more', 'home');
  await expect.element(page.getByText(TAB_LIMIT_MESSAGE)).toBeVisible();
  await expect.element(page.getByText('Showing t11')).toBeVisible();
});

test('keys go round the tabs, and those with nothing to act on are let through', async () => {
  const done: string[] = [];
  function Keys() {
    useWorkbenchKeys({
      onTogglePalette: () => done.push('palette'),
      onShow: (id) => done.push(id),
      onClose: (id) => done.push(`close ${id}`),
    });
    return <input aria-label="Text" />;
  }
  // The handlers just take notes, so 'a' stays active throughout and each key below is reckoned
  // from it.
  pin('a', 'b', 'c', 'a');
  await renderInWindow(<Keys />);
  // `dispatchEvent` returns false when a cancelable event was prevented, so the negation says that
  // the key was taken.
  const isTaken = (key: string, more: KeyboardEventInit = {}, at: Element = document.body) =>
    !at.dispatchEvent(
      new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true, ...more }),
    );

  // There is no fourth tab, and Alt keeps a digit for the editor.
  expect([isTaken('4'), isTaken('2', { altKey: true })]).toEqual([false, false]);
  for (const key of ['3', 'Tab', 'P', 'w', '.']) expect(isTaken(key)).toBe(true);
  // From 'a' at index 0 one step back is -1, the last tab, which is the second 'c' in the notes.
  isTaken('Tab', { shiftKey: true });
  expect(done).toEqual(['c', 'b', 'palette', 'close a', 'c']);
  // The '.' above turned focus mode on. Escape leaves it on inside a text field and ends it
  // elsewhere.
  isTaken('Escape', { ctrlKey: false }, page.getByLabelText('Text').element());
  expect(useUIStore.getState().focusMode).toBe(true);
  isTaken('Escape', { ctrlKey: false });
  expect(useUIStore.getState().focusMode).toBe(false);
});

test('a tab is marked while the turn writes it, but not while the turn waits for the owner', () => {
  pin('other', 'open');
  const live = createStore<LiveTurn>(() => initialLiveTurn);
  const marked = () =>
    tabs()
      .tabs.filter((tab) => tab.agentActive)
      .map(({ id }) => id);
  // Earlier calls stay in the list and keep running, which is why two tabs are marked near the
  // end.
  const call = (tool: string, input: unknown) =>
    live.setState(({ traceState }) => ({
      traceState: { ...traceState, toolCalls: [...traceState.toolCalls, { tool, input, status: 'running' }] },
    }));
  const stop = markEditedTabs(live);

  live.setState({ isStreaming: true });
  call('get_entity', {});
  expect(marked()).toEqual([]);
  // The owner looks at another tab before the edit comes. An edit that names no id still belongs
  // to 'open', which was active when the turn began.
  tabs().setActive('other');
  call('edit', { target: 'document', patch: {} });
  expect(marked()).toEqual(['open']);
  // The edit is still listed as running, but an open gate takes the mark away until it is gone.
  live.setState({ gatePanel: { panelType: 'tool_approval', inputId: 'i', props: {} } });
  expect(marked()).toEqual([]);
  live.setState({ gatePanel: null });
  call('patch_document', { artifactId: 'other' });
  expect(marked()).toEqual(['other', 'open']);
  // Stopping also takes off the marks that are still set.
  stop();
  expect(marked()).toEqual([]);
});

test('a room is ticked only once it keeps the document', async () => {
  // Stands for what the main process has stored. The answer copies it, so a result given earlier
  // does not change when 'Books' is added.
  const programIds: string[] = [];
  await renderInWindow(<DocumentLibraryActions />, {
    answers: {
      'programs.list': () =>
        ['Books', 'Old', 'Unused'].map((id) => ({ id, name: id, installed: id !== 'Unused' })),
      'programs.roomsKeepingMaterial': () => ({ programIds: [...programIds] }),
      'programs.addMaterial': (input) => {
        // A refused room must show its error and stay without a tick.
        if ((input as { programId: string }).programId === 'Old') throw new Error('This program is archived');
        return programIds.push('Books');
      },
    },
  });
  // Opens the dialog from outside the component, so it comes after the render.
  request({ kind: 'keep', id: 'd', name: 'Quote' });
  await userEvent.click(page.getByLabelText('Old'));
  await expect.element(page.getByText('This program is archived')).toBeVisible();
  await userEvent.click(page.getByLabelText('Books'));
  await expect.element(page.getByLabelText('Books')).toBeChecked();
  await expect.element(page.getByLabelText('Old')).not.toBeChecked();
  // Checked without waiting, which is sound here because the other rooms are on screen by now.
  expect(page.getByLabelText('Unused').query()).toBeNull();
});

test('a table that is dropped becomes data, and a file that nobody reads is named', async () => {
  function Target() {
    return <div {...useImports(false).dropTarget}>Drop here</div>;
  }
  const getPathForFile = async ({ name }: File) => `/home/${name}`;
  window.desktopApi = { getPathForFile, sendTitleBarOverlay() {} } as Partial<DesktopApi> as DesktopApi;
  // Removed again, so that later tests do not find a desktop API left behind.
  onTestFinished(() => {
    delete window.desktopApi;
  });
  const { main } = await renderInWindow(<Target />, {
    answers: {
      'datasets.importFiles': () => ({ imported: [{ name: 'Open invoices', rowCount: 2 }], failures: [] }),
    },
  });
  const dataTransfer = new DataTransfer();
  // The capitals check that endings are compared in lower case, while the path sent below keeps
  // the name as it is.
  for (const name of ['Open invoices.CSV', 'old.doc']) dataTransfer.items.add(new File(['x'], name));
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
  page.getByText('Drop here').element().dispatchEvent(drop);
  await expect.element(page.getByText('Imported “Open invoices” · 2 rows')).toBeVisible();
  await expect.element(page.getByText(/save it as .docx/)).toBeVisible();
  expect(main.calls).toContainEqual({
    path: 'datasets.importFiles',
    input: { workspaceId: 'home', paths: ['/home/Open invoices.CSV'] },
  });
});
