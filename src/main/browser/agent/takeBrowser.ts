import { mcpBridge } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { browserSession } from '../session/BrowserSession.ts';
import type { LeaseHolder } from '../session/Lease.ts';

const log = createLogger('browser-agent');

/** A time in which one holder alone has used a browser, however often its lease went idle. */
export interface Tenure {
  holderId: string;
  since: number;
  /** Websites that are not allowed, and that the owner has let this holder go to. */
  approvedHosts: Set<string>;
  /** Resolves when the tabs of earlier work are closed. */
  isClear: Promise<void>;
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
  let tenure = tenures.get(connectionId);
  if (tenure?.holderId !== holder.id) {
    const isClear = tenure ? closeTabs(connectionId) : Promise.resolve();
    tenure = { holderId: holder.id, since: Date.now(), approvedHosts: new Set(), isClear };
    tenures.set(connectionId, tenure);
    browserSession.setLastTyped(connectionId, undefined);
  }
  await tenure.isClear;
  return tenure;
}

/**
 * Leaves one blank tab: what other work has opened is not this one's to read, and must not hold it up. Sign-ins
 * stay, and so does a page that the person is using, who will hand it over. Never fails.
 */
async function closeTabs(connectionId: string): Promise<void> {
  if (browserSession.isUnderControl(connectionId)) return;
  try {
    const { urls = [] } = (await browserSession.hostFor(connectionId)?.pages()) ?? {};
    if (urls.length === 0) return;
    // First, because the browser ends with its last tab.
    await mcpBridge.callTool(connectionId, 'browser_tabs', { action: 'new' });
    for (const _ of urls)
      await mcpBridge.callTool(connectionId, 'browser_tabs', { action: 'close', index: 0 });
  } catch (err) {
    log.warn({ err, connectionId }, 'The tabs of earlier work could not be closed');
  }
}
