/*
 * Finds where the workspace's standing work already says what a remembered fact says. The texts of
 * workflows, guidelines, skills and agents are read into pairs of a label and a text, each text is
 * compared with all the facts, and the labels are collected under the id of the fact that is
 * repeated. A label holds the kind and the quoted name, so it can be shown to the owner as it is.
 */
import { and, eq, ne } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb, guidelines, knowledgeDocs, playbooks, skills } from '#main/db/index.ts';
import { factsRepeatedIn } from '#main/knowledge/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { wordsOf } from '../../library/playbooks/wordings.ts';
import type { TurnMemory } from './memories.ts';
import { storedText } from './storedText.ts';

interface StandingText {
  /** As the owner finds it. */
  name: string;
  text: string;
}

const named = (kind: string, name: string, text: string): StandingText => ({
  name: `${kind} "${oneLine(name)}"`,
  text,
});

/** What goes on saying what the owner once said, until somebody changes it. */
function standingTexts(workspace: string): StandingText[] {
  // Each source has its own sign for what still holds: workflows count until they are archived,
  // guidelines and skills while they are active, guideline documents unless their mode is 'never',
  // and agents without a condition.
  const db = getDb();
  const { name, description, instructions, steps, status } = playbooks;
  const { title, content, folder, activationMode } = knowledgeDocs;
  return [
    ...db
      .select({ name, description, instructions, steps })
      .from(playbooks)
      .where(and(eq(playbooks.workspaceId, workspace), ne(status, 'archived')))
      .all()
      .map((workflow) => named('workflow', workflow.name, wordsOf(workflow))),
    ...db
      .select({ name: guidelines.name, rule: guidelines.rule })
      .from(guidelines)
      .where(and(eq(guidelines.workspaceId, workspace), eq(guidelines.active, true)))
      .all()
      .map((guideline) => named('guideline', guideline.name, guideline.rule)),
    ...db
      .select({ title, content })
      .from(knowledgeDocs)
      .where(
        and(
          eq(knowledgeDocs.workspaceId, workspace),
          eq(folder, KNOWLEDGE_FOLDERS.guidelines),
          ne(activationMode, 'never'),
        ),
      )
      .all()
      .map((guideline) => named('guideline', guideline.title, storedText(guideline.content))),
    ...db
      .select({ name: skills.name, instructions: skills.instructions })
      .from(skills)
      .where(and(eq(skills.workspaceId, workspace), eq(skills.active, true)))
      .all()
      .map((skill) => named('skill', skill.name, storedText(skill.instructions))),
    ...db
      .select({ name: agents.name, description: agents.description, memory: agents.memory })
      .from(agents)
      .where(eq(agents.workspaceId, workspace))
      .all()
      .map((agent) => named('agent', agent.name, [agent.description, ...agent.memory].join('\n'))),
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
  // Leaving here also spares the reading of all the standing texts, which are loaded anew on each
  // call that gets past this line.
  if (facts.length === 0 || type !== 'chat' || mode === 'chat' || roomScope || incognito) return found;
  for (const { name, text } of standingTexts(workspaceId)) {
    // One fact can gather several labels, in the order of the texts: a fact repeated in a workflow
    // and in an agent ends up with ['workflow "Invoices"', 'agent "Sales"']. A fact that nothing
    // repeats has no entry in the map.
    for (const { id } of factsRepeatedIn(text, facts)) found.set(id, [...(found.get(id) ?? []), name]);
  }
  return found;
}
