/*
 * Watches a chat's channel until its turn ends and then starts the work that follows a good
 * answer. `followTurn` passes each event to the waiting memory work, and on `complete` it hands
 * the turn to `afterTurn`; an `error` ends the watching and nothing more follows. `afterTurn`
 * announces the end and starts memory and learning jobs that nobody awaits. A failure in one of
 * them is logged as a warning and does not touch the others.
 */
import { type AgentTask } from '#main/contracts/agents.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { extractMcpLearnings, extractSourceLearnings } from '#main/oversight/index.ts';
import { chatChannel, type AgentEvent, type AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { agentRuntime } from '../theRuntime.ts';
import { keepWhileWaiting } from './memory/keepWhileWaiting.ts';
import { rememberExchange, rememberMissed } from './memory/missedExchanges.ts';
import { summarizeLastExchange } from './memory/summarizeLastExchange.ts';

const log = createLogger('chat');

export interface FollowedTurn {
  sessionId: string;
  /** Of the answer. */
  messageId: string;
  task: AgentTask;
}

/** Does what follows a turn once it has ended well. */
export function followTurn(turn: FollowedTurn): void {
  const channel = chatChannel(turn.sessionId);
  const waits = keepWhileWaiting(turn);
  const stop = () => {
    waits.end();
    agentRuntime.off(channel, onEvent);
  };
  const onEvent = (event: AgentEvent) => {
    waits.follow(event);
    if (event.type !== 'complete' && event.type !== 'error') return;
    // The listener goes first, so a later turn on the same channel cannot set off this turn's work
    // again.
    stop();
    if (event.type === 'complete') afterTurn(turn, event, waits.isOvertaken());
  };
  agentRuntime.on(channel, onEvent);
}

function afterTurn(
  { sessionId, messageId, task }: FollowedTurn,
  { stopped, coverageReport }: AgentEventOf<'complete'>,
  overtaken: Promise<boolean>,
): void {
  // Announced before the check below, so incognito and stopped turns are reported too.
  eventBus.emit({ type: 'chat.turn_completed', sessionId, messageId });
  // Half an answer teaches nothing, and the chat may be stopped because it is being deleted.
  if (task.incognito || stopped) return;
  // Known since the turn has chosen its model.
  const { workspaceId, private: isPrivate = false } = task;
  // Work starts at once and its promise is dropped on purpose. The catch keeps a rejection from
  // going unhandled.
  const inBackground = (work: () => Promise<void>, failure: string) =>
    void work().catch((err: unknown) => log.warn({ err, sessionId }, failure));

  inBackground(async () => {
    // No suggestions are offered for an authoring session or an answer with a coverage report;
    // `offer` is then left out of the options.
    const mayOffer = !task.authoringSessionId && coverageReport === undefined;
    const offer = (suggestions: string[]) => {
      // They belong to the last answer, and the owner has gone on.
      if (agentRuntime.isChatSessionActive(sessionId)) return;
      agentRuntime.emit(chatChannel(sessionId), { type: 'followup_suggestions', suggestions });
    };
    const isOvertaken = await overtaken;
    await rememberExchange(workspaceId, { sessionId, messageId, isPrivate }, () =>
      summarizeLastExchange(sessionId, workspaceId, messageId, {
        isPrivate,
        isOvertaken,
        task,
        ...(mayOffer && { offer }),
      }),
    );
    // Reached only if the exchange was remembered without an error. A failure above skips both
    // this event and the missed exchanges.
    eventBus.emit({ type: 'memory.saved', sessionId });
    await rememberMissed(workspaceId);
  }, 'Memory summarization failed (non-fatal)');
  inBackground(
    () => extractMcpLearnings({ source: 'chat', sessionId, workspaceId }),
    'MCP learning extraction failed (non-fatal)',
  );
  if (coverageReport === undefined) return;
  inBackground(
    () => extractSourceLearnings({ workspaceId, report: coverageReport }),
    'Source learning extraction failed (non-fatal)',
  );
}
