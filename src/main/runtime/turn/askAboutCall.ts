import { buildApprovalPresentation } from '#shared/approval/index.ts';
import { restoreSecrets } from '../events/secrets.ts';
import { askOwner, readApproval } from './askOwner.ts';
import type { Turn, TurnToolCall } from './turn.ts';

/** Shows the owner a call before it is made; true when they approve it. It then has the arguments that they chose. */
export async function askAboutCall(
  turn: Turn,
  call: TurnToolCall,
  props: Record<string, unknown> = {},
): Promise<boolean> {
  const { name: toolName, input } = call;
  const args = turn.redact(input);
  const answer = await askOwner(turn, {
    panelType: 'tool_approval',
    props: { toolName, args, presentation: buildApprovalPresentation({ toolName, args }), ...props },
    gateKind: 'builtin_tool_approval',
  });
  const approval = readApproval(answer);
  if (approval.args) call.input = restoreSecrets(approval.args, input, args) as Record<string, unknown>;
  return approval.approved;
}
