/*
 * Answers whether a workspace has what a package lists and whether one installed playbook can run,
 * from connections, stored credentials and model keys. The package answer goes through every
 * prerequisite and counts what is missing, while the playbook answer stops at the first obstacle.
 * Both use the same test for model access, so a provider passes or fails alike in either.
 */
import {
  listConnections,
  listNamedCredentials,
  listWebsiteCredentials,
  workspaceCredentialName,
} from '#main/connections/index.ts';
import { ownKeySources, validatePlaybook } from '#main/engine/index.ts';
import { hasOwnKey, isManagedRouteAvailable } from '#main/models/index.ts';
import { getAgent } from '#main/runtime/index.ts';
import { providerForModel } from './export/prerequisites.ts';
import type { Prerequisites } from './format/items.ts';

export interface ReadinessItem {
  kind: 'connection' | 'credential' | 'model';
  label: string;
  detail?: string;
  status: 'ready' | 'missing';
}

/**
 * The managed route is asked about without a provider, so where it is available no provider needs
 * a key of its own.
 */
const canUseProvider = (provider: string) => hasOwnKey(provider) || isManagedRouteAvailable();
/**
 * Case and the signs _ . - do not count: 'My_Bank' and 'my-bank' both become 'mybank'. Both sides
 * of a comparison must pass through here.
 */
const canonical = (name: string) => name.toLowerCase().replace(/[_.-]/g, '');

/** Whether a workspace has what a package needs. */
export function packageReadiness(
  workspaceId: string,
  { connections, credentials, modelProviders }: Prerequisites,
) {
  const connected = new Set(
    listConnections().flatMap(({ type, status }) => (status === 'connected' ? [type] : [])),
  );
  // Website credentials are listed without a workspace and so count for each; named ones count
  // only for the workspace asked about.
  const stored = new Set(
    [...listNamedCredentials(workspaceId), ...listWebsiteCredentials()].map(({ name }) => canonical(name)),
  );
  const item = (
    kind: ReadinessItem['kind'],
    label: string,
    isReady: boolean,
    detail = '',
  ): ReadinessItem => ({
    kind,
    label,
    ...(detail && { detail }),
    status: isReady ? 'ready' : 'missing',
  });
  const items = [
    ...connections.map(({ type, reason }) => item('connection', type, connected.has(type), reason)),
    ...credentials.map(({ name, usedBy }) =>
      item(
        'credential',
        name,
        stored.has(canonical(name)),
        usedBy.length > 0 ? `used by ${usedBy.join(', ')}` : '',
      ),
    ),
    ...modelProviders.map((provider) => item('model', `${provider} API key`, canUseProvider(provider))),
  ];
  const missingCount = items.filter(({ status }) => status === 'missing').length;
  // A package without prerequisites has no items and is ready.
  return { items, ready: missingCount === 0, missingCount };
}

export interface PlaybookReadiness {
  playbook: string;
  status: 'ready' | 'needs_api_key' | 'needs_connection' | 'needs_recompile' | 'unknown';
  detail: string;
}

/** The first thing that keeps a newly installed playbook from running. Never throws. */
export function computePlaybookReadiness(
  workspaceId: string,
  playbookId: string,
  name: string,
): PlaybookReadiness {
  try {
    return { playbook: name, ...firstObstacle(workspaceId, playbookId) };
  } catch (error) {
    return {
      playbook: name,
      status: 'unknown',
      detail: error instanceof Error ? error.message : String(error),
    };
  }
}

/**
 * The checks run from the specific to the general: model key, connections, tools, source keys. The
 * validation's own verdict comes last, so that it does not hide a cause the owner can act on.
 */
function firstObstacle(workspaceId: string, playbookId: string): Omit<PlaybookReadiness, 'playbook'> {
  const { ok, errors, agent, toolAudit, connectionHealth } = validatePlaybook({ workspaceId, playbookId });
  // A playbook without an agent, or with a model whose provider is not recognised, is judged by
  // the key for anthropic.
  const provider = providerForModel(agent && getAgent(agent.id)?.preferredModel) ?? 'anthropic';
  if (!canUseProvider(provider))
    return { status: 'needs_api_key', detail: `${provider} API key not configured` };

  // An mcp tool without a connection status is let through. The name shown falls back to the id,
  // then to plain words.
  const unhealthy = toolAudit.resolved
    .filter(
      ({ via, connectionStatus }) => via === 'mcp' && connectionStatus && connectionStatus !== 'healthy',
    )
    .map(
      ({ connectionId }) =>
        connectionHealth.connections.find(({ id }) => id === connectionId)?.name ??
        connectionId ??
        'a connection',
    );
  if (unhealthy.length > 0)
    return { status: 'needs_connection', detail: `connect: ${[...new Set(unhealthy)].join(', ')}` };

  const unresolved = toolAudit.resolved.filter(({ via }) => via === 'unresolved').map((tool) => tool.name);
  if (unresolved.length > 0)
    return { status: 'needs_connection', detail: `unavailable tools: ${unresolved.join(', ')}` };

  // Connections serve every workspace, but the keys of their sources belong to one.
  const stored = new Set(listNamedCredentials(workspaceId).map(({ name }) => name));
  const keyless = ownKeySources(playbookId).filter(
    ({ mcpId, sourceTypeId, requiredFields }) =>
      requiredFields.length > 0 && !stored.has(workspaceCredentialName(mcpId, sourceTypeId)),
  );
  if (keyless.length > 0)
    return {
      status: 'needs_api_key',
      detail: 'A source needs its key: add it under Credentials in Settings',
    };
  if (!ok)
    return { status: 'needs_recompile', detail: errors[0]?.message ?? 'needs review before first run' };
  return { status: 'ready', detail: '' };
}
