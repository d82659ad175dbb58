/*
 * Lets the agent of the RFP room start a proposal draft, at most one standing draft per
 * opportunity for the run that asks. The reference is first resolved to a single opportunity of
 * the workspace. Then the drafts which this run has already started for it are read: one that
 * neither failed nor was cancelled is the answer as it is. Otherwise a new run is started as a
 * child of the asking run, under a key derived from that run, the opportunity and the number of
 * earlier attempts. The call returns the run's id and status without waiting for the draft.
 */
import { and, desc, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import { owningRoom } from '#main/rooms/cards/index.ts';
import { requestOfRun, runInput, stableId } from '#main/rooms/requests/index.ts';
import { defineTool, requiredText } from '#main/tools/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { listOpportunities } from '../opportunities/opportunityRows.ts';
import { startRfpProposalDraft } from './roomDrafts.ts';

/**
 * The same three values give the same id, so a repeated call is recognised as the same request. A
 * first try has attempt 0; once that has failed, the next has attempt 1 and so an id of its own.
 */
const stableClientRequestId = (runId: string, opportunityId: string, attempt: number): string =>
  stableId(JSON.stringify(['start-rfp-proposal', runId, opportunityId, attempt]));

function findOpportunity(workspaceId: string, ref: string): string {
  const isRef = (text: string | null) => text?.toLowerCase() === ref.toLowerCase();
  // An id must match exactly, a number or title in any case. Taking two results is enough to tell
  // a single match from an ambiguous one, which is refused rather than guessed at.
  const [match, another] = listOpportunities(workspaceId).filter(
    ({ id, solicitationNumber, title }) => id === ref || isRef(solicitationNumber) || isRef(title),
  );
  if (!match) throw new Error('That opportunity is not available in this RFP workspace.');
  if (another) throw new Error('Several opportunities match. Use the exact solicitation number.');
  return match.id;
}

export const startRfpProposalTool = defineTool({
  name: 'start_rfp_proposal',
  description:
    "Start the proposal draft for one opportunity of this room, when the owner asks for it. The draft is work of its own that begins after your reply: it reads the solicitation, writes from the company's confirmed facts, is reviewed, and appears in the room as a document. It submits nothing. Tell the owner the status that you get back, and never write the proposal yourself.",
  input: z.object({
    opportunityRef: requiredText.describe("The opportunity's id, solicitation number or whole title."),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { opportunityRef: 'derived' },
  outputSchema: z.object({ runId: z.string(), status: z.string() }),
  mockResponse: { runId: 'sample-run', status: 'queued' },
  async run({ opportunityRef }, context) {
    const { workspaceId, task } = context;
    if (!task.roomScope || owningRoom(context).programId !== RFP_PROGRAM_ID || !task.runId)
      throw new Error('Proposal drafting is available only from the RFP room.');
    const opportunityId = findOpportunity(workspaceId, opportunityRef);

    // Drafts of whatever status are read, because their number also serves as the attempt in the
    // key below. Leaving out failed ones would give a retry the key of the failed try.
    const earlier = getDb()
      .select({ runId: runs.id, status: runs.status })
      .from(runs)
      .where(and(eq(runs.parentRunId, task.runId), eq(runInput('rfpProposalOpportunityId'), opportunityId)))
      .orderBy(desc(runs.startTime))
      .all();
    const standing = earlier.find(({ status }) => status !== 'failed' && status !== 'cancelled');
    if (standing) return standing;
    // The asker's wording is passed on if the request came from a local user; for other requesters
    // the draft starts without it.
    const order = requestOfRun(workspaceId, task.runId);
    const { runId, status } = await startRfpProposalDraft({
      workspaceId,
      opportunityId,
      clientRequestId: stableClientRequestId(task.runId, opportunityId, earlier.length),
      parentRunId: task.runId,
      order: order?.requesterKind === 'local_user' ? order.objective : undefined,
    });
    return { runId, status };
  },
});
