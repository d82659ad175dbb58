import { z } from 'zod';
import { agents, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { grantPermissions, inheritedPermissions } from '../permissions/grantPermissions.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import {
  CITATION_POLICIES,
  OUTPUT_LENGTHS,
  PLAN_APPROVALS,
  RISK_TOLERANCES,
} from '../support/fieldValues.ts';
import { limits, optionalText, parseInput, requiredText, textOrEmpty, texts } from '../support/parseInput.ts';
import type { OutputOperation } from './outputKinds.ts';
import { randomAvatar } from './randomAvatar.ts';

const AgentPayload = z.object({ name: requiredText, role: textOrEmpty, description: textOrEmpty });

/** A setting that can't be read takes its usual value, but for limits; permissions are looked at on their own. */
const AgentConfigPayload = AgentPayload.extend({
  tools: limits.nullish().transform((tools) => tools ?? []),
  memory: texts,
  restrictions: limits.nullish().transform((restrictions) => restrictions ?? []),
  linkedGuidelines: texts,
  linkedContextFiles: texts,
  linkedMemoryItems: texts,
  linkedSkills: texts,
  riskTolerance: z.enum(RISK_TOLERANCES).catch('medium'),
  writingStyle: textOrEmpty,
  preferredModel: optionalText,
  planApproval: z.enum(PLAN_APPROVALS).catch('auto'),
  outputLength: z.enum(OUTPUT_LENGTHS).catch('standard'),
  citationPolicy: z.enum(CITATION_POLICIES).catch('when_available'),
});

function insertAgent(
  context: ToolExecutionContext,
  agent: { name: string } & Partial<typeof agents.$inferInsert>,
): string {
  const id = generateId();
  const { workspaceId } = context;
  getDb()
    .insert(agents)
    .values({ avatar: randomAvatar(), createdAt: timestamp(), ...agent, id, workspaceId })
    .run();
  return id;
}

export const outputAgentImpl: OutputOperation = (payload, context) => {
  const { data, error } = parseInput(AgentPayload, payload);
  if (error !== undefined) return { error };
  const id = insertAgent(context, { ...data, permissions: inheritedPermissions(context.task) });
  return announceEntity(context, { id, entityType: 'agent', name: data.name });
};

export const outputAgentConfigImpl: OutputOperation = (payload, context) => {
  const { data, error } = parseInput(AgentConfigPayload, payload);
  if (error !== undefined) return { error };
  const grant =
    payload.permissions == null
      ? { permissions: inheritedPermissions(context.task) }
      : grantPermissions(context.task, payload.permissions);
  if ('error' in grant) return grant;

  const planningSessionId = context.task.sessionId ?? null;
  const agent = { ...data, ...grant, createdBySessionId: planningSessionId };
  const id = insertAgent(context, agent);
  return announceEntity(context, { id, entityType: 'agent', name: data.name, planningSessionId });
};
