import { Agent as HttpAgent } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import type { Resolver } from './publicAddress.ts';

/** Whether requests go by a company's proxy, as Node's own then do. */
export const goesByProxy = (): boolean => process.env.NODE_USE_ENV_PROXY === '1';

/**
 * The client that comes with some versions of Node asks a proxy that hangs up again at once, hundreds of times a second
 * and for as long as the process lives. Called before the first request: this one fails as it should.
 */
export async function askProxyOnce(): Promise<void> {
  if (!goesByProxy()) return;
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici');
  setGlobalDispatcher(new EnvHttpProxyAgent());
}

/**
 * In many companies only the proxy knows the names outside. Then the site's certificate, which no server inside has,
 * proves that the answer comes from where the name belongs.
 */
export const isForProxyToFind = ({ protocol, hostname }: URL, error: unknown): boolean =>
  goesByProxy() &&
  protocol === 'https:' &&
  hostname.includes('.') &&
  ['ENOTFOUND', 'EAI_AGAIN'].includes((error as NodeJS.ErrnoException).code ?? '');

/**
 * The agent for one request to an address that a stranger chose, with a connection of its own: one that is kept open was
 * judged by nobody. A proxy looks names up itself, so it is asked only for what `judge` lets pass here.
 */
export async function agentForStranger(url: URL, judge: Resolver): Promise<HttpAgent | false> {
  if (!goesByProxy()) return false;
  await judge(url.hostname.replace(/^\[|\]$/g, '')).catch((error) => {
    if (!isForProxyToFind(url, error)) throw error;
  });
  const options = { proxyEnv: process.env };
  return url.protocol === 'https:' ? new HttpsAgent(options) : new HttpAgent(options);
}
