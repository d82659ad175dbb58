export interface OAuthClient {
  clientId: string;
  /** Empty for a client without one. */
  clientSecret: string;
  supportsDeviceFlow?: true;
}

type Env = Readonly<Record<string, string | undefined>>;

/** Their providers give no secret to programs on the owner's computer. */
const PUBLIC_CLIENTS: ReadonlySet<string> = new Set(['microsoft-365']);

export const isPublicClient = (integrationId: string): boolean => PUBLIC_CLIENTS.has(integrationId);

/** The account service holds the secret and exchanges tokens with it. */
const PROXY_CLIENTS: ReadonlySet<string> = new Set(['quickbooks']);

/** Whether only the account service can get tokens for a client. */
export const usesTokenProxy = (integrationId: string, { clientSecret }: OAuthClient): boolean =>
  PROXY_CLIENTS.has(integrationId) && clientSecret === '';

const stemOf = (integrationId: string): string => integrationId.replaceAll('-', '_').toUpperCase();

/** What the makers of a build put into its environment; empty where they did not. */
const embeddedClientId = (integrationId: string, env: Env): string =>
  env[`TAVRIN_EMBEDDED_${stemOf(integrationId)}_CLIENT_ID`] ?? '';
const embeddedClientSecret = (integrationId: string, env: Env): string =>
  env[`TAVRIN_EMBEDDED_${stemOf(integrationId)}_CLIENT_SECRET`] ?? '';

/** The OAuth client with which an integration signs in; null when there is none. */
export function resolveOAuthCredentials(integrationId: string, env: Env = process.env): OAuthClient | null {
  const stem = stemOf(integrationId);
  const ownId = env[`${stem}_OAUTH_CLIENT_ID`];
  const ownSecret = env[`${stem}_OAUTH_CLIENT_SECRET`];
  if (ownId && ownSecret) return { clientId: ownId, clientSecret: ownSecret };

  const embeddedId = embeddedClientId(integrationId, env);
  if (PUBLIC_CLIENTS.has(integrationId)) {
    const clientId = ownId ?? embeddedId;
    if (clientId) return { clientId, clientSecret: '' };
  }
  if (!embeddedId) return null;
  if (PROXY_CLIENTS.has(integrationId)) return { clientId: embeddedId, clientSecret: '' };
  const embeddedSecret = embeddedClientSecret(integrationId, env);
  if (embeddedSecret) return { clientId: embeddedId, clientSecret: embeddedSecret };
  return { clientId: embeddedId, clientSecret: '', supportsDeviceFlow: true };
}

/** The owner's https page that forwards to this computer: for real companies Intuit takes no loopback address. */
export const ownRedirectUrl = (integrationId: string, env: Env = process.env): string | undefined =>
  (integrationId === 'quickbooks' && env.QUICKBOOKS_OAUTH_REDIRECT_URL?.trim()) || undefined;

/**
 * What a server that this application starts must know of its OAuth client. An empty variable counts as set.
 * `signedInWith` is the client that the connection's tokens were issued to.
 */
export function resolveEmbeddedEnv(
  integrationId: string,
  env: Env = process.env,
  signedInWith: OAuthClient | null = null,
): Record<string, string> {
  const embeddedId = embeddedClientId(integrationId, env);
  switch (integrationId) {
    case 'google-workspace':
      return {
        GOOGLE_CLIENT_ID: env.GOOGLE_OAUTH_CLIENT_ID ?? embeddedId,
        GOOGLE_CLIENT_SECRET: env.GOOGLE_OAUTH_CLIENT_SECRET ?? embeddedClientSecret(integrationId, env),
      };
    case 'microsoft-365':
      return {
        MS_CLIENT_ID: env.MICROSOFT_365_OAUTH_CLIENT_ID ?? env.MICROSOFT_OAUTH_CLIENT_ID ?? embeddedId,
      };
    case 'quickbooks': {
      const clientId = env.QUICKBOOKS_OAUTH_CLIENT_ID ?? embeddedId;
      const clientSecret = env.QUICKBOOKS_OAUTH_CLIENT_SECRET;
      const isOwnersClient = Boolean(signedInWith ? signedInWith.clientSecret : clientSecret);
      const reachesSandboxOnly = isOwnersClient && !ownRedirectUrl(integrationId, env);
      return {
        ...(clientId && { QUICKBOOKS_CLIENT_ID: clientId }),
        ...(clientSecret && { QUICKBOOKS_CLIENT_SECRET: clientSecret }),
        QUICKBOOKS_ENVIRONMENT: env.QUICKBOOKS_ENVIRONMENT ?? (reachesSandboxOnly ? 'sandbox' : 'production'),
        QUICKBOOKS_WRITE_ALLOWLIST:
          env.QUICKBOOKS_WRITE_ALLOWLIST ?? 'create_purchase,create_vendor,create_attachable',
      };
    }
    default:
      return {};
  }
}

/** How the servers of these integrations call the client that their tokens were issued to. */
const CLIENT_VARIABLES: Readonly<Record<string, { id: string; secret?: string }>> = {
  'google-workspace': { id: 'GOOGLE_CLIENT_ID', secret: 'GOOGLE_CLIENT_SECRET' },
  'microsoft-365': { id: 'MS_CLIENT_ID' },
  quickbooks: { id: 'QUICKBOOKS_CLIENT_ID', secret: 'QUICKBOOKS_CLIENT_SECRET' },
};

/** The client with which the owner signed in goes before any other: tokens can be renewed with no other. */
export function signInClientEnv(integrationId: string, client: OAuthClient | null): Record<string, string> {
  const variables = CLIENT_VARIABLES[integrationId];
  if (!client || !variables) return {};
  const { id, secret } = variables;
  return { [id]: client.clientId, ...(secret && client.clientSecret && { [secret]: client.clientSecret }) };
}
