import { and, eq, sql } from 'drizzle-orm';
import { RETIRED_SOURCE_TYPE_ID, RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { credentialHostBindings, credentials, playbookSources } from '../tables/index.ts';

/** Removes the sources of a service that no longer exists, with the keys that were stored for them. */
export function retireSamGovSources(db: QueryBuilder): number {
  const retired = db
    .select({ id: playbookSources.id, workspaceId: playbookSources.workspaceId })
    .from(playbookSources)
    .where(
      and(
        eq(playbookSources.mcpId, RFP_APIS_MCP_ID),
        eq(playbookSources.sourceTypeId, RETIRED_SOURCE_TYPE_ID),
      ),
    )
    .all();
  if (retired.length === 0) return 0;
  db.transaction((tx) => {
    for (const { id, workspaceId } of retired) {
      const credentialName = `source-${id}`;
      const prefix = `named:${workspaceId}:${credentialName}:`;
      // Compared as text: LIKE would ignore the case of ids that differ in nothing else.
      tx.delete(credentials)
        .where(sql`substr(${credentials.key}, 1, length(${prefix})) = ${prefix}`)
        .run();
      tx.delete(credentialHostBindings)
        .where(
          and(
            eq(credentialHostBindings.workspaceId, workspaceId),
            eq(credentialHostBindings.credentialName, credentialName),
          ),
        )
        .run();
      tx.delete(playbookSources).where(eq(playbookSources.id, id)).run();
    }
  });
  return retired.length;
}
