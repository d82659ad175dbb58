import { createLogger } from '#main/log/index.ts';

const log = createLogger('auto-updater');

export interface UpdateFeed {
  url: URL;
  /** The publisher's public ed25519 key in DER (SPKI), in base64. */
  publicKey: string;
}

/** The feed that this installation takes its updates from; null, and a line in the log, without one. */
export function configuredFeed(env: NodeJS.ProcessEnv): UpdateFeed | null {
  const address = env.TAVRIN_UPDATE_FEED?.trim();
  const publicKey = env.TAVRIN_UPDATE_KEY?.trim();
  if (!address) {
    log.info('No update feed is set (TAVRIN_UPDATE_FEED), so Tavrin does not look for updates');
    return null;
  }
  if (!publicKey) {
    log.error('The update feed has no key (TAVRIN_UPDATE_KEY) to check it with, so it is not used');
    return null;
  }
  const url = URL.parse(address.endsWith('/') ? address : `${address}/`);
  const isThisComputer = ['127.0.0.1', '[::1]', 'localhost'].includes(url?.hostname ?? '');
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisComputer)) return { url, publicKey };
  log.error('The update feed (TAVRIN_UPDATE_FEED) is no https address, so it is not used');
  return null;
}
