/*
 * Checks how a trace is counted, with two registered tools whose output class is known and several
 * names that have none. One trace covers each way a call can end, and the limits are then tried on
 * it.
 */
import { expect, test } from 'vitest';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import type { AgentEvent, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { summarizeRunEvidence } from './summarizeRunEvidence.ts';

const result = (tool: string, outcome: ToolOutcome, output: unknown = {}): AgentEvent => ({
  type: 'tool_result',
  tool,
  output,
  outcome,
  durationMs: 1,
  id: tool,
});

test('counts results by how they ended and keeps the last failures', () => {
  const execute = async () => null;
  useTool({ name: 'read_rows', outputClass: 'structural', execute });
  useTool({ name: 'read_page', outputClass: 'raw', execute });
  // Eight of the nine events are results: 3 that went well, 2 denied or rejected and 3 failed. The
  // status message must not count.
  const trace = [
    result('read_rows', 'ok'),
    { type: 'status', message: 'Going on' } as const,
    result('read_page', 'ok'),
    result('other', 'ok'),
    result('send', 'denied'),
    result('send', 'rejected'),
    result('first', 'error', { error: 'Gone' }),
    result('second', 'error', 'odd'),
    result('third', 'error', { error: 'Busy' }),
  ];
  // With a limit of 2 the oldest failure, "first", falls away though it is still counted. "second"
  // has no reason, because its output is a bare text.
  expect(summarizeRunEvidence(trace, { recentFailureLimit: 2 })).toEqual({
    totalToolCalls: 8,
    structuralResults: 1,
    rawResults: 1,
    unknownResults: 1,
    deniedResults: 2,
    failedResults: 3,
    recentFailures: [{ tool: 'second' }, { tool: 'third', reason: 'Busy' }],
  });
  expect(summarizeRunEvidence(trace, { since: 99 })).toMatchObject({ totalToolCalls: 0, recentFailures: [] });
});
