import { isProvided } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRepair, type StrategyOutcome } from '#main/contracts/toolRepair.ts';
import type { OpenTurn } from './openTurn.ts';
import { offeredTools } from './prepareModelCall.ts';

const log = createLogger('agent-runtime');

/** Looks for another way once a tool has failed too often. */
export async function repairToolFailure(
  turn: OpenTurn,
  failedTool: string,
  errorMessage: string,
): Promise<void> {
  if (!isProvided(toolRepair)) return;
  try {
    await toolRepair.repairToolFailure({
      task: turn.task,
      failedTool,
      errorMessage,
      unattended: turn.task.unattended === true,
      pushNotice: turn.notify,
      advisor: () => askAdvisor(turn, failedTool, errorMessage),
    });
  } catch (err) {
    turn.signal.throwIfAborted();
    log.warn({ err, tool: failedTool }, 'Repair of a failing tool failed (non-fatal)');
  }
}

async function askAdvisor(
  turn: OpenTurn,
  failedTool: string,
  errorMessage: string,
): Promise<StrategyOutcome> {
  const { task, trace, signal } = turn;
  const reason = 'repair_bail';
  const tried = trace.flatMap((event) => (event.type === 'tool_call' ? [event.tool] : []));
  const advice = await toolRepair.suggestFallback(
    {
      workspaceId: task.workspaceId,
      stepGoal: task.userMessage ?? '',
      failedTool,
      errorMessage,
      toolsTriedThisStep: [...new Set(tried)],
      availableTools: offeredTools(turn).map(({ name, description }) => ({ name, description })),
      reason,
    },
    signal,
  );
  if (!advice) return { outcome: 'still_failing', reason: 'advisor returned null' };

  const { recommendation, suggestedTool, suggestedActivation: skill } = advice;
  turn.report({ type: 'fallback_advisor', failedTool, reason, ...advice });
  turn.notify(
    [
      '[System notice — Failure advisor]',
      recommendation,
      suggestedTool && `Try calling: \`${suggestedTool}\` next.`,
      skill &&
        `Or unlock the ${skill} skill via: \`activate_tools({ skills: ['${skill}'] })\`, then call its tools.`,
    ]
      .filter(Boolean)
      .join('\n'),
  );
  return { outcome: 'still_failing' };
}
