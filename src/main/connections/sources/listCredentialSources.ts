/*
 * Builds the list of data sources that take keys by joining three things: the catalogs fetched
 * from connected services, the stored key fields, and the use that playbooks make of each source.
 * Usage is read once for the workspace and then looked up per source. Catalogs are fetched in
 * parallel, and a service that fails adds an error or only a log line, while the others still
 * deliver their sources.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbooks, playbookSources } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { NOT_YET_CONNECTED } from '../bridge/callTool.ts';
import { errorText } from '../bridge/errors/errorFacts.ts';
import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { isPlatformManagedSource } from './managedSources.ts';
import { storedFields, workspaceSourceCredentialNames } from './sourceCredentials.ts';
import { fetchSourceCatalog, findConnectionForMcp, type SourceCatalogEntry } from './sourceServers.ts';

const log = createLogger('credential-sources');

/** A data source that takes keys, with what is known of them. Values are never part of it. */
export interface CredentialSource {
  mcpId: string;
  mcpName: string;
  sourceTypeId: string;
  label: string;
  description: string | undefined;
  homepageUrl: string | undefined;
  credentialFields: { key: string; label: string }[];
  storedFields: string[];
  /** Works without a key, through the account service. */
  managed: boolean;
  playbooks: SourceUsage['playbooks'];
  lastSuccess: string | null;
  lastError: string | null;
}

export interface CredentialSources {
  sources: CredentialSource[];
  /**
   * Services whose catalog could not be read, except those that are merely not connected yet.
   */
  errors: { mcpId: string; mcpName: string; error: string }[];
}

/** Every source that takes keys, of all connected services. */
export async function listCredentialSources(workspaceId: string): Promise<CredentialSources> {
  const usages = aggregateSourceUsage(workspaceId);
  // Keeps templates that use sources and have a connection. The loop below pairs this list with
  // the fetch results by index, so its order must not change in between.
  const services = INTEGRATION_CATALOG.flatMap((template) => {
    const connection = template.usesSources ? findConnectionForMcp(template.id) : null;
    return connection ? [{ template, connectionId: connection.id }] : [];
  });
  // `allSettled` keeps the input order and does not reject, so one failing service can't discard
  // the answers of the rest.
  const catalogs = await Promise.allSettled(
    services.map(({ connectionId }) => fetchSourceCatalog(connectionId)),
  );

  const answer: CredentialSources = { sources: [], errors: [] };
  for (const [index, { template }] of services.entries()) {
    const catalog = catalogs[index];
    if (catalog?.status === 'fulfilled') {
      const entries = catalog.value.filter(({ credentialFields }) => credentialFields.length > 0);
      answer.sources.push(...entries.map((entry) => credentialSource(workspaceId, template, entry, usages)));
    } else {
      const { id: mcpId, name: mcpName } = template;
      const error = errorText(catalog?.reason);
      log.warn({ err: catalog?.reason as unknown, mcpId }, 'listCredentialSources: catalog fetch failed');
      // The error text is lowercased but the constant is not, so the constant has to be lowercase
      // to match.
      if (!error.toLowerCase().includes(NOT_YET_CONNECTED)) answer.errors.push({ mcpId, mcpName, error });
    }
  }
  return answer;
}

function credentialSource(
  workspaceId: string,
  { id: mcpId, name: mcpName }: IntegrationTemplate,
  { id: sourceTypeId, label = sourceTypeId, description, homepageUrl, credentialFields }: SourceCatalogEntry,
  usages: SourceUsage[],
): CredentialSource {
  // A source that no playbook uses has no entry here and gets an empty playbook list and nulls.
  const usage = usages.find((used) => used.mcpId === mcpId && used.sourceTypeId === sourceTypeId);
  return {
    mcpId,
    mcpName,
    sourceTypeId,
    label,
    description,
    homepageUrl,
    credentialFields: credentialFields.map((field) => ({ ...field, label: field.label ?? field.key })),
    storedFields: storedFields(workspaceId, workspaceSourceCredentialNames(mcpId, sourceTypeId)),
    managed: isPlatformManagedSource(mcpId, sourceTypeId),
    playbooks: usage?.playbooks ?? [],
    lastSuccess: usage?.lastSuccess ?? null,
    lastError: usage?.lastError ?? null,
  };
}

/** How a workspace's playbooks use one source. */
interface SourceUsage {
  mcpId: string;
  sourceTypeId: string;
  playbooks: { id: string; name: string }[];
  lastSuccess: string | null;
  /** Of the source that was used last. */
  lastError: string | null;
  lastActivityAt: string;
}

/**
 * Folds the rows, one per playbook and source, into one entry per source. The inner join drops
 * rows whose playbook no longer exists.
 */
function aggregateSourceUsage(workspaceId: string): SourceUsage[] {
  const { mcpId, sourceTypeId, lastSuccess, lastError, updatedAt, playbookId } = playbookSources;
  const rows = getDb()
    .select({
      mcpId,
      sourceTypeId,
      lastSuccess,
      lastError,
      updatedAt,
      id: playbooks.id,
      name: playbooks.name,
    })
    .from(playbookSources)
    .innerJoin(playbooks, eq(playbooks.id, playbookId))
    .where(eq(playbookSources.workspaceId, workspaceId))
    .all();

  const usages = new Map<string, SourceUsage>();
  for (const { id, name, updatedAt: at, ...row } of rows) {
    // Encoding the pair as JSON keeps ids apart that plain joining could merge: "a" with "b:c" and
    // "a:b" with "c" give different keys.
    const key = JSON.stringify([row.mcpId, row.sourceTypeId]);
    const usage = usages.get(key) ?? { ...row, playbooks: [], lastActivityAt: at };
    usages.set(key, usage);
    if (!usage.playbooks.some((playbook) => playbook.id === id)) usage.playbooks.push({ id, name });
    // Null counts as the empty string, so any recorded success beats none. Times are compared as
    // text, which needs a format that sorts chronologically.
    if ((row.lastSuccess ?? '') > (usage.lastSuccess ?? '')) usage.lastSuccess = row.lastSuccess;
    // The error follows the newest row even when it is null: a row from 10:00 with an error and
    // one from 11:00 without give no error. On equal times the row seen first stays.
    if (at > usage.lastActivityAt) Object.assign(usage, { lastActivityAt: at, lastError: row.lastError });
  }
  return [...usages.values()];
}
