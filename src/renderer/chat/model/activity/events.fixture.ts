/*
 * Sample event sequences for exercising the activity code: a whole chat turn and a run that stops
 * midway. They mix events that agentEventToTrace reads with ones it drops, such as thinking, token
 * and complete. The order of events matters: the browser view must follow the action with its
 * connection, holder and seq, or it is ignored. The failed click returns a plain string, so only
 * its outcome marks it as an error. The ids "a" and "b" recur in both sequences, so each needs a
 * fresh state.
 */
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

type Recorded = AgentEvent[];

/**
 * The request and the call share one id, so both concern a single entry. Used without a found for
 * the same id, as at the end of the run, it leaves a call with no result.
 */
const search = (id: string, query: string): Recorded => [
  { type: 'tool_requested', tool: 'web_search', input: { query }, id },
  { type: 'tool_call', tool: 'web_search', input: { query }, id },
];
/**
 * Builds count empty result objects, so found('b', 2) yields two. The output has neither error nor
 * name, so pairing it gives a call that is done and has no entity name.
 */
const found = (id: string, count: number): AgentEvent => ({
  type: 'tool_result',
  tool: 'web_search',
  output: { results: Array.from({ length: count }, () => ({})) },
  durationMs: 9,
  outcome: 'ok',
  id,
});

/** A chat turn with a plan, two searches side by side, a failure, browser work and a message in between. */
export const chatTurn: Recorded = [
  { type: 'thinking', phase: 'loading_tools' },
  { type: 'context_loaded', items: [{ kind: 'memory', name: 'Prices', activation: 'smart', score: 0.8 }] },
  { type: 'reasoning', content: 'They want ', blockIndex: 0 },
  { type: 'reasoning', content: 'prices.', blockIndex: 0 },
  { type: 'reasoning_complete', blockIndex: 0 },
  { type: 'plan', items: [{ text: 'Search' }, { text: 'Compare' }] },
  { type: 'token', content: 'Let me ' },
  { type: 'token', content: 'look.' },
  { type: 'text_segment', content: 'Let me look.' },
  ...search('a', 'acrylic 5 mm'),
  ...search('b', 'acrylic sheets'),
  found('b', 2),
  found('a', 3),
  { type: 'plan_update', index: 0, status: 'done' },
  { type: 'user_steer_message', content: 'Only in stock' },
  { type: 'tool_call', tool: 'mcp_c1_browser_click', input: {}, id: 'c' },
  {
    type: 'browser_action',
    connectionId: 'c1',
    holder: 'chat',
    seq: 1,
    tool: 'browser_click',
    runningLabel: 'Clicking "Stock"',
    doneLabel: 'Clicked "Stock"',
    status: 'done',
    decision: 'auto',
    basis: 'allowed_site',
    at: '2026-03-01T09:00:00Z',
  },
  {
    type: 'browser_view',
    connectionId: 'c1',
    holder: 'chat',
    seq: 1,
    path: '/shots/1.png',
    at: '2026-03-01T09:00:01Z',
  },
  {
    type: 'tool_result',
    tool: 'mcp_c1_browser_click',
    output: 'Error: gone',
    durationMs: 4,
    outcome: 'error',
    id: 'c',
  },
  { type: 'cost_update', costUsd: 0.01 },
  { type: 'cost_update', costUsd: 0.04 },
  { type: 'text_segment', content: 'Two shops have it.' },
  { type: 'complete', content: '', tokenUsage: { input: 1, output: 1 }, costUsd: 0.04 },
];

/** A run of two steps, the second of which was cut off in the middle of a call. */
export const interruptedRun: Recorded = [
  { type: 'step_started', stepId: 's1', stepName: 'Collect', stepIndex: 0 },
  { type: 'step_started', stepId: 's1', stepName: 'Collect', stepIndex: 0 },
  ...search('a', 'tenders'),
  found('a', 1),
  { type: 'progress', summary: 'Reading', phase: 'read' },
  { type: 'progress', summary: 'Writing', phase: 'write' },
  { type: 'step_started', stepId: 's2', stepName: 'Report', stepIndex: 1 },
  { type: 'compile_progress', phase: 'bind', message: 'Binding tools' },
  ...search('b', 'deadlines'),
];
