/*
 * Applies the rules of rfpTaskScope.ts to the calls of a turn. prepareCall fills in the
 * collector's sources where a search leaves them out, and beforeTool refuses what the scope
 * denies. Runs without a capability pass both unchanged.
 */
import { bareToolName } from '#shared/toolNames.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { API_SEARCH, rfpTaskCapability, rfpTaskToolDenial } from './rfpTaskScope.ts';

/** Keeps the collectors of a scan for public bids to their own source. */
export const rfpCollectorGuard: TurnHooks = {
  name: 'RFP collector scope',
  mustAnswer: true,
  prepareCall({ task }, call) {
    if (bareToolName(call.name) !== API_SEARCH || call.input.sources !== undefined) return;
    const capability = rfpTaskCapability(task.workspaceId, task.runId);
    if (capability) call.input = { ...call.input, sources: capability.sourceIds };
  },
  beforeTool({ task }, { name, input }) {
    const { workspaceId, runId } = task;
    const denial = rfpTaskToolDenial({ workspaceId, runId, toolName: name, args: input });
    return denial ? { refuse: denial } : undefined;
  },
};
