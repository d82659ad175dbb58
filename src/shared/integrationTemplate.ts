import type { ConnectionConfig } from './schemas/connectionConfig.ts';

/** The browser that agents drive. Its server is the browser host, not a program of its own. */
export const BROWSER_INTEGRATION_ID = 'browser';

/** A field of the form with which the owner sets an integration up. Every value is text. */
export interface SetupField {
  key: string;
  label: string;
  description?: string;
  placeholder?: string;
  defaultValue?: string;
  /** A toggle's value is "true" or "false". */
  type?: 'text' | 'toggle';
  required?: boolean;
  /** The server takes the value as an argument behind its own, not as an environment variable. */
  isArgument?: boolean;
}

export interface IntegrationOAuth {
  /** With the placeholders {clientId}, {state}, {scopes} and {redirectUri}. */
  authUrl: string;
  tokenUrl: string;
  scopes: string;
  /** What the provider's page lets the owner leave out, each scope with what agents then cannot do. */
  refusable?: Record<string, string>;
  /** The connection credential that holds the access token; the server's variable has the same name. */
  tokenField: string;
  deviceCodeUrl?: string;
  revokeUrl?: string;
  /** The provider wants the token as JSON, from a client that names itself. Others take a bare form. */
  revokesAsClient?: true;
}

export type PermissionManifest = Partial<
  Record<'network' | 'filesystem' | 'exec' | 'env' | 'system', boolean>
>;

/** One integration that the owner can install with a click. */
export interface IntegrationTemplate {
  id: string;
  name: string;
  description: string;
  /**
   * "remote": a hosted server reached over HTTP. "server-auth": a local server that signs the owner in
   * with one of its own tools. Absent: a local server.
   */
  kind?: 'remote' | 'server-auth';
  skill: 'browser' | 'search' | 'code' | 'data' | 'memory' | 'custom';
  trust: 'verified' | 'partner' | 'community';
  /** What the owner grants with the installation. */
  permissions: PermissionManifest;
  provenance?: { publisher: string };
  categories?: string[];
  icon?: string;
  activationDefault?: 'auto_connect' | 'when_relevant' | 'manual';
  deprecated?: boolean;

  /** A server program of this application, by the name of its folder. */
  program?: string;
  command?: string;
  args?: string[];
  /** The package brings libraries for one kind of processor. */
  nativeDeps?: boolean;
  credentialFields?: SetupField[];
  configFields?: SetupField[];
  /** Further variables of the server, each from a stored credential of the connection. */
  credentialEnv?: Record<string, string>;
  /** A variable that names the file in which the server keeps its data. */
  dataFile?: { variable: string; name: string };

  remoteUrl?: string;
  remoteProtocol?: 'streamable-http' | 'sse';
  oauthClientId?: string;
  clientMetadataUrl?: string;

  oauth?: IntegrationOAuth;
  /** Signs in with the application's own OAuth client. */
  hasEmbeddedOAuth?: boolean;
  oauthCallbackPort?: number;
  oauthRedirectUrl?: string;
  /** The provider sends the owner back through a `tavrin://` link. */
  usesDeepLink?: boolean;
  serverAuth?: { toolName: string };

  /** Bare names of tools that are never offered and never callable. */
  excludeTools?: string[];
  /** Bare names of tools that stay callable but are not offered to a model. */
  agentHiddenTools?: string[];
  /** By bare name, what a model is told in place of the server's own words, where those are long. */
  toolDescriptions?: Record<string, string>;
  domain?: string;
  curationTier?: 'curated' | 'open-web';
  outputSchemaRef?: string;

  /** The server reads outside data sources that the owner chooses for each playbook. */
  usesSources?: boolean;
  /** The sources that the server is known to read. */
  sourceTypeIds?: string[];
  /** From a source type to the names under which its keys were kept before. */
  sourceCredentialNamedFallbacks?: Record<string, string[]>;
}

/** Providers name a scope in full or by its last part. */
export const holdsScope = (granted: readonly string[] | null | undefined, scope: string): boolean =>
  granted?.some((held) => held === scope || held.endsWith(`/${scope}`)) ?? false;

/** What agents cannot do because the owner has left it out while signing in: "read your mail or use your calendar". */
export function refusedAccess(
  { oauth }: IntegrationTemplate,
  granted: readonly string[] | null | undefined,
): string | undefined {
  const refused = Object.entries((granted && oauth?.refusable) ?? {})
    .filter(([scope]) => !holdsScope(granted, scope))
    .map(([, access]) => access);
  return new Intl.ListFormat('en-US', { type: 'disjunction' }).format(refused) || undefined;
}

/** A connection from before scopes were kept is taken for whole. */
export const mayReadGmail = (granted: readonly string[] | null | undefined): boolean =>
  !granted || holdsScope(granted, 'gmail.modify');

export const isRemoteIntegration = (template: IntegrationTemplate): boolean => template.kind === 'remote';

export const isServerAuthIntegration = (template: IntegrationTemplate): boolean =>
  template.kind === 'server-auth';

/** How a connection of a catalog entry is reached. */
export const configOf = (template: IntegrationTemplate): ConnectionConfig =>
  isRemoteIntegration(template) && template.remoteUrl
    ? {
        transport: 'remote',
        url: template.remoteUrl,
        ...(template.oauthClientId && { oauthClientId: template.oauthClientId }),
        integrationId: template.id,
      }
    : { transport: 'builtin', integrationId: template.id };

/** An entry as the window is offered it. `hasEmbeddedOAuth` holds only where this build really has a client. */
export interface CatalogEntry extends IntegrationTemplate {
  /** The provider gives no secret to a client that the owner registers. */
  isPublicClient?: boolean;
}
