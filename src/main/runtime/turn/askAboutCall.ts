/*
 * Builds the approval panel for one call, waits for the owner and applies the answer. Edited
 * arguments replace `call.input`, so the caller must read the call again afterwards, and a
 * standing approval is passed on for later calls.
 */
import { actAsFact, buildApprovalPresentation, type ActDecision } from '#shared/approval/index.ts';
import { restoreSecrets } from '../events/secrets.ts';
import { allowFromNowOn, offerToAllow } from '../guards/dispatch/allowedMessages.ts';
import { askOwner, readApproval } from './askOwner.ts';
import { knownOfCall } from './knownOfCall.ts';
import { noteOwnerChanges } from './ownerChanges.ts';
import type { Turn, TurnToolCall } from './turn.ts';

export type OtherCalls = readonly Pick<TurnToolCall, 'name' | 'input'>[];

/** Shows the owner a call before it is made; true when they approve it. It then has the arguments that they chose. */
export async function askAboutCall(
  turn: Turn,
  call: TurnToolCall,
  props: Record<string, unknown> = {},
  { decision, others = [] }: { decision?: ActDecision; others?: OtherCalls | undefined } = {},
): Promise<boolean> {
  const { name: toolName, input } = call;
  const { runId } = turn.task;
  const allowable = decision?.mayRepeat ? offerToAllow({ runId, toolName, args: input }) : undefined;
  // Kept as the owner sees it: restoring secrets and noting changes both need this redacted form
  // to compare with.
  const args = turn.redact(input);
  const described = async (name: string, given: Record<string, unknown>) => ({
    toolName: name,
    args: turn.redact(given),
    ...(await knownOfCall(turn.task.workspaceId, name, given)),
  });
  const named = await described(toolName, input);
  // Described one after another, so that `together` keeps the order of `others`. This must be done
  // before the presentation is built from `named`.
  for (const other of others) {
    const told = actAsFact(await described(other.name, other.input));
    named.known = { ...named.known, together: [...(named.known?.together ?? []), told] };
  }
  // The caller's props come after the described call and can replace its fields.
  const answer = await askOwner(turn, {
    panelType: 'tool_approval',
    props: {
      ...named,
      presentation: buildApprovalPresentation(named),
      ...props,
      ...(allowable && { allowable }),
    },
    gateKind: 'builtin_tool_approval',
  });
  const approval = readApproval(answer);
  if (approval.args) {
    call.input = restoreSecrets(approval.args, input, args) as Record<string, unknown>;
    noteOwnerChanges(turn, args, approval.args);
  }
  // Uses `call.input` after the edit, so what is allowed from now on is what the owner approved,
  // not what the model asked for.
  if (approval.approved && approval.standing && allowable)
    allowFromNowOn({ runId, toolName, args: call.input });
  return approval.approved;
}
