import { randomUUID } from 'node:crypto';
import type { OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js';
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from '@modelcontextprotocol/sdk/shared/auth.js';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { OAUTH_DEEP_LINK } from '../../oauth/authorizationFlow.ts';
import { createCallbackServer, type CallbackServer } from '../../oauth/callbackServer.ts';
import { registerPendingFlow, rejectPendingFlow } from '../../oauth/pendingFlows.ts';
import {
  CLIENT_INFO_KEY,
  CODE_VERIFIER_KEY,
  deleteConnectionCredential,
  getConnectionCredential,
  RESOURCE_METADATA_KEY,
  storeConnectionCredential,
  TOKENS_KEY,
} from '../../vault/connectionCredentials.ts';
import { OAUTH_WAIT_MS } from '../limits.ts';
import { ReauthRequiredError, type Challenge } from './reauthRequiredError.ts';

const log = createLogger('mcp-oauth');

export interface OAuthProviderOptions {
  connectionId: string;
  serverUrl: string;
  preRegisteredClientId?: string | undefined;
  preRegisteredClientSecret?: string | undefined;
  /** 0 for any that is free. */
  callbackPort?: number;
  /** Registered with the provider: a page that forwards to the callback server, or its own address in full. */
  oauthRedirectUrl?: string | undefined;
  clientMetadataUrl?: string | undefined;
  useDeepLink?: boolean;
  /** False for background work, which must never open a browser. */
  interactive?: boolean;
  /** The stored tokens were refused: they are not renewed, and stay until the owner has brought new ones. */
  signInAnew?: boolean;
}

type StoredTokens = OAuthTokens & { expires_at?: number };

/**
 * Keeps the sign-in of one remote connection and sends the owner to the browser. The MCP client library
 * runs the protocol and asks here for whatever has to last or touches the desktop.
 */
export class DesktopOAuthProvider implements OAuthClientProvider {
  readonly connectionId: string;
  readonly serverUrl: string;
  readonly clientMetadataUrl?: string;
  /** Why tokens could not be renewed although nobody refused them. */
  refreshFailure: Error | null = null;
  /** What the server asked for when it last refused a request. */
  challenge: Challenge | undefined;
  /** When new tokens came, for as long as the server has accepted no request with them. */
  untriedSince: number | null = null;
  private askedScope: string | undefined;
  private readonly options: OAuthProviderOptions;
  private readonly callbackServer: CallbackServer;
  private interactive: boolean;
  private lastState: string | null = null;
  private redirected = false;
  private deepLink: Promise<string> | null = null;

  private constructor(options: OAuthProviderOptions, callbackServer: CallbackServer) {
    this.options = options;
    this.connectionId = options.connectionId;
    this.serverUrl = options.serverUrl;
    if (options.clientMetadataUrl) this.clientMetadataUrl = options.clientMetadataUrl;
    this.interactive = options.interactive ?? true;
    this.callbackServer = callbackServer;
  }

  static async create(options: OAuthProviderOptions): Promise<DesktopOAuthProvider> {
    let provider: DesktopOAuthProvider | undefined = undefined;
    const expectedState = () => provider?.lastState ?? null;
    const isInteractive = options.interactive ?? true;
    const server = isInteractive ? await startCallbackServer(options, expectedState) : noCallbackServer();
    provider = new DesktopOAuthProvider(options, server);
    return provider;
  }

  /** In milliseconds since 1970; null when the provider did not say. */
  static getStoredTokenExpiry(connectionId: string): number | null {
    const expiry = readJson<StoredTokens>(connectionId, TOKENS_KEY)?.expires_at;
    return typeof expiry === 'number' ? expiry : null;
  }

  static getStoredScope(connectionId: string): string | undefined {
    return readJson<StoredTokens>(connectionId, TOKENS_KEY)?.scope;
  }

  static hasRefreshToken(connectionId: string): boolean {
    return Boolean(readJson<StoredTokens>(connectionId, TOKENS_KEY)?.refresh_token);
  }

  get redirectUrl(): string {
    const { useDeepLink, oauthRedirectUrl } = this.options;
    const url = useDeepLink ? OAUTH_DEEP_LINK : oauthRedirectUrl || this.callbackServer.redirectUri;
    return new URL(url).href;
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      client_name: 'Tavrin',
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: this.options.preRegisteredClientSecret ? 'client_secret_post' : 'none',
    };
  }

  /** None makes the library register this application as a new client. */
  clientInformation(): OAuthClientInformationMixed | undefined {
    const { connectionId } = this;
    const { preRegisteredClientId, preRegisteredClientSecret } = this.options;
    const stored = readJson<OAuthClientInformationMixed>(connectionId, CLIENT_INFO_KEY);
    if (stored) {
      const registered =
        'redirect_uris' in stored ? stored.redirect_uris.filter((uri) => URL.canParse(uri)) : [];
      if (registered.length === 0) {
        // Not registered by itself: it was given, and another one may have been given since.
        const isCurrent = !preRegisteredClientId || stored.client_id === preRegisteredClientId;
        if (isCurrent) return stored;
      } else if (!this.interactive || registered.some((uri) => new URL(uri).href === this.redirectUrl)) {
        return stored;
      } else {
        log.info(
          { connectionId, registered, redirectUrl: this.redirectUrl },
          'Discarding stale client registration — redirect_uri changed',
        );
        deleteConnectionCredential(connectionId, CLIENT_INFO_KEY);
        return undefined;
      }
    }
    if (!preRegisteredClientId) return undefined;
    return {
      client_id: preRegisteredClientId,
      ...(preRegisteredClientSecret && { client_secret: preRegisteredClientSecret }),
    };
  }

  saveClientInformation(info: OAuthClientInformationMixed): void {
    storeConnectionCredential(this.connectionId, CLIENT_INFO_KEY, JSON.stringify(info));
    log.info({ connectionId: this.connectionId }, 'Saved dynamic client registration info');
  }

  tokens(): OAuthTokens | undefined {
    if (this.options.signInAnew) return undefined;
    return readJson<StoredTokens>(this.connectionId, TOKENS_KEY) ?? undefined;
  }

  saveTokens(tokens: OAuthTokens): void {
    const { expires_in: lifetime } = tokens;
    // An answer without a scope grants what was asked for, or what the renewed tokens had.
    const scope = tokens.scope ?? this.askedScope ?? this.tokens()?.scope;
    this.untriedSince = Date.now();
    const stored: StoredTokens = {
      ...tokens,
      scope,
      ...(lifetime && { expires_at: Date.now() + lifetime * 1000 }),
    };
    storeConnectionCredential(this.connectionId, TOKENS_KEY, JSON.stringify(stored));
    log.info({ connectionId: this.connectionId, expires_in: lifetime }, 'Saved OAuth tokens');
  }

  invalidateCredentials(reason: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): void {
    const { connectionId } = this;
    deleteConnectionCredential(connectionId, TOKENS_KEY);
    if (reason === 'all') {
      deleteConnectionCredential(connectionId, CLIENT_INFO_KEY);
      log.info({ connectionId }, 'Invalidated OAuth client info and tokens (PKCE verifier preserved)');
    } else {
      log.info({ connectionId, reason }, 'Invalidated OAuth tokens');
    }
  }

  /** Tokens are renewed ahead of time as well, when no answer of the server names that place. */
  saveDiscoveryState({ resourceMetadataUrl }: OAuthDiscoveryState): void {
    if (resourceMetadataUrl) {
      storeConnectionCredential(this.connectionId, RESOURCE_METADATA_KEY, resourceMetadataUrl);
    }
  }

  get resourceMetadataUrl(): URL | undefined {
    return URL.parse(getConnectionCredential(this.connectionId, RESOURCE_METADATA_KEY) ?? '') ?? undefined;
  }

  saveCodeVerifier(verifier: string): void {
    storeConnectionCredential(this.connectionId, CODE_VERIFIER_KEY, verifier);
  }

  codeVerifier(): string {
    const verifier = getConnectionCredential(this.connectionId, CODE_VERIFIER_KEY);
    if (verifier) return verifier;
    throw new Error('No PKCE code verifier found — OAuth flow may have been interrupted');
  }

  state(): string {
    const { oauthRedirectUrl, useDeepLink } = this.options;
    const id = randomUUID();
    // The forwarding page finds the callback server by the port in front.
    this.lastState = oauthRedirectUrl && !useDeepLink ? `${this.callbackServer.port}:${id}` : id;
    return this.lastState;
  }

  async redirectToAuthorization(url: URL): Promise<void> {
    const { connectionId } = this;
    if (!this.interactive) throw this.refreshFailure ?? new ReauthRequiredError(connectionId, this.challenge);
    if (this.redirected) {
      log.info({ connectionId }, 'OAuth redirect already in progress — skipping duplicate browser open');
      return;
    }
    if (!isSafeAuthorizationUrl(url)) {
      throw new Error(`Refusing to open an authorization page on ${url.protocol} for this connection`);
    }
    this.redirected = true;
    this.askedScope = url.searchParams.get('scope') ?? undefined;
    if (this.options.useDeepLink && this.lastState) {
      // Before the browser opens: a provider that knows the owner answers at once.
      this.deepLink = registerPendingFlow(this.lastState, OAUTH_WAIT_MS);
      this.deepLink.catch(() => {});
    }
    log.info({ connectionId, page: url.origin + url.pathname }, 'Opening browser for OAuth authorization');
    await desktop.openExternal(url.href);
  }

  /** The code with which the provider sent the owner back. */
  async waitForAuthCode(): Promise<string> {
    try {
      const callback = this.callbackServer.waitForCallback().then(({ code }) => code);
      return await Promise.race(this.deepLink ? [callback, this.deepLink] : [callback]);
    } finally {
      this.callbackServer.close();
    }
  }

  /** For when nobody waits any more. The client goes on with these tokens, but never again opens a browser. */
  cleanup(): void {
    this.interactive = false;
    this.callbackServer.close();
    this.redirected = false;
    if (this.deepLink && this.lastState) {
      rejectPendingFlow(this.lastState, new Error('OAuth authorization was cancelled'));
    }
  }
}

/** Whether a sign-in page may be opened: encrypted ones, and any on this computer. */
export function isSafeAuthorizationUrl(url: URL): boolean {
  if (url.protocol === 'https:') return true;
  return url.protocol === 'http:' && isOnThisComputer(url);
}

const isOnThisComputer = ({ hostname }: URL): boolean => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);

async function startCallbackServer(
  options: OAuthProviderOptions,
  expectedState: () => string | null,
): Promise<CallbackServer> {
  const { callbackPort: port = 0, oauthRedirectUrl } = options;
  try {
    return await createCallbackServer({ expectedState, timeoutMs: OAUTH_WAIT_MS, port });
  } catch (error) {
    if (port === 0 || !isPortTaken(error)) throw error;
    if (!oauthRedirectUrl || isOnThisComputer(new URL(oauthRedirectUrl))) {
      throw new Error(
        `Port ${port} is already in use by another application. This port is required for OAuth authentication. Please close the application using port ${port} and try again.`,
        { cause: error },
      );
    }
    log.info(
      { port },
      'Fixed OAuth callback port unavailable, retrying with random port (external redirect will forward)',
    );
    return createCallbackServer({ expectedState, timeoutMs: OAUTH_WAIT_MS });
  }
}

const isPortTaken = (error: unknown): boolean =>
  error instanceof Error && (error.cause as { code?: unknown } | undefined)?.code === 'EADDRINUSE';

/** Takes the place of the server where no browser may be opened. */
const noCallbackServer = (): CallbackServer => ({
  redirectUri: 'http://localhost:0/oauth/callback',
  port: 0,
  waitForCallback: () => new Promise(() => {}),
  close: () => {},
});

/** Text that is no JSON counts as absent. */
function readJson<Value extends object>(connectionId: string, key: string): Value | null {
  try {
    const value: unknown = JSON.parse(getConnectionCredential(connectionId, key) ?? 'null');
    return typeof value === 'object' ? (value as Value | null) : null;
  } catch {
    return null;
  }
}
