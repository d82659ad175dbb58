import { toolRegistry } from '#main/tools/index.ts';
import { askAboutCall } from '../turn/askAboutCall.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import type { TurnToolCall } from '../turn/turn.ts';
import { hasReadOthers } from './webAddresses.ts';

const LASTING_TOOLS = new Set(['save_learning', 'update_agent', 'update_playbook']);
const LASTING_KINDS = new Set(['guideline', 'skill', 'hook', 'agent', 'agent_config', 'custom_tool']);

const isLasting = ({ name, input }: TurnToolCall): boolean =>
  LASTING_TOOLS.has(name) || (name === 'output' && LASTING_KINDS.has(String(input.kind)));

const readsOutside = (tool: string) => toolRegistry.getSideEffects(tool) === 'external_read';

/**
 * What agents remember and how they are set up steers all later work, so a text that misleads one chat must not get
 * there unseen. In a run the playbook's own approvals decide, and what it sets up waits for the owner.
 */
export const lastingChangeGuard: TurnHooks = {
  name: 'lasting changes',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { runId, authoringSessionId, unattended, isSubAgent } = turn.task;
    if (runId || authoringSessionId || !isLasting(call) || !hasReadOthers(turn, readsOutside))
      return undefined;
    if (unattended || isSubAgent)
      return { refuse: `"${call.name}" was not done: nobody is present to approve it.`, outcome: 'rejected' };
    if (await askAboutCall(turn, call, { reason: REASON })) return { approved: true };
    return { refuse: 'The owner did not want this kept. Go on without it.', outcome: 'rejected' };
  },
};

const REASON =
  'This changes how your agents work from now on, and the agent has read texts that others may have written.';
