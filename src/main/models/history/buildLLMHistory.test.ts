/*
 * Checks how stored chat rows and their traces of tool events become the messages that a model
 * reads. The table feeds small traces to reconstructAssistantTurn and compares them in the short
 * form that brief gives; the other tests cover whole rows and the text of results. The last test
 * replaces the tool limits for a while and has to put them back.
 */
import { expect, test } from 'vitest';
import { toolTraceLimits } from '#main/contracts/models.ts';
import { provide } from '#main/contracts/service.ts';
import { buildLLMHistory, reconstructAssistantTurn, serializeResult } from './buildLLMHistory.ts';

const call = (id: string, input: unknown = {}) => ({ type: 'tool_call', id, tool: 'find', input });
const result = (id: string, output: unknown = 'ok') => ({ type: 'tool_result', id, tool: 'find', output });

/** Each message in brief: calls by their ids, results by id and text. */
function brief(content: string, trace: unknown): string[] {
  // Calls come before results and results before text, because messages with calls or results have
  // empty content, which would otherwise hide them.
  return reconstructAssistantTurn(content, trace).map(
    ({ role, content: text, toolCalls, toolResults }) =>
      `${role}: ${toolCalls?.map(({ id }) => id).join(' ') ?? toolResults?.map((answer) => `${answer.toolCallId}=${answer.result}`).join(' ') ?? text}`,
  );
}

// Two calls with the id find show the pairing: the first takes the first waiting result, 1, and
// the second, being the last call of that id, takes the last one, 2. By the same rule a single
// call with the results wait and done gets done.
test.each([
  {
    what: 'a call without a result is left out',
    trace: [call('a'), call('b'), result('a')],
    messages: ['assistant: a', 'user: a=ok', 'assistant: Done.'],
  },
  {
    what: 'each round stands by itself, before the text',
    trace: [call('a'), result('a'), { type: 'token' }, null, call('b'), result('b')],
    messages: ['assistant: a', 'user: a=ok', 'assistant: b', 'user: b=ok', 'assistant: Done.'],
  },
  {
    what: 'results follow the order of the calls',
    trace: [call('a'), call('b'), result('b', 2), result('a', 1)],
    messages: ['assistant: a b', 'user: a=1 b=2', 'assistant: Done.'],
  },
  {
    what: 'calls that share an id keep their own results',
    trace: [call('find'), call('find'), result('find', 1), result('find', 2)],
    messages: ['assistant: find find', 'user: find=1 find=2', 'assistant: Done.'],
  },
  {
    what: 'the last of several results counts',
    trace: [call('a'), result('a', 'wait'), result('a', 'done')],
    messages: ['assistant: a', 'user: a=done', 'assistant: Done.'],
  },
  {
    what: 'a result before its call is lost, and the call with it',
    trace: [result('a'), call('a')],
    messages: ['assistant: Done.'],
  },
  {
    what: 'events without an id do not count',
    trace: [call(''), result('')],
    messages: ['assistant: Done.'],
  },
  { what: 'a damaged trace is no trace', trace: 'x', messages: ['assistant: Done.'] },
])('$what', ({ trace, messages }) => {
  expect(brief('Done.', trace)).toEqual(messages);
});

// The system row yields nothing. The empty answer is kept because its trace gave no messages
// either, so the turn would otherwise vanish.
test('rows become messages, and an empty answer still takes its turn', () => {
  expect(
    buildLLMHistory([
      { role: 'user', content: 'Hi', executionTrace: null },
      { role: 'system', content: 'x', executionTrace: null },
      { role: 'assistant', content: '', executionTrace: [] },
    ]),
  ).toEqual([
    { role: 'user', content: 'Hi' },
    { role: 'assistant', content: '' },
  ]);
});

test('results are text, cut to the limit of their tool', () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  expect([undefined, null, 'text', { a: 1 }].map((output) => serializeResult(output, 'find'))).toEqual([
    '',
    'null',
    'text',
    '{"a":1}',
  ]);
  // JSON.stringify throws on a cycle, so the text comes from inspect, which marks the place as
  // circular.
  expect(serializeResult(circular, 'find')).toContain('Circular');
  // The mark must follow straight after 2000 characters, which pins the cut exactly and not just
  // the shortening.
  expect(serializeResult('x'.repeat(5000), 'find')).toMatch(/^x{2000}… \[Shortened for history/);
  // Only the tool named long gets 3000, so the check below also proves that the limit is looked up
  // by the tool's name.
  const takeBack = provide(toolTraceLimits, {
    getMaxTracePayloadCharsForTool: (name) => (name === 'long' ? 3000 : 10),
  });
  expect(serializeResult('x'.repeat(5000), 'long')).toMatch(/^x{3000}…/);
  takeBack();
});
