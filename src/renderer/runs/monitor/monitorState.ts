/*
 * Reduces the stored record of a run and its live updates to the state that the monitor shows. A
 * stored run starts from the initial state and has its logs replayed, while live agent events are
 * added one at a time through the same trace function. Run states, stored or live, pass through
 * one function that either closes everything for a run that is no longer active or works out which
 * question and approval are open. Questions can come from the run, from an agent event or from an
 * answer that failed to arrive, so the ids answered here are remembered to keep an old one from
 * reopening.
 */
import { initialTraceState, type ActivityState } from '#renderer/chat/model/activity/activityState.ts';
import { proseBeforeRequests } from '#renderer/chat/model/activity/toolCalls.ts';
import { traceEventToAction } from '#renderer/chat/model/activity/traceActions.ts';
import {
  agentEventToTrace,
  eventLogToTraceEvents,
  type TraceEvent,
} from '#renderer/chat/model/activity/traceEvents.ts';
import { traceReducer } from '#renderer/chat/model/activity/traceReducer.ts';
import { besideSummary } from '#shared/feed/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { PendingInput } from '#shared/schemas/pendingInput.ts';
import type { EventLog, RunState, RunUpdate, StoredRun } from '#shared/schemas/runMonitor.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';

/**
 * stepIndex counts from 0 in the steps of the run; the cards add 1 for display.
 */
export interface PendingApproval {
  stepId: string;
  stepName: string;
  approvalMode: 'before' | 'after';
  stepIndex: number;
  totalSteps: number;
}

/** One run as its monitor shows it. Stored logs and live events go the same way into it. */
export interface MonitorState {
  /** Undefined until it is known, null when there is no such run. */
  run: RunState | null | undefined;
  /**
   * Comes only with the stored run. Live states leave it alone, and it outlasts the end of the
   * run.
   */
  planSteps: StoredRun['planSteps'];
  trace: ActivityState;
  /** Words that the agent is still writing. */
  streamingText: string;
  /**
   * There is room for one question, so a newer one takes the place of an older one.
   */
  pendingPanel: PendingInput | null;
  /**
   * Worked out afresh from each run state that arrives; agent events do not touch it.
   */
  pendingApproval: PendingApproval | null;
  /** Nothing is going on: the run has ended, or is set aside until it is resumed. */
  isComplete: boolean;
  /**
   * Grows with each answer given here, and is emptied when the stored run is loaded again or the
   * run ends.
   */
  locallyProvidedInputIds: ReadonlySet<string>;
}

/**
 * The reducer takes updates about the run and the monitor's own reports on an answer alike.
 */
export type MonitorAction =
  | RunUpdate
  | { type: 'input_provided'; inputId: string }
  /** The answer did not arrive, so the run still waits for it. */
  | { type: 'input_lost'; panel: PendingInput };

/**
 * Every reset shares this object and its Set, so neither may be changed in place. The reducer
 * makes a new Set when it adds an id.
 */
export const initialMonitorState: MonitorState = {
  run: undefined,
  planSteps: null,
  trace: initialTraceState,
  streamingText: '',
  pendingPanel: null,
  pendingApproval: null,
  isComplete: false,
  locallyProvidedInputIds: new Set(),
};

export function monitorReducer(state: MonitorState, action: MonitorAction): MonitorState {
  switch (action.type) {
    // Starts over, so streamed words, an open question and the remembered answers are dropped. The
    // trace is replayed first because withRun may still have to end it.
    case 'stored': {
      const { stored } = action;
      return withRun(
        { ...initialMonitorState, planSteps: stored.planSteps, trace: replay(stored) },
        stored.run,
      );
    }
    case 'state':
      return withRun(state, action.run);
    case 'agent_event':
      return withAgentEvent(state, action.event);
    case 'gone':
      return { ...initialMonitorState, run: null };
    // Closes the question at once, without waiting for the run to confirm. If the run's stored
    // question has another id, it opens next: after an answer to "a", a stored "b" appears, but a
    // stored "a" does not.
    case 'input_provided': {
      const locallyProvidedInputIds = new Set([...state.locallyProvidedInputIds, action.inputId]);
      return withStoredQuestion({ ...state, pendingPanel: null, locallyProvidedInputIds });
    }
    case 'input_lost':
      // The question comes back from the action itself, as its id is already among the answered
      // ones and would not be taken from the stored run. A run that is over takes no answer, so
      // nothing is reopened.
      return state.isComplete ? state : { ...state, pendingPanel: action.panel };
  }
}

/**
 * An inactive status resets all but the plan steps, the run and the trace. An active one clears
 * isComplete again, which is how a resumed run comes back to life.
 */
function withRun(state: MonitorState, run: RunState): MonitorState {
  if (!ACTIVE_RUN_STATUSES.has(run.status)) {
    const trace = traceReducer(state.trace, { type: 'TRACE_RUN_ENDED' });
    return { ...initialMonitorState, planSteps: state.planSteps, run, trace, isComplete: true };
  }
  // It may have been answered elsewhere, or have run out of time.
  const asked = state.run?.pendingInput?.inputId;
  // Only a question that the previous run state knew can be closed here. If that state and the
  // panel both have "q1" and the new state asks "q2", the panel closes and "q2" can open below. A
  // panel "q3" that came by an agent event, while the run state still said "q1", stays open.
  const isOver =
    state.pendingPanel?.inputId === asked && (run.isAnswered || run.pendingInput?.inputId !== asked);
  return withStoredQuestion({
    ...state,
    run,
    isComplete: false,
    pendingPanel: isOver ? null : state.pendingPanel,
    pendingApproval: approvalOf(run),
  });
}

/**
 * Gives null when the run has been answered, waits for something else or has no step that fits.
 */
function approvalOf({ status, steps, isAnswered }: RunState): PendingApproval | null {
  if (isAnswered || (status !== 'awaiting_approval' && status !== 'awaiting_step_advance')) return null;
  const waiting = steps.findIndex((step) => step.status === 'awaiting_approval');
  // When no step is marked as waiting, the last one that has begun is meant: completed, completed,
  // pending gives index 1. If all are pending the index is -1, no step is found and there is no
  // approval.
  const stepIndex = waiting === -1 ? steps.findLastIndex((step) => step.status !== 'pending') : waiting;
  const step = steps[stepIndex];
  if (!step) return null;
  // A result shows that the step has done its work. An empty string is a result too and gives
  // "after".
  const approvalMode = step.result === undefined ? 'before' : 'after';
  return { stepId: step.id, stepName: step.name, approvalMode, stepIndex, totalSteps: steps.length };
}

/** A stored question that the owner has just answered must not come back. */
function shouldHydratePendingPanelFromDb({ run, pendingPanel, locallyProvidedInputIds }: MonitorState) {
  // A question that is already open wins over the stored one.
  if (run?.status !== 'awaiting_input' || run.isAnswered || pendingPanel || !run.pendingInput) return false;
  return !locallyProvidedInputIds.has(run.pendingInput.inputId);
}

/**
 * Returns the same object when there is nothing to open. The fallback to null is for the types,
 * since the check has already found a pending input.
 */
const withStoredQuestion = (state: MonitorState): MonitorState =>
  shouldHydratePendingPanelFromDb(state)
    ? { ...state, pendingPanel: state.run?.pendingInput ?? null }
    : state;

/**
 * Events that change nothing return the state they were given, not a copy.
 */
function withAgentEvent(state: MonitorState, event: AgentEvent): MonitorState {
  switch (event.type) {
    case 'token':
      return { ...state, streamingText: state.streamingText + event.content };
    // These words are discarded without entering the trace.
    case 'superseded_text_segment':
      return { ...state, streamingText: '' };
    // The ids are compared so that a late notice about an older question cannot close a newer one.
    case 'ui_panel_resolved':
      return state.pendingPanel?.inputId === event.inputId ? { ...state, pendingPanel: null } : state;
    // A panel that does not block the run is not a question to answer here, so it is ignored.
    case 'ui_panel': {
      const { inputId, panelType, props, blocking } = event;
      return blocking ? { ...state, pendingPanel: { inputId, panelType, props } } : state;
    }
    case 'awaiting_input': {
      const { inputId, toolApproval, question, options } = event;
      // Without an id an answer could not be matched to its question, so such an event is passed
      // over.
      if (typeof inputId !== 'string') return state;
      const panel = isRecord(toolApproval)
        ? { panelType: 'tool_approval', props: { toolName: toolApproval.toolName, args: toolApproval.args } }
        : { panelType: 'ask_user', props: { question, options } };
      return { ...state, pendingPanel: { inputId, ...panel } };
    }
    default: {
      const traced = agentEventToTrace(event);
      if (!traced) return state;
      // A finished text segment goes into the trace, so the streamed words are cleared in the same
      // step; otherwise the text would show twice.
      const streamingText = traced.type === 'text_segment' ? '' : state.streamingText;
      return { ...state, streamingText, trace: withTraceEvent(state.trace, traced) };
    }
  }
}

/**
 * Used for live events and for replay, so that both give the same trace. An event without an
 * action leaves the trace as it was.
 */
function withTraceEvent(trace: ActivityState, event: TraceEvent): ActivityState {
  const action = traceEventToAction(
    event.type === 'text_segment' ? { ...event, content: besideSummary(event.content) } : event,
  );
  const next = action ? traceReducer(trace, action) : trace;
  return event.type === 'text_segment' ? proseBeforeRequests(next) : next;
}

/**
 * Builds one list of events per step, in step order, each opened by a step_started made up here
 * from the step's record. A pending step without events is left out. A run without steps falls
 * back to its own log.
 */
function replay({ run: { steps }, eventLogJson, stepLogs }: StoredRun): ActivityState {
  const logs = steps.map(({ id, name, status }, stepIndex): TraceEvent[] => {
    const events = eventLogToTraceEvents(traceEventsForStep(eventLogJson, stepLogs[id], steps.length));
    // A paused step is pending again, but has its log.
    if (status === 'pending' && events.length === 0) return [];
    return [{ type: 'step_started', stepId: id, stepName: name, stepIndex }, ...events];
  });
  const events = steps.length === 0 ? eventLogToTraceEvents(eventLogJson) : logs.flat();
  return events.reduce(withTraceEvent, initialTraceState);
}

/**
 * Only the first entry counts. An empty log is not a summary.
 */
const isSummary = (log: EventLog): boolean => log[0]?.type === 'log_summary';

/** The log of a run with one step is that step's, unless it was compacted and the step's own was not. */
function traceEventsForStep(runLog: EventLog | null, own: EventLog | null | undefined, stepCount: number) {
  // With several steps each one uses its own log, or an empty one if it has none. With a single
  // step the run's log is preferred. If the run's log begins with a summary and the step's log has
  // entries and does not, the step's is taken; if both are summaries, the run's is.
  const stepLog = own ?? [];
  if (stepCount !== 1 || !runLog?.length) return stepLog;
  return isSummary(runLog) && stepLog.length > 0 && !isSummary(stepLog) ? stepLog : runLog;
}
