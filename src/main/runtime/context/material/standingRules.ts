import { and, eq } from 'drizzle-orm';
import { getDb, guidelines } from '#main/db/index.ts';
import { nameMatcher } from './nameMatcher.ts';
import type { PromptRequest } from './PromptRequest.ts';

export interface StandingRule {
  name: string;
  rule: string;
}

/** The rules that hold for this turn: always, for this agent or playbook, or because its message is about them. */
export function chooseStandingRules({ task, query }: PromptRequest): StandingRule[] {
  const { agentId, playbookId, workspaceId } = task;
  const score = nameMatcher(query);
  return getDb()
    .select()
    .from(guidelines)
    .where(and(eq(guidelines.workspaceId, workspaceId), eq(guidelines.active, true)))
    .orderBy(guidelines.createdAt)
    .all()
    .filter(({ appliesTo, activationMode, name }) => {
      if (appliesTo.length > 0) {
        return appliesTo.includes(agentId) || (!!playbookId && appliesTo.includes(playbookId));
      }
      return activationMode === 'always' || score(name) !== undefined;
    });
}
