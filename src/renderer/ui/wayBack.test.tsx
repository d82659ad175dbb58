import { useEffect, useRef, useState } from 'react';
import { createMemoryRouter, Link, RouterProvider } from 'react-router';
import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { useKeptScroll, useKeptState } from './wayBack.ts';

/** A list that is read after it is drawn. */
function List() {
  const box = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useKeptState('search', '');
  const [rows, setRows] = useState(0);
  useKeptScroll(box);
  useEffect(() => {
    const timer = setTimeout(() => setRows(50), 50);
    return () => clearTimeout(timer);
  }, []);
  return (
    <>
      <input aria-label="Search" value={query} onChange={({ target }) => setQuery(target.value)} />
      <div ref={box} role="feed" style={{ height: 100, overflow: 'auto' }}>
        <div style={{ height: rows * 20 }} />
      </div>
      <Link to="/one">One of them</Link>
    </>
  );
}

it('leads back to a list as it was left, and anew to its top', async () => {
  const router = createMemoryRouter([
    { path: '/', element: <List /> },
    { path: '/one', element: <Link to="/">The list</Link> },
  ]);
  const screen = await render(<RouterProvider router={router} />);
  const list = () => screen.getByRole('feed').element();
  await expect.poll(() => list().scrollHeight).toBe(1000);
  await screen.getByLabelText('Search').fill('tax');
  list().scrollTop = 400;
  await screen.getByRole('link', { name: 'One of them' }).click();
  await expect.element(screen.getByRole('link', { name: 'The list' })).toBeVisible();

  await router.navigate(-1);
  await expect.element(screen.getByLabelText('Search')).toHaveValue('tax');
  await expect.poll(() => list().scrollTop).toBe(400);

  await screen.getByRole('link', { name: 'One of them' }).click();
  await screen.getByRole('link', { name: 'The list' }).click();
  await expect.element(screen.getByLabelText('Search')).toHaveValue('');
  await expect.poll(() => list().scrollHeight).toBe(1000);
  expect(list().scrollTop).toBe(0);
});
