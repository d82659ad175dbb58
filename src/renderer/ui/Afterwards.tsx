import { useDeferredValue, type ReactNode } from 'react';

interface AfterwardsProps {
  /** Keeps their place until then. */
  placeholder?: ReactNode;
  children: ReactNode;
}

/** Draws its children right after the rest of the screen, which is what the owner waits for. */
export const Afterwards = ({ placeholder, children }: AfterwardsProps): ReactNode =>
  useDeferredValue(true, false) ? children : placeholder;
