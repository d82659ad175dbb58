/**
 * Pairs each reason for a failed start with a sentence for the owner, and carries both in one
 * error. The keys of the table are the reason type, so a new entry here widens the type, and the
 * constructor finds the sentence by its key.
 */
const sentences = {
  missing: (path: string) =>
    `The browser that shows Tavrin's window could not be started (${path}). Install Chrome, Edge or Chromium, or set TAVRIN_BROWSER to the program of one of them.`,
  'profile-in-use': (path: string) =>
    `Tavrin's window is already open, or a browser still uses its profile (${path}). Close that window and start Tavrin again.`,
  'profile-barred': (path: string) =>
    `The browser may not write to Tavrin's folder (${path}), as Chromium from the snap store may not. Install Google Chrome from google.com/chrome, then start Tavrin again.`,
  'no-sandbox': () =>
    "The browser that shows Tavrin's window may not use its sandbox here. Install Google Chrome from google.com/chrome, then start Tavrin again.",
  'no-display': () =>
    'Tavrin cannot reach the screen to open its window. Start it from the desktop, or without a display to let it work in the background.',
  failed: () =>
    "The browser that shows Tavrin's window ended while it was starting. Start Tavrin again; if that does not help, update the browser or set TAVRIN_BROWSER to the program of another one.",
};

export type BrowserStartReason = keyof typeof sentences;

/** The browser behind the window did not start. The message is written for the owner. */
export class BrowserStartError extends Error {
  override readonly name = 'BrowserStartError';
  readonly reason: BrowserStartReason;
  /** Another browser may do better. */
  readonly isBrowsersOwn: boolean;

  /**
   * The path is the browser's program for 'missing' and the profile folder for the two profile
   * reasons; the other sentences leave it out.
   */
  constructor(reason: BrowserStartReason, path: string, options?: ErrorOptions) {
    super(sentences[reason](path), options);
    this.reason = reason;
    // True for the four other reasons; a new one counts as the browser's own unless it is excluded
    // here.
    this.isBrowsersOwn = reason !== 'profile-in-use' && reason !== 'no-display';
  }
}
