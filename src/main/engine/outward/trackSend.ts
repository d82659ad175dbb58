import { createHash } from 'node:crypto';
import { createLogger } from '#main/log/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { isBrowserToolName } from '#shared/browserTools.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { idempotencyText } from './canonicalJson.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import type { DispatchResult } from './executeWithRetry.ts';
import { reportedFailureMayHaveHappened } from './failedCalls.ts';
import { mcpErrorText } from './resultContent.ts';
import { deriveIdentity } from './sendIdentity.ts';
import {
  chatSendStream,
  isSendRecorded,
  listPendingSends,
  readSendState,
  recordSend,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
  withdrawPendingSend,
  type SendKey,
} from './sendRecords.ts';

const log = createLogger('connection-dispatch');

export interface SendTracker {
  /** `done`: it must not be done again. `repeats`: why the owner has to decide about it first. */
  earlier: { done: string } | { repeats: string } | undefined;
  /** The call leaves now, with the arguments that were approved. */
  handOver(input: ToolArgs): void;
  settle(result: DispatchResult): void;
}

const untracked: SendTracker = { earlier: undefined, handOver() {}, settle() {} };

/** Keeps a call with consequences from happening twice, also when the process ends in the middle of it. */
export function trackSend(call: ConnectionCall, options: DispatchOptions): SendTracker {
  const { sideEffect, toolName } = call;
  const { runId, sessionId, isIdempotent } = options;
  const hasConsequences = !isReadOnlySideEffect(sideEffect) && sideEffect !== 'internal_write';
  // What a click does depends on the page, so the same one is done again and again.
  if (!hasConsequences || isIdempotent || isBrowserToolName(toolName)) return untracked;
  if (runId !== undefined) return trackInRun(call, options, runId);
  // In a chat the owner himself may want the same once more, so he only has to know.
  if (sessionId !== undefined && sideEffect === 'external_send') return trackInChat(call, options, sessionId);
  return untracked;
}

interface TurnSends {
  /** The keys of calls that this turn has made. What is stored beside them comes from an earlier attempt. */
  handedOver: Set<string>;
  /** By identity: a turn may write the same twice on purpose, and has then seen the first result. */
  done: Map<string, number>;
}

/** By the trace that a turn keeps for itself. */
const sendsOfTurns = new WeakMap<readonly AgentEvent[], TurnSends>();

function sendsOf({ trace }: DispatchOptions): TurnSends {
  const known = sendsOfTurns.get(trace) ?? { handedOver: new Set(), done: new Map() };
  sendsOfTurns.set(trace, known);
  return known;
}

const hash = (...parts: unknown[]): string => createHash('sha256').update(parts.join('\n')).digest('hex');

function trackInRun(call: ConnectionCall, options: DispatchOptions, runId: string): SendTracker {
  const { qualifiedName: tool, sideEffect, connectionName } = call;
  const { workspaceId, secrets } = options;
  const turn = sendsOf(options);
  const stream = runSendStream(runId);
  // A message is sent once, however often the turn asks for it.
  const place = (identity: string) => (sideEffect === 'external_send' ? 0 : (turn.done.get(identity) ?? 0));
  const identify = (input: ToolArgs) => {
    const identity = deriveIdentity(tool, redactValue(input, secrets));
    return { identity, key: { stream, keyHash: hash(tool, identity, place(identity)) } };
  };

  const { key } = identify(call.input);
  const state = readSendState(workspaceId, key);
  const unconfirmed = listPendingSends(workspaceId, runId).filter(
    (send) => send.tool === tool && (send.keyHash === key.keyHash || !turn.handedOver.has(send.keyHash)),
  );
  let current: ReturnType<typeof identify> | undefined;

  return {
    earlier:
      state === 'committed'
        ? {
            done: `This run has already done this, and ${connectionName} has confirmed it. It was not done again.`,
          }
        : unconfirmed.length > 0
          ? {
              repeats: `An earlier attempt of this run was handed to ${connectionName} and never confirmed: it may have been done already. Approve to do it now.`,
            }
          : undefined,
    handOver(input) {
      current ??= identify(input);
      // By approving this call the owner has decided about the earlier ones.
      for (const { keyHash } of unconfirmed.splice(0)) withdrawPendingSend(workspaceId, { stream, keyHash });
      recordSendPending(workspaceId, current.key, { tool });
      turn.handedOver.add(current.key.keyHash);
    },
    settle(result) {
      if (!current) return;
      const { key: sent, identity } = current;
      if (hasSucceeded(result)) {
        turn.done.set(identity, (turn.done.get(identity) ?? 0) + 1);
        guarded(() => recordSendCommitted(workspaceId, sent, { tool }));
      } else if (!mayHaveBeenDone(result)) {
        guarded(() => withdrawPendingSend(workspaceId, sent));
      }
    },
  };
}

function trackInChat(call: ConnectionCall, options: DispatchOptions, sessionId: string): SendTracker {
  const { workspaceId, secrets } = options;
  const keyOf = (input: ToolArgs): SendKey => ({
    stream: chatSendStream(sessionId),
    keyHash: hash(call.qualifiedName, idempotencyText(redactValue(input, secrets))),
  });
  let sent: SendKey | undefined;
  return {
    earlier: isSendRecorded(workspaceId, keyOf(call.input))
      ? { repeats: 'Exactly this has been sent from this chat before. Approve to send it again.' }
      : undefined,
    handOver: (input) => void (sent = keyOf(input)),
    settle(result) {
      const key = sent;
      if (key && (hasSucceeded(result) || mayHaveBeenDone(result))) {
        guarded(() => recordSend(workspaceId, key));
      }
    },
  };
}

const hasSucceeded = (result: DispatchResult): boolean => result.ok && !result.isError;

const mayHaveBeenDone = (result: DispatchResult): boolean =>
  result.outcomeUnknown === true ||
  (result.ok && reportedFailureMayHaveHappened(mcpErrorText(result.result)));

/** The service has answered. What can't be noted down must not turn that into a failure. */
function guarded(write: () => void): void {
  try {
    write();
  } catch (err) {
    log.error({ err }, 'The end of a call could not be recorded: it counts as unconfirmed');
  }
}
