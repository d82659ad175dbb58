/*
 * Builds the step that turns queried records into a document, and the text that tells a step to do
 * nothing when an upstream filter let no record through. The sending step puts the same text
 * before its own scope.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { CollectionInfo } from './collection.ts';
import { agentStep, CRITERIA, usingTool, wiredFrom, withPlannerIntent } from './stepParts.ts';

/** Empty without a filter that ends the run when it lets nothing through. */
export const buildSkipConditionPrefix = (upstreamId: string | undefined, collectionName: string): string =>
  upstreamId
    ? `SKIP CONDITION (Phase D.5 onEmpty:skip_downstream): If the upstream step "${upstreamId}" returned zero records (or query_records produced an empty list), do NOT call any tools and respond with the literal string "No new ${collectionName} this run." Only proceed with the rest of this scope when at least one record is present.\n\n`
    : '';

/**
 * `queryStepId` must name a step that gives its list as `records`; `bindDocument` adds that step
 * just before.
 */
export function buildArtifactStep(
  op: Pick<SemanticOperation, 'id' | 'goal' | 'toolArgs'>,
  queryStepId: string,
  { name }: CollectionInfo,
  outputShape: string,
  skipUpstreamId: string | undefined,
): PhysicalStep {
  const scope = `Summarize the ${name} from the records provided and produce a ${outputShape} document via output({kind:'artifact'}). Include all items from the records list. Cite source URLs for each item.`;
  // The skip condition stands before the scope and the planner's goal, so that it governs both.
  // The operation's `toolArgs` become fixed inputs only if it has some.
  return agentStep(op, 'draft', CRITERIA.artifact, {
    ...usingTool('output'),
    riskLevel: 'medium',
    ...(op.toolArgs && { staticInputs: op.toolArgs }),
    ...wiredFrom({ id: queryStepId, field: 'records' }, 'records'),
    // By this the staging checks know the step as a reader of the collection.
    outputKey: name,
    judgmentScope: buildSkipConditionPrefix(skipUpstreamId, name) + withPlannerIntent(scope, op.goal),
  });
}
