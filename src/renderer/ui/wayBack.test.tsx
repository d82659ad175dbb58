/*
 * Drives a two-page router in a browser to show when a list comes back as it was left. The list
 * keeps its search text and scroll place under the workspace, the key of the history entry and a
 * name, so a step back finds them and a new visit by link does not. Its rows come late, so a
 * return has to wait for them before it can scroll or focus.
 */
import { useEffect, useRef, useState } from 'react';
import { createMemoryRouter, Link, RouterProvider } from 'react-router';
import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { KeptFor, useKeptScroll, useKeptState } from './wayBack.ts';

/** A list that is read after it is drawn. */
function List() {
  const box = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useKeptState('search', '');
  const [rows, setRows] = useState(0);
  useKeptScroll(box);
  useEffect(() => {
    // The rows come 50 ms after mounting, so the box is still empty when useKeptScroll first looks
    // at it. Fifty rows of 20 pixels give the scrollHeight of 1000 that the tests wait for.
    const timer = setTimeout(() => setRows(50), 50);
    return () => clearTimeout(timer);
  }, []);
  return (
    <>
      <input aria-label="Search" value={query} onChange={({ target }) => setQuery(target.value)} />
      <div ref={box} role="feed" style={{ height: 100, overflow: 'auto' }}>
        <div style={{ height: rows * 20 }}>{rows > 0 && <Link to="/one">A row</Link>}</div>
      </div>
      <Link to="/one">One of them</Link>
    </>
  );
}

const ROUTES = [
  { path: '/', element: <List /> },
  { path: '/one', element: <Link to="/">The list</Link> },
];

it('leads back to a list as it was left, and anew to its top', async () => {
  const router = createMemoryRouter(ROUTES);
  const screen = await render(<RouterProvider router={router} />);
  const list = () => screen.getByRole('feed').element();
  await expect.poll(() => list().scrollHeight).toBe(1000);
  await screen.getByLabelText('Search').fill('tax');
  list().scrollTop = 400;
  await screen.getByRole('link', { name: 'One of them' }).click();
  await expect.element(screen.getByRole('link', { name: 'The list' })).toBeVisible();

  // A step back reaches the same history entry with the same key; the link further down makes a
  // new entry, under which nothing is kept.
  await router.navigate(-1);
  await expect.element(screen.getByLabelText('Search')).toHaveValue('tax');
  await expect.poll(() => list().scrollTop).toBe(400);

  await screen.getByRole('link', { name: 'One of them' }).click();
  await screen.getByRole('link', { name: 'The list' }).click();
  await expect.element(screen.getByLabelText('Search')).toHaveValue('');
  // Before the rows are there the box cannot scroll, and a top of 0 would prove nothing.
  await expect.poll(() => list().scrollHeight).toBe(1000);
  expect(list().scrollTop).toBe(0);
});

it('keeps the place of an owner who goes on before the list was there again', async () => {
  const router = createMemoryRouter(ROUTES);
  const screen = await render(<RouterProvider router={router} />);
  const list = () => screen.getByRole('feed').element();
  await expect.poll(() => list().scrollHeight).toBe(1000);
  list().scrollTop = 400;
  await screen.getByRole('link', { name: 'One of them' }).click();
  await expect.element(screen.getByRole('link', { name: 'The list' })).toBeVisible();
  await router.navigate(-1);
  await expect.element(screen.getByRole('feed')).toBeInTheDocument();
  // Going on while the rows are still awaited must not store the current top of 0 over the 400.
  await router.navigate(1);
  await expect.element(screen.getByRole('link', { name: 'The list' })).toBeVisible();
  await router.navigate(-1);
  await expect.poll(() => list().scrollTop).toBe(400);
});

it('leads an owner who goes by keyboard back to the row that he had opened', async () => {
  const router = createMemoryRouter(ROUTES);
  const screen = await render(<RouterProvider router={router} />);
  const row = screen.getByRole('link', { name: 'A row' });
  await expect.element(row).toBeVisible();
  await screen.getByLabelText('Search').click();
  // The link needs its focus from the keyboard, because leftNow remembers only a control that
  // matches :focus-visible.
  await userEvent.keyboard('{Tab}');
  await expect.element(row).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('link', { name: 'The list' })).toBeVisible();
  await router.navigate(-1);
  await expect.element(row).toHaveFocus();
});

it('shows the list of another workspace whole', async () => {
  const router = createMemoryRouter(ROUTES);
  const inWorkspace = (id: string) => (
    <KeptFor value={id}>
      <RouterProvider router={router} />
    </KeptFor>
  );
  const screen = await render(inWorkspace('bakery'));
  const search = screen.getByLabelText('Search');
  await search.fill('tax');
  // The list now showing holds on to the workspace in which it was mounted, so its text stays
  // stored under bakery. The list mounted on the way back from /one belongs to shop.
  await screen.rerender(inWorkspace('shop'));
  const other = screen.getByRole('link', { name: 'The list' });
  await router.navigate('/one');
  await expect.element(other).toBeVisible();
  await router.navigate(-1);
  await expect.element(search).toHaveValue('');
  await router.navigate(1);
  await expect.element(other).toBeVisible();
  // Done while the other page shows, so that the next list is mounted under bakery.
  await screen.rerender(inWorkspace('bakery'));
  await router.navigate(-1);
  await expect.element(search).toHaveValue('tax');
});
