import { eq, sql } from 'drizzle-orm';
import { getIntegrationId, parseConnectionId } from '#main/connections/index.ts';
import { connections, getDb, runSteps } from '#main/db/index.ts';
import { mockOutputId } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { RehearsedAct } from '#shared/schemas/planView.ts';
import { toolFacts } from '#shared/tools/index.ts';

const MAX_ACTS = 20;

/** What the rehearsal would have sent, saved or changed, in order. Its bookkeeping is left out. */
export function heldBackActs(runId: string): RehearsedAct[] {
  const found = getDb().all<{ tool: unknown; args: unknown }>(sql`
    SELECT event.value ->> '$.tool' AS tool, event.value -> '$.wouldHaveExecutedWith' AS args
    FROM ${runSteps}, json_each(CASE WHEN json_valid(${runSteps.eventLog}) THEN ${runSteps.eventLog} END) AS event
    WHERE ${runSteps.runId} = ${runId}
      AND CASE WHEN event.type = 'object' THEN event.value ->> '$.type' END = 'tool_rehearsal_mock'
    LIMIT ${MAX_ACTS}`);
  const names: Record<string, string> = {};
  return found.flatMap(({ tool, args }) => {
    const given: unknown = typeof args === 'string' ? JSON.parse(args) : args;
    if (typeof tool !== 'string' || !isRecord(given)) return [];
    const facts = toolFacts(tool);
    if (facts?.isQuiet || facts?.class === 'event') return [];
    const known = Object.keys(names).length > 0 && { known: { names: { ...names } } };
    if (tool === 'output' && isRecord(given.payload)) {
      // Later calls know it by the id that the rehearsal gave it.
      names[mockOutputId(String(given.kind))] = textOf(given.payload.name) ?? 'The document above';
    }
    return [{ toolName: tool, args: given, ...known, ...serviceOf(tool) }];
  });
}

/** By which the window finds the words for a call, as it does where the owner approves one. */
function serviceOf(tool: string): Pick<RehearsedAct, 'connectionName' | 'integrationId'> {
  const id = parseConnectionId(tool);
  const { name, config } = connections;
  const row = id && getDb().select({ name, config }).from(connections).where(eq(connections.id, id)).get();
  if (!row) return {};
  const integrationId = getIntegrationId(row.config);
  return { connectionName: row.name, ...(integrationId && { integrationId }) };
}
