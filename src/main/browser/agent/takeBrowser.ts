import { browserSession } from '../session/BrowserSession.ts';
import type { LeaseHolder } from '../session/Lease.ts';

/** A time in which one holder alone has used a browser, however often its lease went idle. */
export interface Tenure {
  holderId: string;
  since: number;
  /** Websites that are not allowed, and that the owner has let this holder go to. */
  approvedHosts: Set<string>;
}

const tenures = new Map<string, Tenure>();

/** The same object as before when nobody else has had the browser meanwhile; undefined when the wait ran out. */
export async function takeBrowser(
  connectionId: string,
  holder: LeaseHolder,
  signal: AbortSignal | undefined,
  waitMs?: number,
): Promise<Tenure | undefined> {
  if (!(await browserSession.acquireLease(connectionId, holder, waitMs, signal))) return undefined;
  if (tenures.get(connectionId)?.holderId !== holder.id) {
    tenures.set(connectionId, { holderId: holder.id, since: Date.now(), approvedHosts: new Set() });
    browserSession.setLastTyped(connectionId, undefined);
  }
  return tenures.get(connectionId);
}
