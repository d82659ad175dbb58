import { accountTemplates, OAUTH_CALLBACK_PORTS } from './accountTemplates.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { localTemplates } from './localTemplates.ts';
import { remoteTemplates } from './remoteTemplates.ts';
import { validateTemplate } from './validateTemplate.ts';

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
