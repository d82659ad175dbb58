import { sql } from 'drizzle-orm';
import { contractEvents, getDb } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';

/** The ledger, in the order of its writing. */
export const recordedEvents = (kind?: string) =>
  getDb()
    .select()
    .from(contractEvents)
    .orderBy(sql`rowid`)
    .all()
    .filter((event) => kind === undefined || event.kind === kind)
    .map(({ detailJson, ...event }) => ({ ...event, detail: detailJson }));

/** A call and its result, which is a success unless the fields say otherwise. */
export function called(tool: string, result: Partial<AgentEventOf<'tool_result'>> = {}): AgentEvent[] {
  const { id = generateId() } = result;
  return [
    { type: 'tool_call', tool, input: {}, id },
    { type: 'tool_result', tool, output: {}, outcome: 'ok', durationMs: 0, id, ...result },
  ];
}
