import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { packageOf } from '../packages/packageRegistries.ts';

/**
 * The catalog entry behind a configuration. One that only borrows the name of an entry and leads somewhere
 * else has none.
 */
export function catalogTemplateOf(config: ConnectionConfig): IntegrationTemplate | null {
  if (config.transport === 'builtin') return findTemplate(config.integrationId);
  if (config.transport !== 'remote' || !config.integrationId) return null;
  const template = findTemplate(config.integrationId);
  return template?.remoteUrl === config.url ? template : null;
}

/** What a connection takes over from its catalog entry, or has without one. */
export function catalogColumns(template: IntegrationTemplate | null) {
  const serverPackage = template && packageOf(template);
  return {
    skill: template?.skill ?? 'custom',
    trust: template?.trust ?? 'community',
    permissions: template?.permissions ?? null,
    provenance: template?.provenance ? { ...template.provenance } : null,
    publisher: template?.provenance?.publisher ?? null,
    categories: template?.categories ?? null,
    icon: template?.icon ?? null,
    npmPackage: serverPackage?.registry === 'npm' ? serverPackage.name : null,
  };
}
