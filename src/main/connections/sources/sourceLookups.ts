/*
 * Works out which sources a call names and which ones a connection can read. The first comes from
 * the arguments alone, the second from the catalog joined with the rows of playbooks.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb, playbookSources } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { retiredRfpSourceReplacement } from '#shared/rfpSources.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';

const log = createLogger('source-lookups');

/** The sources that a call asks for. */
export function requestedSourceIds(args: unknown): string[] {
  if (!isRecord(args)) return [];
  const sources: unknown[] = Array.isArray(args.sources) ? args.sources : [];
  // Accepts every form at once: `sources: ['a', { id: 'b' }]` with `sourceId: 'c'` gives a, b and
  // c. Duplicates stay.
  const named = [...sources.map((source) => (isRecord(source) ? source.id : source)), args.sourceId];
  return named
    .filter((id): id is string => typeof id === 'string' && id !== '')
    .map((id) => retiredRfpSourceReplacement(id) ?? id);
}

/** The sources that a connection can read: those that are known of its service, and those that playbooks use. */
export function sourceTypeIdsForConnection(connectionId: string): string[] {
  const { config } = connections;
  const row = getDb().select({ config }).from(connections).where(eq(connections.id, connectionId)).get();
  // Covers an unknown connection too, since a missing row has no transport.
  if (row?.config.transport !== 'builtin') return [];
  const mcpId = row.config.integrationId;
  const known = findTemplate(mcpId)?.sourceTypeIds ?? [];
  return [...new Set([...known, ...usedSources(mcpId)])];
}

function usedSources(mcpId: string): string[] {
  // A failed query costs just the playbooks' share, and the caller still returns the catalog's
  // ids.
  try {
    const { sourceTypeId } = playbookSources;
    // Filters by service alone, so disabled rows and those of other workspaces count as well.
    return getDb()
      .selectDistinct({ sourceTypeId })
      .from(playbookSources)
      .where(eq(playbookSources.mcpId, mcpId))
      .all()
      .map((row) => row.sourceTypeId);
  } catch (err) {
    log.debug({ err }, 'playbook_sources capability lookup failed — catalog ids only');
    return [];
  }
}
