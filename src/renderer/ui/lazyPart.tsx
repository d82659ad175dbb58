import { lazy, useEffect, useState, type ComponentType } from 'react';

type Load = () => Promise<unknown>;

const loaders: Load[] = [];

/** What is to be loaded before anybody asks for it. Loading one may add others at the end. */
export const loadersAhead: readonly Load[] = loaders;

export const loadAhead = (load: Load): void => void loaders.push(load);

/** Gives what has loaded at once. An `import` comes later even then, after whatever else the page has to do. */
export function keepLoaded<Loaded>(load: () => Promise<Loaded>): () => Promise<Loaded> {
  let loaded: { value: Loaded } | undefined;
  return async () => (loaded ??= { value: await load() }).value;
}

/**
 * A part of a screen that most owners come to see: it loads while the window is idle, and at the latest when it is
 * drawn. `lazy` alone shows the fallback even for what is loaded, and React then keeps that up for 300 ms.
 */
export function lazyPart<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> & { load: Load; useLoaded: () => boolean | undefined } {
  let loaded: ComponentType<Props> | undefined;
  const loadOnce = async () => ({ default: (loaded ??= await load()) });
  loadAhead(loadOnce);
  const Later = lazy(loadOnce);
  function LazyPart(props: Props) {
    // What is drawn already stays, with its state.
    const [Part] = useState<ComponentType<Props>>(() => loaded ?? Later);
    return <Part {...props} />;
  }
  /** Whether it can be drawn now: undefined while it loads, false when that has failed. */
  function useLoaded(): boolean | undefined {
    const [isLoaded, setLoaded] = useState(loaded ? true : undefined);
    useEffect(() => {
      if (isLoaded !== undefined) return undefined;
      let isLeft = false;
      const end = (hasLoaded: boolean) => !isLeft && setLoaded(hasLoaded);
      loadOnce().then(
        () => end(true),
        () => end(false),
      );
      return () => void (isLeft = true);
    }, [isLoaded]);
    return isLoaded;
  }
  return Object.assign(LazyPart, { load: loadOnce, useLoaded });
}
