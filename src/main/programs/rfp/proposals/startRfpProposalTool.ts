import { and, desc, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import { owningRoom, runInput, stableId } from '#main/rooms/index.ts';
import { parseInput, type ToolDefinition } from '#main/tools/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { listOpportunities } from '../opportunities/opportunityRows.ts';
import { startRfpProposalDraft } from './roomDrafts.ts';

const inputSchema = z.object({ opportunityRef: z.string().trim().min(1) });

const stableClientRequestId = (runId: string, opportunityId: string, attempt: number): string =>
  stableId(JSON.stringify(['start-rfp-proposal', runId, opportunityId, attempt]));

function findOpportunity(workspaceId: string, ref: string): string {
  const isRef = (text: string | null) => text?.toLowerCase() === ref.toLowerCase();
  const [match, another] = listOpportunities(workspaceId).filter(
    ({ id, solicitationNumber, title }) => id === ref || isRef(solicitationNumber) || isRef(title),
  );
  if (!match) throw new Error('That opportunity is not available in this RFP workspace.');
  if (another) throw new Error('Several opportunities match. Use the exact solicitation number.');
  return match.id;
}

export const startRfpProposalTool: ToolDefinition = {
  name: 'start_rfp_proposal',
  description:
    "Start the proposal draft for one opportunity of this room, when the owner asks for it. The draft is work of its own that begins after your reply: it reads the solicitation, writes from the company's confirmed facts, is reviewed, and appears in the room as a document. It submits nothing. Tell the owner the status that you get back, and never write the proposal yourself.",
  inputSchema: {
    type: 'object',
    properties: {
      opportunityRef: {
        type: 'string',
        description: "The opportunity's id, solicitation number or whole title.",
      },
    },
    required: ['opportunityRef'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { opportunityRef: 'derived' },
  outputSchema: z.object({ runId: z.string(), status: z.string() }),
  mockResponse: { runId: 'sample-run', status: 'queued' },
  async execute(input, context) {
    const { data, error } = parseInput(inputSchema, input);
    if (!data) throw new Error(error);
    const { workspaceId, task } = context;
    if (!task.roomScope || owningRoom(context).programId !== RFP_PROGRAM_ID || !task.runId)
      throw new Error('Proposal drafting is available only from the RFP room.');
    const opportunityId = findOpportunity(workspaceId, data.opportunityRef);

    const earlier = getDb()
      .select({ runId: runs.id, status: runs.status })
      .from(runs)
      .where(and(eq(runs.parentRunId, task.runId), eq(runInput('rfpProposalOpportunityId'), opportunityId)))
      .orderBy(desc(runs.startTime))
      .all();
    const standing = earlier.find(({ status }) => status !== 'failed' && status !== 'cancelled');
    if (standing) return standing;
    const { runId, status } = await startRfpProposalDraft({
      workspaceId,
      opportunityId,
      clientRequestId: stableClientRequestId(task.runId, opportunityId, earlier.length),
      parentRunId: task.runId,
    });
    return { runId, status };
  },
};
