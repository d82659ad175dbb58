import { and, eq, sql } from 'drizzle-orm';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';

const log = createLogger('learned-defaults');

/** The number of sessions that must have chosen a value. */
const LEARNED_DEFAULT_THRESHOLD = 2;

export interface LearnedDefault {
  toolName: string;
  field: string;
  value: unknown;
  occurrences: number;
  lastAnsweredAt: string;
}

/** A session counts once for a tool's field, with its latest answer. */
function latestAnswers(mappings: unknown): Map<string, LearnedDefault> {
  const latest = new Map<string, LearnedDefault>();
  for (const { toolName, field, value, answeredAt } of Array.isArray(mappings)
    ? mappings.filter(isRecord)
    : []) {
    if (typeof toolName !== 'string' || typeof field !== 'string' || !toolName || !field) continue;
    const key = JSON.stringify([toolName, field]);
    const lastAnsweredAt = typeof answeredAt === 'string' ? answeredAt : '';
    const known = latest.get(key);
    if (known && !(known.lastAnsweredAt && lastAnsweredAt > known.lastAnsweredAt)) continue;
    latest.set(key, { toolName, field, value, occurrences: 1, lastAnsweredAt });
  }
  return latest;
}

function aggregateLearnedDefaults(mappingsOfSessions: readonly unknown[]): LearnedDefault[] {
  // Values are the keys of a map, so lists and records never count as the same.
  const tallies = new Map<string, Map<unknown, LearnedDefault>>();
  for (const [key, answer] of mappingsOfSessions.flatMap((mappings) => [...latestAnswers(mappings)])) {
    const byValue = tallies.get(key) ?? new Map<unknown, LearnedDefault>();
    tallies.set(key, byValue);
    const tally = byValue.get(answer.value);
    if (!tally) {
      byValue.set(answer.value, answer);
      continue;
    }
    tally.occurrences++;
    if (answer.lastAnsweredAt > tally.lastAnsweredAt) tally.lastAnsweredAt = answer.lastAnsweredAt;
  }
  return [...tallies.values()].flatMap((byValue) =>
    [...byValue.values()]
      .filter(({ occurrences }) => occurrences >= LEARNED_DEFAULT_THRESHOLD)
      .toSorted((a, b) => b.occurrences - a.occurrences || b.lastAnsweredAt.localeCompare(a.lastAnsweredAt))
      .slice(0, 1),
  );
}

/** For each field of a tool, what the owner has most often answered when a compile asked for it. */
export function findLearnedDefaults(workspaceId: string): LearnedDefault[] {
  const { semanticCompileResultJson: result } = authoringSessions;
  try {
    const rows = getDb()
      .select({ mappings: sql<string | null>`${result} -> '$.fieldMappings'` })
      .from(authoringSessions)
      .where(and(eq(authoringSessions.workspaceId, workspaceId), sql`json_valid(${result})`))
      .all();
    return aggregateLearnedDefaults(rows.map(({ mappings }): unknown => JSON.parse(mappings ?? '[]')));
  } catch (err) {
    log.warn({ err, workspaceId }, 'learned-defaults query failed (non-fatal)');
    return [];
  }
}
