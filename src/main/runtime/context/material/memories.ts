import { and, eq, inArray } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import { factsFor, isMemoryOn, type RelevantKnowledge } from '#main/knowledge/index.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import type { PromptRequest } from './PromptRequest.ts';

export type TurnMemory = Chosen<typeof memoryItems.$inferSelect>;

const MOST_FACTS = 20;

export interface TurnMemories {
  /** What the owner has told and what holds for all work, newest first. Only what no stranger can have put there. */
  facts: TurnMemory[];
  /** What the agent links, then what matches. */
  memories: TurnMemory[];
}

export function chooseMemories(
  { agent, task, query, mayUse }: PromptRequest,
  relevant: RelevantKnowledge['memories'],
): TurnMemories {
  const { id, workspaceId } = memoryItems;
  const linked = agent?.linkedMemoryItems ?? [];
  const facts = factsFor(task.workspaceId, {
    matter: query,
    most: MOST_FACTS,
    isPrivate: task.private,
    mayUse: ({ id: factId }) => !linked.includes(factId) && mayUse('memory', { id: factId, why: 'always' }),
  }).map((row): TurnMemory => ({ ...row, why: 'always' }));
  const scores = scoresOf(relevant.filter((found) => !facts.some((fact) => fact.id === found.id)));
  const others = getDb()
    .select()
    .from(memoryItems)
    .where(
      and(
        eq(workspaceId, task.workspaceId),
        isMemoryOn(task.private),
        inArray(id, [...linked, ...scores.keys()]),
      ),
    )
    .all();
  return {
    facts,
    memories: choose(others, { linked, relevant: scores }).filter((row) => mayUse('memory', row)),
  };
}
