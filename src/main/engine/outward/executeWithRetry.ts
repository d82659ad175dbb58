import { setTimeout as sleep } from 'node:timers/promises';
import { mcpBridge, type ToolCallResult } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { classifyError, type ClassifiedError } from '#main/models/index.ts';
import { MAX_RETRIES, MAX_RETRY_WAIT_MS } from '../constants.ts';
import { runHosts } from '../hosts.ts';
import type { ConnectionCall, DispatchOptions } from './connectionCall.ts';
import { callTool } from './localDocuments.ts';
import { mcpErrorText } from './resultContent.ts';
import { runApprovalGate } from './runApprovalGate.ts';

const log = createLogger('connection-dispatch');
const REFUSED_BEFORE_SENDING = new Set(['ToolCallRefusedError', 'ReauthRequiredError']);
/** What MCP servers answer when they know no such tool or cannot read its arguments. */
const REFUSED_BY_SERVER = new Set<unknown>([-32601, -32602]);
const NOT_TAKEN =
  /econnrefused|enotfound|eai_again|\bconnect etimedout\b|rate.?limit|too many requests|overloaded|service unavailable|not connected|(?:http|status|code)\W{1,3}(?:429|503|529)\b/i;
/** How a server words it that it stopped waiting for its service, or lost it in the middle of a request. */
const GIVEN_UP =
  /\babort|\bterminated\b|premature close|(?:connection|side) (?:was )?(?:closed|lost|reset)|did not answer in time|may have been saved/i;

/** `dispatch_started`: the service may have seen the call. */
export type DispatchPhase = 'not_dispatched' | 'dispatch_started';

interface DispatchEnd {
  dispatchPhase: DispatchPhase;
  /** An attempt that failed may have had its effect all the same. */
  outcomeUnknown?: true;
}

export interface DispatchFailure extends DispatchEnd {
  ok: false;
  /** Written for the model, as is the suggestion. */
  error: string;
  connection?: string;
  suggestion?: string;
  /** The owner said no before anything was sent. */
  declined?: true;
  /** The owner can let the room do it from now on. */
  needsStandingApproval?: true;
  /** It needs the owner's approval, and nobody was there to give it. */
  heldBack?: true;
}

export interface DispatchSuccess extends DispatchEnd {
  ok: true;
  result: ToolCallResult['content'];
  /** The tool was called and reports a failure. */
  isError: boolean;
}

export type DispatchResult = DispatchSuccess | DispatchFailure;

const DEFAULT_RETRY_AFTER_MS = 2000;

const LOOK_FIRST =
  'It may have been done all the same: no answer came. Do not do it again in any way. Look in the service first, and tell the owner that nobody knows it yet.';

const SUGGESTIONS = {
  timeout: 'The tool did not respond in time. Try a different tool or a narrower request.',
  transient: 'This appears to be a transient error. Consider retrying or trying a different approach.',
  other: 'This connection may need user attention. Consider using ask_user to inform the user.',
};

/** Calls a connection's tool, and again where the failure is likely to pass. Does not throw what the call throws. */
export async function executeWithRetry(
  call: ConnectionCall,
  options: DispatchOptions,
): Promise<DispatchResult> {
  const { toolName, connectionName } = call;
  let { input } = call;
  const { signal, onDispatchStarted } = options;
  const retries = retriesFor(options);
  let dispatchPhase: DispatchPhase = 'not_dispatched';
  let outcomeUnknown = false;
  const end = (): DispatchEnd => ({ dispatchPhase, ...(outcomeUnknown && { outcomeUnknown }) });
  const failure = (error: string, suggestion?: string): DispatchFailure => ({
    ok: false,
    error,
    // Whoever hears of a failure alone would do it again.
    ...(outcomeUnknown && !call.isIdempotent ? { suggestion: LOOK_FIRST } : suggestion && { suggestion }),
    connection: connectionName,
    ...end(),
  });

  for (let attempt = 0; ; attempt++) {
    let error: ClassifiedError;
    try {
      onDispatchStarted?.();
      dispatchPhase = 'dispatch_started';
      const { content, isError } = await callTool(call, call.attached?.enclose(input) ?? input, options);
      if (isError) {
        // A server that got no answer itself reports that as a failure of its tool.
        const reported = mcpErrorText(content);
        outcomeUnknown ||= reportedFailureMayHaveHappened(reported);
        if (outcomeUnknown && !call.isIdempotent) return failure(reported);
      }
      return { ok: true, result: content, isError, ...end() };
    } catch (thrown) {
      if (dispatchPhase === 'dispatch_started') outcomeUnknown ||= mayHaveHappened(thrown);
      error = classifyError(thrown, 'mcp');
      if (isCallTimeout(thrown)) return failure(error.message, SUGGESTIONS.timeout);
    }
    if (!error.retryable) return failure(error.message, SUGGESTIONS.other);
    if (attempt >= retries || signal?.aborted) return failure(error.message, SUGGESTIONS.transient);

    const { retryAfterMs = DEFAULT_RETRY_AFTER_MS } = error;
    const waitMs = Math.min(retryAfterMs * 2 ** attempt, MAX_RETRY_WAIT_MS);
    log.warn({ attempt: attempt + 1, waitMs, err: error }, `Retrying MCP ${toolName}`);
    await sleep(waitMs, undefined, signal && { signal }).catch(() => {});
    if (signal?.aborted) return failure(error.message, SUGGESTIONS.transient);

    if (!mustAskToRepeat(call, options, outcomeUnknown)) continue;
    // Nobody can say whether it may happen twice.
    if (options.whoIsThere?.canAsk === false) return failure(error.message, SUGGESTIONS.transient);
    const reason = `Previous attempt failed: ${error.message || 'unknown'}. This tool is not idempotent — the prior call may have already had a partial side effect. Approve to retry?`;
    const approval = await runApprovalGate({ call: { ...call, input }, options, reason });
    if (approval.outcome === 'reject') {
      const notRepeated = outcomeUnknown ? error.message : approval.error;
      const ended = failure(
        approval.declined
          ? `Tool call "${toolName}" was rejected by the user (retry approval).`
          : notRepeated,
      );
      // What he has declined once must not be done unasked when the agent tries again.
      return { ...ended, outcomeUnknown: true };
    }
    ({ input } = approval);
  }
}

/** Whether a call that failed can have had its effect all the same. */
function mayHaveHappened(error: unknown): boolean {
  const { name, code, message } = Object(error) as { name?: unknown; code?: unknown; message?: unknown };
  if (REFUSED_BEFORE_SENDING.has(String(name)) || REFUSED_BY_SERVER.has(code)) return false;
  return !NOT_TAKEN.test(String(message)) && classifyError(error, 'mcp').kind !== 'recoverable';
}

/** The same for a failure that the tool itself reports: mostly it knows that nothing was done. */
function reportedFailureMayHaveHappened(message: string): boolean {
  const error = new Error(message);
  const isOpen = GIVEN_UP.test(message) || classifyError(error, 'mcp').retryable;
  return isOpen && mayHaveHappened(error);
}

/** A case of a room's queue is tried once: the queue decides about the next attempt. */
function retriesFor({ roomScope, maxRetries = MAX_RETRIES }: DispatchOptions): number {
  if (roomScope && runHosts.queue.roomQueueEnabled(roomScope.roomId)) return 0;
  return Math.min(Math.max(maxRetries, 0), MAX_RETRIES);
}

/** What was allowed beforehand was allowed once, not twice: that holds only while nothing can have happened yet. */
function mustAskToRepeat(
  { connectionId, toolName, isIdempotent }: ConnectionCall,
  { roomScope, autoApproveTools }: DispatchOptions,
  outcomeUnknown: boolean,
): boolean {
  if (isIdempotent) return false;
  const isAllowed = autoApproveTools || mcpBridge.isToolAutoApproved(connectionId, toolName);
  return roomScope !== undefined || !isAllowed || outcomeUnknown;
}

/** The client library's code for a call that took too long. */
const REQUEST_TIMEOUT = -32001;

const isCallTimeout = (error: unknown): boolean =>
  (Object(error) as { code?: unknown }).code === REQUEST_TIMEOUT;
