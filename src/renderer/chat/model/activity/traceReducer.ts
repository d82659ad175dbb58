/*
 * Folds trace actions, one at a time, into the activity that stands for a chat turn or a run. Tool
 * calls and browser events are handed to their own helpers, plans go through withPlan, and the
 * rest is handled in the switch. Before a new step begins or the run ends, settle closes whatever
 * is still open, so that a filed step holds nothing running. State is replaced and not changed in
 * place, and an action that fits nothing gives back the state it got. reduceTraceEvents does the
 * same for a whole list of events.
 */
import { NEVER_RAN, type LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import {
  beginStep,
  initialTraceState,
  type ActivityState,
  type NarrationNode,
  type PlanStep,
  type PlanStepStatus,
  type ToolCallEntry,
} from './activityState.ts';
import { applyBrowserTrace } from './browserRuns.ts';
import {
  addToolCall,
  changeToolCall,
  receiveToolResult,
  tagLatest,
  transitionToolStatus,
  withInput,
} from './toolCalls.ts';
import { traceEventToAction, type TraceAction } from './traceActions.ts';
import type { TraceEvent } from './traceEvents.ts';

export function traceReducer(state: ActivityState, action: TraceAction): ActivityState {
  // There is no default: a new action type needs its own case, or the function would end without a
  // state.
  switch (action.type) {
    case 'TRACE_RESET':
      return initialTraceState;
    case 'TRACE_TOOL_REQUESTED': {
      const { tool, input, id } = action;
      return addToolCall(state, { id, tool, input, status: 'requested' });
    }
    case 'TRACE_TOOL_CALL': {
      const { tool, input, id } = action;
      // A call that was announced as requested moves on to running; only when none fits is it
      // added. Adding it straight away would list such a call twice.
      return (
        transitionToolStatus(state, tool, id, 'requested', 'running') ??
        addToolCall(state, { id, tool, input, status: 'running' })
      );
    }
    case 'TRACE_CALL_CHANGED':
      // A change to a call that is not known leaves the state as it is.
      return changeToolCall(state, withInput(action.id, action.input)) ?? state;
    case 'TRACE_TOOL_RESULT':
      return receiveToolResult(state, action);
    case 'TRACE_TOOL_ARG_COERCED':
      return changeToolCall(state, tagLatest(action.tool, action.coercions)) ?? state;
    case 'TRACE_PLAN':
      // A new plan replaces the old one whole: its steps start without calls, and a status that is
      // not known counts as pending.
      return withPlan(
        state,
        action.items.map(({ text, status }) => ({
          name: text,
          status: isPlanStatus(status) ? status : 'pending',
          toolCalls: [],
        })),
      );
    case 'TRACE_PLAN_UPDATE': {
      const { index, status } = action;
      const step = state.plan?.[index];
      // The check for the step also guards the call of with below, which throws for an index
      // outside the list.
      if (!state.plan || !step || !isPlanStatus(status)) return state;
      // Only "active" names its step. After any other status withPlan works out anew which step is
      // under way.
      return withPlan(
        state,
        state.plan.with(index, { ...step, status }),
        status === 'active' ? index : undefined,
      );
    }
    case 'TRACE_PROGRESS': {
      const { phase, summary, percentComplete } = action;
      // An empty phase falls back to the summary too, hence || and not ??.
      const name = phase || summary;
      const entry = { name, summary, status: percentComplete === 100 ? 'completed' : 'started' };
      const index = state.phases.findIndex((other) => other.name === name);
      // A phase that is known keeps its place and is only updated; the others are left alone.
      if (index !== -1) return { ...state, phases: state.phases.with(index, entry) };
      // The next phase ends the one before it: nothing else reports that.
      const earlier = state.phases.map((other) => ({ ...other, status: 'completed' }));
      // With "read" started, a first report of "write" gives "read" completed and "write" started.
      return { ...state, phases: [...earlier, entry] };
    }
    case 'TRACE_CONTEXT_LOADED': {
      // Reported again when more is loaded, with or without what was there before.
      const keyOf = ({ kind, name, id }: LoadedContextItem) => `${kind}:${id ?? name}`;
      const known = new Set(state.contextItems.map(keyOf));
      const added = action.items.filter((item) => !known.has(keyOf(item)));
      return { ...state, contextItems: [...state.contextItems, ...added] };
    }
    case 'TRACE_COST_UPDATE':
      // The figure replaces the one before, so it has to be the total so far and not an increase.
      return { ...state, cost: action.costUsd };
    case 'TRACE_STATUS':
      return { ...state, statusMessages: [...state.statusMessages, action.message] };
    case 'TRACE_RUN_STARTED': {
      const { runId, playbookId, playbookName } = action;
      return {
        ...state,
        runSteps: [...state.runSteps, { runId, playbookId, playbookName, status: 'running' }],
      };
    }
    case 'TRACE_RUN_COMPLETED':
      return {
        ...state,
        runSteps: state.runSteps.map((run) =>
          run.runId === action.runId ? { ...run, status: 'done' } : run,
        ),
      };
    case 'TRACE_UI_PANEL': {
      const { panelType, props } = action;
      return { ...state, panels: [...state.panels, { panelType, props }] };
    }
    case 'TRACE_TEXT_SEGMENT':
      return tell(state, { kind: 'prose', content: action.content });
    case 'TRACE_USER_STEER':
      return tell(state, { kind: 'user_steer', content: action.content });
    case 'TRACE_REASONING': {
      const { blockIndex, content } = action;
      const block = state.reasoningBlocks[blockIndex];
      // Reasoning comes in pieces that are joined in order; a piece that arrives late does not
      // reopen a completed block.
      const reasoningBlocks = {
        ...state.reasoningBlocks,
        [blockIndex]: { content: (block?.content ?? '') + content, complete: block?.complete ?? false },
      };
      const grown = { ...state, reasoningBlocks };
      // Only the first piece adds a node to the narration, so the block stands where it began,
      // however long it grows.
      return block ? grown : tell(grown, { kind: 'reasoning', blockIndex });
    }
    case 'TRACE_REASONING_COMPLETE': {
      const block = state.reasoningBlocks[action.blockIndex];
      // A block without any content has no node in the narration, so its end is ignored.
      if (!block) return state;
      const reasoningBlocks = {
        ...state.reasoningBlocks,
        [action.blockIndex]: { ...block, complete: true },
      };
      return { ...state, reasoningBlocks };
    }
    case 'TRACE_BROWSER':
      return applyBrowserTrace(state, action.event);
    case 'TRACE_STEP_STARTED': {
      const { stepId, stepName, stepIndex } = action;
      const step = { stepId, stepName, stepIndex };
      // A step is announced by the run and again by its own log.
      const isAnnouncedAgain = state.currentStep?.stepId === stepId && !hasActivity(state);
      // Settling comes first, since beginStep files the step as it then stands.
      return isAnnouncedAgain ? { ...state, currentStep: step } : beginStep(settle(state), step);
    }
    case 'TRACE_RUN_ENDED': {
      const settled = settle(state);
      // Without a step, as in a plain chat, there is nothing to file, and the settled activity
      // stays in view.
      return settled.currentStep ? beginStep(settled, null) : settled;
    }
    case 'TRACE_STRUCTURED_OUTPUT':
    case 'TRACE_PROPOSE_STEP_LINT':
    case 'TRACE_PLAYBOOK_AUTO_REPAIRED':
      return state;
  }
}

const tell = (state: ActivityState, node: NarrationNode): ActivityState => ({
  ...state,
  narration: state.narration.concat([node]),
});

/**
 * Takes unknown, since the status comes from reported events and may be any value.
 */
const isPlanStatus = (status: unknown): status is PlanStepStatus =>
  status === 'pending' || status === 'active' || status === 'done' || status === 'skip';

/**
 * Agents report what they finished, seldom what they begin: the first step that is left is the one that
 * they are at, unless another was named.
 */
function withPlan(state: ActivityState, plan: PlanStep[], named?: number): ActivityState {
  const isActive = ({ status }: PlanStep) => status === 'active';
  // A named step wins over one that is already active: naming 1 in a plan whose step 0 is active
  // moves the activity to 1.
  const current = named ?? plan.findIndex(isActive);
  // For done, pending, pending this gives 1. With nothing active or pending it stays -1, and no
  // step is under way.
  const activePlanIndex = current === -1 ? plan.findIndex(({ status }) => status === 'pending') : current;
  return {
    ...state,
    activePlanIndex,
    plan: plan.map((step, index) => {
      // At most one step is active after this. Another that was active falls back to pending, not
      // done, since nobody reported it finished.
      if (index === activePlanIndex) return isActive(step) ? step : { ...step, status: 'active' };
      return isActive(step) ? { ...step, status: 'pending' } : step;
    }),
  };
}

/**
 * An empty plan counts as activity as well. Reasoning counts through the node that its first piece
 * adds to the narration.
 */
const hasActivity = ({ plan, ...state }: ActivityState): boolean =>
  plan !== null ||
  [state.narration, state.contextItems, state.phases, state.statusMessages, state.panels].some(
    ({ length }) => length > 0,
  );

/** Nothing is going on any more: what was cut off is not shown as running for ever, nor as done. */
function settle(state: ActivityState): ActivityState {
  // Calls that have finished pass through unchanged, so settling twice does no harm. A call that
  // only waited gets another message than one that was cut off.
  const stop = (call: ToolCallEntry): ToolCallEntry => {
    if (call.status === 'requested') return { ...call, status: 'error', errorMessage: NEVER_RAN };
    return call.status === 'running'
      ? { ...call, status: 'error', errorMessage: 'Stopped before it finished' }
      : call;
  };
  // Calls are held both in the list and in plan steps, so both are gone through.
  return {
    ...state,
    activePlanIndex: -1,
    toolCalls: state.toolCalls.map(stop),
    plan:
      state.plan?.map((step) => ({
        ...step,
        status: step.status === 'active' ? 'pending' : step.status,
        toolCalls: step.toolCalls.map(stop),
      })) ?? null,
    reasoningBlocks: Object.fromEntries(
      Object.entries(state.reasoningBlocks).map(([index, block]) => [index, { ...block, complete: true }]),
    ),
  };
}

/** Folds events into an activity; the same events give the same activity wherever they come from. */
export const reduceTraceEvents = (
  events: Iterable<TraceEvent>,
  state: ActivityState = initialTraceState,
): ActivityState => {
  let folded = state;
  for (const event of events) {
    const action = traceEventToAction(event);
    // Events that give no action are passed over.
    if (action) folded = traceReducer(folded, action);
  }
  return folded;
};
