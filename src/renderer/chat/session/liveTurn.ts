import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { initialTraceState, type ActivityState } from '../model/activity/activityState.ts';
import { proseBeforeRequests } from '../model/activity/toolCalls.ts';
import { traceEventToAction } from '../model/activity/traceActions.ts';
import { agentEventToTrace } from '../model/activity/traceEvents.ts';
import { traceReducer } from '../model/activity/traceReducer.ts';

/** A panel that the turn waits for. */
export interface GatePanel {
  panelType: string;
  inputId: string;
  props: Record<string, unknown>;
}

/** Offers to look into what a research reply did not cover. */
export interface CoverageFollowup {
  label: string;
  prefilledQuery: string;
}

/** The reply that is coming, and what the last one left behind. */
export interface LiveTurn {
  traceState: ActivityState;
  /** Answer text since the last finished stretch of prose. */
  streamingText: string;
  /** Answer text that stands in the trace already, because a tool was called after it. */
  settledText: string;
  isStreaming: boolean;
  isStopping: boolean;
  thinkingPhase: string | null;
  contextTokens: number;
  contextBudget: number;
  gatePanel: GatePanel | null;
  /** What the owner said into the turn that it has not read yet. */
  queuedTexts: string[];
  followupSuggestions: string[];
  coverageFollowups: CoverageFollowup[];
  errorMessage: string | null;
}

export const initialLiveTurn: LiveTurn = {
  traceState: initialTraceState,
  streamingText: '',
  settledText: '',
  isStreaming: false,
  isStopping: false,
  thinkingPhase: null,
  contextTokens: 0,
  contextBudget: 0,
  gatePanel: null,
  queuedTexts: [],
  followupSuggestions: [],
  coverageFollowups: [],
  errorMessage: null,
};

/** A turn that has begun. How full the context is stays known until the turn reports it anew. */
export const beginTurn = ({ contextTokens, contextBudget }: LiveTurn): LiveTurn => ({
  ...initialLiveTurn,
  contextTokens,
  contextBudget,
  isStreaming: true,
});

const ended = (turn: LiveTurn): LiveTurn => ({
  ...turn,
  isStreaming: false,
  isStopping: false,
  thinkingPhase: null,
  gatePanel: null,
  queuedTexts: [],
});

const without = (texts: string[], text: string): string[] => {
  const index = texts.indexOf(text);
  return index === -1 ? texts : texts.toSpliced(index, 1);
};

/** Live events, replayed ones and those of a stored turn all go through here, so that they end up alike. */
export function applyAgentEvent(turn: LiveTurn, event: AgentEvent): LiveTurn {
  switch (event.type) {
    case 'followup_suggestions':
      return { ...turn, followupSuggestions: event.suggestions };
    case 'complete':
      return { ...ended(turn), coverageFollowups: coverageFollowups(event.coverageReport) };
    case 'error':
      return { ...ended(turn), errorMessage: event.error };
    // A step's test writes into the chat without any turn.
    case 'chat_message_appended':
    case 'chat_named':
      return turn;
    case 'ui_panel_resolved':
      return turn.gatePanel?.inputId === event.inputId ? { ...turn, gatePanel: null } : turn;
    default:
      // A turn can begin without this window: after a restart, or from another one.
      return applyWork(turn.isStreaming ? turn : beginTurn(turn), event);
  }
}

type WorkEvent = Exclude<
  AgentEvent,
  AgentEventOf<'followup_suggestions' | 'complete' | 'error' | 'ui_panel_resolved' | 'chat_named'>
>;

function applyWork(turn: LiveTurn, event: WorkEvent): LiveTurn {
  switch (event.type) {
    case 'token':
      return { ...turn, streamingText: turn.streamingText + event.content, thinkingPhase: null };
    case 'thinking':
      return { ...turn, thinkingPhase: event.phase };
    case 'context_usage':
      return { ...turn, contextTokens: event.tokenCount, contextBudget: event.budget };
    case 'chat_message_queued':
      return { ...turn, queuedTexts: [...turn.queuedTexts, event.content] };
    case 'user_steer_message':
      return withTrace({ ...turn, queuedTexts: without(turn.queuedTexts, event.content) }, event);
    case 'tools_activated':
      return { ...turn, thinkingPhase: null };
    case 'tool_requested':
      return withTrace(settleText(turn), event);
    case 'text_segment':
      return finishProse(turn, event.content);
    case 'superseded_text_segment':
      return { ...turn, streamingText: '', settledText: '' };
    case 'ui_panel': {
      const { panelType, inputId, props, blocking } = event;
      return withTrace(blocking ? { ...turn, gatePanel: { panelType, inputId, props } } : turn, event);
    }
    default:
      return withTrace(turn, event);
  }
}

const tellProse = (turn: LiveTurn, content: string): LiveTurn =>
  withTrace(turn, { type: 'text_segment', content });

/** What was said before a tool was called stands before the call, although it is reported after it. */
function settleText(turn: LiveTurn): LiveTurn {
  const text = turn.streamingText.trim();
  if (text === '') return turn;
  return { ...tellProse(turn, text), streamingText: '', settledText: turn.settledText + text };
}

/** A stretch of prose is reported once it is over; the owner has read it by then. */
function finishProse(turn: LiveTurn, reported: string): LiveTurn {
  const { settledText, streamingText } = turn;
  const finished = { ...turn, streamingText: '', settledText: '' };
  if (settledText !== '')
    return streamingText.trim() === '' ? finished : tellProse(finished, streamingText.trim());
  // A long one is reported cut off.
  const cutAt = reported.lastIndexOf('... [truncated, ');
  const isCut = cutAt > 0 && streamingText.trimStart().startsWith(reported.slice(0, cutAt));
  const told = tellProse(finished, isCut ? streamingText.trim() : reported);
  return { ...told, traceState: proseBeforeRequests(told.traceState) };
}

function withTrace(turn: LiveTurn, event: AgentEvent): LiveTurn {
  const traced = agentEventToTrace(event);
  const action = traced && traceEventToAction(traced);
  return action ? { ...turn, traceState: traceReducer(turn.traceState, action) } : turn;
}

/** The running turn as it was when the window came back to it. */
export function replayTurn({ events, plan, accumulatedText, pendingPanel }: ChatStreamReplay): LiveTurn {
  const hasPlan = events.some(({ type }) => type === 'plan');
  const told: AgentEvent[] = [
    // The list of events is full at some point; the plan is kept apart from it.
    ...(plan && !hasPlan ? [{ type: 'plan', items: plan } as const] : []),
    ...events,
    ...(pendingPanel ? [pendingPanel] : []),
  ];
  const turn = told.reduce(applyAgentEvent, beginTurn(initialLiveTurn));
  return { ...turn, streamingText: accumulatedText };
}

const MAX_COVERAGE_FOLLOWUPS = 4;
const MAX_LABEL_CHARS = 48;

function coverageFollowups(report: unknown): CoverageFollowup[] {
  const gaps = isRecord(report) && Array.isArray(report.gaps) ? report.gaps : [];
  return gaps
    .flatMap((gap) => textOf(gap) ?? [])
    .slice(0, MAX_COVERAGE_FOLLOWUPS)
    .map((gap) => ({
      label: gap.length > MAX_LABEL_CHARS ? `${gap.slice(0, MAX_LABEL_CHARS - 1)}…` : gap,
      prefilledQuery: `Look further into this gap in your last answer: ${gap}`,
    }));
}
