import { and, eq, ne } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb, guidelines, playbooks, skills } from '#main/db/index.ts';
import { factsRepeatedIn } from '#main/knowledge/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { TurnMemory } from './memories.ts';
import { storedText } from './storedText.ts';

interface StandingText {
  /** As the owner finds it. */
  name: string;
  text: string;
}

/** What goes on saying what the owner once said, until somebody changes it. */
function standingTexts(workspaceId: string): StandingText[] {
  const db = getDb();
  const workflows = db
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), ne(playbooks.status, 'archived')))
    .all();
  const rules = db
    .select()
    .from(guidelines)
    .where(and(eq(guidelines.workspaceId, workspaceId), eq(guidelines.active, true)))
    .all();
  const howTos = db
    .select()
    .from(skills)
    .where(and(eq(skills.workspaceId, workspaceId), eq(skills.active, true)))
    .all();
  const team = db.select().from(agents).where(eq(agents.workspaceId, workspaceId)).all();
  return [
    ...workflows.map(({ name, description, instructions, steps }) => ({
      name: `workflow "${oneLine(name)}"`,
      text: [description, instructions, JSON.stringify(steps)].join('\n'),
    })),
    ...rules.map(({ name, rule }) => ({ name: `guideline "${oneLine(name)}"`, text: rule })),
    ...howTos.map(({ name, instructions }) => ({
      name: `skill "${oneLine(name)}"`,
      text: storedText(instructions),
    })),
    ...team.map(({ name, description, memory }) => ({
      name: `agent "${oneLine(name)}"`,
      text: [description, ...memory].join('\n'),
    })),
  ];
}

/**
 * By the ids of the facts, the standing work that says the same in its own words. Only for a chat about the whole
 * business: there the owner changes them, and can be asked about the rest.
 */
export function workRepeating(
  { type, mode, roomScope, incognito, workspaceId }: AgentTask,
  facts: readonly TurnMemory[],
): Map<string, string[]> {
  const found = new Map<string, string[]>();
  if (facts.length === 0 || type !== 'chat' || mode === 'chat' || roomScope || incognito) return found;
  for (const { name, text } of standingTexts(workspaceId)) {
    for (const { id } of factsRepeatedIn(text, facts)) found.set(id, [...(found.get(id) ?? []), name]);
  }
  return found;
}
