import { browserHost } from '#main/contracts/browserHost.ts';
import type { TurnHooks } from '../turn/hooks.ts';

/** A turn that has used the browser leaves it to whoever waits for it. */
export const browserRelease: TurnHooks = {
  name: 'browser-release',
  afterTurn({ task, trace }) {
    // Its parent may be in the middle of a page.
    if (task.isSubAgent) return;
    const action = trace.find((event) => event.type === 'browser_action');
    if (action) browserHost.releaseHolder(action.holder);
  },
};
