import { createMemoryRouter, Link, useHref } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { openAtOnce } from './openAtOnce.ts';

test('a screen is read before it is drawn, and the one before it is not drawn again', async () => {
  const happened: string[] = [];
  const loading = Promise.withResolvers<() => React.ReactNode>();
  const Way = () => {
    happened.push('first drawn');
    return <a href={useHref('/')}>Stay</a>;
  };
  const First = () => (
    <>
      <Way />
      <Link to="/second?of=1">Go on</Link>
    </>
  );
  const router = createMemoryRouter([
    {
      path: '/',
      Component: First,
    },
    { path: '/second', lazy: { Component: () => loading.promise } },
  ]);
  const opened = openAtOnce(router, ({ pathname, search }) => happened.push(`read ${pathname}${search}`));
  const screen = await render(<RouterProvider router={opened} />);
  await screen.getByRole('link', { name: 'Go on' }).click();
  await expect.poll(() => router.state.navigation.state).toBe('loading');
  // Whatever the page was told, it has drawn by now.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  loading.resolve(() => {
    happened.push('second drawn');
    return <p>Here</p>;
  });
  await expect.element(screen.getByText('Here')).toBeVisible();
  expect(happened).toEqual(['first drawn', 'read /second?of=1', 'second drawn']);
});
