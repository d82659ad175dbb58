/** The window's page did not load. The message is written for the owner. */
export class PageLoadError extends Error {
  override readonly name = 'PageLoadError';

  constructor(url: string, reason: string) {
    super(`Tavrin's page could not be loaded from ${new URL(url).origin}. Close Tavrin and start it again.`, {
      cause: new Error(reason),
    });
  }
}
