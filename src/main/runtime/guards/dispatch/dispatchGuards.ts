import { toolRegistry } from '#main/tools/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';
import { resolveStepForDispatch } from '../plan/resolveStepForDispatch.ts';
import { checkSendApproval } from './checkSendApproval.ts';
import { reachesPeople } from './messageRecipients.ts';
import { recheckDispatchReadiness } from './recheckDispatchReadiness.ts';

const CONSEQUENTIAL: ReadonlySet<SideEffectType | undefined> = new Set([
  undefined,
  'external_write',
  'external_send',
  'destructive',
  'financial',
]);

/** Holds back what a run would do through a connection that it was not checked against. */
export const connectionGuard: TurnHooks = {
  name: 'connections of the run',
  beforeTool({ task: { workspaceId, runId } }, { name: toolName, sideEffects }) {
    const consequential = CONSEQUENTIAL.has(sideEffects);
    const { message } = recheckDispatchReadiness({ toolName, workspaceId, runId, consequential });
    return message ? { refuse: message } : undefined;
  },
};

/**
 * The planner describes work and never does it. A build starts its turns with a report that may quote a stranger,
 * and the tools of the steps are in its hands, some of which the owner lets run unasked.
 */
export const plannerGuard: TurnHooks = {
  name: 'acts of the planner',
  mustAnswer: true,
  beforeTool({ task: { agentId, authoringSessionId } }, { name }) {
    if (!authoringSessionId || !agentId?.startsWith(PLANNER_ID_PREFIX)) return undefined;
    const acts =
      name === 'run_playbook' ||
      (name.startsWith('mcp_') && toolRegistry.getSideEffectClass(name) === 'write');
    if (!acts) return undefined;
    return {
      refuse: `"${name}" was not run: nothing is sent or changed while a workflow is drafted. Make it a step of the plan; the owner can run that step for real.`,
    };
  },
};

/** Holds back messages to others while nobody is there to approve them, whatever the owner has allowed in general. */
export const sendGuard: TurnHooks = {
  name: 'messages of unattended runs',
  mustAnswer: true,
  beforeTool(turn, call) {
    const { workspaceId, runId, stepId, runMode, unattended = false } = turn.task;
    // A rehearsal sends nothing.
    if (runMode === 'rehearsal' || !reachesPeople(call.name, call.sideEffects, call.input)) return undefined;
    const { message } = checkSendApproval({
      toolName: call.name,
      workspaceId,
      runId,
      stepId,
      sideEffects: call.sideEffects,
      args: call.input,
      unattended,
      declaredApprovalRequired: declaredApproval(turn, call),
    });
    return message ? { refuse: message, outcome: 'rejected', heldBack: unattended } : undefined;
  },
};

function declaredApproval({ task, trace }: Turn, { id, name }: TurnToolCall): boolean | undefined {
  return resolveStepForDispatch({
    steps: task.compiledSteps ?? [],
    // The call has been announced already.
    priorEvents: trace.filter((event) => !('id' in event && event.id === id)),
    proposedTool: name,
  })?.approvalRequired;
}
