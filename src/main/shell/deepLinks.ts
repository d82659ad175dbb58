import { rejectPendingFlow, resolvePendingFlow } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('deep-links');

/** A link without the values of its query: an authorization code never reaches the log. */
function safeForLog(link: string): string {
  const [address = ''] = link.split(/[?#]/, 1);
  return address.slice(0, 200);
}

/** Checks and routes one `tavrin://` link handed over by the operating system. */
export function handleDeepLink(link: string): void {
  log.info({ link: safeForLog(link) }, 'Deep link received');
  if (!URL.canParse(link)) {
    log.warn({ link: safeForLog(link) }, 'Malformed deep link URL — ignoring');
    return;
  }
  const url = new URL(link);
  if (url.protocol !== 'tavrin:') {
    log.warn({ protocol: url.protocol }, 'Unknown protocol in deep link — ignoring');
    return;
  }
  if (url.host === 'oauth' && url.pathname === '/callback') {
    handleOAuthCallback(url);
    return;
  }
  log.warn({ host: url.host, path: url.pathname }, 'Unknown deep link route — ignoring');
}

/** Completes or fails the sign-in that waits for this link. */
export function handleOAuthCallback(url: URL): void {
  const state = url.searchParams.get('state');
  const code = url.searchParams.get('code');
  const error = url.searchParams.get('error');
  if (!state) {
    log.warn('OAuth callback missing state parameter — ignoring');
  } else if (error) {
    rejectPendingFlow(state, new Error(`OAuth error: ${error}`));
  } else if (!code) {
    rejectPendingFlow(state, new Error('OAuth callback missing authorization code'));
  } else if (!resolvePendingFlow(state, code)) {
    log.warn('No pending flow for this OAuth state — possible replay or expired');
  }
}
