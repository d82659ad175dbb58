import { useEffect, useEffectEvent } from 'react';
import { loadersAhead } from '#renderer/ui/lazyPart.tsx';
import { registeredScreens } from './screens.ts';

/** The first screen reads and draws what it shows before anything else is loaded. */
const FIRST_SCREEN_MS = 1000;

/**
 * Loads the scripts of the other screens and of their parts, and what `readLast` reads, one by one while the window has
 * nothing else to do.
 */
export function useScreensAhead(readLast: () => Promise<unknown>): void {
  const read = useEffectEvent(readLast);
  useEffect(() => {
    const loaders = allLoaders(() => read());
    let idle = 0;
    function loadNext() {
      const { value: load } = loaders.next();
      // What can't be loaded says so when it is opened.
      if (load) void Promise.allSettled([load()]).then(whenIdle);
    }
    const whenIdle = () => (idle = requestIdleCallback(loadNext));
    const timer = setTimeout(whenIdle, FIRST_SCREEN_MS);
    return () => {
      clearTimeout(timer);
      cancelIdleCallback(idle);
      loaders.return(undefined);
    };
  }, []);
}

function* allLoaders(last: () => Promise<unknown>): Generator<() => Promise<unknown>, undefined> {
  for (const { lazy } of registeredScreens())
    if (typeof lazy === 'object' && lazy.Component) yield lazy.Component;
  yield* loadersAhead;
  yield last;
}
