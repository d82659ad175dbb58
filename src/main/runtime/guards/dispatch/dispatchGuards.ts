import { mcpBridge } from '#main/connections/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { collectCredentialNames } from '../../credentials/textsOf.ts';
import { redactValue } from '../../events/secrets.ts';
import { askAboutCall } from '../../turn/askAboutCall.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';
import { resolveStepForDispatch } from '../plan/resolveStepForDispatch.ts';
import { checkSendApproval } from './checkSendApproval.ts';
import { reachesPeople, RECIPIENT_FIELDS } from './messageRecipients.ts';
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

/**
 * Holds back messages to others while nobody is there to approve them. Where the question can wait for the owner, he is
 * asked, whatever he has allowed in general.
 */
export const sendGuard: TurnHooks = {
  name: 'messages of unattended runs',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { workspaceId, runId, stepId, runMode, isSubAgent } = turn.task;
    const unattended = turn.task.unattended === true || turn.task.startedByItself === true;
    // A rehearsal sends nothing.
    if (runMode === 'rehearsal' || !reachesPeople(call.name, call.sideEffects, call.input)) return undefined;
    const { message, reasonCode } = checkSendApproval({
      toolName: call.name,
      workspaceId,
      runId,
      stepId,
      sideEffects: call.sideEffects,
      args: call.input,
      unattended,
      declaredApprovalRequired: declaredApproval(turn, call),
    });
    if (message && !turn.task.unattended && !isSubAgent) {
      if (await askAboutCall(turn, call, { reason: NOT_BY_HAND })) return { approved: true };
      return { refuse: `"${call.name}" was not approved and was not done.`, outcome: 'rejected' };
    }
    if (message) return { refuse: message, outcome: 'rejected', heldBack: unattended };
    // A message to the owner needs no approval of his, unless it holds a secret.
    const isToOwner =
      call.sideEffects === 'external_send' && reasonCode === 'recipient_is_self' && demandsRecipient(call);
    return unattended && isToOwner && !holdsSecret(turn, call) ? { approved: true } : undefined;
  },
};

const NOT_BY_HAND = 'Nobody has started this work by hand, so a message to somebody else always asks you.';

/**
 * Whether the tool sends to those that the call names and to nobody else. An answer also goes to whoever wrote, and a
 * post to its channel: an address of the owner beside that says nothing.
 */
function demandsRecipient({ name, definition }: TurnToolCall): boolean {
  const { required } = mcpBridge.findMcpToolEntry(name)?.inputSchema ?? definition.inputSchema;
  return Array.isArray(required) && required.some((field) => RECIPIENT_FIELDS.includes(field));
}

function holdsSecret({ task }: Turn, { input }: TurnToolCall): boolean {
  const shown = redactValue(input, task.secretsAccessed);
  return collectCredentialNames(input).length > 0 || JSON.stringify(shown) !== JSON.stringify(input);
}

function declaredApproval({ task, trace }: Turn, { id, name }: TurnToolCall): boolean | undefined {
  return resolveStepForDispatch({
    steps: task.compiledSteps ?? [],
    // The call has been announced already.
    priorEvents: trace.filter((event) => !('id' in event && event.id === id)),
    proposedTool: name,
  })?.approvalRequired;
}
