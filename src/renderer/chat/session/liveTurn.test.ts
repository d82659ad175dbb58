/*
 * Folds lists of agent events into a live turn and checks what it then holds: narration, streaming
 * text, queued texts, the panel it waits for and the offers it ends with. Most tests share one
 * sample turn and cut it at some point or at every point. Their main claim is that following a
 * turn live, coming back to it halfway and reading it from storage all lead to the same narration.
 */
import { describe, expect, it } from 'vitest';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { executionTraceToEvents } from '../model/activity/traceEvents.ts';
import { reduceTraceEvents } from '../model/activity/traceReducer.ts';
import { applyAgentEvent, initialLiveTurn, replayTurn, type LiveTurn } from './liveTurn.ts';

/**
 * Pass an earlier result as `turn` to go on from there instead of from an empty turn.
 */
const play = (events: AgentEvent[], turn: LiveTurn = initialLiveTurn) => events.reduce(applyAgentEvent, turn);
const token = (content: string): AgentEvent => ({ type: 'token', content });
const call = { tool: 'web_search', input: { query: 'vans' }, id: 'a' };

/** A turn in the order in which the runtime reports it: the prose before a call comes after the request for it. */
const turn: AgentEvent[] = [
  { type: 'thinking', phase: 'loading_tools' },
  { type: 'context_usage', tokenCount: 900, budget: 3000 },
  token('I will '),
  token('look.'),
  { type: 'tool_requested', ...call },
  { type: 'text_segment', content: 'I will look.' },
  { type: 'tool_call', ...call },
  {
    type: 'tool_result',
    tool: call.tool,
    id: call.id,
    output: { results: [] },
    durationMs: 1,
    outcome: 'ok',
  },
  token('Nothing '),
  token('found.'),
  { type: 'chat_message_queued', messageId: 'q', content: 'Look again' },
  { type: 'text_segment', content: 'Nothing found.' },
  { type: 'user_steer_message', content: 'Look again' },
  token('Still '),
];

/** What the runtime keeps of the first events for a window that comes back. */
function replayOf(events: AgentEvent[]) {
  // Tokens before the last segment are contained in it already. Without any segment this is -1,
  // and the slice below starts at 0 and takes all tokens.
  const lastSegment = events.findLastIndex(({ type }) => type === 'text_segment');
  return {
    sequence: events.length,
    accumulatedText: events
      .slice(lastSegment + 1)
      .flatMap((event) => (event.type === 'token' ? event.content : []))
      .join(''),
    events: events.filter(({ type }) => type !== 'token'),
    pendingPanel: null,
  };
}

describe('a turn that is followed', () => {
  it('tells what was said before a call in front of it, at every moment', () => {
    const narrations = turn.map((_, index) => {
      const { traceState, streamingText } = play(turn.slice(0, index + 1));
      // A node without content, such as a tool call, is told by its kind, hence "action" in the
      // lists below.
      const told = traceState.narration.map((node) => ('content' in node ? node.content : node.kind));
      return [...told, streamingText].join('|');
    });
    // The first two events bring no text and are left out. The four equal entries are the request,
    // the segment, the call and its result: the prose moves before the action with the request,
    // and its later report must not add it again. A bar at the end means that no text is
    // streaming.
    expect(narrations.slice(2)).toEqual([
      'I will ',
      'I will look.',
      ...Array.from({ length: 4 }, () => 'I will look.|action|'),
      'I will look.|action|Nothing ',
      'I will look.|action|Nothing found.',
      'I will look.|action|Nothing found.',
      'I will look.|action|Nothing found.|',
      'I will look.|action|Nothing found.|Look again|',
      'I will look.|action|Nothing found.|Look again|Still ',
    ]);
  });

  it('is the same after a reload at any moment, and like the saved one in the end', () => {
    const live = play(turn);
    for (let at = 1; at <= turn.length; at++) {
      const { traceState, streamingText } = play(turn.slice(at), replayTurn(replayOf(turn.slice(0, at))));
      // The position is compared along with the rest so that a failure names the cut that caused
      // it.
      expect([at, traceState.narration, streamingText]).toEqual([at, live.traceState.narration, 'Still ']);
    }
    // Here the segment comes after no request and the call arrives by itself, yet the narration
    // has to match. "Still " is in neither, as no segment has finished it.
    const saved = turn.filter(({ type }) => type !== 'tool_requested' && type !== 'token');
    expect(reduceTraceEvents(executionTraceToEvents(saved)).narration).toEqual(live.traceState.narration);
  });

  it('takes back what a model said that broke off and began anew', () => {
    const superseded: AgentEvent = { type: 'superseded_text_segment', content: 'It is ' };
    expect(play([token('It is '), superseded, token('It is noon.')])).toMatchObject({
      streamingText: 'It is noon.',
      traceState: { narration: [] },
    });
  });

  it('knows what the owner said that was not read yet, and what the context holds', () => {
    // The first twelve events end just before the steer message, which is what takes the text off
    // the queue.
    expect(play(turn.slice(0, 12))).toMatchObject({ queuedTexts: ['Look again'], contextTokens: 900 });
    expect(play(turn).queuedTexts).toEqual([]);
  });

  it('keeps all of a long stretch of prose that is reported cut off', () => {
    const long = 'word '.repeat(1000).trim();
    // The report keeps 4000 of 4999 characters. As the streamed text begins with those 4000, the
    // streamed text is what goes into the narration.
    const content = `${long.slice(0, 4000)}... [truncated, ${long.length} chars total]`;
    const { traceState } = play([token(long), { type: 'text_segment', content }]);
    expect(traceState.narration).toEqual([{ kind: 'prose', content: long }]);
  });

  it('asks until the question is answered elsewhere or the turn ends', () => {
    const panel = {
      type: 'ui_panel',
      panelType: 'ask_user',
      inputId: 'q1',
      props: {},
      blocking: true,
    } as const;
    const asked = play([panel]);
    expect(asked).toMatchObject({ isStreaming: true, gatePanel: { inputId: 'q1' } });
    // The first end clears the panel because its inputId matches, the second because an error ends
    // the whole turn.
    const ends: AgentEvent[] = [
      { type: 'ui_panel_resolved', inputId: 'q1', reason: 'aborted' },
      { type: 'error', error: 'No credit' },
    ];
    for (const end of ends) expect(play([end], asked).gatePanel).toBeNull();
    // A panel that does not block never becomes the one the turn waits for.
    expect(play([{ ...panel, blocking: false }]).gatePanel).toBeNull();
    // A reload hands the open panel over apart from the events, and it has to be asked again all
    // the same.
    expect(replayTurn({ ...replayOf([]), pendingPanel: panel }).gatePanel?.inputId).toBe('q1');
  });

  it('offers what a research turn left open, until the next turn begins', () => {
    const end: AgentEvent = {
      type: 'complete',
      content: '',
      tokenUsage: { input: 1, output: 1 },
      costUsd: 0,
      coverageReport: { gaps: ['No tenders of the county', 7, ''] },
    };
    const ended = play([...turn, end]);
    expect(ended).toMatchObject({
      isStreaming: false,
      coverageFollowups: [{ label: 'No tenders of the county' }],
    });
    // The ended turn still holds "Still " as streaming text. The token begins a new turn, which
    // clears that and the offers; otherwise this would read "Still New".
    expect(play([token('New')], ended)).toMatchObject({ streamingText: 'New', coverageFollowups: [] });
  });
});
