/** Proposals that the RFP room asks for: their start, their document, and the lists of its wall. */
import { and, desc, eq, inArray, isNotNull, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  artifacts,
  getDb,
  knowledgeClaims,
  knowledgeEntities,
  rfpOpportunities as opportunities,
  rfpRequirements,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { getArtifact } from '#main/documents/index.ts';
import { buildChannelKnowledgeSnapshot, snapshotOf } from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  captureRoomExecutionSelection,
  recordRoomRequest,
  runInput,
  stableId,
} from '#main/rooms/requests/index.ts';
import { getRoomSession, roomRowById } from '#main/rooms/definitions/index.ts';
import { listMaterials } from '#main/rooms/workspace/index.ts';
import { publishRoomArtifact } from '#main/rooms/artifacts/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { presentRfpOpportunity, rfpBucketOf } from '#shared/rfp/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { requireOpportunity } from '../opportunities/opportunityRows.ts';
import { linkProposalArtifact, setBidDecision } from '../opportunities/stageMoves.ts';
import { admitRfpProposalRun, admittedRun, type AdmittedProposal } from './admission.ts';
import { MAX_REQUEST_REQUIREMENTS, MAX_TEMPLATE_CHARS, withOrder, type ProposalRequest } from './request.ts';
import { companyMaterialOf } from './sources/companyMaterial.ts';
import type { ProposalPackage } from './stageResults.ts';

/**
 * This caps the runs read, not the opportunities listed: the limit applies before the grouping, so
 * five drafts of one opportunity take five of the 300 places.
 */
const MAX_TASK_RUNS = 300;
/**
 * Cuts only the proposal's own title. The suffix of 25 characters comes after the cut, so a
 * published title can reach 195.
 */
const MAX_TITLE_CHARS = 170;

/**
 * Builds a fresh SQL fragment at each call, so that the select, the join and the filters all read
 * the opportunity from the same path of the run's input.
 */
const opportunityOfRun = () => sql<string>`${runInput('rfpProposalOpportunityId')}`;

/** What the room knows about the subject, again without the bid preferences. Its receipt tells of a failure. */
export function proposalKnowledge(workspaceId: string, agentId: string, query: string) {
  const found = buildChannelKnowledgeSnapshot({ workspaceId, programId: RFP_PROGRAM_ID, agentId }, query);
  // The failed snapshot goes back untouched, so the caller can tell "could not be read" from
  // "nothing known" and stop.
  if (found.receipt.status === 'error') return found;
  // The left join keeps a policy entity that has no claims: its row carries a null claim id, which
  // matches no evidence, while the entity id still does.
  const policies = getDb()
    .select({ entityId: knowledgeEntities.id, claimId: knowledgeClaims.id })
    .from(knowledgeEntities)
    .leftJoin(knowledgeClaims, eq(knowledgeClaims.subjectEntityId, knowledgeEntities.id))
    .where(and(eq(knowledgeEntities.workspaceId, workspaceId), eq(knowledgeEntities.type, 'bid_policy')))
    .all();
  // Evidence may be an entity or a claim about it, so an item is dropped when its id equals either
  // one.
  const items = found.evidence.filter(
    ({ id }) => !policies.some(({ entityId, claimId }) => id === entityId || id === claimId),
  );
  // A new snapshot is made so that its receipt fits what remains. If the search found two items
  // and both were policies, the status becomes "empty" and not "ok".
  return snapshotOf(items, items.length > 0 ? 'ok' : 'empty');
}

/** The newest of the room's files that is called a template. */
function templateOf(workspaceId: string): string {
  // The match ignores case and may fall anywhere in the name, and the last match in the list wins.
  // With no such file, or one whose artifact is not found, the template is an empty string.
  const kept = listMaterials(workspaceId, RFP_PROGRAM_ID).findLast(({ name }) => /template/i.test(name));
  const document = kept && getArtifact(kept.artifactId);
  return document ? markdownOf(document.content, document.contentFormat).slice(0, MAX_TEMPLATE_CHARS) : '';
}

/**
 * Mandatory requirements sort first, so the limit cuts optional ones before it touches a mandatory
 * one. Within each group the stored order holds.
 */
export const requirementsOf = (opportunityId: string) =>
  getDb()
    .select({ text: rfpRequirements.text, mandatory: rfpRequirements.mandatory })
    .from(rfpRequirements)
    .where(eq(rfpRequirements.opportunityId, opportunityId))
    .orderBy(desc(rfpRequirements.mandatory), rfpRequirements.orderIdx)
    .limit(MAX_REQUEST_REQUIREMENTS)
    .all();

/**
 * Looks by room, opportunity and status, not by request id. That is how a second start with
 * another clientRequestId still finds the draft that is being made.
 */
const draftUnderWay = (roomId: string, opportunityId: string) =>
  getDb()
    .select({ runId: runs.id, status: runs.status })
    .from(runs)
    .where(
      and(
        eq(runs.roomId, roomId),
        inArray(runs.status, [...IN_PROGRESS_RUN_STATUSES]),
        eq(opportunityOfRun(), opportunityId),
      ),
    )
    .get();

/** The same start again, or another while a draft of the opportunity is under way, answers that run. */
export async function startRfpProposalDraft(input: {
  workspaceId: string;
  opportunityId: string;
  /**
   * Goes into the derived request id. A caller that repeats a start must send the same value again
   * to be answered with the same run once that run has ended.
   */
  clientRequestId: string;
  parentRunId?: string;
  /** In the owner's words. What it states of the company holds for this draft. */
  order?: string | undefined;
}): Promise<AdmittedProposal> {
  const { workspaceId, opportunityId, clientRequestId, parentRunId, order } = input;
  const { title, url } = presentRfpOpportunity(requireOpportunity(opportunityId, workspaceId));
  const { roomId, agentId } = getRoomSession(workspaceId, RFP_PROGRAM_ID);
  // Hashing a JSON array keeps the borders between the parts: "a" with "bc" cannot give the same
  // text as "ab" with "c". The room and the opportunity are in it, so one client id can serve
  // several opportunities.
  const requestId = stableId(JSON.stringify(['rfp-proposal', roomId, opportunityId, clientRequestId]));
  const key = { workspaceId, requestId, opportunityId };
  // Before the request is built: the company's facts may have changed since the first start.
  const earlier = admittedRun(key, 'room') ?? draftUnderWay(roomId, opportunityId);
  if (earlier) return { runId: earlier.runId, status: earlier.status, deduplicated: true };

  const requirements = requirementsOf(opportunityId);
  // The search for knowledge uses the demands as well as the title, because a title alone may say
  // little of what the company has to show.
  const query = [title, ...requirements.map(({ text }) => text)].join('\n');
  const knowledgeSnapshot = proposalKnowledge(workspaceId, agentId, query);
  if (knowledgeSnapshot.receipt.status === 'error')
    throw new ServiceError(
      'PRECONDITION_FAILED',
      "Your company's knowledge could not be read, so no draft was started. Try again.",
    );
  const kind = 'finite_preparation';
  // Taken before admission, so if this throws, no run has been admitted yet. It is written to the
  // run below.
  const runtimeSnapshot = captureRoomExecutionSelection({
    workspaceId,
    programId: RFP_PROGRAM_ID,
    agentId,
    modelOverride: null,
    taskClass: kind,
  });
  // Execution is deferred because the run still lacks its runtime snapshot and its room request.
  // Both are written below, and startRun comes after them.
  const admitted = await admitRfpProposalRun(
    {
      ...key,
      agentId,
      origin: { kind: 'room', roomId, requestId },
      // The title is a stranger's text, and stays out of what the models take for the owner's word.
      instruction: ['Draft a complete proposal in answer to this solicitation.', order]
        .filter(Boolean)
        .join('\n\n'),
      solicitation: { title, url, inlineText: null },
      requirements,
      companyMaterial: withOrder(companyMaterialOf(workspaceId, order), order),
      template: templateOf(workspaceId),
      knowledgeSnapshot,
    },
    { roomId, parentRunId, deferExecution: true },
  );
  const { runId } = admitted;
  // Must come before startRun, or the run could begin without the selection that was captured for
  // it.
  getDb().update(runs).set({ runtimeSnapshot }).where(eq(runs.id, runId)).run();
  // The derived id serves as both the record's id and its client id, and it is also the one in the
  // run's origin, so request and run point to each other.
  recordRoomRequest({
    id: requestId,
    roomId,
    workspaceId,
    clientRequestId: requestId,
    kind,
    objective: `Draft a proposal for ${title}`,
    runId,
  });
  // Whoever has a draft made has decided to bid: it must not wait among the new ones for "Pursue or pass".
  if (rfpBucketOf(requireOpportunity(opportunityId).stage) === 'new')
    setBidDecision(opportunityId, 'bid', { origin: 'room' });
  // Last on purpose: by now the run has its snapshot, the request is recorded and the opportunity
  // has left the "new" bucket.
  executionEngine.startRun(runId);
  return admitted;
}

/** Null for a request that came by mail. */
export function projectRoomProposalPackage(input: {
  request: ProposalRequest;
  runId: string;
  package: ProposalPackage;
}) {
  // The field is renamed because "package" is a reserved word in strict mode and cannot name a
  // variable.
  const { request, runId, package: proposal } = input;
  const { origin, workspaceId, opportunityId } = request;
  if (origin.kind !== 'room') return null;
  const room = roomRowById(workspaceId, origin.roomId);
  if (!room) throw new Error('The RFP room was removed. Open it again and start a new draft.');
  const { feedItemId } = requireOpportunity(opportunityId, workspaceId);
  const { roomId, requestId } = origin;
  const requester = { kind: 'local_user', accountId: null };
  // Publishing and linking share one transaction, so a failed link does not leave a published
  // draft that its opportunity knows nothing of.
  return getDb().transaction(() => {
    const { artifactId } = publishRoomArtifact({
      workspaceId,
      runId,
      scope: { roomId, requestId, programId: RFP_PROGRAM_ID, sessionId: room.sessionId, requester },
      value: {
        title: `${proposal.title.slice(0, MAX_TITLE_CHARS)} — Draft for human review`,
        body: proposal.markdown,
        publicationKey: 'rfp-proposal-draft',
        sources: feedItemId ? [{ kind: 'record', id: feedItemId }] : [],
      },
    });
    linkProposalArtifact(opportunityId, artifactId, { origin: 'room' });
    return { artifactId };
  });
}

/** Lists only the newest draft of each opportunity. */
export function listRfpProposalDraftTasks(workspaceId: string) {
  // The artifact comes from the opportunity, not from the run, so a new draft under way shows the
  // document linked before it. The left join keeps runs whose opportunity is gone, with a null
  // artifact. The plus sign before the workspace column stops SQLite from choosing an index on
  // that column.
  const found = getDb()
    .select({
      opportunityId: opportunityOfRun(),
      runId: runs.id,
      status: runs.status,
      startedAt: runs.startTime,
      finishedAt: runs.endTime,
      artifactId: opportunities.proposalArtifactId,
    })
    .from(runs)
    .leftJoin(
      opportunities,
      and(eq(opportunities.id, opportunityOfRun()), eq(opportunities.workspaceId, workspaceId)),
    )
    // Through the small index of the proposal runs.
    .where(
      and(
        sql`${runInput('proposalRequest.requestId')} > ''`,
        sql`+${runs.workspaceId} = ${workspaceId}`,
        isNotNull(opportunityOfRun()),
      ),
    )
    .orderBy(desc(runs.startTime))
    .limit(MAX_TASK_RUNS)
    .all();
  // Map.groupBy keeps the order of the rows, which is newest start first, so the first of each
  // group is its newest run. Runs A3, B2, A1 give A3 and B2.
  return [...Map.groupBy(found, ({ opportunityId }) => opportunityId).values()].flatMap((tasks) =>
    tasks.slice(0, 1),
  );
}

/**
 * The inner join leaves out opportunities without a linked proposal that still exists. Equal
 * modification times fall back to the creation time.
 */
export function listRfpProposals(workspaceId: string) {
  const { agency, stage, matchScore, groundedFit, responseDeadline } = opportunities;
  return getDb()
    .select({
      artifactId: artifacts.id,
      artifactName: artifacts.name,
      artifactModifiedAt: artifacts.contentModifiedAt,
      artifactCreatedAt: artifacts.createdAt,
      opportunityId: opportunities.id,
      opportunityTitle: opportunities.title,
      agency,
      stage,
      matchScore,
      groundedFit,
      responseDeadline,
    })
    .from(opportunities)
    .innerJoin(artifacts, eq(artifacts.id, opportunities.proposalArtifactId))
    .where(eq(opportunities.workspaceId, workspaceId))
    .orderBy(desc(artifacts.contentModifiedAt), desc(artifacts.createdAt))
    .all();
}
