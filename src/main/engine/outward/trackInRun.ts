import { and, eq, isNull, max } from 'drizzle-orm';
import { agentExecutionAttempts, getDb, runSteps } from '#main/db/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { readableName } from '#shared/readableName.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { addresseeOf, deriveIdentity, emailAddressesIn, namesChannelById } from './sendIdentity.ts';
import {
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
} from './sendRecords.ts';
import { doubtsAbout, guarded, hash, metaOf, type SendTracker, wasDone } from './sendTracker.ts';

interface TurnSends {
  /** By key: the calls of this turn. What is stored beside them comes from an earlier attempt. */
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

/** A run does nothing twice, however often it begins anew. */
export function trackInRun(call: ConnectionCall, options: DispatchOptions, runId: string): SendTracker {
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
  const addressee = addresseeOf(call.input);
  const { warning } = doubtsAbout(call, key, {
    work: 'run',
    pending: listPendingSends(workspaceId, runId),
    wasSeen: ({ keyHash }) => turn.handedOver.has(keyHash),
  });
  let current: ReturnType<typeof identify> | undefined;

  const earlier = (): SendTracker['earlier'] => {
    if (state === 'committed')
      return {
        done: `This run has already done this, and ${connectionName} has confirmed it. It was not done again.`,
      };
    if (warning) return { repeats: warning };
    const isById = namesChannelById(call.input);
    const likely = addressee && forgottenSend(options, runId, { tool, addressee, isById });
    return likely ? { repeats: repetition(call, likely) } : undefined;
  };

  return {
    earlier: earlier(),
    handOver(input) {
      current ??= identify(input);
      // Other calls stay in doubt: the owner has decided about this one alone.
      recordSendPending(workspaceId, current.key, metaOf(call, input, options));
      turn.handedOver.add(current.key.keyHash);
    },
    settle(result) {
      if (!current) return;
      const { key: sent, identity } = current;
      const isDone = wasDone(result);
      if (isDone) {
        turn.done.set(identity, (turn.done.get(identity) ?? 0) + 1);
        guarded(() => recordSendCommitted(workspaceId, sent, { tool }));
      } else if (isDone === false) {
        guarded(() => withdrawPendingSend(workspaceId, sent));
      }
    },
  };
}

const repetition = ({ toolName, connectionName }: ConnectionCall, { call }: CommittedSend): string =>
  `Earlier in this run, “${readableName(toolName)}” (${call}) was done already, and ${connectionName} has confirmed it. This one differs from it. Approve unless it would do the same again.`;

/**
 * An agent that is sent back to its work, or started again, does not know what it has done, and words it anew. So what
 * an earlier attempt has sent to the same people, or into the same conversation, is likely the same. One that goes on
 * after a stop knows its answered calls, and means another one.
 */
function forgottenSend(
  { workspaceId, history = [], plannedCalls = [] }: DispatchOptions,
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
  const plannedSends = plannedCalls.map(addresseeOf);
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
