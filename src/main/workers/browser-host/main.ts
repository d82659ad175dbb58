/** The host of one browser connection: it owns a browser and serves its tools, its picture and its controls. */
import { ChannelMux, type BrowserHostInit, type Port } from '#shared/browser/index.ts';
import { AgentBrowser } from './AgentBrowser.ts';
import { serveControl } from './control.ts';
import { log, within } from './helpers.ts';
import { serveTools } from './tools.ts';

const CLOSE_TIMEOUT_MS = 6_000;

function processPortAdapter(): Port {
  const send = process.send?.bind(process);
  if (!send) throw new Error('browser-agent-host must be started with an IPC channel');
  return {
    // A message to a parent that is gone is lost; the disconnect ends this process.
    send: (message) => void send(message, () => {}),
    onMessage: (callback) => void process.on('message', callback),
    onClose: (callback) => (process.connected ? void process.once('disconnect', callback) : callback()),
    close: () => process.exit(0),
  };
}

async function main(): Promise<void> {
  const { TAVRIN_BROWSER_HOST_INIT } = process.env;
  if (!TAVRIN_BROWSER_HOST_INIT) throw new Error('TAVRIN_BROWSER_HOST_INIT is not set');
  const init = JSON.parse(TAVRIN_BROWSER_HOST_INIT) as BrowserHostInit;
  const mux = new ChannelMux(processPortAdapter(), log);
  const browser = new AgentBrowser(init, mux);

  // In good order also when the parent has died, so that the profile keeps its sign-ins.
  const shutdown = () => void within(CLOSE_TIMEOUT_MS, browser.close(), null).then(() => process.exit(0));
  mux.onClose(shutdown);
  // Ctrl+C in a terminal is for the main process, which then ends this one.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', shutdown);
  process.on('unhandledRejection', (error) => log('unhandled failure', error));

  serveControl(mux, browser, shutdown);
  await serveTools(mux, browser, init.outputDir);
}

main().catch((error: unknown) => {
  log('fatal', error);
  process.exit(1);
});
