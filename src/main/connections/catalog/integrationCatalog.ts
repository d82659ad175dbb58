import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { accountTemplates, OAUTH_CALLBACK_PORTS } from './accountTemplates.ts';
import {
  type IntegrationTemplate,
  isRemoteIntegration,
  isServerAuthIntegration,
} from '#shared/integrationTemplate.ts';
import { localTemplates } from './localTemplates.ts';
import { remoteTemplates } from './remoteTemplates.ts';

const REMOTE_ONLY = ['remoteUrl', 'remoteProtocol', 'oauthClientId', 'clientMetadataUrl'] as const;

/** What the owner can install with one click, in the order in which it is offered. */
export const INTEGRATION_CATALOG: readonly IntegrationTemplate[] = [
  ...accountTemplates,
  ...remoteTemplates,
  ...localTemplates,
];

export const findTemplate = (integrationId: string): IntegrationTemplate | null =>
  INTEGRATION_CATALOG.find((template) => template.id === integrationId) ?? null;

export const isIntegrationCatalogId = (id: string): boolean => findTemplate(id) !== null;

/**
 * A pack's agent names integrations, but an agent's allow-list is read as the names of its only tools: an
 * integration's id in it would take the web and every connection away.
 */
export const toAgentToolWhitelist = (tools: readonly string[]): string[] =>
  tools.filter((tool) => !isIntegrationCatalogId(tool));

let isKnownValid = false;

/** Fails with every problem of every template: a faulty catalog is a fault of the build. */
export function assertIntegrationCatalogValid(): void {
  if (isKnownValid) return;
  assertTemplatesValid(INTEGRATION_CATALOG);
  isKnownValid = true;
}

export function assertTemplatesValid(templates: readonly IntegrationTemplate[]): void {
  const problems = templates.flatMap((template) =>
    validateTemplate(template, OAUTH_CALLBACK_PORTS).map((problem) => `[${template.id}] ${problem}`),
  );
  if (problems.length === 0) return;
  const lines = problems.map((problem) => `- ${problem}`);
  throw new Error(
    [`Integration catalog validation failed (${problems.length} issues):`, ...lines].join('\n'),
  );
}

/** Where a template contradicts itself; empty when it is sound. */
export function validateTemplate(
  template: IntegrationTemplate,
  callbackPorts: Readonly<Record<string, number>>,
): string[] {
  const { oauthCallbackPort } = template;
  const isRemote = isRemoteIntegration(template);
  const problems: string[] = [];
  const check = (isSound: boolean, problem: string) => {
    if (!isSound) problems.push(problem);
  };

  if (isRemote) {
    check(Boolean(template.remoteUrl), 'remote integrations must set remoteUrl');
    check(Boolean(template.remoteProtocol), 'remote integrations must set remoteProtocol');
  } else {
    for (const field of REMOTE_ONLY) {
      check(!template[field], `non-remote integrations must not set ${field}`);
    }
  }
  check(
    !template.oauthRedirectUrl || oauthCallbackPort !== undefined,
    'oauthRedirectUrl requires oauthCallbackPort',
  );
  check(
    oauthCallbackPort === undefined || isRemote || Boolean(template.hasEmbeddedOAuth || template.oauth),
    'oauthCallbackPort requires OAuth support (hasEmbeddedOAuth or oauth config)',
  );
  check(isRemote || !template.oauthClientId, 'oauthClientId is only valid for remote integrations');
  check(
    !isServerAuthIntegration(template) || Boolean(template.serverAuth?.toolName),
    'server-auth integrations require serverAuth.toolName',
  );
  const expectedPort = callbackPorts[template.id];
  check(
    expectedPort === undefined || oauthCallbackPort === expectedPort,
    `oauthCallbackPort must be ${expectedPort} for ${template.id}`,
  );
  return problems;
}

/** The catalog entry that a connection was made from, if it was. */
export function getIntegrationId(config: ConnectionConfig | null | undefined): string | null {
  return (config && 'integrationId' in config && config.integrationId) || null;
}

export function templateFor(connectionId: string): IntegrationTemplate | null {
  const row = getDb()
    .select({ config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  const integrationId = getIntegrationId(row?.config);
  return integrationId ? findTemplate(integrationId) : null;
}
