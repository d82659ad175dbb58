import { appWindows } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('window-broadcast');

/** Sends one event of the main process to every window that is still there. */
export function broadcastToRenderers(channel: string, payload: unknown): void {
  for (const window of appWindows.all()) {
    if (window.isDestroyed() || window.contents.isDestroyed()) continue;
    try {
      window.contents.send(channel, payload);
    } catch (err) {
      log.warn({ err, channel }, 'Failed to send to a renderer — skipping');
    }
  }
}
