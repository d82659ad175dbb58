/*
 * Tests the cache marks against a small model of the vendor's prompt cache, and the helper
 * functions directly. The model remembers every prefix that ended at a mark and reports how much
 * of the next request it would find again, so the tests see the effect of the marks and not just
 * their places.
 */
import type Anthropic from '@anthropic-ai/sdk';
import { expect, test } from 'vitest';
import type { LlmMessage, LlmStreamRequest } from '../types.ts';
import { createWireToolNames } from '../wireToolNames.ts';
import { buildAnthropicRequest } from './buildAnthropicRequest.ts';
import { cacheMessageBreakpoint, cumulativePrefixChars, withCacheControl } from './promptCache.ts';

type Message = Anthropic.MessageParam;

const user = (content: Message['content']): Message => ({ role: 'user', content });

/** Answers how many blocks a request reads, as the vendor counts: from each mark it looks back over 20 blocks. */
function vendorCache(): (request: LlmStreamRequest) => { read: number; blocks: number } {
  // Shared by the calls of one returned function, so each test conversation needs its own
  // vendorCache().
  const written = new Set<string>();
  return (request) => {
    const { tools = [], system = [], messages } = buildAnthropicRequest(request, createWireToolNames(64));
    const blocks = [tools, system, ...messages.map(({ content }) => content)].flat() as object[];
    // A prefix is compared without its marks, since the marks move from call to call while the
    // content stays the same.
    const prefixes = blocks.map((_, end) =>
      JSON.stringify(blocks.slice(0, end + 1).map((block) => ({ ...block, cache_control: undefined }))),
    );
    const marks = blocks.flatMap((block, index) =>
      'cache_control' in block && block.cache_control ? index : [],
    );
    expect(marks.length).toBeLessThanOrEqual(4);
    // The longest stored prefix wins, provided that a mark stands on its last block or up to 19
    // blocks after it.
    const found = prefixes.findLastIndex(
      (prefix, index) => written.has(prefix) && marks.some((mark) => mark >= index && mark - index < 20),
    );
    // Stored only after the lookup, or the request would find itself.
    for (const mark of marks) written.add(prefixes[mark]!);
    // With nothing found, the index of -1 becomes 0 blocks read.
    return { read: found + 1, blocks: blocks.length };
  };
}

test('each call reads all that the call before has sent, however many tools were used at once', () => {
  const send = vendorCache();
  // The descriptions have 20,000 characters each, so even the first short message lies beyond the
  // minimum length for caching.
  const tools = ['find', 'read'].map((name) => ({ name, description: name.repeat(5000), inputSchema: {} }));
  const ask = (messages: LlmMessage[], systemPrompt = 'Be brief.') =>
    send({ model: 'claude-sonnet-5', systemPrompt, tools, messages });
  const round = (count: number): LlmMessage[] => {
    // The count is part of the id, so the rounds below share none.
    const ids = Array.from({ length: count }, (_, index) => `${count}-${index}`);
    const toolCalls = ids.map((id) => ({ id, name: 'read', input: { id } }));
    const toolResults = ids.map((id) => ({ toolCallId: id, toolName: 'read', result: id }));
    return [
      { role: 'assistant', content: 'One moment.', toolCalls },
      { role: 'user', content: '', toolResults },
    ];
  };

  const told: LlmMessage[] = [{ role: 'user', content: 'Who owes us money?' }];
  let { blocks: sent } = ask(told);
  const answer: LlmMessage[] = [
    { role: 'assistant', content: 'Tallowgate.' },
    { role: 'user', content: 'Since when?' },
  ];
  // A round of 30 adds 61 blocks: a text, 30 calls and 30 results. The mark on the last message
  // can't look back that far, so only the mark before the last assistant message finds the earlier
  // entry.
  for (const next of [round(1), round(30), round(2), answer, round(40)]) {
    told.push(...next);
    const { read, blocks } = ask(told);
    expect(read).toBe(sent);
    sent = blocks;
  }
  // A new chat still shares the two tools and the system prompt, which makes three blocks. With
  // another system prompt only the tools remain.
  expect(ask([{ role: 'user', content: 'A new chat' }]).read).toBe(3);
  expect(ask([{ role: 'user', content: 'Another agent' }], 'Be kind.').read).toBe(2);
});

test('nothing is written to the cache that no later call repeats, or that is too short for it', () => {
  const build = (messages: LlmMessage[], systemPrompt: string) =>
    JSON.stringify(
      buildAnthropicRequest({ model: 'claude-sonnet-5', systemPrompt, messages }, createWireToolNames(64)),
    );
  const said = (length: number): LlmMessage[] =>
    Array.from({ length }, (_, index) => ({ role: index % 2 ? 'assistant' : 'user', content: 'x' }));
  expect(build(said(3), 'x'.repeat(9000))).not.toContain('cache_control');
  // The three marks are on the system prompt, on the third message, which the last answer
  // followed, and on the fifth.
  expect(build(said(5), 'x'.repeat(9000)).match(/cache_control/g)).toHaveLength(3);
  // One message of 8191 characters with nothing before it stays below this model's minimum and
  // comes back unmarked.
  expect(cacheMessageBreakpoint([user('x'.repeat(8191))], 'claude-sonnet-5')).toEqual([
    user('x'.repeat(8191)),
  ]);
});

test('a breakpoint stands on the last block, and on nothing blank', () => {
  const call = { type: 'tool_use' as const, id: 'a', name: 'find', input: {} };
  const text = (value: string) => ({ type: 'text' as const, text: value });
  expect(withCacheControl(user([text('Hi'), call])).content).toEqual([
    text('Hi'),
    { ...call, cache_control: { type: 'ephemeral' } },
  ]);
  // The message itself must come back, not a copy. In the last case the mark does not move to the
  // call before the blank text.
  for (const blank of [user(' \n'), user([]), user([call, text(' ')])])
    expect(withCacheControl(blank)).toBe(blank);
});

// The second message adds 1 + 3 to the first one's 2. The input of a tool call counts nothing, so
// the total stays at 6.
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
