/*
 * Checks what becomes of texts and events before they are shown or stored: secrets are masked, in
 * whole values or in a stream, a trace is brought within its bounds, and the prompts of successive
 * calls are compared. The trace test registers a tool first, because the cut looks up its limit by
 * the tool's name. The prompt test keeps to one conversation key, so its calls build on each other
 * and their order matters.
 */
import { describe, expect, test } from 'vitest';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { MAX_CHAT_TRACE_EVENTS } from '../limits.ts';
import { recordPromptStability } from './promptStability.ts';
import { redactValue, StreamRedactor } from './secrets.ts';
import { traceForSaving } from './traceForSaving.ts';

describe('secrets', () => {
  // The values overlap on purpose. The first begins the second, so masking it first would leave
  // "[A]23" behind, and the last ends with the letter it begins with.
  const secrets = new Map([
    ['pass"word/1', '[A]'],
    ['pass"word/123', '[B]'],
    ['abca', '[C]'],
  ]);

  test('are masked in every form in which they are written', () => {
    const value = {
      plain: 'pass"word/123 and pass"word/1',
      json: JSON.stringify({ key: 'pass"word/123' }),
      link: `https://a.example/?k=${encodeURIComponent('pass"word/1')}`,
      list: [{ 'pass"word/1': 1 }],
    };
    expect(redactValue(value, secrets)).toEqual({
      plain: '[B] and [A]',
      json: '{"key":"[B]"}',
      link: 'https://a.example/?k=[A]',
      list: [{ '[A]': 1 }],
    });
    const loop: Record<string, unknown> = { name: 'x' };
    loop.self = loop;
    expect(redactValue(loop, secrets)).toEqual({ name: 'x', self: '[circular]' });
  });

  test.each([
    ['a page', 'p@ss w&amp;rd!'],
    ['a form', 'p%40ss+w%26rd%21'],
    ['the path of an address', 'p@ss%20w&rd!'],
    ['JSON that is safe in a page', 'p@ss w\\u0026rd!'],
    ['base64', btoa('p@ss w&rd!')],
  ])('are masked as %s writes them, also when they became known later', (_, written) => {
    const known = new Map([['another one', '[A]']]);
    expect(redactValue(written, known)).toBe(written);
    // The redactor built by the call above is remembered for this map along with its size. Growing
    // from one entry to two is what makes the next call build a new one.
    known.set('p@ss w&rd!', '[B]');
    expect(redactValue({ said: `got ${written}` }, known)).toEqual({ said: 'got [B]' });
  });

  test.each([1, 2, 3, 7, 40])('are masked in a text that comes in pieces of %i', (size) => {
    const text = 'Use pass"word/123, not pass"wor or passage. xabca';
    const redactor = new StreamRedactor(() => secrets);
    let shown = '';
    for (let at = 0; at < text.length; at += size) shown += redactor.push(text.slice(at, at + size));
    // The closing "abca" comes out only with the flush: its last letter could begin another
    // "abca", so the whole of it is held back.
    expect(shown + redactor.flush()).toBe('Use [B], not pass"wor or passage. x[C]');
  });
});

test('a saved trace is bounded: reasoning gives way, payloads are cut', () => {
  // A limit of 5.9 lets five characters through and cuts six down to five.
  toolRegistry.register({
    name: 'long_tool',
    description: '',
    inputSchema: {},
    maxTracePayloadChars: 5.9,
    execute: async () => null,
  });
  const reasoning = (blockIndex: number): AgentEvent => ({ type: 'reasoning', content: 'hm', blockIndex });
  const result = (tool: string, output: unknown): AgentEvent => ({
    type: 'tool_result',
    tool,
    output,
    durationMs: 1,
    outcome: 'ok',
    id: 'a',
  });
  const status: AgentEvent = { type: 'status', message: 'ok' };
  // Without the token, one event too many is left. The others than reasoning fill all places but
  // one, which goes to the earlier reasoning.
  const trace = [
    { type: 'token', content: 'x' } as const,
    reasoning(0),
    result('long_tool', '123456'),
    result('long_tool', '12345'),
    result('other', ['x'.repeat(2000)]),
    reasoning(1),
    ...Array.from({ length: MAX_CHAT_TRACE_EVENTS - 4 }, () => status),
  ];
  const saved = traceForSaving(trace, undefined);
  expect(saved).toHaveLength(MAX_CHAT_TRACE_EVENTS);
  expect(saved.slice(0, 5)).toEqual([
    reasoning(0),
    result('long_tool', '12345... [truncated, 6 chars total]'),
    result('long_tool', '12345'),
    result('other', expect.stringMatching(/^\["x+\.\.\. \[truncated, 2004 chars total\]$/)),
    status,
  ]);
});

test('tells how much of a prompt stayed the same', () => {
  const stability = { stableHash: 'a', stableChars: 750, volatileChars: 250 };
  const added = Array.from({ length: 10 }, (_, index) => `n${index}`);
  const removed = ['a', 'b', 'c', 'd', 'e'];
  // A call without figures is not counted, so the next one is still turn 1.
  expect(recordPromptStability('stability', undefined, [])).toBeUndefined();
  expect(recordPromptStability('stability', stability, removed)).toEqual({
    type: 'prompt_cache_stability',
    turn: 1,
    stableChars: 750,
    volatileChars: 250,
    cacheablePortion: 0.75,
  });
  expect(recordPromptStability('stability', stability, removed.toReversed())).toMatchObject({
    turn: 2,
    stableHeadChanged: false,
    toolsChanged: false,
  });
  // Ten added and five removed names make 15 changes; the list stops at 12, which leaves room for
  // two removals.
  expect(recordPromptStability('stability', { ...stability, stableHash: 'b' }, added)).toMatchObject({
    stableHeadChanged: true,
    toolsDelta: [...added.map((name) => `+${name}`), '-a', '-b'],
  });
});
