import { and, eq } from 'drizzle-orm';
import { connections, getDb, playbookSources } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { RFP_APIS_MCP_ID, retiredRfpSourceReplacement } from '#shared/rfpSources.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { getNamedCredential, listNamedCredentials } from '../vault/namedCredentials.ts';
import { isPlatformManagedSource, resolveManagedSource } from './managedSources.ts';
import { rewriteRetiredSources } from './retiredSources.ts';
import {
  getWorkspaceLevelSourceCredential,
  sourceCredentialName,
  storedFields,
  workspaceCredentialName,
  workspaceSourceCredentialNames,
} from './sourceCredentials.ts';

export interface SourceTask {
  workspaceId: string;
  /** When the call belongs to a run of a playbook. */
  playbookId?: string | undefined;
  /** From a secret to what stands for it in everything that is shown or stored. */
  secretsAccessed?: Map<string, string> | undefined;
}

export interface SourcePreparation {
  applied: boolean;
  /** The playbook's sources that were used; `sourceTypeIds` names each one's source. */
  sourceRowIds: string[];
  sourceTypeIds: string[];
}

const nothing = (): SourcePreparation => ({ applied: false, sourceRowIds: [], sourceTypeIds: [] });

interface SourceEntry {
  id: string;
  credentials: Record<string, unknown>;
  recipeId?: string;
  configJson?: Record<string, unknown>;
}

type Args = Record<string, unknown>;

interface SourceCall {
  mcpId: string;
  template: IntegrationTemplate;
  task: SourceTask;
}

/**
 * Completes the arguments of a call to a service that reads several data sources, in place: neither the model
 * nor a playbook holds a source's keys. Other calls stay as they are. `assigned`: the sources that a scan
 * has given the run, which hold over its playbook's.
 */
export function prepareSourceAwareToolCall(
  connectionId: string,
  args: Args,
  task: SourceTask,
  assigned?: readonly string[],
): SourcePreparation {
  const template = sourceTemplateOf(connectionId);
  if (!template) return nothing();
  const only = template.id === RFP_APIS_MCP_ID ? assigned : undefined;
  if (only) args.sources = [...only];
  if (template.id === RFP_APIS_MCP_ID) rewriteRetiredSources(args);
  const call: SourceCall = { mcpId: template.id, template, task };

  if (typeof args.sourceId === 'string' && args.sourceId && !Array.isArray(args.sources)) {
    return prepareFlatSourceCall(call, args, args.sourceId);
  }
  if (Array.isArray(args.sources)) {
    args.sources = args.sources.map((source: unknown) =>
      typeof source === 'string' ? { id: source } : source,
    );
  }
  const rows = playbookRows(call).filter(({ sourceTypeId }) => only?.includes(sourceTypeId) ?? true);
  const preparation = rows.length > 0 ? useRows(call, args, rows) : hydrateWithoutRows(call, args);
  applyManagedSourceFallback(call, args.sources);
  return preparation;
}

/** The catalog entry of a connection that reads sources; null for every other connection. */
export function sourceTemplateOf(connectionId: string): IntegrationTemplate | null {
  const { config } = connections;
  const row = getDb().select({ config }).from(connections).where(eq(connections.id, connectionId)).get();
  if (row?.config.transport !== 'builtin') return null;
  const template = findTemplate(row.config.integrationId);
  return template?.usesSources ? template : null;
}

/** The source for want of whose key the service would refuse every call. Bids can be searched without one. */
export function sourceWithoutKey(
  connectionId: string,
  { workspaceId, playbookId }: Pick<SourceTask, 'workspaceId' | 'playbookId'>,
): string | undefined {
  const template = sourceTemplateOf(connectionId);
  if (!template || template.id === RFP_APIS_MCP_ID) return undefined;
  // What the account service lends is known only once it has answered.
  if (template.sourceTypeIds?.some((id) => isPlatformManagedSource(template.id, id))) return undefined;
  const args: Args = {};
  prepareSourceAwareToolCall(connectionId, args, { workspaceId, playbookId });
  const sources: unknown[] = Array.isArray(args.sources) ? args.sources : [];
  const hasKey = sources.some((source) => Object.keys(recordOf(recordOf(source).credentials)).length > 0);
  return hasKey ? undefined : template.sourceTypeIds?.[0];
}

/** One source, named beside its credentials. It gets its own keys and never those of another one. */
function prepareFlatSourceCall(call: SourceCall, args: Args, sourceId: string): SourcePreparation {
  const entry: SourceEntry = { id: sourceId, credentials: { ...recordOf(args.credentials) } };
  const row = playbookRows(call).find(({ sourceTypeId }) => sourceTypeId === sourceId);
  let preparation: SourcePreparation;
  if (row) {
    Object.assign(entry.credentials, credentialsOfRow(call, row));
    preparation = { applied: true, sourceRowIds: [row.id], sourceTypeIds: [sourceId] };
  } else {
    preparation = hydrateChatSources(call, [entry]);
  }
  applyManagedSourceFallback(call, [entry]);
  if (Object.keys(entry.credentials).length > 0) args.credentials = entry.credentials;
  return preparation;
}

type Row = typeof playbookSources.$inferSelect;

function playbookRows({ mcpId, task: { playbookId } }: SourceCall): Row[] {
  if (!playbookId) return [];
  const { playbookId: ofPlaybook, mcpId: ofService, enabled } = playbookSources;
  return getDb()
    .select()
    .from(playbookSources)
    .where(and(eq(ofPlaybook, playbookId), eq(ofService, mcpId), eq(enabled, true)))
    .all();
}

/** A playbook's own choice of sources counts, whatever the model named. */
function useRows(call: SourceCall, args: Args, rows: Row[]): SourcePreparation {
  args.sources = rows.map((row): SourceEntry => ({
    id: row.sourceTypeId,
    credentials: credentialsOfRow(call, row),
    ...(row.recipeId && { recipeId: row.recipeId }),
    ...(row.configJson && { configJson: row.configJson }),
  }));
  return {
    applied: true,
    sourceRowIds: rows.map(({ id }) => id),
    sourceTypeIds: rows.map(({ sourceTypeId }) => sourceTypeId),
  };
}

function credentialsOfRow({ mcpId, task }: SourceCall, row: Row): Record<string, string> {
  const { workspaceId } = task;
  const ownName = sourceCredentialName(row.id);
  const names = [ownName, ...workspaceSourceCredentialNames(mcpId, row.sourceTypeId)];
  const credentials: Record<string, string> = {};
  for (const field of storedFields(workspaceId, names)) {
    const value =
      getNamedCredential(workspaceId, ownName, field) ||
      getWorkspaceLevelSourceCredential(workspaceId, mcpId, row.sourceTypeId, field);
    if (value) credentials[field] = keepSecret(task, value, `${row.label}/${field}`);
  }
  return credentials;
}

function keepSecret(task: SourceTask, value: string, label: string): string {
  task.secretsAccessed ??= new Map();
  task.secretsAccessed.set(value, `[REDACTED:${label}]`);
  return value;
}

function hydrateWithoutRows(call: SourceCall, args: Args): SourcePreparation {
  if (Array.isArray(args.sources) && args.sources.length > 0) return hydrateChatSources(call, args.sources);
  const own = hydrateImplicitWorkspaceSources(call);
  const entries = own.length > 0 ? own : managedSources(call);
  if (entries.length === 0) return nothing();
  args.sources = entries;
  return { applied: true, sourceRowIds: [], sourceTypeIds: entries.map(({ id }) => id) };
}

/** Adds the workspace's keys to sources that the call names. What the call brought itself stays. */
function hydrateChatSources({ mcpId, task }: SourceCall, sources: unknown[]): SourcePreparation {
  const { workspaceId } = task;
  const sourceTypeIds: string[] = [];
  let applied = false;
  for (const entry of sources) {
    if (!isRecord(entry) || typeof entry.id !== 'string' || !entry.id) continue;
    const { id } = entry;
    sourceTypeIds.push(id);
    for (const field of storedFields(workspaceId, workspaceSourceCredentialNames(mcpId, id)).toSorted()) {
      const credentials = recordOf(entry.credentials);
      const value = !credentials[field] && getWorkspaceLevelSourceCredential(workspaceId, mcpId, id, field);
      if (!value) continue;
      entry.credentials = { ...credentials, [field]: keepSecret(task, value, `${id}/${field}`) };
      applied = true;
    }
  }
  return applied ? { applied, sourceRowIds: [], sourceTypeIds } : nothing();
}

/** The sources for which the workspace has keys. */
function hydrateImplicitWorkspaceSources({ mcpId, template, task }: SourceCall): SourceEntry[] {
  const { workspaceId } = task;
  const prefix = workspaceCredentialName(mcpId, '');
  const canonical = listNamedCredentials(workspaceId)
    .filter(({ name }) => name.startsWith(prefix))
    .map(({ name }) => name.slice(prefix.length));
  const legacy = Object.keys(template.sourceCredentialNamedFallbacks ?? {});
  const isOffered = (id: string) =>
    id !== '' && !(mcpId === RFP_APIS_MCP_ID && retiredRfpSourceReplacement(id));

  return [...new Set([...canonical, ...legacy])].filter(isOffered).flatMap((id): SourceEntry[] => {
    const own = valuesOf(workspaceId, [workspaceCredentialName(mcpId, id)]);
    const found = own.length > 0 ? own : valuesOf(workspaceId, workspaceSourceCredentialNames(mcpId, id));
    if (found.length === 0) return [];
    const credentials = found.map(([field, value]) => [field, keepSecret(task, value, `${id}/${field}`)]);
    return [{ id, credentials: Object.fromEntries(credentials) }];
  });
}

/** The first value of each field under these names. */
function valuesOf(workspaceId: string, names: readonly string[]): [string, string][] {
  return storedFields(workspaceId, names).flatMap((field): [string, string][] => {
    for (const name of names) {
      const value = getNamedCredential(workspaceId, name, field);
      if (value) return [[field, value]];
    }
    return [];
  });
}

/** Sources that the account service reads for the owner. */
function managedSources({ mcpId, template, task }: SourceCall): SourceEntry[] {
  return (template.sourceTypeIds ?? []).flatMap((id): SourceEntry[] => {
    const credential = resolveManagedSource(mcpId, id);
    if (!credential) return [];
    keepSecret(task, credential.token, `${id}/token`);
    return [{ id, credentials: { ...credential } }];
  });
}

/** A source without a key of the owner's is read through the account service, when it offers the source. */
function applyManagedSourceFallback({ mcpId, task }: SourceCall, sources: unknown): void {
  if (!Array.isArray(sources)) return;
  for (const entry of sources) {
    if (!isRecord(entry) || typeof entry.id !== 'string') continue;
    const credentials = recordOf(entry.credentials);
    if (credentials.apiKey || credentials.mode === 'managed') continue;
    const managed = resolveManagedSource(mcpId, entry.id);
    if (!managed) continue;
    keepSecret(task, managed.token, `${entry.id}/token`);
    entry.credentials = { ...credentials, ...managed };
  }
}

const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
