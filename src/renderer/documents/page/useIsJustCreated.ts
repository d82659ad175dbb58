import { useLocation } from 'react-router';

/** Goes with the owner to a document that they have just made. */
export interface JustCreated {
  isJustCreated: true;
  /** Where they were writing in it already. */
  cursor?: number | undefined;
}

export const useJustCreated = (): Partial<JustCreated> => (useLocation().state as JustCreated | null) ?? {};

/** Whoever has just made a document wants to write in it, also where a chat stands beside it. */
export const useIsJustCreated = (): boolean => useJustCreated().isJustCreated === true;
