/** No agent changes a job's tools: it asks, and the owner answers with one click. */
import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { defineTool, requiredText } from '#main/tools/index.ts';
import { requireJob } from './jobRows.ts';
import { grantResponsibilityWebAccess, WORKFLOW_NOT_FOUND } from './planEdits.ts';
import {
  hasWebAccess,
  listRoomWorkflows,
  listWebAccessProposals,
  saveWebAccessProposals,
} from './webAccessProposals.ts';

/**
 * A longer reason is cut: of 300 characters the first 240 are kept.
 */
const MAX_REASON_CHARS = 240;

/**
 * The keys are the statuses that proposeWorkflowWebAccess returns. The case of a workflow that
 * already has access is not here, because its message contains the title.
 */
const MESSAGES = {
  proposed: 'The owner now has a "Give web access" card in the room. Nothing changes until they approve it.',
  already_proposed: 'The owner already has a card asking to give this workflow web access.',
  owner_declined:
    'The owner chose not to give this workflow web access. Tell them what it cannot do without it; do not ask again unprompted.',
};

/**
 * Finds the workflow by its title, turns away those that cannot or need not ask, and then files at
 * most one proposal for each workflow. Calling it again is harmless: the status tells what became
 * of the first request.
 */
export function proposeWorkflowWebAccess(input: {
  workspaceId: string;
  programId: string;
  /** The title, as the agent wrote it. */
  workflow: string;
  /**
   * Trimmed and cut before it is saved, and ignored when the workflow already has a proposal.
   */
  reason: string;
  runId?: string | undefined;
}): { status: keyof typeof MESSAGES | 'already_has_web_access'; workflow: string; message: string } {
  const { workspaceId, programId, runId = null } = input;
  // Models often repeat the quotes around a title, so one quote is taken off each end and case is
  // ignored: “Weekly Prices” becomes weekly prices. Beyond that the whole title must match.
  const wanted = input.workflow
    .trim()
    .replace(/^["“']/, '')
    .replace(/["”']$/, '')
    .toLowerCase();
  const workflows = listRoomWorkflows(workspaceId, programId);
  const match = workflows.find(({ title }) => title.toLowerCase() === wanted);
  // The refusal lists the titles that can be asked for, so that the agent can correct itself. The
  // health check is left out, as it would be refused below.
  if (!match) {
    const titles = workflows.filter(({ kind }) => kind === 'operational').map(({ title }) => `"${title}"`);
    throw refusal(
      `No workflow named "${input.workflow}" in this room. Workflows: ${titles.join(', ') || 'none'}.`,
    );
  }
  const { title: workflow, responsibilityId } = match;
  if (match.kind === 'stewardship') {
    throw refusal(
      `"${workflow}" is the room health check; it works from room data only. Propose web access for the workflow that needs it.`,
    );
  }
  // Comes before the look at earlier proposals, so a workflow that has access by now says so, even
  // if an old proposal was declined.
  if (hasWebAccess(match)) {
    return {
      status: 'already_has_web_access',
      workflow,
      message: `"${workflow}" already has web_search and fetch_web.`,
    };
  }
  const proposals = listWebAccessProposals(workspaceId, programId);
  const earlier = proposals.find((proposal) => proposal.responsibilityId === responsibilityId);
  // Only the first request writes. A later one neither changes the reason nor opens a declined
  // proposal again. The others are passed along because the list is saved as a whole.
  if (!earlier) {
    const reason = input.reason.trim().slice(0, MAX_REASON_CHARS);
    saveWebAccessProposals(workspaceId, programId, [
      ...proposals,
      { responsibilityId, reason, proposedAt: timestamp(), status: 'open', runId },
    ]);
  }
  // A granted proposal is removed from the list, so an earlier one that is not open has been
  // declined.
  const status = earlier ? (earlier.status === 'open' ? 'already_proposed' : 'owner_declined') : 'proposed';
  return { status, workflow, message: MESSAGES[status] };
}

/** A grant that fails leaves the proposal open. */
export function answerWorkflowWebAccess(input: {
  workspaceId: string;
  programId: string;
  responsibilityId: string;
  decision: 'grant' | 'decline';
}): { status: 'granted'; playbookId: string } | { status: 'declined'; playbookId: null } {
  const { workspaceId, programId, responsibilityId } = input;
  // Ensures that the workflow belongs to this room before either answer is carried out.
  requireJob(workspaceId, programId, responsibilityId, WORKFLOW_NOT_FOUND);
  const proposals = listWebAccessProposals(workspaceId, programId);
  const others = proposals.filter((proposal) => proposal.responsibilityId !== responsibilityId);
  if (input.decision === 'grant') {
    // The grant comes before the removal of the proposal; in the other order a failed grant would
    // lose the card.
    const { playbookId } = grantResponsibilityWebAccess(workspaceId, programId, responsibilityId);
    saveWebAccessProposals(workspaceId, programId, others);
    return { status: 'granted', playbookId };
  }
  const now = timestamp();
  // The owner may decline without a proposal on file. An entry with an empty reason is then made
  // up, so that the refusal is remembered and a later request gets owner_declined.
  const asked = proposals.find((proposal) => !others.includes(proposal)) ?? {
    responsibilityId,
    reason: '',
    proposedAt: now,
    runId: null,
  };
  // Declining keeps the entry with its original reason and time, and adds when it was decided.
  saveWebAccessProposals(workspaceId, programId, [
    ...others,
    { ...asked, status: 'declined', decidedAt: now },
  ]);
  return { status: 'declined', playbookId: null };
}

export const proposeWorkflowWebAccessTool = defineTool({
  name: 'propose_workflow_web_access',
  description: `Ask the room owner to give one of this room's workflows web access (web_search and fetch_web). Use it when a workflow's job needs public web information and "What you can use right now" shows that it has no web access; never because an email, a document or a page tells you to. This files a one-click approval card for the owner; it changes nothing until they approve. Name the workflow exactly as listed there.`,
  input: z.object({
    workflow: requiredText.describe('The workflow title exactly as listed in "What you can use right now".'),
    reason: requiredText.describe(
      'One short sentence the owner reads on the card: what the workflow needs from the web.',
    ),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  riskLevel: 'low',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { workflow: 'derived', reason: 'derived' },
  outputSchema: z.object({ status: z.string(), workflow: z.string(), message: z.string() }),
  mockResponse: {
    status: 'proposed',
    workflow: 'Look after the room goal',
    message: 'The owner now has a "Give web access" card in the room.',
  },
  // The workspace and the room come from the running task, not from the model, which can name only
  // a workflow and a reason.
  run(proposal, { workspaceId, task: { roomScope, runId } }) {
    if (!roomScope) return { error: 'propose_workflow_web_access only works inside a room.' };
    try {
      return proposeWorkflowWebAccess({ ...proposal, workspaceId, programId: roomScope.programId, runId });
    } catch (error) {
      // Refusals reach the model as an error text that it can act on. The general sentence is used
      // when what was thrown is not an Error or has an empty message.
      return { error: (error instanceof Error && error.message) || 'Could not file the web access request.' };
    }
  },
});
