/*
 * Runs the application, closes its first window once that is ready to show, and exits with what
 * the run resolves to.
 */
import { loadDrizzleAsCommonJs } from '#main/db/loadDrizzleAsCommonJs.ts';

loadDrizzleAsCommonJs();
const { runTavrin } = await import('#main/shell/index.ts');
const { appWindows } = await import('#main/contracts/desktop.ts');
const { isProvided } = await import('#main/contracts/service.ts');

const ended = runTavrin([]);
const closing = setInterval(() => {
  // An area not yet provided counts as no window, so the next tick looks again.
  const [window] = isProvided(appWindows) ? appWindows.all() : [];
  if (!window) return;
  clearInterval(closing);
  window.onClosed(() => console.log('The window is closed.'));
  window.onReadyToShow(() => void window.close());
}, 50);
process.exit(await ended);
