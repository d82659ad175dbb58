/*
 * Offers the publishing of room documents to agents as a tool, and decides which document a run
 * may touch. A call passes the checks for background work, for proposals and for the choice of
 * document, in that order, and only then reaches `publishRoomArtifact`. Refusals are returned as
 * `{ error }` or thrown, and `run` turns the thrown ones into the same form. After a successful
 * save an event tells the app which document to show.
 */
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { defineTool, emitTraced, type ToolExecutionContext } from '#main/tools/index.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { roomBackgroundScopeFingerprint } from '../jobs/background/scope.ts';
import { isDocumentOfJob } from '../jobs/jobBriefing.ts';
import { validateGoalTaskRun } from '../jobs/planned/goalTasks.ts';
import {
  publishRoomArtifact,
  publishRoomArtifactInputSchema,
  type RoomArtifactInput,
} from './publishRoomArtifact.ts';
import { getRoomArtifact } from './roomArtifacts.ts';

const NAME = 'publish_room_artifact';

/** Work that nobody has asked for may leave one new document, on the evidence that its task was planned from. */
function assertGoalWork(
  workspaceId: string,
  programId: string,
  runId: string,
  task: AgentTask,
  value: RoomArtifactInput,
) {
  // The marker comes from the run's inputs. The run must be in the `work` phase, name its goal
  // task and have this tool on its list of allowed ones; a missing list counts as a refusal.
  const marker = roomInputsOf({ inputs: task.runInputs ?? {} }).roomBackground;
  if (marker?.goalPhase !== 'work' || !marker.goalTaskId || !task.allowedToolNames?.includes(NAME))
    throw new Error('This background run cannot publish a room artifact.');
  // Computed from the room as it is now, so that the task is validated against the present scope.
  const fingerprint = roomBackgroundScopeFingerprint(workspaceId, programId);
  const goalTask = validateGoalTaskRun(workspaceId, programId, marker.goalTaskId, runId, fingerprint);
  // A task with the id `t1` may publish under `goal-task:t1` and nothing else. Naming an artifact
  // or a revision is refused, which rules out changes to existing documents.
  if (value.artifactId || value.expectedRevision || value.publicationKey !== `goal-task:${goalTask.id}`)
    throw new Error('This task can create only its own new internal artifact.');
  // One source must match in both kind and id. Others may stand beside it.
  if (!value.sources.some(({ kind, id }) => kind === goalTask.evidenceKind && id === goalTask.evidenceId))
    throw new Error('The artifact must cite the exact evidence bound to this task.');
}

function publish(value: RoomArtifactInput, context: ToolExecutionContext) {
  const { workspaceId, task } = context;
  const { roomScope: scope, runId, runInputs: inputs = {} } = task;
  if (!scope || !runId) return { error: 'Artifact publication requires a room request.' };
  // Comes before the rest, so background work is held to its task before a proposal or a target is
  // considered.
  if (task.roomBackground) assertGoalWork(workspaceId, scope.programId, runId, task, value);

  const { artifactId, publicationKey } = value;
  const { rfpProposalOpportunityId } = inputs;
  // Run inputs are loosely typed, so anything but a string counts as no proposal.
  const proposalOpportunityId =
    typeof rfpProposalOpportunityId === 'string' ? rfpProposalOpportunityId : undefined;
  // The fixed key gives each job one proposal draft: a second save finds the first instead of
  // making another. A revision by `artifactId` needs no key.
  if (proposalOpportunityId && !artifactId && publicationKey !== 'rfp-proposal-draft')
    return { error: 'Save this proposal using publicationKey "rfp-proposal-draft".' };
  // In a conversation the owner names a document in their own words. Its earlier versions are kept.
  const isNamed = task.roomRequestKind === 'conversation' && !task.roomBackground;
  // True for an id that neither a conversation nor the room's selected target accounts for.
  // Without an id it is falsy, so new documents skip the next check.
  const isUntargeted =
    artifactId && !isNamed && artifactId !== roomInputsOf({ inputs }).roomArtifactTarget?.id;
  // Such a document may still be revised if this very run created it or if it belongs to the run's
  // job.
  if (
    isUntargeted &&
    getRoomArtifact(workspaceId, scope.programId, artifactId).createdByRunId !== runId &&
    !isDocumentOfJob(workspaceId, runId, artifactId)
  )
    return { error: 'Select this artifact in the room before requesting a revision.' };

  // The transaction is over when this returns, so the event below names a document that is already
  // saved. An identical retry sends the event again.
  const result = publishRoomArtifact({ workspaceId, scope, runId, value, proposalOpportunityId });
  const data = { id: result.artifactId, name: result.title };
  emitTraced(context, { type: 'structured_output', entityType: 'artifact', data });
  return result;
}

export const publishRoomArtifactTool = defineTool({
  name: NAME,
  description:
    'Save a finished brief, report, plan, or comparison in this room. Use for a substantial reusable deliverable or when the user asks for a document. Write the complete body, with useful specifics and supported claims; label assumptions and missing facts. Reusing a publication key retries identical content; to improve an already published document, pass its artifact ID and current revision from the prior success. Do not create an artifact for a short answer, routine status, or an item needing a Work card. A successful call creates an Open action in chat and an artifact tab.',
  input: publishRoomArtifactInputSchema,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { title: 'derived', body: 'derived' },
  outputSchema: z.object({
    artifactId: z.uuid(),
    title: z.string(),
    revision: z.string(),
    created: z.boolean(),
  }),
  mockResponse: {
    artifactId: '00000000-0000-4000-8000-000000000001',
    title: 'Room brief',
    revision: '2026-01-01T00:00:00.000Z',
    created: true,
  },
  // Thrown conflicts reach the agent as text, which matters because some say what to do next, such
  // as which `artifactId` to pass. An error without a message, or a thrown value that is no Error,
  // gets the general sentence.
  run(input, context) {
    try {
      return publish(input, context);
    } catch (error) {
      return { error: (error instanceof Error && error.message) || 'Could not save the room artifact.' };
    }
  },
});
