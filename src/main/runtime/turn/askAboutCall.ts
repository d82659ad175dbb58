import { buildApprovalPresentation } from '#shared/approval/index.ts';
import { restoreSecrets } from '../events/secrets.ts';
import { askOwner, readApproval } from './askOwner.ts';
import { knownOfCall } from './knownOfCall.ts';
import { noteOwnerChanges } from './ownerChanges.ts';
import type { Turn, TurnToolCall } from './turn.ts';

/** Shows the owner a call before it is made; true when they approve it. It then has the arguments that they chose. */
export async function askAboutCall(
  turn: Turn,
  call: TurnToolCall,
  props: Record<string, unknown> = {},
): Promise<boolean> {
  const { name: toolName, input } = call;
  const args = turn.redact(input);
  const named = { toolName, args, ...(await knownOfCall(turn.task.workspaceId, toolName, input)) };
  const answer = await askOwner(turn, {
    panelType: 'tool_approval',
    props: { ...named, presentation: buildApprovalPresentation(named), ...props },
    gateKind: 'builtin_tool_approval',
  });
  const approval = readApproval(answer);
  if (approval.args) {
    call.input = restoreSecrets(approval.args, input, args) as Record<string, unknown>;
    noteOwnerChanges(turn, args, approval.args);
  }
  return approval.approved;
}
