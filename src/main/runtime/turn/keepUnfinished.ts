import { getDb, timestamp, unfinishedAnswers } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type AgentEventOf, MAY_HAVE_RUN, NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import { traceForSaving } from '../events/traceForSaving.ts';
import type { OpenTurn } from './openTurn.ts';

const log = createLogger('agent-runtime');

/** A call whose end nobody saw must not look as if it had never been made, nor as if it had worked. */
export const endsOfUnansweredCalls = ({ runningCalls }: OpenTurn): AgentEventOf<'tool_result'>[] =>
  [...runningCalls].map(([id, { tool, startedAt }]) => ({
    type: 'tool_result',
    tool,
    output: {
      error: startedAt === undefined ? NEVER_RAN : MAY_HAVE_RUN,
    },
    durationMs: startedAt === undefined ? 0 : Date.now() - startedAt,
    outcome: 'error',
    id,
  }));

/**
 * Stores a chat's turn as it would end if Tavrin ended now. To be called around whatever changes something: after a
 * crash nobody would know of it, and do it again. Never fails.
 */
export function keepUnfinished(turn: OpenTurn): void {
  const { id, task, model, trace } = turn;
  const { type, sessionId, incognito, authoringSessionId, secretsAccessed } = task;
  // A planner's turn starts again as a whole, and one that was stopped is saved already.
  if (type !== 'chat' || !sessionId || incognito || authoringSessionId || turn.signal.aborted) return;
  const soFar = {
    executionTrace: traceForSaving([...trace, ...endsOfUnansweredCalls(turn)], secretsAccessed).map(
      (event) => ({ ...event }),
    ),
    unreadIds: turn.unreadIds(),
    createdAt: timestamp(),
  };
  try {
    getDb()
      .insert(unfinishedAnswers)
      .values({ ...soFar, id, sessionId, model, private: task.private ?? false })
      .onConflictDoUpdate({ target: unfinishedAnswers.id, set: soFar })
      .run();
  } catch (err) {
    log.warn({ err, sessionId }, 'What a turn has done so far could not be stored');
  }
}
