import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { isRemoteIntegration, type IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { findTemplate, INTEGRATION_CATALOG } from '../../catalog/integrationCatalog.ts';

export type RemoteConfig = Extract<ConnectionConfig, { transport: 'remote' }>;

/** An integration of the catalog may be a remote server as well. */
export function asRemoteConfig(config: ConnectionConfig): RemoteConfig | null {
  if (config.transport === 'remote') return config;
  const template = config.transport === 'builtin' ? findTemplate(config.integrationId) : null;
  if (!template || !isRemoteIntegration(template)) return null;
  const { id: integrationId, remoteUrl: url = '', oauthClientId } = template;
  return { transport: 'remote', url, oauthClientId, integrationId };
}

/** Finds it by its id, or for a server that the owner entered by its address. */
export function resolveRemoteTemplate({ integrationId, url }: RemoteConfig): IntegrationTemplate | null {
  const named = integrationId ? findTemplate(integrationId) : null;
  if (named && isRemoteIntegration(named)) return named;
  return INTEGRATION_CATALOG.find((template) => template.remoteUrl === url) ?? null;
}

/** Whether an integration's provider sends the owner back through the application's own link. */
export const shouldUseDeepLink = (template: IntegrationTemplate | null): boolean =>
  template?.usesDeepLink === true;
