import { and, eq } from 'drizzle-orm';
import { turnKnowledge, type RelevantItem } from '#main/contracts/turnKnowledge.ts';
import { isProvided } from '#main/contracts/service.ts';
import { getDb, skills } from '#main/db/index.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import { matchNames } from './nameMatcher.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';

export type TurnSkill = Chosen<{
  id: string;
  name: string;
  description: string;
  linkedResources: { type: 'context_file' | 'artifact'; id: string }[] | null;
}>;

/** Without a search over the knowledge base, skills are found by their names. */
export function chooseSkills(request: PromptRequest, relevant: readonly RelevantItem[]): TurnSkill[] {
  const { agent, task, query, mayUse } = request;
  const { id, name, description, linkedResources, activationMode, workspaceId, active, status } = skills;
  const rows = getDb()
    .select({ id, name, description, linkedResources, activationMode })
    .from(skills)
    .where(and(eq(workspaceId, task.workspaceId), eq(active, true), eq(status, 'active')))
    .orderBy(name)
    .all();
  return choose(rows, {
    isAlways: (skill) => skill.activationMode === 'always',
    linked: agent?.linkedSkills ?? [],
    mentioned: idsOfType(request, 'skill'),
    relevant: isProvided(turnKnowledge) ? scoresOf(relevant) : matchNames(query, rows),
  }).filter((skill) => mayUse('skill', skill));
}
