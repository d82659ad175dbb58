import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { CollectionInfo } from './collection.ts';
import { CONFIGURED_RECIPIENT, needsApproval } from './delivery.ts';
import {
  agentStep,
  CRITERIA,
  usingTool,
  wiredFrom,
  withoutDeliveryVerbs,
  withPlannerIntent,
} from './stepParts.ts';

/** Empty without a filter that ends the run when it lets nothing through. */
const buildSkipConditionPrefix = (upstreamId: string | undefined, collectionName: string): string =>
  upstreamId
    ? `SKIP CONDITION (Phase D.5 onEmpty:skip_downstream): If the upstream step "${upstreamId}" returned zero records (or query_records produced an empty list), do NOT call any tools and respond with the literal string "No new ${collectionName} this run." Only proceed with the rest of this scope when at least one record is present.\n\n`
    : '';

export function buildArtifactStep(
  op: Pick<SemanticOperation, 'id' | 'goal'>,
  queryStepId: string,
  { name }: CollectionInfo,
  outputShape: string,
  skipUpstreamId: string | undefined,
): PhysicalStep {
  const scope = `Summarize the ${name} from the records provided and produce a ${outputShape} document via output({kind:'artifact'}). Include all items from the records list. Cite source URLs for each item.`;
  return agentStep(op, 'draft', CRITERIA.artifact, {
    ...usingTool('output'),
    riskLevel: 'medium',
    ...wiredFrom({ id: queryStepId, field: 'records' }, 'records'),
    // By this the staging checks know the step as a reader of the collection.
    outputKey: name,
    judgmentScope: buildSkipConditionPrefix(skipUpstreamId, name) + withPlannerIntent(scope, op.goal),
  });
}

interface Delivery {
  artifactStepId: string | undefined;
  toolName: string | undefined;
  skipUpstreamId: string | undefined;
  selfAddresses: readonly string[];
}

export function buildDeliveryStep(
  { id, goal }: SemanticOperation,
  { output: { shape, destination } }: AuthoringRequirements,
  { name }: CollectionInfo,
  { artifactStepId, toolName, skipUpstreamId, selfAddresses }: Delivery,
): PhysicalStep {
  const to = destination.target ?? '';
  const what = `the ${shape} to "${to || CONFIGURED_RECIPIENT}" using an appropriate delivery tool (e.g. an email or Slack MCP tool).`;
  const scope = artifactStepId
    ? `Send ${what} The artifactId input contains the document reference.`
    : `Compose and route ${what} Use the content produced by the previous step.`;
  return agentStep({ id, goal: toolName ? goal : withoutDeliveryVerbs(goal) }, 'send', CRITERIA.sent, {
    ...usingTool(toolName),
    riskLevel: 'medium',
    approvalRequired: needsApproval(to, selfAddresses),
    staticInputs: { to },
    ...wiredFrom(artifactStepId ? { id: artifactStepId, field: 'id' } : undefined, 'artifactId'),
    // The owner's words may name a delivery that a step without a tool cannot make.
    judgmentScope:
      buildSkipConditionPrefix(skipUpstreamId, name) + (toolName ? withPlannerIntent(scope, goal) : scope),
  });
}
