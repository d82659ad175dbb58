import { expect, it } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { lazyPart } from './lazyPart.tsx';

it.each([
  ['has loaded', () => Promise.resolve(() => null), true],
  ['cannot be loaded, so that nothing waits for it', () => Promise.reject(new Error('Gone')), false],
])('says once a part %s', async (_, load, isLoaded) => {
  const Part = lazyPart(load);
  const { result } = await renderHook(Part.useLoaded);
  await expect.poll(() => result.current).toBe(isLoaded);
});
