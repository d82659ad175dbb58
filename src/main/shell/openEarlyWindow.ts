import { fileURLToPath } from 'node:url';
import { appWindows } from '#main/contracts/desktop.ts';
import type { Router } from './channel/index.ts';
import { contentSecurityPolicy } from './contentSecurityPolicy.ts';
import { windowSettings } from './createWindow.ts';
import { keepWindowOpen, type KeptWindow, type WindowEnds } from './keepWindowOpen.ts';
import { pageResponse } from './schemes/pageResponse.ts';

const windowDir = fileURLToPath(new URL('../../../dist/window', import.meta.url));

export interface EarlyWindow {
  /** Fails when there can be no window. */
  opening: Promise<KeptWindow>;
  /** From here on the page's calls are answered; those made before have waited. */
  answer: (router: Awaited<Router>) => void;
  /** Who is told what becomes of the window, also of what has happened before. */
  follow: (ends: WindowEnds) => void;
}

/** Lets the window load its page while the rest of Tavrin loads. Until `answer` the page has nothing to show. */
export function openEarlyWindow(env: NodeJS.ProcessEnv): EarlyWindow {
  const policy = contentSecurityPolicy({
    devServerUrl: env.TAVRIN_DEV_SERVER_URL,
    accountServiceOrigin: env.TAVRIN_AUTH_URL ? new URL(env.TAVRIN_AUTH_URL).origin : undefined,
  });
  // A preview carries a policy of its own.
  appWindows.setResponseHeaders((url): Record<string, string> =>
    url.startsWith('tavrin-preview:') ? {} : { 'Content-Security-Policy': policy },
  );
  appWindows.handleScheme('app', (url) => pageResponse(url, windowDir));

  const router = Promise.withResolvers<Awaited<Router>>();
  const followed = Promise.withResolvers<WindowEnds>();
  const opening = keepWindowOpen(
    { ...windowSettings(env), router: router.promise },
    {
      onClosed: () => void followed.promise.then((ends) => ends.onClosed()),
      onLost: (error) => void followed.promise.then((ends) => ends.onLost(error)),
    },
  );
  // Whoever waits for the window is told why there is none.
  opening.catch(() => {});
  return { opening, answer: router.resolve, follow: followed.resolve };
}
