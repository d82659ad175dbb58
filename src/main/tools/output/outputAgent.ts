/*
 * Turns a payload into a row of the agents table, in a plain form and a configured one. Both end
 * in the same insert but get their limits differently: the plain form takes those of the running
 * task as they are, while the configured form merges the payload's wishes into them and has the
 * merged result checked. For each form a refusing twin runs the same checks without writing, so it
 * can say beforehand what the creation would answer.
 */
import { z } from 'zod';
import { agents, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { grantRefusal, ownLimits, PermissionsSchema, type AgentLimits } from '../permissions/agentLimits.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import {
  CITATION_POLICIES,
  OUTPUT_LENGTHS,
  PLAN_APPROVALS,
  RISK_TOLERANCES,
} from '../support/fieldValues.ts';
import { limits, optionalText, orNull, requiredText, textOrEmpty, texts } from '../support/parseInput.ts';
import { readPayload, refuseUnfit, type OutputOperation } from './outputKinds.ts';
import { randomAvatar } from './randomAvatar.ts';

const AgentPayload = z.object({ name: requiredText, role: textOrEmpty, description: textOrEmpty });

/**
 * A null list becomes an empty one, so readAgentConfig can take its length and spread it without a
 * null check.
 */
const limitsOrNone = orNull(limits).transform((list) => list ?? []);

/** A setting that can't be read takes its usual value, but for limits. */
export const AgentConfigPayload = AgentPayload.extend({
  permissions: orNull(PermissionsSchema),
  tools: limitsOrNone.describe('Names of tools that you have found here'),
  memory: texts.describe('What it must always remember'),
  restrictions: limitsOrNone.describe('What it must never do'),
  linkedGuidelines: texts.describe('Ids, as in the next three'),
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
  // The order of the spread matters: avatar and creation time are defaults that the agent's fields
  // may replace, while id and workspace come last so that nothing in those fields can replace
  // them.
  getDb()
    .insert(agents)
    .values({ avatar: randomAvatar(), createdAt: timestamp(), ...agent, id, workspaceId })
    .run();
  return id;
}

export const refuseAgent = refuseUnfit(AgentPayload);

export const outputAgentImpl: OutputOperation = (payload, context) => {
  const { data, error } = readPayload(AgentPayload, payload);
  if (error !== undefined) return { error };
  const id = insertAgent(context, { ...data, ...ownLimits(context.task) });
  return announceEntity(context, { id, entityType: 'agent', name: data.name });
};

function readAgentConfig(payload: ToolInput, context: ToolExecutionContext) {
  const { data, error } = readPayload(AgentConfigPayload, payload);
  if (error !== undefined) return { refusal: { error } };
  // What is not said is as with its creator, and so is what can't be said here.
  const own = ownLimits(context.task);
  // An empty tools list means that nothing was said, so the creator's tools are taken.
  // Restrictions only add up: a creator with [a] and a payload with [a, b] give [a, b]. The
  // payload's plan approval counts only while the creator's own is "auto"; any other value is
  // passed on unchanged.
  const granted: AgentLimits = {
    ...own,
    permissions: data.permissions ?? own.permissions,
    tools: data.tools.length > 0 ? data.tools : own.tools,
    restrictions: [...new Set([...own.restrictions, ...data.restrictions])],
    planApproval: own.planApproval === 'auto' ? data.planApproval : own.planApproval,
  };
  const refusal = grantRefusal(context.task, granted);
  return refusal ? { refusal: { error: refusal } } : { data, granted };
}

export const refuseAgentConfig: OutputOperation = (payload, context) =>
  readAgentConfig(payload, context).refusal;

export const outputAgentConfigImpl: OutputOperation = (payload, context) => {
  const { data, granted, refusal } = readAgentConfig(payload, context);
  if (refusal) return refusal;
  const planningSessionId = context.task.sessionId ?? null;
  // The granted limits must follow the data, or the payload's raw values, such as null
  // permissions, would overwrite the merged ones.
  const agent = { ...data, ...granted, createdBySessionId: planningSessionId };
  const id = insertAgent(context, agent);
  return announceEntity(context, { id, entityType: 'agent', name: data.name, planningSessionId });
};
