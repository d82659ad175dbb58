import { useDeferredValue, type ReactNode } from 'react';

/** Draws its children right after the rest of the screen, which is what the owner waits for. */
export const Afterwards = ({ children }: { children: ReactNode }): ReactNode =>
  useDeferredValue(true, false) && children;
