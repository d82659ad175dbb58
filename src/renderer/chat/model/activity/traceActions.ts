/*
 * Translates trace events into the actions that a reducer takes. Most events keep their payload
 * and only change their type through the table; browser events are wrapped whole, and compile
 * progress becomes a status message. dispatchTraceEvent does both steps and dispatches nothing
 * when an event has no action.
 */
import type { BrowserEvent } from './browserRuns.ts';
import type { TraceEvent } from './traceEvents.ts';

const ACTION_TYPES = {
  tool_requested: 'TRACE_TOOL_REQUESTED',
  tool_call: 'TRACE_TOOL_CALL',
  call_changed: 'TRACE_CALL_CHANGED',
  tool_result: 'TRACE_TOOL_RESULT',
  plan: 'TRACE_PLAN',
  plan_update: 'TRACE_PLAN_UPDATE',
  progress: 'TRACE_PROGRESS',
  context_loaded: 'TRACE_CONTEXT_LOADED',
  cost_update: 'TRACE_COST_UPDATE',
  structured_output: 'TRACE_STRUCTURED_OUTPUT',
  run_started: 'TRACE_RUN_STARTED',
  run_completed_event: 'TRACE_RUN_COMPLETED',
  step_started: 'TRACE_STEP_STARTED',
  status: 'TRACE_STATUS',
  ui_panel: 'TRACE_UI_PANEL',
  text_segment: 'TRACE_TEXT_SEGMENT',
  user_steer_message: 'TRACE_USER_STEER',
  tool_arg_coerced: 'TRACE_TOOL_ARG_COERCED',
  propose_step_lint: 'TRACE_PROPOSE_STEP_LINT',
  playbook_auto_repaired: 'TRACE_PLAYBOOK_AUTO_REPAIRED',
  reasoning: 'TRACE_REASONING',
  reasoning_complete: 'TRACE_REASONING_COMPLETE',
} as const;

type Renamed = keyof typeof ACTION_TYPES;

/**
 * TRACE_RESET and TRACE_RUN_ENDED come from no event, so they have to be dispatched directly. The
 * mapped part derives each payload from its TraceEvent, which keeps the two in step.
 */
export type TraceAction =
  | { type: 'TRACE_RESET' }
  | { type: 'TRACE_RUN_ENDED' }
  | { type: 'TRACE_BROWSER'; event: BrowserEvent }
  | {
      [Type in Renamed]: { type: (typeof ACTION_TYPES)[Type] } & Omit<
        Extract<TraceEvent, { type: Type }>,
        'type'
      >;
    }[Renamed];

/** What an event does to the activity; undefined for an event that changes nothing. */
export function traceEventToAction(event: TraceEvent): TraceAction | undefined {
  switch (event.type) {
    case 'browser_action':
    case 'browser_view':
    case 'browser_download':
      return { type: 'TRACE_BROWSER', event };
    case 'compile_progress':
      // Phase "bind" with message "Binding tools" reads "[Compile · bind] Binding tools".
      return { type: 'TRACE_STATUS', message: `[Compile · ${event.phase}] ${event.message}` };
    default:
      // The own-property check keeps inherited names such as toString from matching. The type
      // comes after the spread so that it replaces the event's own.
      return Object.hasOwn(ACTION_TYPES, event.type)
        ? ({ ...event, type: ACTION_TYPES[event.type] } as TraceAction)
        : undefined;
  }
}

export function dispatchTraceEvent(dispatch: (action: TraceAction) => void, event: TraceEvent): void {
  const action = traceEventToAction(event);
  if (action) dispatch(action);
}
