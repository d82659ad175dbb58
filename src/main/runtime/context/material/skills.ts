/*
 * Chooses the skills of a turn from the active ones in the workspace, each with its reason, and
 * keeps those the request may use.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, skills } from '#main/db/index.ts';
import type { Found } from '#main/knowledge/index.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';

export type TurnSkill = Chosen<{
  id: string;
  name: string;
  description: string;
  linkedResources: { type: 'context_file' | 'artifact'; id: string }[] | null;
}>;

export function chooseSkills(request: PromptRequest, relevant: readonly Found[]): TurnSkill[] {
  const { agent, task, mayUse } = request;
  const { id, name, description, linkedResources, activationMode, workspaceId, active, status } = skills;
  const rows = getDb()
    .select({ id, name, description, linkedResources, activationMode })
    .from(skills)
    .where(and(eq(workspaceId, task.workspaceId), eq(active, true), eq(status, 'active')))
    .orderBy(name)
    .all();
  // The rows arrive sorted by name, and the stable sort in choose keeps that order among skills
  // with the same reason and score; a higher score goes first within a reason.
  return choose(rows, {
    isAlways: (skill) => skill.activationMode === 'always',
    linked: agent?.linkedSkills ?? [],
    mentioned: idsOfType(request, 'skill'),
    relevant: scoresOf(relevant),
  }).filter((skill) => mayUse('skill', skill));
}
