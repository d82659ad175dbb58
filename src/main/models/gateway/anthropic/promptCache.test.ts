import type Anthropic from '@anthropic-ai/sdk';
import { expect, test } from 'vitest';
import { cacheMessageBreakpoint, cumulativePrefixChars, withCacheControl } from './promptCache.ts';

type Message = Anthropic.MessageParam;

const model = 'claude-sonnet-5';
const floor = 8192;
const user = (content: Message['content']): Message => ({ role: 'user', content });
const marked = (messages: Message[]) =>
  messages.flatMap(({ content }, index) =>
    JSON.stringify(content).includes('cache_control') ? [index] : [],
  );

test.each([
  { what: 'three messages', texts: [floor, 1, 1], breakpoints: [] },
  { what: 'a prefix one character short', texts: [floor - 2, 0, 1, 9], breakpoints: [] },
  { what: 'a prefix at the floor', texts: [floor - 1, 0, 1, 9], breakpoints: [2] },
  { what: 'a long conversation', texts: [floor, 1, 1, 1, 1, 1], breakpoints: [2, 4] },
])('$what has breakpoints at $breakpoints', ({ texts, breakpoints }) => {
  const messages = texts.map((length) => user('x'.repeat(length)));
  const before = structuredClone(messages);
  expect(marked(cacheMessageBreakpoint(messages, model))).toEqual(breakpoints);
  expect(messages).toEqual(before);
});

test('a breakpoint stands on the last block, and on nothing blank', () => {
  const call = { type: 'tool_use' as const, id: 'a', name: 'find', input: {} };
  const text = (value: string) => ({ type: 'text' as const, text: value });
  expect(withCacheControl(user([text('Hi'), call])).content).toEqual([
    text('Hi'),
    { ...call, cache_control: { type: 'ephemeral' } },
  ]);
  for (const blank of [user(' \n'), user([]), user([call, text(' ')])])
    expect(withCacheControl(blank)).toBe(blank);
});

test('characters are counted in texts and tool results', () => {
  expect(
    cumulativePrefixChars([
      user('ab'),
      user([
        { type: 'text', text: 'c' },
        { type: 'tool_result', tool_use_id: 'a', content: 'def' },
      ]),
      user([{ type: 'tool_use', id: 'a', name: 'find', input: { much: 'text' } }]),
    ]),
  ).toEqual([2, 6, 6]);
});
