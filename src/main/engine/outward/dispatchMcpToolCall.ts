import { auditOutwardCall } from './auditOutwardCall.ts';
import { connectionRefusal } from './connectionRefusal.ts';
import { describeCall, type DispatchOptions, type ToolArgs } from './connectionCall.ts';
import { executeWithRetry, type DispatchResult } from './executeWithRetry.ts';
import { runApprovalGate } from './runApprovalGate.ts';
import { trackSend } from './trackSend.ts';

/** Calls a tool of a connection: with the owner's approval where it needs one, and never twice by accident. */
export async function dispatchMcpToolCall(
  connectionId: string,
  toolName: string,
  input: ToolArgs,
  options: DispatchOptions,
): Promise<DispatchResult> {
  const call = describeCall(connectionId, toolName, input, options.secrets);
  const refuse = (error: string): DispatchResult => ({
    ok: false,
    error,
    connection: call.connectionName,
    dispatchPhase: 'not_dispatched',
  });

  const send = trackSend(call, options);
  const { earlier } = send;
  if (earlier && 'done' in earlier) {
    const result = [{ type: 'text' as const, text: earlier.done }];
    return { ok: true, result, isError: false, dispatchPhase: 'not_dispatched' };
  }
  const refusal = await connectionRefusal(connectionId, options.signal);
  if (refusal) return refuse(refusal);
  const approval = await runApprovalGate({ call, options, reason: earlier?.repeats });
  if (approval.outcome === 'reject') return refuse(approval.error);
  // Nothing may leave for a turn that was stopped meanwhile.
  if (options.signal?.aborted) return refuse(`"${toolName}" was not done: the work was stopped.`);

  const { input: approved } = approval;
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
