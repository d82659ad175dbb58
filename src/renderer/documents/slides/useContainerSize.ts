import { useLayoutEffect, useRef, useState } from 'react';

/** The live size of a container, without its padding. Zero until it has been laid out. */
export function useContainerSize<Container extends HTMLElement>() {
  const ref = useRef<Container>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const watch = new ResizeObserver(([entry]) => entry && setSize(entry.contentRect));
    if (ref.current) watch.observe(ref.current);
    return () => watch.disconnect();
  }, []);
  return [ref, size] as const;
}
