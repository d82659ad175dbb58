import type { CDPSession, Connection } from './cdp.ts';

interface OwnWindow {
  targetId: string;
  developerTools: boolean;
  openElsewhere: (url: string) => void;
}

/**
 * Keeps the browser to its one window. The bridge catches most links before they open another; this
 * is for the rest: forms, frames, the browser's own shortcuts.
 */
export function refuseOtherWindows(
  connection: Connection,
  session: CDPSession,
  { targetId, developerTools, openElsewhere }: OwnWindow,
): void {
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    // What a frame opens by itself would carry away whatever it was shown.
    if (userGesture) openElsewhere(url);
  });
  connection.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.type !== 'page' || targetInfo.targetId === targetId) return;
    if (developerTools && targetInfo.url.startsWith('devtools:')) return;
    connection.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
  });
}
