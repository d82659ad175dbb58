import { and, desc, eq, inArray, ne, or } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import type { RelevantKnowledge } from '#main/knowledge/index.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import type { PromptRequest } from './PromptRequest.ts';

export type TurnMemory = Chosen<typeof memoryItems.$inferSelect>;

const MOST_PREFERENCES = 20;

/** What is remembered for this turn: the owner's preferences, what the agent links, what matches. */
export function chooseMemories(
  { agent, task, mayUse }: PromptRequest,
  { memories }: RelevantKnowledge,
): TurnMemory[] {
  const linked = agent?.linkedMemoryItems ?? [];
  const relevant = scoresOf(memories);
  const rows = getDb()
    .select()
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, task.workspaceId),
        eq(memoryItems.enabled, true),
        // Patterns are notes of the program to itself.
        ne(memoryItems.type, 'pattern'),
        or(eq(memoryItems.type, 'preference'), inArray(memoryItems.id, [...linked, ...relevant.keys()])),
      ),
    )
    .orderBy(desc(memoryItems.createdAt))
    .all();
  const preferences = new Set(
    rows
      .filter(({ type }) => type === 'preference')
      .slice(0, MOST_PREFERENCES)
      .map(({ id }) => id),
  );
  return choose(rows, {
    isAlways: ({ id }) => preferences.has(id) && !linked.includes(id),
    linked,
    relevant,
  }).filter((row) => mayUse('memory', row));
}
