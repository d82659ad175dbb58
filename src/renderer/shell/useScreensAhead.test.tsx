import { Suspense } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { render, renderHook } from 'vitest-browser-react';
import { lazyPart, loadersAhead } from '#renderer/ui/lazyPart.tsx';
import { registerScreens } from './screens.ts';
import { useScreensAhead } from './useScreensAhead.ts';

test('what was loaded ahead is drawn at once, whatever else could not be loaded', async () => {
  // The page may know the parts of every screen by now, which take long to load.
  const loaders = loadersAhead as (typeof loadersAhead)[number][];
  const others = loaders.splice(0);
  onTestFinished(() => void loaders.unshift(...others));
  const missing = vi.fn(() => Promise.reject(new Error('gone')));
  const present = vi.fn(async () => () => null);
  registerScreens([missing, present].map((Component, at) => ({ path: `/${at}`, lazy: { Component } })));
  const load = vi.fn(async () => () => <p>The part</p>);
  const Part = lazyPart(load);
  const readLast = vi.fn(async () => {});
  // A computer that is busy with other tests may have no idle moment at all.
  vi.spyOn(window, 'requestIdleCallback').mockImplementation((run) => window.setTimeout(run));
  await renderHook(() => useScreensAhead(readLast));
  await vi.waitFor(() => expect(readLast).toHaveBeenCalled(), 15_000);
  expect([missing, present, load].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 1]);

  const waiting = vi.fn(() => null);
  const Waiting = () => waiting();
  const screen = await render(
    <Suspense fallback={<Waiting />}>
      <Part />
    </Suspense>,
  );
  await expect.element(screen.getByText('The part')).toBeVisible();
  expect(waiting).not.toHaveBeenCalled();
});
