/*
 * Chooses the memories of a turn in two steps that must run in this order: first the facts, given
 * whatever the search finds, then the linked and matching memories, which need the facts so as not
 * to repeat them.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import { factsFor, isMemoryOn, memoryText, type RelevantKnowledge } from '#main/knowledge/index.ts';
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

export function chooseFacts({ agent, task, query, before, mayUse }: PromptRequest): TurnMemory[] {
  const linked = agent?.linkedMemoryItems ?? [];
  return factsFor(task.workspaceId, {
    matter: query,
    before,
    most: MOST_FACTS,
    isPrivate: task.private,
    // Memories that the agent links are kept out of the facts, because chooseMemories brings them
    // in as 'linked'.
    mayUse: ({ id: factId }) => !linked.includes(factId) && mayUse('memory', { id: factId, why: 'always' }),
  }).map((row): TurnMemory => ({ ...row, why: 'always' }));
}

export function chooseMemories(
  { agent, task, mayUse }: PromptRequest,
  relevant: RelevantKnowledge['memories'],
  facts: readonly TurnMemory[],
): TurnMemory[] {
  const { id, workspaceId } = memoryItems;
  const linked = agent?.linkedMemoryItems ?? [];
  const told = new Set(facts.map(memoryText));
  // Compared by text and not by id, so a found memory that says word for word what a fact says is
  // dropped too.
  const scores = scoresOf(relevant.filter(({ content }) => !told.has(content)));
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
  // Scores also order the linked ones: linked A without a score, linked B with 0.4 and found C
  // with 0.9 come out as B, A, C.
  return choose(others, { linked, relevant: scores }).filter((row) => mayUse('memory', row));
}
