import { useLocation } from 'react-router';

/** Whoever has just made a document wants to write in it, also where a chat stands beside it. */
export const useIsJustCreated = (): boolean =>
  (useLocation().state as { isJustCreated?: boolean } | null)?.isJustCreated === true;
