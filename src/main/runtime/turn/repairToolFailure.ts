/*
 * Follows the tool calls of a turn and, when one fails, hands the failure with its circumstances
 * to that turn's repair tracker. The tracker can push a notice to the model or ask for advice,
 * which is reported and put before the model as a notice. A later success is told to the same
 * tracker, so that learnFromRepairs can keep what helped. Trouble in the repair itself is logged
 * and does not end the turn.
 */
import { eq } from 'drizzle-orm';
import { mcpBridge, parseConnectionId } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { suggestFallback, TurnRepairs, type RepairContract } from '#main/oversight/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { lastFailureOf } from '../trackers/repeats/repeatedCalls.ts';
import { normalizeErrorMessage } from '../trackers/repeats/RepairTracker.ts';
import type { OpenTurn } from './openTurn.ts';
import type { TurnToolCall, TurnToolResult } from './turn.ts';

const log = createLogger('agent-runtime');

/**
 * One tracker for each turn, held weakly so that it can go when the turn does.
 */
const repairs = new WeakMap<OpenTurn, TurnRepairs>();

/** Tells the model how to go on when a tool keeps failing, and notes when that has helped. */
export async function repairToolFailure(
  turn: OpenTurn,
  call: TurnToolCall,
  { outcome, error: errorMessage = '' }: TurnToolResult,
): Promise<void> {
  const { task, signal, iterations: round } = turn;
  const failedTool = call.name;
  try {
    // Reads the map directly: a success before any failure has nothing to repair and creates no
    // tracker.
    if (outcome === 'ok') repairs.get(turn)?.succeeded(call.name, round);
    if (outcome !== 'error') return;
    // Without a recorded failure this counts as the first and is not withheld. With failures at 2,
    // isRepeated below becomes true.
    const { failures = 1, shouldBail: isWithheld = false } = lastFailureOf(turn, call) ?? {};
    await repairsOf(turn).failed({
      failedTool,
      errorMessage,
      round,
      toolContract: contractOf(call),
      isRepeated: failures > 1,
      isWithheld,
      isSignedOut: isSignedOut(failedTool),
      unattended: task.unattended === true,
      pushNotice: turn.notify,
      signal,
      // Passed as a function, so reporting a failure does not by itself cost a call to the
      // advisor.
      advise: () => askAdvisor(turn, failedTool, errorMessage, isWithheld),
    });
  } catch (err) {
    log.warn({ err, tool: call.name }, 'Repair of a failing tool failed (non-fatal)');
  }
  // Stands outside the try, because the catch above also swallows an abort; here a cancelled turn
  // still stops.
  signal.throwIfAborted();
}

/** Keeps for later runs which repairs of this turn have helped. */
export const learnFromRepairs = async (turn: OpenTurn): Promise<void> => repairs.get(turn)?.learn();

function repairsOf(turn: OpenTurn): TurnRepairs {
  const { workspaceId, runId, stepId, incognito } = turn.task;
  // Repairs are tied to a step only when both ids are known and the run is not incognito.
  const step = runId && stepId && !incognito ? { runId, stepId } : undefined;
  const known = repairs.get(turn) ?? new TurnRepairs(workspaceId, step);
  repairs.set(turn, known);
  return known;
}

/** A tool that declares nothing counts as one that must not be repeated. */
const contractOf = ({ name, definition, sideEffects = 'external_write' }: TurnToolCall): RepairContract =>
  mcpBridge.getMcpToolContract(name) ?? {
    sideEffects,
    isIdempotent: toolRegistry.getReliability(name) !== 'non_idempotent',
    failureModes: definition.failureModes?.slice(),
    repairStrategies: definition.repairStrategies?.slice(),
  };

/**
 * A tool that belongs to no connection, or whose connection has no row, counts as signed in.
 */
function isSignedOut(toolName: string): boolean {
  const connectionId = parseConnectionId(toolName);
  if (!connectionId) return false;
  const { id, status } = connections;
  return (
    getDb().select({ status }).from(connections).where(eq(id, connectionId)).get()?.status === 'needs_reauth'
  );
}

async function askAdvisor(turn: OpenTurn, failedTool: string, errorMessage: string, isWithheld: boolean) {
  const { task, trace, signal } = turn;
  const reason = isWithheld ? 'repair_bail' : 'repeated_failure';
  // Holds one entry for each call, in order; the Set below reduces repeated tools to one mention.
  const tried = trace.flatMap((event) => (event.type === 'tool_call' ? [event.tool] : []));
  // The goal is redacted and the error normalized before they go to the advisor, and a private
  // task also fixes the model that is used.
  const advice = await suggestFallback(
    {
      workspaceId: task.workspaceId,
      stepGoal: turn.redact(task.userMessage ?? ''),
      failedTool,
      errorMessage: normalizeErrorMessage(errorMessage),
      toolsTriedThisStep: [...new Set(tried)],
      availableTools: turn.tools,
      reason,
      runId: task.runId,
      modelOverride: task.private ? TAVRIN_PRIVATE : undefined,
    },
    signal,
  );
  if (!advice) return null;

  const { recommendation, suggestedTool, suggestedActivation: skill } = advice;
  turn.report({ type: 'fallback_advisor', failedTool, reason, ...advice });
  // Lines for a tool or a skill that was not suggested are falsy and are filtered out before
  // joining.
  turn.notify(
    [
      '[System notice — Failure advisor]',
      recommendation,
      suggestedTool && `Try calling: \`${suggestedTool}\` next.`,
      skill && `Or get tools for it with \`activate_tools({ purpose: '${skill}' })\`, then call them.`,
    ]
      .filter(Boolean)
      .join('\n'),
  );
  return advice;
}
