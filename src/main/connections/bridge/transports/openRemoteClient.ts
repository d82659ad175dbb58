import { auth, UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { createLogger } from '#main/log/index.ts';
import { needsReauth } from '../errors/errorFacts.ts';
import { orAborted } from '../lifetime.ts';
import { CONNECT_TIMEOUT_MS } from '../limits.ts';
import { DesktopOAuthProvider } from '../signIn/DesktopOAuthProvider.ts';
import {
  createRemoteTransport,
  initializeRemoteTransport,
  shouldAttemptSseFallback,
  type RemoteConfig,
  type RemoteProtocol,
  type RemoteTransport,
  type RemoteTransportSetup,
} from './remoteTransport.ts';
import { remoteFetch } from './remoteFetch.ts';
import { shakeHands } from './shakeHands.ts';

const log = createLogger('remote-connection');

export interface RemoteOptions {
  interactive: boolean;
  /** Renew the tokens first, although they may still be good. */
  refreshTokens: boolean;
}

/** Connects to a remote server, with the stored sign-in or through the owner's browser. */
export async function openRemoteClient(
  connectionId: string,
  config: RemoteConfig,
  { interactive, refreshTokens }: RemoteOptions,
  signal: AbortSignal,
): Promise<Client> {
  if (interactive && DesktopOAuthProvider.hasRefreshToken(connectionId)) {
    // A sign-in that can still be renewed is not thrown away: only a refused one leads to the browser.
    try {
      return await openOnce(connectionId, config, { interactive: false, refreshTokens }, signal);
    } catch (error) {
      if (!needsReauth(error)) throw error;
    }
  }
  return openOnce(connectionId, config, { interactive, refreshTokens }, signal);
}

async function openOnce(
  connectionId: string,
  config: RemoteConfig,
  { interactive, refreshTokens }: RemoteOptions,
  signal: AbortSignal,
): Promise<Client> {
  const setup = await initializeRemoteTransport(connectionId, config, remoteFetch, interactive);
  const { oauthProvider, normalizingFetch } = setup;
  const giveUp = () => oauthProvider.cleanup();
  signal.addEventListener('abort', giveUp);
  try {
    if (refreshTokens && DesktopOAuthProvider.hasRefreshToken(connectionId)) {
      const { resourceMetadataUrl } = oauthProvider;
      const renewal = auth(oauthProvider, {
        serverUrl: config.url,
        fetchFn: normalizingFetch,
        ...(resourceMetadataUrl && { resourceMetadataUrl }),
      });
      await orAborted(renewal, AbortSignal.any([signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]));
    }
    return await connectOver(setup, config, signal);
  } finally {
    signal.removeEventListener('abort', giveUp);
    oauthProvider.cleanup();
  }
}

async function connectOver(
  setup: RemoteTransportSetup,
  config: RemoteConfig,
  signal: AbortSignal,
): Promise<Client> {
  const { oauthProvider, remoteTemplate, activeProto, transport } = setup;
  try {
    return await signInAndConnect(setup, config, transport, activeProto, signal);
  } catch (error) {
    signal.throwIfAborted();
    if (!shouldAttemptSseFallback(config, remoteTemplate, activeProto, error, true)) throw error;
    log.info({ connectionId: oauthProvider.connectionId }, 'No Streamable HTTP — trying SSE');
    const older = createRemoteTransport(config.url, 'sse', oauthProvider, setup.normalizingFetch);
    try {
      return await signInAndConnect(setup, config, older, 'sse', signal);
    } catch (sseError) {
      // A server that speaks neither failed the first way; only a sign-in says something about the second.
      throw sseError instanceof UnauthorizedError || needsReauth(sseError) ? sseError : error;
    }
  }
}

async function signInAndConnect(
  { oauthProvider, normalizingFetch }: RemoteTransportSetup,
  config: RemoteConfig,
  transport: RemoteTransport,
  protocol: RemoteProtocol,
  signal: AbortSignal,
): Promise<Client> {
  try {
    return await shakeHands(transport, signal);
  } catch (error) {
    if (!(error instanceof UnauthorizedError)) throw error;
    const code = await oauthProvider.waitForAuthCode();
    await transport.finishAuth(code);
    return shakeHands(createRemoteTransport(config.url, protocol, oauthProvider, normalizingFetch), signal);
  }
}
