import { createHash } from 'node:crypto';
import { and, eq, isNull, max } from 'drizzle-orm';
import { agentExecutionAttempts, getDb, runSteps } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { RECIPIENT_FIELDS, redactValue } from '#main/runtime/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { idempotencyText } from '#shared/canonicalJson.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { type DispatchResult, reportedFailureMayHaveHappened } from './executeWithRetry.ts';
import { mcpErrorText } from './resultContent.ts';
import { addresseeOf, deriveIdentity, emailAddressesIn, namesChannelById } from './sendIdentity.ts';
import {
  chatSendStream,
  type CommittedSend,
  isSendRecorded,
  listCommittedSends,
  listPendingSends,
  readSendState,
  recordSend,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
  withdrawPendingSend,
  type PendingSend,
  type SendKey,
} from './sendRecords.ts';

const log = createLogger('connection-dispatch');

const MAX_DESCRIBED_FIELDS = 6;
const MAX_DESCRIBED_CHARS = 80;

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
  const { sideEffect } = call;
  const { runId, sessionId, isIdempotent } = options;
  const hasConsequences = !isReadOnlySideEffect(sideEffect) && sideEffect !== 'internal_write';
  if (!hasConsequences || isIdempotent) return untracked;
  if (call.page) return trackOnPage(call, options, call.page.commit);
  if (runId !== undefined) return trackInRun(call, options, runId);
  // In a chat the owner himself may want the same once more, so he only has to know.
  if (sessionId !== undefined && sideEffect === 'external_send') return trackInChat(call, options, sessionId);
  return untracked;
}

/**
 * What a click does depends on the page, so the same one is done again and again, and only one that may commit
 * something is recorded. Whether the same button now means another order, only the owner can tell.
 */
function trackOnPage(
  call: ConnectionCall,
  options: DispatchOptions,
  commit: ToolArgs | undefined,
): SendTracker {
  if (!commit || options.runId === undefined) return untracked;
  const tracker = trackInRun({ ...call, input: commit }, options, options.runId);
  const repeats = `Earlier in this run, this was done already (${describe(redactValue(commit, options.secrets))}). Approve only if it should happen once more.`;
  return {
    ...tracker,
    earlier: tracker.earlier && 'done' in tracker.earlier ? { repeats } : tracker.earlier,
    handOver: () => tracker.handOver(commit),
  };
}

interface TurnSends {
  /** By key: to whom the calls of this turn went. What is stored beside them comes from an earlier attempt. */
  handedOver: Map<string, string | null>;
  /** By identity: a turn may write the same twice on purpose, and has then seen the first result. */
  done: Map<string, number>;
}

/** By the trace that a turn keeps for itself. */
const sendsOfTurns = new WeakMap<readonly AgentEvent[], TurnSends>();

function sendsOf({ trace }: DispatchOptions): TurnSends {
  const known = sendsOfTurns.get(trace) ?? { handedOver: new Map(), done: new Map() };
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
  // A model words a call anew when it makes it again. Only within a turn is it plain which one is another.
  const addressee = addresseeOf(call.input);
  const mayBeRepeated = ({ keyHash }: PendingSend) =>
    keyHash === key.keyHash ||
    !turn.handedOver.has(keyHash) ||
    (addressee !== null && turn.handedOver.get(keyHash) === addressee);
  const inDoubt = listPendingSends(workspaceId, runId).filter(
    (send) => send.tool === tool && mayBeRepeated(send),
  );
  let current: ReturnType<typeof identify> | undefined;

  const earlier = (): SendTracker['earlier'] => {
    if (state === 'committed')
      return {
        done: `This run has already done this, and ${connectionName} has confirmed it. It was not done again.`,
      };
    if (inDoubt.length > 0) return { repeats: warning(call, key, inDoubt) };
    const isById = namesChannelById(call.input);
    const likely = addressee && forgottenSend(options, runId, { tool, addressee, isById });
    return likely ? { repeats: repetition(call, likely) } : undefined;
  };

  return {
    earlier: earlier(),
    handOver(input) {
      current ??= identify(input);
      const sentTo = addresseeOf(input);
      // Other calls stay in doubt: the owner has decided about this one alone.
      recordSendPending(workspaceId, current.key, {
        tool,
        call: describe(redactValue(input, secrets)),
        ...(sentTo && { addressee: redactValue(sentTo, secrets) }),
      });
      turn.handedOver.set(current.key.keyHash, sentTo);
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

/**
 * An agent that is sent back to its work, or started again, does not know what it has done, and words it anew. So what
 * an earlier attempt has sent to the same people, or into the same conversation, is likely the same. One that goes on
 * after a stop knows its answered calls, and means another one.
 */
function forgottenSend(
  { workspaceId, history = [], plannedSends = [] }: DispatchOptions,
  runId: string,
  { tool, addressee, isById }: Pick<CommittedSend, 'tool' | 'addressee'> & { isById: boolean },
): CommittedSend | undefined {
  const { startedAt, runId: ofRun, parentAttemptId } = agentExecutionAttempts;
  // A helper works within the attempt of its agent.
  const began = getDb()
    .select({ at: max(startedAt) })
    .from(agentExecutionAttempts)
    .where(and(eq(ofRun, runId), isNull(parentAttemptId)))
    .get()?.at;
  const done = listCommittedSends(workspaceId, runId).filter((send) => send.tool === tool);
  const toThem = done.filter((send) => send.addressee === addressee);
  const plannedForThem = plannedSends.filter((to) => to === null || isById || mayName(to, addressee));
  // The plan has another one for them, which the agent may have been sent back for. A retry by the owner begins the plan
  // anew, and with it what was done before.
  const isSentBack = toThem.every((send) => send.at >= startOfStep(runId));
  if (isSentBack && done.length < plannedSends.length && toThem.length < plannedForThem.length)
    return undefined;
  const sends = toThem.filter((send) => send.at < (began ?? ''));
  const known = history
    .flatMap(({ toolCalls = [] }) => toolCalls)
    // Of a call that was shortened, the addressee may be missing.
    .filter(
      ({ name, input }) =>
        bareToolName(name) === bareToolName(tool) && (addresseeOf(input) ?? addressee) === addressee,
    );
  // Once the owner had to be asked, a stop does not change that, whatever he answered and however it is worded next.
  const asked = { stream: runSendStream(runId), keyHash: hash(tool, addressee) };
  if (sends.length > known.length) recordSend(workspaceId, asked);
  return isSendRecorded(workspaceId, asked) ? sends.at(-1) : undefined;
}

/** It stays through stops and failed checks. */
const startOfStep = (runId: string): string =>
  getDb()
    .select({ at: runSteps.startTime })
    .from(runSteps)
    .where(and(eq(runSteps.runId, runId), isNull(runSteps.planStepId)))
    .get()?.at ?? '';

/** What a plan names without an address may be anybody. */
const mayName = (planned: string, addressee: string): boolean =>
  planned.startsWith('#')
    ? addressee.split(/[\s,]+/).some((name) => name.replace(/^#/, '') === planned.slice(1))
    : emailAddressesIn(planned).every((address) => addressee.includes(address));

/** Enough for the owner to look for the call in its service. */
function describe(input: ToolArgs): string {
  const isRecipient = (field: string) => Number(RECIPIENT_FIELDS.includes(field));
  return Object.entries(input)
    .sort(([a], [b]) => isRecipient(b) - isRecipient(a))
    .slice(0, MAX_DESCRIBED_FIELDS)
    .map(([field, value]) => {
      const text = `${field}: ${typeof value === 'string' ? value : JSON.stringify(value)}`.replace(
        /\s+/g,
        ' ',
      );
      return text.length > MAX_DESCRIBED_CHARS
        ? `${text.slice(0, MAX_DESCRIBED_CHARS).toWellFormed()}…`
        : text;
    })
    .join(', ');
}

function warning({ toolName, connectionName }: ConnectionCall, key: SendKey, inDoubt: PendingSend[]): string {
  const same = inDoubt.find(({ keyHash }) => keyHash === key.keyHash);
  const named = (same ? [same] : inDoubt).map(({ call }) => `${toolName} (${call})`).join(' and ');
  const doubt = `Earlier in this run, ${named} went to ${connectionName} and was never confirmed: it may have been done already.`;
  return same
    ? `${doubt} This is the same call. Approve to do it now.`
    : `${doubt} This call differs from it. Approve unless it would do the same again.`;
}

const repetition = ({ toolName, connectionName }: ConnectionCall, { call }: CommittedSend): string =>
  `Earlier in this run, ${toolName} (${call}) was done already, and ${connectionName} has confirmed it. This call differs from it. Approve unless it would do the same again.`;

function trackInChat(call: ConnectionCall, options: DispatchOptions, sessionId: string): SendTracker {
  const { workspaceId, secrets } = options;
  const keyOf = (input: ToolArgs): SendKey => ({
    stream: chatSendStream(sessionId),
    keyHash: hash(call.qualifiedName, idempotencyText(redactValue(input, secrets))),
  });
  let sent: SendKey | undefined;
  let isFirst = false;
  return {
    earlier: isSendRecorded(workspaceId, keyOf(call.input))
      ? {
          repeats: 'Exactly this was sent from this chat before, or may have been. Approve to send it again.',
        }
      : undefined,
    handOver(input) {
      if (sent) return;
      sent = keyOf(input);
      isFirst = !isSendRecorded(workspaceId, sent);
      if (isFirst) recordSendPending(workspaceId, sent, { tool: call.qualifiedName });
    },
    settle(result) {
      const key = sent;
      if (!key) return;
      if (hasSucceeded(result) || mayHaveBeenDone(result)) guarded(() => recordSend(workspaceId, key));
      else if (isFirst) guarded(() => withdrawPendingSend(workspaceId, key));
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
