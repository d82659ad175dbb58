/*
 * Measures two calculations behind the chat view: reducing a long event trace to activity, and
 * comparing two texts by line. The events come from a generator that imitates a long turn, and are
 * turned into trace entries before the clock starts. Each task runs twice, and the second run
 * gives the figure.
 */
import { computeDiff } from '#renderer/chat/model/changes/diffTexts.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { agentEventToTrace } from '#renderer/chat/model/activity/traceEvents.ts';
import { reduceTraceEvents } from '#renderer/chat/model/activity/traceReducer.ts';
import type { Figure } from './measuring.ts';

/** A long turn: half of it thinking, the rest calls and what they gave. */
export function* events(count: number): Generator<AgentEvent> {
  // One pass yields ten events, five of them pieces of thought, so 10,000 events take 1,000
  // passes. A count of 25 is rounded up to three passes and 30 events.
  for (let index = 0; index < count / 10; index++) {
    const call = { tool: index % 3 ? 'fetch_web' : 'web_search', id: `call-${index}` };
    for (let piece = 0; piece < 5; piece++) {
      yield { type: 'reasoning', content: 'a few words of thought ', blockIndex: index };
    }
    yield { type: 'reasoning_complete', blockIndex: index };
    yield { type: 'tool_requested', ...call, input: { query: index } };
    yield { type: 'tool_call', ...call, input: { query: index } };
    yield { type: 'tool_result', ...call, output: { results: [] }, durationMs: 1, outcome: 'ok' };
    yield { type: 'text_segment', content: 'Found something.' };
  }
}

/**
 * Numbers repeat after 50 lines, so the texts are full of equal lines, which gives the comparison
 * many possible matches.
 */
const lines = (changed: (line: number) => boolean): string =>
  Array.from({ length: 2000 }, (_, line) => `line ${changed(line) ? 'new' : 'old'} ${line % 50}`).join('\n');

/** What is worked out between two frames of the chat. */
export function run(): Figure[] {
  const traced = [...events(10_000)].flatMap((event) => agentEventToTrace(event) ?? []);
  // Every seventh line differs, which is 286 of the 2,000.
  const [before, after] = [lines(() => false), lines((line) => line % 7 === 0)];
  const tasks: [name: string, work: () => unknown][] = [
    ['activity of 10,000 events', () => reduceTraceEvents(traced)],
    ['line differences, 2,000 by 2,000', () => computeDiff(before, after)],
  ];
  return tasks.map(([name, work]) => {
    // This run is not timed: it lets the engine compile the code first.
    work();
    const start = performance.now();
    work();
    return { name, value: performance.now() - start, unit: 'ms', limit: 200 };
  });
}
