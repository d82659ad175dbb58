/*
 * Draws the frame with two small routes inside and checks what it does around a screen: which
 * places the rail lists, where notices stand, where the keyboard goes, when the rail narrows, and
 * what the workspace menu changes. The viewport is set wherever the width matters, since the rail
 * depends on it. Answers come from the test, and the recorded calls show what was asked.
 */
import { Route, Routes } from 'react-router';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { HomeScreen } from '#renderer/home/HomeScreen.tsx';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { DesktopApi } from './desktopApi.ts';
import { screenPathOf } from './screens.ts';
import { useUIStore } from './uiStore.ts';
import { WorkbenchLayout } from './WorkbenchLayout.tsx';

const user = { id: 'u1', email: 'marta@example.com', name: 'Marta', emailVerified: true };
const methods = { google: false, github: false, thisComputer: true };

/**
 * A test's own answers are spread last, so they replace the defaults of the same name.
 */
const renderLayout = (answers = {}) =>
  renderInWindow(
    <Routes>
      <Route element={<WorkbenchLayout />}>
        <Route path="/" element={<HomeScreen />} />
        <Route path="/agents" element={<input aria-label="Search agents" />} />
      </Route>
    </Routes>,
    {
      answers: {
        'auth.getStatus': () => ({ tier: 'registered', user, methods }),
        'auth.logout': () => ({ success: true }),
        'home.decisionStack': () => ({ cards: [] }),
        'feed.listItems': () => ({ items: [], total: 0, hasMore: false }),
        'projects.list': () => [],
        'programs.list': () => [],
        ...answers,
      },
    },
  );

// The window object outlives each render, so a desktop set by one test would otherwise be found by
// the next.
afterEach(() => {
  delete window.desktopApi;
});

test('the rail lists only screens that there are', async () => {
  await page.viewport(1400, 900);
  const { screen } = await renderLayout();
  const links = screen.getByRole('navigation', { name: 'Main' }).getByRole('link');
  await expect.element(links.filter({ hasText: 'Jobs' })).toBeVisible();
  // A link without an address becomes an empty string here, so it is still checked against the
  // screens.
  const addresses = links.elements().map((link) => link.getAttribute('href') ?? '');
  expect(addresses).toContain('/jobs');
  // Comparing the leftover addresses with an empty list makes a failure name the links that lead
  // nowhere.
  expect(addresses.filter((address) => screenPathOf(address) === undefined)).toEqual([]);
  await expect.element(links.filter({ hasText: 'Home' })).toHaveAttribute('aria-current', 'page');
  await expect.element(screen.getByText('No briefings yet')).toBeVisible();
  expect(accessibilityFindings(document.body)).toEqual([]);
  expect(useUIStore.getState().pageContext).toEqual({ page: 'home' });
});

test('damage to the data is told above the page, until the owner has read it', async () => {
  await page.viewport(900, 600);
  const notice = { id: 'lost', title: 'Saved keys cannot be read any more', text: 'Enter them again.' };
  const { screen, main } = await renderLayout({ 'application.dataNotices': () => [notice] });
  // Reading the notice changes what the list answers from then on, so the next time it is asked
  // for there is none.
  main.answer('application.markDataNoticeRead', () => {
    main.answer('application.dataNotices', () => []);
    return { success: true };
  });
  await expect.element(screen.getByText(notice.title)).toBeVisible();
  const bottom = screen.getByText(notice.title).element().getBoundingClientRect().bottom;
  const heading = screen.getByRole('heading', { level: 1 });
  // The heading of the page must begin below the lower edge of the notice, so the notice takes
  // room of its own and does not cover the page.
  expect(heading.element().getBoundingClientRect().top).toBeGreaterThan(bottom);
  await screen.getByRole('button', { name: 'Got it' }).click();
  await expect.element(screen.getByText(notice.title)).not.toBeInTheDocument();
});

test('who opens a place by keyboard is in it, and can skip the rail', async () => {
  await page.viewport(1400, 900);
  const { screen } = await renderLayout();
  const agents = screen.getByRole('link', { name: 'Agents' });
  await expect.element(agents).toBeVisible();
  // Focusing the link and pressing Enter follows it as a keyboard user would; a click would not
  // show where the focus goes on from.
  (agents.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  const search = screen.getByRole('textbox', { name: 'Search agents' });
  await expect.element(search).toBeVisible();
  // Tab must reach the first field of the new screen. Without the move into the screen it would go
  // on to the next link in the rail.
  await userEvent.keyboard('{Tab}');
  await expect.element(search).toHaveFocus();
  // The focus now starts from the skip button, ahead of the rail, and one Enter and one Tab must
  // again be enough to reach the field.
  (screen.getByRole('button', { name: 'Skip to the page' }).element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}{Tab}');
  await expect.element(search).toHaveFocus();
});

test('the rail collapses on request, and always in a narrow window', async () => {
  await page.viewport(1400, 900);
  const { screen } = await renderLayout();
  // The element is measured anew at each call, so the same function serves before and after a
  // change.
  const width = () => screen.getByRole('navigation', { name: 'Main' }).element().clientWidth;
  const openMenu = () => screen.getByRole('button', { name: 'Your workspace' }).click();
  expect(width()).toBe(216);
  await openMenu();
  await screen.getByRole('menuitem', { name: 'Collapse navigation' }).click();
  // The width is polled, because it need not have settled when the click is done.
  await vi.waitFor(() => expect(width()).toBe(72));
  await openMenu();
  await screen.getByRole('menuitem', { name: 'Expand navigation' }).click();
  await vi.waitFor(() => expect(width()).toBe(216));
  // One pixel below the limit of 68.75rem, which is 1100 px at a root size of 16 px. The rail was
  // expanded just before, so only the window can have narrowed it.
  await page.viewport(1099, 700);
  await vi.waitFor(() => expect(width()).toBe(72));
});

test('the theme is kept and told to the desktop', async () => {
  const sendTitleBarOverlay = vi.fn<DesktopApi['sendTitleBarOverlay']>();
  // Only the one method that the theme needs is there, hence the cast by way of `Partial`.
  window.desktopApi = { sendTitleBarOverlay } as Partial<DesktopApi> as DesktopApi;
  const { screen } = await renderLayout();
  await screen.getByRole('button', { name: 'Your workspace' }).click();
  await screen.getByRole('menuitemradio', { name: 'Dark' }).click();
  expect(document.documentElement.classList.contains('dark')).toBe(true);
  // The desktop is told the theme once at the start and once on the change; `flat` joins the
  // arguments of both calls in one list.
  expect(sendTitleBarOverlay.mock.calls.flat()).toEqual(['light', 'dark']);
  // The class sits on the root element, outside what is unmounted, so the second drawing has to
  // leave it in place.
  await screen.unmount();
  await renderLayout();
  expect(document.documentElement.classList.contains('dark')).toBe(true);
});

test('signing out asks for the account again', async () => {
  const { screen, main } = await renderLayout();
  await screen.getByRole('button', { name: 'Your workspace' }).click();
  await screen.getByRole('menuitem', { name: 'Sign out' }).click();
  // Other screens' calls are left out, so that only the order of the account calls counts: asked,
  // signed out, asked again.
  const accountCalls = () => main.calls.map(({ path }) => path).filter((path) => path.startsWith('auth.'));
  await vi.waitFor(() => expect(accountCalls()).toEqual(['auth.getStatus', 'auth.logout', 'auth.getStatus']));
});
