import type { AgentTask } from '#main/contracts/agents.ts';
import { isTracedEvent, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { redactValue, StreamRedactor } from '../events/secrets.ts';
import { foldEvent } from '../events/traceForSaving.ts';
import { cleanAnswerText, cutSegment } from './answerText.ts';
import type { Turn } from './turn.ts';

export interface TurnStart {
  id: string;
  task: AgentTask;
  channel: string;
  signal: AbortSignal;
  /** Delivers an event to the turn's channel. */
  send: (event: AgentEvent) => void;
  /** Takes what the owner has said to the turn since the last time. */
  takeMessages: () => string[];
  /** Whether there is something to take. */
  hasMessages: () => boolean;
  /** Of the stored ones among them. */
  unreadIds: () => string[];
}

/** What only the stages of a turn see of it. */
export interface OpenTurn extends Turn, Pick<TurnStart, 'takeMessages' | 'hasMessages' | 'unreadIds'> {
  /** The owner has declined one of the calls that the model made last. */
  hasDeclined: boolean;
  /** Answer text that has been streamed since the last segment. */
  segment: string;
  /** Finished answers to messages that others followed in the same turn. */
  readonly answers: string[];
  readonly notices: string[];
  /** Calls under way, and whether their tools have started. */
  readonly runningCalls: Map<string, { tool: string; startedAt: number | undefined; declined?: true }>;
  /** Reasoning blocks of earlier model calls: their numbers must not be used again. */
  reasoningBlocks: number;
  /** Ends a stretch of prose that more work follows. */
  flushSegment(): void;
  /** Takes back what was streamed after this beginning of the segment. */
  returnToSegment(beginning: string): void;
  /** From now on nothing that is still under way can say anything more. */
  close(): void;
}

export function openTurn({ id, task, channel, signal, send, ...said }: TurnStart): OpenTurn {
  const stream = new StreamRedactor(() => task.secretsAccessed);
  let isClosed = false;

  const sendHeldText = () => {
    const rest = stream.flush();
    if (rest) send({ type: 'token', content: rest });
  };

  const turn: OpenTurn = {
    id,
    task,
    channel,
    signal,
    ...said,
    hasDeclined: false,
    trace: [],
    model: '',
    systemPrompt: '',
    notes: '',
    messages: [],
    tools: [],
    onCall: [],
    activatedMcpTools: new Map(),
    plan: undefined,
    compiledPlan: undefined,
    planStatusChanged: false,
    iterations: 0,
    usage: { input: 0, output: 0 },
    costUsd: 0,
    createdArtifacts: new Map(),
    verifierAttempts: new Map(),
    segment: '',
    answers: [],
    notices: [],
    runningCalls: new Map(),
    reasoningBlocks: 0,

    redact: (value) => redactValue(value, task.secretsAccessed),

    emit(event) {
      if (isClosed) return;
      if (event.type === 'token') {
        const content = stream.push(event.content);
        if (content) send({ type: 'token', content });
        return;
      }
      sendHeldText();
      followPlan(turn, event);
      send(turn.redact(event));
    },

    report(event) {
      if (isClosed) return;
      turn.emit(event);
      if (!isTracedEvent(event)) return;
      const kept = turn.redact(event);
      if (foldEvent(turn.trace, kept) === -1) turn.trace.push(kept);
    },

    notify: (text) => void turn.notices.push(text),

    noteDeclined() {
      // Calls are made one after the other.
      for (const call of turn.runningCalls.values()) call.declined = true;
      turn.hasDeclined = true;
    },

    flushSegment() {
      const content = cutSegment(cleanAnswerText(turn.segment));
      turn.segment = '';
      if (content) turn.report({ type: 'text_segment', content });
    },

    returnToSegment(beginning) {
      if (turn.segment === beginning) return;
      turn.report({ type: 'superseded_text_segment', content: cutSegment(turn.segment) });
      turn.segment = beginning;
      if (beginning) turn.emit({ type: 'token', content: beginning });
    },

    close() {
      if (!isClosed) sendHeldText();
      isClosed = true;
    },
  };
  return turn;
}

/** The plan tools speak through events only. */
function followPlan(turn: Turn, event: AgentEvent): void {
  if (event.type === 'plan') {
    turn.plan = event.items.map((item) => ({ ...item }));
  } else if (event.type === 'plan_update') {
    const item = turn.plan?.[event.index];
    if (item) item.status = event.status;
    turn.compiledPlan?.setStatus(event.index, event.status);
  }
}
