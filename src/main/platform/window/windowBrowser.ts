import { startBrowserProcess, type BrowserProcess, type BrowserProcessOptions } from './browserProcess.ts';
import { BrowserStartError } from './browserStartError.ts';
import type { Protocol } from './cdp.ts';
import { createMoment, type Moment } from './createMoment.ts';
import { waitForProfile } from './waitForProfile.ts';

/** A browser that shows one window and ends with it. */
export interface WindowBrowser extends Pick<
  BrowserProcess,
  'connection' | 'transport' | 'hasCrashed' | 'end'
> {
  readonly page: Protocol.Target.TargetInfo;
  /** The window is gone: its owner closed it, or the browser died. */
  readonly closed: Moment;
}

/** Shown until the page is there, in the page's own colours. */
const startPage = `<title>Tavrin</title><meta name="color-scheme" content="light dark">
<style>html{background:#f1f1ed}@media(prefers-color-scheme:dark){html{background:#111815}}</style>`;

export async function startWindowBrowser(options: BrowserProcessOptions): Promise<WindowBrowser> {
  await waitForProfile(options.profileDir);
  const process = await startBrowserProcess({
    ...options,
    args: [
      `--app=data:text/html,${encodeURIComponent(startPage)}`,
      '--window-size=1400,900',
      ...options.args,
    ],
  });
  const { connection } = process;
  const closed = createMoment();
  void process.exited.then(closed.happen);
  const page = await new Promise<Protocol.Target.TargetInfo>((resolve, reject) => {
    connection.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page') resolve(targetInfo);
    });
    void process.exited.then(() => reject(new BrowserStartError('failed', options.browserPath)));
    connection.send('Target.setDiscoverTargets', { discover: true }).catch(reject);
  });
  connection.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId !== page.targetId) return;
    closed.happen();
    // Without its window the browser would stay, and keep the profile to itself.
    void process.end();
  });
  const { transport, hasCrashed, end } = process;
  return { connection, transport, page, closed, hasCrashed, end };
}
