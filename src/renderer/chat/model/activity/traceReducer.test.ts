/*
 * Plays recorded agent events into an activity and checks that the outcome does not depend on the
 * way they came. The live path goes through play, event by event; the stored paths go through JSON
 * and reduceTraceEvents, and both end in traceReducer. Further cases pin down the order of the
 * narration, plan steps, finished steps and input that is no event. The last group calls the
 * pairing helpers directly on small hand-made lists.
 */
import { describe, expect, it } from 'vitest';
import { isTracedEvent, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { initialTraceState, type ActivityState } from './activityState.ts';
import { chatTurn, interruptedRun } from './events.fixture.ts';
import { pairToolResult, transitionToolStatus } from './toolCalls.ts';
import { dispatchTraceEvent } from './traceActions.ts';
import { agentEventToTrace, eventLogToTraceEvents, executionTraceToEvents } from './traceEvents.ts';
import { reduceTraceEvents, traceReducer } from './traceReducer.ts';

/** As the window does it: one event after the other onto the state that stands. */
function play(events: AgentEvent[], start: ActivityState = initialTraceState): ActivityState {
  let state = start;
  for (const event of events) {
    const traced = agentEventToTrace(event);
    // The callback has to run before dispatchTraceEvent returns, since the next event is folded
    // onto the state that it assigns.
    if (traced) dispatchTraceEvent((action) => (state = traceReducer(state, action)), traced);
  }
  return state;
}

/**
 * The round trip through JSON gives fresh objects without undefined fields, as reading a saved log
 * would.
 */
const stored = (events: AgentEvent[]): unknown => JSON.parse(JSON.stringify(events.filter(isTracedEvent)));

describe('the activity of recorded events', () => {
  it.each([
    ['a chat turn', chatTurn],
    ['an interrupted run', interruptedRun],
  ])('is the same live, replayed and from the stored log: %s', (_, events) => {
    const live = play(events);
    // The replay starts from the finished activity and not from a new one, so anything that a
    // reset left behind would show up twice.
    const replayedAgain = play(events, traceReducer(live, { type: 'TRACE_RESET' }));
    // In the log each event sits in an envelope, while an execution trace is the bare list.
    const wrapped = (stored(events) as object[]).map((event) => ({ type: 'agent_event', event }));
    expect(replayedAgain).toEqual(live);
    expect(reduceTraceEvents(executionTraceToEvents(stored(events)))).toEqual(live);
    expect(reduceTraceEvents(eventLogToTraceEvents(wrapped))).toEqual(live);
  });

  it('tells a chat turn in order', () => {
    const state = play(chatTurn);
    // Reasoning and browser nodes hold only an index; their content is kept in reasoningBlocks and
    // browser.runs, which are checked below.
    expect(state.narration).toEqual([
      { kind: 'reasoning', blockIndex: 0 },
      { kind: 'prose', content: 'Let me look.' },
      { kind: 'action', tool: 'web_search', id: 'a' },
      { kind: 'action', tool: 'web_search', id: 'b' },
      { kind: 'user_steer', content: 'Only in stock' },
      { kind: 'action', tool: 'mcp_c1_browser_click', id: 'c' },
      { kind: 'browser', run: 0 },
      { kind: 'prose', content: 'Two shops have it.' },
    ]);
    expect(state.reasoningBlocks).toEqual({ 0: { content: 'They want prices.', complete: true } });
    expect(state.cost).toBe(0.04);
    expect(state.browser.runs[0]?.actions[0]?.screenshot?.path).toBe('/shots/1.png');
  });

  it('does not take a call that waits for its turn for another of the same tool', () => {
    // Call "a" starts while "b" of the same tool still waits. Matched by tool name alone, it would
    // have set the mail to Eve running and then done.
    const { toolCalls } = reduceTraceEvents(
      executionTraceToEvents([
        { type: 'tool_requested', tool: 'send_mail', input: { to: 'Eve' }, id: 'b' },
        { type: 'tool_call', tool: 'send_mail', input: { to: 'Ada' }, id: 'a' },
        { type: 'tool_result', tool: 'send_mail', output: 'Sent', id: 'a', outcome: 'ok' },
      ]),
    );
    expect(toolCalls).toMatchObject([
      { input: { to: 'Eve' }, status: 'requested' },
      { input: { to: 'Ada' }, status: 'done' },
    ]);
  });

  it('tells of a call as the owner has changed it', () => {
    const { toolCalls } = play([
      { type: 'tool_call', tool: 'send_mail', input: { to: 'Ada' }, id: 'a' },
      { type: 'call_changed', id: 'a', input: { to: 'Grace' }, changes: [] },
    ]);
    expect(toolCalls).toMatchObject([{ input: { to: 'Grace' }, status: 'running' }]);
  });

  it('puts calls into the plan step that is under way, and moves on when it is done', () => {
    const [first, second] = play(chatTurn).plan ?? [];
    expect(first).toMatchObject({ status: 'done', toolCalls: [{ id: 'a' }, { id: 'b' }] });
    // Both calls are of web_search, so only the ids tell their results apart: swapped results
    // would give 2, 3.
    expect(first?.toolCalls.map(({ result }) => (result as { results: unknown[] }).results.length)).toEqual([
      3, 2,
    ]);
    expect(second).toMatchObject({ status: 'active', toolCalls: [{ id: 'c', status: 'error' }] });
  });

  it('keeps finished steps, and shows nothing as running once the run has ended', () => {
    const live = play(interruptedRun);
    expect(live.currentStep?.stepName).toBe('Report');
    expect(live.statusMessages).toEqual(['[Compile · bind] Binding tools']);

    // The events stop in the middle of step s2. Ending the run settles that step and files it,
    // which is why the current lists are empty afterwards.
    const ended = traceReducer(live, { type: 'TRACE_RUN_ENDED' });
    expect(ended).toMatchObject({ currentStep: null, toolCalls: [], narration: [] });
    expect(ended.completedStepSnapshots).toMatchObject([
      { stepId: 's1', toolCalls: [{ status: 'done' }], phases: [{ status: 'completed' }, { name: 'write' }] },
      { stepId: 's2', toolCalls: [{ status: 'error' }] },
    ]);
  });

  it('skips what is no event', () => {
    // Only the status event comes through: the others are no objects, have no type, or are of a
    // type that is not traced.
    const trace = [
      null,
      7,
      { content: 'x' },
      { type: 'status', message: 'A' },
      { type: 'token', content: 'b' },
    ];
    expect(executionTraceToEvents(trace)).toEqual([{ type: 'status', message: 'A' }]);
    // A single event outside a list is not taken for a list of one.
    expect(executionTraceToEvents({ type: 'status' })).toEqual([]);
  });
});

describe('pairing a result with its call', () => {
  const running = (id?: string) => ({ id, tool: 't', status: 'running' as const });

  // The number is the index of the call that should be done afterwards, -1 for none. Without an id
  // only running calls count, the latest first; with an id a call may still be waiting.
  it.each([
    ['the latest running call without an id', [running('a'), running('b')], undefined, 1],
    ['the call with the id', [running('a'), running('b')], 'a', 0],
    ['a call that is only requested, by its id', [{ ...running('a'), status: 'requested' as const }], 'a', 0],
    [
      'no call that is only requested, without an id',
      [{ ...running('a'), status: 'requested' as const }],
      undefined,
      -1,
    ],
  ])('%s', (_, calls, id, index) => {
    const paired = pairToolResult(calls, 't', 'x', id);
    expect(paired.found).toBe(index >= 0);
    // findIndex gives -1 when no call is done, so this also proves that an unpaired result changed
    // nothing to done.
    expect(paired.calls.findIndex((call) => call.status === 'done')).toBe(index);
  });

  it('lets a later success clear the error and keep the name', () => {
    const failed = pairToolResult([running('a')], 't', { error: 'Busy', name: 'Quote' }, 'a').calls;
    expect(failed).toMatchObject([{ status: 'error', errorMessage: 'Busy', entityName: 'Quote' }]);
    // The failed call goes in again: with an id, a call that has already finished can still take a
    // later result.
    const [call] = pairToolResult(failed, 't', { ok: true }, 'a').calls;
    expect(call).toMatchObject({ status: 'done', errorMessage: undefined, entityName: 'Quote' });
  });

  it('looks into the active plan step before earlier ones', () => {
    // Both steps have the same status, so only activePlanIndex can decide which one is searched
    // first.
    const step = (id: string) => ({ name: id, status: 'done' as const, toolCalls: [running(id)] });
    const state = { ...initialTraceState, plan: [step('a'), step('b')], activePlanIndex: 1 };
    const moved = transitionToolStatus(state, 't', undefined, 'running', 'done');
    expect(moved?.plan?.map(({ toolCalls }) => toolCalls[0]?.status)).toEqual(['running', 'done']);
    // Undefined, not the unchanged state, tells the caller that no call fitted; traceReducer
    // relies on it to add the call instead.
    expect(transitionToolStatus(state, 'other', undefined, 'running', 'done')).toBeUndefined();
  });
});
