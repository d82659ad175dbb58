import { Route, Routes } from 'react-router';
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { useUIStore } from '../uiStore.ts';
import { WorkbenchLayout } from '../WorkbenchLayout.tsx';
import { registerProjectChangeGuard } from './projectChangeGuard.ts';
import { BEFORE_QUIT } from './useQuit.ts';

const project = (id: string, name: string) => ({ id, name, emoji: null, color: 'teal', archivedAt: null });

/**
 * Replaced rather than mutated by the answers below, so an array handed out earlier keeps its
 * content.
 */
let workspaces: ReturnType<typeof project>[];
let activeId: string;
const answers = {
  'projects.listArchived': () => [project('old', 'Old shop')],
  'projects.update': (input: unknown) => {
    // Stands for bringing an archived workspace back: it appends the given id to the list instead
    // of changing an entry, and ignores the other input.
    const { id } = input as { id: string };
    workspaces = [...workspaces, project(id, 'Old shop')];
    return workspaces.at(-1);
  },
  'projects.list': () => workspaces,
  'projects.getActive': () => workspaces.find(({ id }) => id === activeId) ?? null,
  'projects.setActive': (input: unknown) => {
    activeId = (input as { id: string }).id;
    return { success: true };
  },
  'projects.create': (input: unknown) => {
    // The input is spread last, so its name, emoji and colour win while the id stays "new".
    const created = { ...project('new', ''), ...(input as object) };
    workspaces = [created, ...workspaces];
    return created;
  },
  'projects.delete': (input: unknown) => {
    workspaces = workspaces.filter(({ id }) => id !== (input as { id: string }).id);
    return { success: true, switchedTo: 'default' };
  },
};

beforeEach(async () => {
  await page.viewport(1400, 900);
  workspaces = [project('default', 'Signworks'), project('shop', 'Shop')];
  activeId = 'default';
  // A chat session is set so that the tests can see it cleared by a switch and kept after a failed
  // one.
  useUIStore.setState({ activeProjectId: 'default', activeChatSessionId: 'talk' });
});
/**
 * Starts away from "/", so that the Home heading proves a switch has navigated.
 */
const renderLayout = () =>
  renderInWindow(
    <Routes>
      <Route element={<WorkbenchLayout />}>
        <Route path="/" element={<h1>Home</h1>} />
        <Route path="*" element={<h1>Elsewhere</h1>} />
      </Route>
    </Routes>,
    { answers, address: '/elsewhere' },
  );
const state = () => useUIStore.getState();

test('another workspace opens from its Home, once the screen agrees', async () => {
  const { screen, main } = await renderLayout();
  await screen.getByRole('button', { name: 'Signworks' }).click();
  expect(accessibilityFindings(document.body)).toEqual([]);
  const shop = screen.getByRole('menuitemradio', { name: 'Shop' });
  // A declining guard stops the switch before any call, and the menu stays open for the next click
  // on the same item.
  const unregister = registerProjectChangeGuard(() => false);
  await shop.click();
  unregister();
  expect(state().activeProjectId).toBe('default');

  // The guard is gone now, so this attempt gets as far as the server and fails there.
  main.answer('projects.setActive', () => {
    throw new Error('Project not found');
  });
  await shop.click();
  // A failed switch has the list read again, which makes that query the latest call. Waiting for
  // it ensures the failure was handled before the state is checked.
  await vi.waitFor(() => expect(main.calls.at(-1)?.path).toBe('projects.list'));
  await expect.element(shop).toBeVisible();
  expect(state()).toMatchObject({ activeProjectId: 'default', activeChatSessionId: 'talk' });

  main.answer('projects.setActive', answers['projects.setActive']);
  await shop.click();
  await expect.element(screen.getByRole('heading', { name: 'Home' })).toBeVisible();
  await expect.element(shop).not.toBeInTheDocument();
  expect(state()).toMatchObject({ activeProjectId: 'shop', activeChatSessionId: null });
  await expect.element(screen.getByRole('button', { name: 'Shop' })).toBeVisible();

  // Choosing the workspace that is already open just closes the menu: the number of setActive
  // calls before and after must be equal.
  const switches = main.calls.filter(({ path }) => path === 'projects.setActive').length;
  await screen.getByRole('button', { name: 'Shop' }).click();
  await screen.getByRole('menuitemradio', { name: 'Shop' }).click();
  await expect.element(screen.getByRole('menu')).not.toBeInTheDocument();
  expect(main.calls.filter(({ path }) => path === 'projects.setActive')).toHaveLength(switches);
});

test('a workspace is made, and deleted once its name is typed', async () => {
  const { screen, main } = await renderLayout();
  await screen.getByRole('button', { name: 'Signworks' }).click();
  await screen.getByRole('menuitem', { name: 'New workspace' }).click();
  // The spaces around the name are there to show that the form trims them: "Fair" is what the
  // create call must carry.
  await screen.getByRole('textbox', { name: 'Name' }).fill(' Fair ');
  await screen.getByRole('button', { name: '🎨' }).click();
  await screen.getByRole('button', { name: 'sky' }).click();
  expect(accessibilityFindings(document.body)).toEqual([]);
  await screen.getByRole('button', { name: 'Create workspace' }).click();
  await vi.waitFor(() => expect(state().activeProjectId).toBe('new'));
  const input = { name: 'Fair', emoji: '🎨', color: 'sky' };
  expect(main.calls).toContainEqual({ path: 'projects.create', input });

  await screen.getByRole('button', { name: 'Fair' }).click();
  await screen.getByRole('menuitem', { name: 'Edit workspace' }).click();
  await screen.getByRole('button', { name: 'Delete…' }).click();
  const confirm = screen.getByRole('button', { name: 'Delete workspace' });
  // Deleting is locked until the name has been typed.
  await expect.element(confirm).toBeDisabled();
  await screen.getByRole('textbox').fill('Fair');
  expect(accessibilityFindings(document.body)).toEqual([]);
  await confirm.click();
  // The deletion answers with switchedTo "default", and the window has to follow it there.
  await vi.waitFor(() => expect(state().activeProjectId).toBe('default'));
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(screen.getByRole('button', { name: 'Signworks' })).toBeVisible();
});

test('the window starts in the workspace that the application is in', async () => {
  // The window remembers "gone", which is in no list, while the main process reports "shop". The
  // reported one must win and the remembered chat session must be dropped.
  activeId = 'shop';
  useUIStore.setState({ activeProjectId: 'gone' });
  const { screen } = await renderLayout();
  await expect.element(screen.getByRole('button', { name: 'Shop' })).toBeVisible();
  expect(state()).toMatchObject({ activeProjectId: 'shop', activeChatSessionId: null });
});

test('quitting asks once while runs are working', async () => {
  const { screen, main } = await renderLayout();
  // Two runs are reported until the request is confirmed. The 0 that answers a confirmed request
  // is what makes the question disappear.
  main.answer('application.quit', (input) => ({
    workingRuns: (input as { confirmed: boolean }).confirmed ? 0 : 2,
  }));
  const quit = async () => {
    await screen.getByRole('button', { name: 'Signworks' }).click();
    await screen.getByRole('menuitem', { name: 'Quit Tavrin' }).click();
  };
  // The inputs of all quit requests so far, in order; the slices below skip those already checked.
  const asked = () => main.calls.filter(({ path }) => path === 'application.quit').map(({ input }) => input);
  const question = screen.getByRole('alertdialog', { name: 'Quit Tavrin?' });
  await quit();
  const text = '2 runs are still working. They stop now and go on at the next start where that is safe.';
  await expect.element(question.getByText(text)).toBeVisible();
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(question).not.toBeInTheDocument();
  // Cancelling sends nothing, so the one unconfirmed request is still the whole list.
  expect(asked()).toEqual([{ confirmed: false }]);

  await quit();
  await question.getByRole('button', { name: 'Quit Tavrin' }).click();
  await expect.element(question).not.toBeInTheDocument();
  // Index 0 belongs to the cancelled attempt. The second attempt starts unconfirmed again, at
  // index 1, and the owner's answer adds the confirmed request at index 2.
  expect(asked().slice(1)).toEqual([{ confirmed: false }, { confirmed: true }]);

  // Plays a screen with text that could not be stored: cancelling the event holds the quit back.
  // The listener removes itself after one event.
  addEventListener(BEFORE_QUIT, (event) => event.preventDefault(), { once: true });
  await quit();
  const anyway = screen.getByRole('button', { name: 'Quit anyway' });
  await expect.element(anyway).toBeVisible();
  // Three requests were made before, so an empty rest means that the text question came up without
  // asking the main process.
  expect(asked().slice(3)).toEqual([]);
  // Giving up the text does not confirm the runs as well: the request goes out unconfirmed, and
  // the question about the 2 runs follows.
  await anyway.click();
  await expect.element(question.getByText(text)).toBeVisible();
  await expect.element(anyway).not.toBeInTheDocument();
});

test('an archived workspace is opened again from the menu', async () => {
  const { screen } = await renderLayout();
  await screen.getByRole('button', { name: 'Signworks' }).click();
  await screen.getByRole('menuitem', { name: 'Archived workspaces' }).click();
  await screen.getByRole('menuitem', { name: 'Old shop' }).click();
  // The reopened workspace is now in the list and active, so the menu button bears its name.
  await expect.element(screen.getByRole('button', { name: 'Old shop' })).toBeVisible();
  expect(state()).toMatchObject({ activeProjectId: 'old', activeChatSessionId: null });
});
