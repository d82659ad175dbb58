import type { CDPSession, Protocol } from './cdp.ts';

type Bounds = Protocol.Browser.Bounds;

/** Changes size or state of the page's window, if the bounds that it has now call for it. */
export async function changeWindow(
  session: CDPSession,
  bounds: Bounds,
  when: (current: Bounds) => boolean = () => true,
): Promise<void> {
  const { windowId, bounds: current } = await session.send('Browser.getWindowForTarget');
  if (when(current)) await session.send('Browser.setWindowBounds', { windowId, bounds });
}
