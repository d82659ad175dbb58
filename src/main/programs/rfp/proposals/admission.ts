/** Every proposal run begins here, once for each request. */
import { and, eq, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import { prepareRun } from '#main/engine/index.ts';
import { hashJson, ServiceError } from '#main/lib/index.ts';
import { ensureRfpProposalPlaybook } from '#main/plans/index.ts';
import { runInput } from '#main/rooms/requests/index.ts';
import { RFP_PROGRAM_ID, type RoomAdmission } from '#shared/rooms/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { ProposalRequestSchema, type ProposalRequest, type ProposalRequestInput } from './request.ts';

/**
 * Nothing in here enters the request hash. A repeated request with other options still counts as
 * the same one, and its new options are dropped in favour of the run that exists.
 */
interface AdmissionOptions {
  contextRefs?: RoomAdmission['contextRefs'];
  roomAdmission?: RoomAdmission;
  parentChatSessionId?: string;
  parentRunId?: string | undefined;
  taskTitle?: string;
  roomId?: string;
  roomItemId?: string;
  /** The caller starts the run, before it waits for anything else. */
  deferExecution?: boolean;
}

export interface AdmittedProposal {
  runId: string;
  /** Of a request that was admitted before: what has become of its run. */
  status: RunStatus;
  /**
   * True when `runId` is that of an earlier run. This call then prepared and started nothing, even
   * if that run has already failed.
   */
  deduplicated: boolean;
}

/**
 * A request ID counts only together with these fields and the kind of origin, so the same ID from
 * a mail and from a room makes two separate requests.
 */
type RequestKey = Pick<ProposalRequest, 'workspaceId' | 'requestId' | 'opportunityId'>;

/**
 * Searches the stored inputs of runs, so these paths must match the names under which
 * `admitRfpProposalRun` writes `ownInputs`. If one side is renamed alone, repeats are no longer
 * recognised and each starts a run of its own.
 */
export const admittedRun = (key: RequestKey, originKind: ProposalRequest['origin']['kind']) =>
  getDb()
    .select({ runId: runs.id, status: runs.status, requestHash: runInput('proposalRequestHash') })
    .from(runs)
    .where(
      and(
        eq(runInput('proposalRequest.requestId'), key.requestId),
        // The plus keeps the store from walking through all runs of the workspace.
        sql`+${runs.workspaceId} = ${key.workspaceId}`,
        eq(runInput('proposalRequest.origin.kind'), originKind),
        eq(runInput('proposalRequest.opportunityId'), key.opportunityId),
      ),
    )
    .get();

export async function admitRfpProposalRun(
  raw: ProposalRequestInput,
  options: AdmissionOptions = {},
): Promise<AdmittedProposal> {
  // Input that does not fit the schema throws here, before a run exists. The hash is taken of the
  // parsed request, so it describes exactly what is stored.
  const request = ProposalRequestSchema.parse(raw);
  const { workspaceId, agentId, origin } = request;
  const requestHash = hashJson(request);
  const earlier = admittedRun(request, origin.kind);
  if (earlier) {
    // The same ID with the same content is a repeat and gets its first run back. If only the
    // instruction differs, say, the hashes differ and the caller gets a conflict instead of a run
    // that answers something else.
    if (earlier.requestHash === requestHash)
      return { runId: earlier.runId, status: earlier.status, deduplicated: true };
    throw new ServiceError('CONFLICT', 'This proposal request ID is already bound to different inputs.');
  }

  const { runId } = await prepareRun({
    playbookId: ensureRfpProposalPlaybook(workspaceId, agentId),
    workspaceId,
    agentId,
    mode: 'interactive',
    approvalPolicy: 'interactive',
    triggerKind: origin.kind === 'email' ? 'email' : 'room_message',
    ownInputs: {
      proposalRequest: request,
      proposalRequestHash: requestHash,
      privateProposal: origin.kind === 'email',
      rfpProposalOpportunityId: request.opportunityId,
      ...roomInputs(request, options),
    },
    parentChatSessionId: options.parentChatSessionId,
    parentRunId: options.parentRunId,
    taskTitle: options.taskTitle ?? `Draft a proposal for ${request.solicitation.title}`,
    runRowExtras: { roomId: options.roomId ?? null, roomItemId: options.roomItemId ?? null },
  });
  // A deferred run stays prepared but idle until the caller starts it. The status returned is
  // "queued" in both cases and is not read back from the store.
  if (!options.deferExecution) executionEngine.startRun(runId);
  return { runId, status: 'queued', deduplicated: false };
}

/**
 * Adds nothing for a request from outside a room. `roomId` here comes from the origin, while the
 * run row takes its own from the options. Without a `roomAdmission` from the caller, one is built
 * with the owner's instruction as its objective.
 */
function roomInputs(
  { origin, instruction, opportunityId }: ProposalRequest,
  { contextRefs = [], roomAdmission }: AdmissionOptions,
) {
  if (origin.kind !== 'room') return {};
  return {
    roomId: origin.roomId,
    roomRequestId: origin.requestId,
    roomProgramId: RFP_PROGRAM_ID,
    roomRequestKind: 'finite_preparation',
    requestSource: 'program_room',
    requesterKind: 'local_user',
    contextRefs,
    roomAdmission: roomAdmission ?? {
      version: 1,
      objective: instruction,
      agentId: null,
      modelOverride: null,
      kind: 'finite_preparation',
      contextRefs,
      target: null,
      artifactTarget: null,
      rfpProposalOpportunityId: opportunityId,
    },
  };
}
