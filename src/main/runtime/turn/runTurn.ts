import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { explainModelFailure, isKeyFailure } from '#main/models/index.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { withNote, type AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { rememberTurn } from '../chat/toldTurns.ts';
import { cleanAnswerText } from './answerText.ts';
import { converse } from './converse.ts';
import { auditFinalAnswer, runCoverage, type Coverage } from './finalAnswer.ts';
import type { TurnEnd } from './hooks.ts';
import { endsOfUnansweredCalls } from './keepUnfinished.ts';
import { openTurn, type OpenTurn, type TurnStart } from './openTurn.ts';
import { joinMessages } from './prepareModelCall.ts';
import { prepareTurn } from './prepareTurn.ts';
import { learnFromRepairs } from './repairToolFailure.ts';
import { runHooks } from './runHooks.ts';
import {
  maybeUpdateSessionTitle,
  recordAuthoringDraftOutcome,
  saveAssistantMessage,
  saveStoppedRoomReply,
} from './saveAnswer.ts';

export interface TurnResult {
  end: TurnEnd;
  /** Tells apart the prompts of a step. */
  promptFingerprint?: string;
  event: AgentEventOf<'complete'> | AgentEventOf<'error'>;
  /** Why the turn failed or was stopped. */
  cause?: unknown;
}

export interface RunTurnOptions extends TurnStart {
  /** Called right before the one event that ends the turn: from then on it takes no more messages. */
  onEnding: () => void;
}

interface Answer {
  content: string;
  capped: boolean;
  coverage: Coverage | null;
}

/** Runs one turn to its end. Never rejects: whatever happens, exactly one end event goes out. */
export async function runTurn({ onEnding, ...start }: RunTurnOptions): Promise<TurnResult> {
  const turn = openTurn(start);
  // Its chat stands in the list by that name while it works, or waits for the owner.
  maybeUpdateSessionTitle(turn.task);
  let result: TurnResult | undefined;

  /** Everything from here to the end event happens at once, so that no message can come in between. */
  function finish(ended: TurnResult, content: string, ending?: AnswerEnding): void {
    if (result) return;
    result = ended;
    const lastWords = cleanAnswerText(turn.segment);
    if (lastWords) turn.report({ type: 'text_segment', content: lastWords });
    turn.close();
    // The next start takes up a planner's turn that has no answer yet.
    const startsAgain = ended.end === 'aborted' && isQuitOfPlanner(turn);
    // The run that a failed step belongs to reports the failure itself.
    const isAnswer = turn.task.type === 'chat' || ended.end === 'completed';
    if (isAnswer && !startsAgain) saveAssistantMessage(turn, content, ending);
    else if (ended.end === 'aborted') saveStoppedRoomReply(turn, lastWords);
    if (ended.end === 'completed') rememberTurn(turn, content);
    maybeUpdateSessionTitle(turn.task);
    if (!startsAgain) recordAuthoringDraftOutcome(turn);
    onEnding();
    start.send(turn.redact(ended.event));
  }

  const complete = (content: string, { capped, coverage }: Partial<Answer> = {}) =>
    ({
      type: 'complete',
      content: turn.redact(content),
      tokenUsage: { ...turn.usage },
      costUsd: turn.costUsd,
      ...(capped && { capped }),
      ...(coverage && { coverageReport: coverage.report }),
    }) as const;

  try {
    await untilAborted(
      turn.signal,
      answerTask(turn, (answer) =>
        finish({ end: 'completed', event: complete(answer.content, answer) }, answer.content),
      ),
    );
  } catch (cause) {
    // Whoever waited in the turn, a question to the owner for one, may still say that it is over.
    if (turn.signal.aborted) await setImmediate();
    for (const end of endsOfUnansweredCalls(turn)) turn.report(end);
    turn.runningCalls.clear();
    const unread = turn.unreadIds();
    const left = unread.length > 0 && { unreadIds: unread };
    if (turn.signal.aborted && turn.task.type === 'chat') {
      const ending: AnswerEnding = { kind: 'stopped', note: stopNote(turn.signal.reason), ...left };
      const content = unfinishedAnswer(turn, ending);
      finish({ end: 'aborted', event: { ...complete(content), stopped: true }, cause }, content, ending);
    } else {
      const explained = turn.task.type === 'chat' ? explainModelFailure(cause) : undefined;
      const message = explained ?? turn.redact(failureText(cause));
      const { contextRefs, excludeContextIds, requiredReview } = turn.task;
      const ending: AnswerEnding = {
        kind: 'failed',
        note: `This answer could not be finished: ${message}`,
        ...(isKeyFailure(cause) && { needsKey: true }),
        ...left,
        askedWith: { contextRefs, excludeContextIds, requiredReview },
      };
      const end = turn.signal.aborted ? 'aborted' : 'failed';
      finish(
        { end, event: { type: 'error', error: message }, cause },
        unfinishedAnswer(turn, ending),
        ending,
      );
    }
  }

  const ended = result ?? {
    end: 'failed',
    event: { type: 'error', error: 'The turn ended without an answer.' },
  };
  await learnFromRepairs(turn);
  await runHooks(turn, 'afterTurn', (hooks) => hooks.afterTurn?.(turn, ended.end));
  return turn.systemPrompt
    ? { ...ended, promptFingerprint: createHash('sha256').update(turn.systemPrompt).digest('hex') }
    : ended;
}

async function answerTask(turn: OpenTurn, finish: (answer: Answer) => void): Promise<void> {
  // Whoever started the turn gets its id, and can listen, before anything happens.
  await setImmediate();
  const { task, signal } = turn;
  await prepareTurn(turn);

  for (;;) {
    const capped = await converse(turn);
    signal.throwIfAborted();
    const text = cleanAnswerText(turn.segment);
    if (!text && turn.answers.length === 0 && task.type === 'chat' && !capped) {
      throw new Error('The AI model gave no answer. Try again, or choose another model.');
    }
    const audited = await auditFinalAnswer(turn, text, { allowRepair: !capped });
    const coverage = await runCoverage(turn);
    signal.throwIfAborted();
    turn.segment = audited || (capped ? CAPPED_NOTE : '');
    // Asked last: what comes later than this finds no running turn and starts its own. The limits of a step
    // hold for whatever is said to it; in a chat each message is work of its own.
    if ((!capped || task.type === 'chat') && joinMessages(turn)) continue;
    const content = [...turn.answers, turn.segment, coverage?.markdown].filter(Boolean).join('\n\n');
    return finish({ content, capped, coverage });
  }
}

const CAPPED_NOTE = 'I stopped before this was finished, because the limit set for this work was reached.';

/** Rejects as soon as the turn is aborted, whatever it waits for. */
async function untilAborted(signal: AbortSignal, work: Promise<void>): Promise<void> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(signal.reason);
  signal.addEventListener('abort', onAbort, { once: true });
  if (signal.aborted) onAbort();
  try {
    await Promise.race([work, aborted]);
  } finally {
    signal.removeEventListener('abort', onAbort);
    // What is left of the work ends at its next look at the signal.
    work.catch(() => {});
    aborted.catch(() => {});
  }
}

/** Aborting with it says that Tavrin closes. */
export const QUIT_REASON = 'quit';

const isQuitOfPlanner = ({ signal, task }: OpenTurn): boolean =>
  signal.reason === QUIT_REASON && task.authoringSessionId !== undefined;

/** What the owner reads. Failures of the program itself help nobody in their own words; they are logged. */
function failureText(cause: unknown): string {
  if (!(cause instanceof Error)) return String(cause);
  if ('code' in cause && cause.code === 'SQLITE_FULL')
    return 'The disk is full. Free some space and try again.';
  const isTechnical =
    cause instanceof TypeError ||
    cause instanceof RangeError ||
    cause instanceof ReferenceError ||
    ('code' in cause && String(cause.code).startsWith('SQLITE_'));
  return isTechnical ? 'Something went wrong in Tavrin. Try again.' : cause.message;
}

export const QUIT_NOTE = 'This answer was not finished, because Tavrin was closed.';

const stopNote = (reason: unknown): string =>
  reason === QUIT_REASON ? QUIT_NOTE : 'Stopped before this answer was finished.';

const unfinishedAnswer = (turn: OpenTurn, ending: AnswerEnding): string =>
  withNote([...turn.answers, cleanAnswerText(turn.segment)].filter(Boolean).join('\n\n'), ending);
