import { expenseRuns } from '#main/contracts/engine.ts';
import { auditOutwardCall } from './auditOutwardCall.ts';
import { connectionRefusal } from './connectionRefusal.ts';
import { describeCall, type ConnectionCall, type DispatchOptions, type ToolArgs } from './connectionCall.ts';
import { executeWithRetry, type DispatchFailure, type DispatchResult } from './executeWithRetry.ts';
import { runApprovalGate } from './runApprovalGate.ts';
import { trackSend } from './trackSend.ts';

const doneBefore = (text: string): DispatchResult => ({
  ok: true,
  result: [{ type: 'text', text }],
  isError: false,
  dispatchPhase: 'not_dispatched',
});

/** Calls a tool of a connection: with the owner's approval where it needs one, and never twice by accident. */
export function dispatchMcpToolCall(
  connectionId: string,
  toolName: string,
  input: ToolArgs,
  options: DispatchOptions,
): Promise<DispatchResult> {
  return dispatchCall(describeCall(connectionId, toolName, input, options.secrets), options);
}

export async function dispatchCall(call: ConnectionCall, options: DispatchOptions): Promise<DispatchResult> {
  const { connectionId, toolName, input } = call;
  const refuse = (
    error: string,
    { declined, needsStandingApproval }: Pick<DispatchFailure, 'declined' | 'needsStandingApproval'> = {},
  ): DispatchResult => ({
    ok: false,
    error,
    ...(declined && { declined }),
    ...(needsStandingApproval && { needsStandingApproval }),
    connection: call.connectionName,
    dispatchPhase: 'not_dispatched',
  });

  const send = trackSend(call, options);
  const { earlier } = send;
  if (earlier && 'done' in earlier) return doneBefore(earlier.done);
  const refusal = await connectionRefusal(connectionId, options.signal);
  if (refusal) return refuse(refusal);
  const approval = await runApprovalGate({ call, options, reason: earlier?.repeats });
  if (approval.outcome === 'reject') return refuse(approval.error, approval);
  const outdated = await call.page?.lastCheck({ byOwner: approval.byOwner === true });
  if (outdated) return refuse(outdated);
  const wrongBooks =
    call.sideEffect === 'financial' &&
    (await expenseRuns.purchaseRefusal(connectionId, toolName, approval.input));
  if (wrongBooks) return refuse(wrongBooks);
  // Nothing may leave for a turn that was stopped meanwhile.
  if (options.signal?.aborted) return refuse(`"${toolName}" was not done: the work was stopped.`);

  const { input: approved } = approval;
  // After a stop the owner's changes are made again, and what came of them is on record under their own identity.
  const changed = approved === input ? undefined : trackSend({ ...call, input: approved }, options).earlier;
  if (changed && 'done' in changed) return doneBefore(changed.done);
  const audit = auditOutwardCall(call, options);
  const result = await executeWithRetry(
    { ...call, input: approved },
    {
      ...options,
      onDispatchStarted() {
        audit.recordHandOver();
        send.handOver(approved);
        options.onDispatchStarted?.();
      },
    },
  );
  send.settle(result);
  audit.recordEnd(result);
  return result;
}
