import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  excessOver,
  grantRefusal,
  hasLimitsOfItsOwn,
  isLimited,
  ownLimits,
  PermissionsSchema,
} from '../permissions/agentLimits.ts';
import { defineTool } from '../registry/defineTool.ts';
import { announceEntity } from '../support/emitTraced.ts';
import {
  AGENT_STATUSES,
  CITATION_POLICIES,
  OUTPUT_LENGTHS,
  RISK_TOLERANCES,
} from '../support/fieldValues.ts';
import { limits, oneOf, requiredText } from '../support/parseInput.ts';

const log = createLogger('workspace-tools');

const AgentChanges = z.object({
  id: requiredText,
  name: requiredText.optional(),
  role: z.string().optional(),
  description: z.string().optional(),
  writingStyle: z.string().optional(),
  riskTolerance: oneOf(RISK_TOLERANCES).optional(),
  outputLength: oneOf(OUTPUT_LENGTHS).optional(),
  citationPolicy: oneOf(CITATION_POLICIES).optional(),
  status: oneOf(AGENT_STATUSES).optional(),
  restrictions: limits.optional(),
  tools: limits.optional(),
  permissions: PermissionsSchema.optional(),
  preferredModel: z.string().trim().optional().describe('Empty: no preference'),
});

export const updateAgent = defineTool({
  name: 'update_agent',
  description:
    'Change the settings of an agent. Give only the fields that change; a list replaces the whole list.',
  input: AgentChanges,
  sideEffects: 'internal_write',
  riskLevel: 'medium',
  reliability: 'idempotent_write',
  permissionCategory: 'write_artifacts',
  mockResponse: { id: 'agent-mock', entityType: 'agent', name: 'Sample agent', updated: ['role'] },
  run({ id, ...given }, context) {
    const isAgent = and(eq(agents.id, id), eq(agents.workspaceId, context.workspaceId));
    const readAgent = () => getDb().select().from(agents).where(isAgent).get();
    const agent = readAgent();
    if (!agent) return { error: `Agent not found: ${id}` };

    const refusal = changeRefusal(context.task, agent, { ...agent, ...given });
    if (refusal) return { error: refusal };
    const { preferredModel } = given;
    const changes = {
      ...given,
      ...(preferredModel !== undefined && { preferredModel: preferredModel || null }),
    };
    const updated = Object.keys(changes);
    if (updated.length === 0) {
      return { error: 'No fields to update. Provide at least one field besides id.' };
    }
    getDb().update(agents).set(changes).where(isAgent).run();
    log.info({ agentId: id, updated }, 'Agent updated via tool');
    return announceEntity(context, { id, entityType: 'agent', name: readAgent()?.name ?? '', updated });
  },
});

type Agent = typeof agents.$inferSelect;

/** What an agent is told of itself, and so steers all that it does. */
const SELF_DESCRIPTION = ['name', 'role', 'description', 'writingStyle'] as const;

/** Holding an agent back is always allowed. One that gets more, or is put back to work, must not outgrow the giver. */
function changeRefusal(task: AgentTask, old: Agent, changed: Agent): string | undefined {
  const isWidened = excessOver(changed, old) !== '';
  if (isWidened && old.id === task.agentId) {
    return 'You cannot lift limits of your own. The owner changes them in your settings.';
  }
  // Restrictions are free text: nothing can tell whether one of them stands for a limit of the giver's.
  if (old.restrictions.some((rule) => !changed.restrictions.includes(rule)) && isLimited(task)) {
    return 'You work within limits yourself, so you cannot lift a restriction of another agent. Only the owner can.';
  }
  const isRewritten = SELF_DESCRIPTION.some((field) => changed[field] !== old[field]);
  const excess = isRewritten && old.id !== task.agentId && excessOver(old, ownLimits(task));
  if (excess)
    return `You cannot rewrite an agent that has what you lack yourself: ${excess}. Only the owner can.`;
  const isWoken = old.status !== 'active' && changed.status === 'active';
  if (!isWidened && !isWoken) return undefined;
  if (hasLimitsOfItsOwn(task))
    return 'This work has limits, so it cannot give an agent more. Only the owner can.';
  return grantRefusal(task, changed);
}
