/*
 * Answers the messages of a page that concern its own window, and colours its title bar. A channel
 * goes through answer(), which gives true once it has taken the message on, not once the work is
 * done, and false for a channel unknown here. Work that needs the browser runs on unawaited, and
 * its failure ends in a debug line.
 */
import { windowChannels } from '#bridge/index.ts';
import type { WindowOptions } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import type { CDPSession, Protocol } from './cdp.ts';
import type { DrivenContents } from './pageContents.ts';

const log = createLogger('app-window');

export interface WindowMessages {
  /** Whether the message was meant for the window itself. */
  answer(channel: string, payload: unknown): boolean;
  setTitleBarColour(colour: string): void;
}

/** What the bridge asks of the window that it runs in. */
export function answerWindowMessages(
  session: CDPSession,
  { contents, evaluate }: DrivenContents,
  { minWidth, minHeight, openElsewhere }: Pick<WindowOptions, 'minWidth' | 'minHeight' | 'openElsewhere'>,
): WindowMessages {
  /** Only the browser knows where a file that the page holds lies. */
  async function tellFilePath(id: number) {
    let path = '';
    try {
      // Number() keeps anything but a number out of the script text, whatever the payload held.
      const objectId = await evaluate(`takeFile(${Number(id)})`);
      if (objectId) ({ path } = await session.send('DOM.getFileInfo', { objectId }));
    } catch (err) {
      log.debug({ err }, 'A file of the page has no path');
    }
    // Sent after a failure too, with an empty path, so the page is not left without an answer for
    // this id.
    contents.send(windowChannels.filePath, { id, path });
  }

  // With minimums of 400 and 500, a window of 300 by 700 becomes 400 by 700. One that is maximised
  // or minimised is left alone.
  const keepMinimumSize = (width: number, height: number) =>
    changeWindow(
      session,
      { width: Math.max(width, minWidth), height: Math.max(height, minHeight) },
      ({ windowState }) => windowState === 'normal' && (width < minWidth || height < minHeight),
    );

  function settle(work: Promise<unknown>, failure: string) {
    work.catch((err: unknown) => log.debug({ err }, failure));
  }

  return {
    answer(channel, payload) {
      switch (channel) {
        case windowChannels.openElsewhere:
          openElsewhere(String(payload));
          return true;
        case windowChannels.filePath:
          settle(tellFilePath((payload as { id: number }).id), 'The page was not told the path of a file');
          return true;
        case windowChannels.resized:
          settle(keepMinimumSize(...(payload as [number, number])), 'The window keeps its size');
          return true;
        default:
          return false;
      }
    },
    setTitleBarColour(colour) {
      // Quoted as JSON, so that a quote mark in the colour cannot end the string in the script.
      settle(evaluate(`setThemeColour(${JSON.stringify(colour)})`), 'The title bar keeps its colour');
    },
  };
}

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
