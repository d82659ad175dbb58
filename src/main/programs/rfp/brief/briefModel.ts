/** One page about the bids of a phase, or about one bid, for people who do not have Tavrin. */
import { getUserProfile } from '#main/knowledge/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { opportunityFit, RFP_BUCKETS, type RfpBucketId } from '#shared/rfp/index.ts';
import { listOpportunities } from '../opportunities/opportunityRows.ts';

/**
 * An opportunityId takes precedence over the bucket. With neither, the brief covers the bucket
 * 'new'.
 */
export interface BriefScope {
  opportunityId?: string | undefined;
  bucket?: RfpBucketId | undefined;
}

/**
 * Flattens a row and its free-form payload into what the brief shows. The row's own columns win
 * over the payload, and a stage such as 'in_review' becomes "In review".
 */
function entryOf(opportunity: ReturnType<typeof listOpportunities>[number]) {
  const { title, agency, url, stage, payload } = opportunity;
  // Needs exactly true, not just a truthy value. Partial evidence takes precedence below, so a
  // verified bid with partial evidence is still shown as partial.
  const confirmed = payload.verified === true ? 'confirmed' : null;
  return {
    title,
    agency,
    url,
    fit: opportunityFit(opportunity),
    fitKind: payload.relevancePolicyVersion === 'product-fit-v1' ? 'product' : 'overall',
    confidence: payload.evidenceStatus === 'partial' ? 'partial' : confirmed,
    deadline: opportunity.responseDeadline,
    value: opportunity.estimatedValue,
    stageLabel: stage.charAt(0).toUpperCase() + stage.slice(1).replaceAll('_', ' '),
    rationale: textOf(payload.rationale) ?? textOf(payload.summary),
    setAside: opportunity.setAside ?? textOf(payload.setAside),
    solicitationNumber: opportunity.solicitationNumber ?? textOf(payload.solicitationNumber),
  } as const;
}
export type BriefEntry = ReturnType<typeof entryOf>;

export interface BriefModel {
  preparedFor: string;
  generatedAt: Date;
  scopeLabel: string;
  /** The best fit first. */
  opportunities: BriefEntry[];
}

/** Undefined for an opportunity that the workspace does not have. */
export function buildBriefModel(
  workspaceId: string,
  { opportunityId, bucket: bucketId = 'new' }: BriefScope,
): BriefModel | undefined {
  const bucket = RFP_BUCKETS.find(({ id }) => id === bucketId);
  // With an id the stage is not looked at, so a single bid can be briefed in any phase. A missing
  // fit sorts as 0, and equal fits keep the order of the list.
  const opportunities = listOpportunities(workspaceId)
    .filter(({ id, stage }) => (opportunityId ? id === opportunityId : bucket?.stages.includes(stage)))
    .map(entryOf)
    .sort((a, b) => (b.fit ?? 0) - (a.fit ?? 0));
  // An id that matches nothing leaves the label undefined, which ends the build. An empty bucket
  // still has its title, so it gives a model with no opportunities, and callers must handle that
  // case themselves.
  const scopeLabel = opportunityId ? opportunities[0]?.title : bucket?.pageTitle;
  if (scopeLabel === undefined) return undefined;
  // Uses || and not ??, so that a company name of spaces, trimmed to nothing, also falls back.
  const preparedFor = getUserProfile(workspaceId)?.company?.trim() || 'your team';
  return { preparedFor, generatedAt: new Date(), scopeLabel, opportunities };
}
