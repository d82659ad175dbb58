import type { AppWindow } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { createWindow, type WindowSettings } from './createWindow.ts';
import { unlessQuitting } from './quit.ts';

const log = createLogger('app-window');

/** A browser that dies sooner than this would do so again and again. */
const STEADY_MS = 30_000;

/** The window's browser dies whenever it is started. The message is written for the owner. */
export class WindowLostError extends Error {
  override readonly name = 'WindowLostError';

  constructor() {
    super(
      "The browser that shows Tavrin's window has ended by itself. Start Tavrin again; if that does not help, update the browser.",
    );
  }
}

export interface WindowEnds {
  /** The owner, or quitting, has closed it. */
  onClosed: () => void;
  onLost: (error: unknown) => void;
}

export interface KeptWindow {
  /** Null while there is none. */
  current(this: void): AppWindow | null;
  /** Brings it to the front; opens it again when it was closed. */
  show(this: void): Promise<void>;
}

/** Opens the window, and again when its browser dies: nobody has asked for the end of the work behind it. */
export async function keepWindowOpen(
  settings: WindowSettings,
  { onClosed, onLost }: WindowEnds,
): Promise<KeptWindow> {
  let window: AppWindow | undefined;
  let opening: Promise<void> | undefined;
  const current = () => (window?.isDestroyed() ? null : (window ?? null));
  await open();
  return {
    current,
    async show() {
      const shown = current();
      if (shown) shown.focus();
      else await open();
    },
  };

  /** Whoever asks while it opens gets the same window. */
  function open(): Promise<void> {
    opening ??= openNow().finally(() => (opening = undefined));
    return opening;
  }

  async function openNow(): Promise<void> {
    const opened = await unlessQuitting(createWindow(settings));
    const openedAt = performance.now();
    window = opened;
    opened.onClosed(() => {
      if (!opened.hasCrashed()) onClosed();
      else if (performance.now() - openedAt < STEADY_MS) onLost(new WindowLostError());
      else {
        log.error('The browser of the window has ended by itself and is started again');
        open().catch(onLost);
      }
    });
  }
}
