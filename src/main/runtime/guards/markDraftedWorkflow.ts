import { markMadeUpWebsites, markOutsideText } from '#main/lib/index.ts';
import { websitesMadeUpIn } from '#main/tools/index.ts';
import { STEP_TEST_AGENT_ID } from '#shared/schemas/stepTest.ts';
import { textsIn } from '#shared/textsIn.ts';
import { plannersTurn } from '../turn/tools/plannersTurn.ts';
import { hasOutsideText } from './outsideText.ts';
import { isGivenAddress } from './webAddresses.ts';

interface DraftedWorkflow {
  workspaceId: string;
  authoringSessionId: string;
  playbookId: string;
}

/**
 * What a workflow says counts as the owner's word. He saves it by the names of its steps, though, and a text that has
 * misled the planner may have put an address behind one. Then the workflow is a text like any other.
 */
export function markDraftedWorkflow(
  { workspaceId, authoringSessionId, playbookId }: DraftedWorkflow,
  plan: unknown,
): void {
  const turn = plannersTurn({ type: 'chat', workspaceId, agentId: STEP_TEST_AGENT_ID, authoringSessionId });
  if (!hasOutsideText(turn)) return;
  const text = [...textsIn(plan)].join('\n');
  const websites = websitesMadeUpIn(text, (address) => isGivenAddress(turn, address));
  if (websites.length === 0) return;
  markMadeUpWebsites(workspaceId, websites);
  markOutsideText(workspaceId, { type: 'playbook', id: playbookId });
}
