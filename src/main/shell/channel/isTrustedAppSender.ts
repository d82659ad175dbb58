import type { AppWindow, PageMessage } from '#main/contracts/desktop.ts';

/** Whether a message came from the main frame of one of the windows. */
export function isTrustedAppSender(
  event: Pick<PageMessage, 'sender' | 'senderFrame'>,
  windows: readonly AppWindow[],
): boolean {
  try {
    const { sender, senderFrame } = event;
    if (!senderFrame || !windows.some((window) => window.contents.id === sender.id)) return false;
    const { mainFrame } = sender;
    return senderFrame.routingId === mainFrame.routingId && senderFrame.processId === mainFrame.processId;
  } catch {
    // A window that is going away no longer tells who it is.
    return false;
  }
}
