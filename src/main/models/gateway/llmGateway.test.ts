import { inspect } from 'node:util';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { explainModelFailure } from '../errors/explainModelFailure.ts';
import { useModelStandIns } from '../models.fixture.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { LLM_STREAM_IDLE_ABORT_REASON, withLlmStreamIdleTimeout } from './idleTimeout.ts';
import { ImagesUnavailableError } from './ModelUnavailableError.ts';
import { getProviderForModel, llmGateway } from './llmGateway.ts';
import type { LlmMessage, LlmStreamChunk, LlmStreamRequest } from './types.ts';

const { models, credentials } = useModelStandIns();

const GLM = 'accounts/fireworks/models/glm-5p3';
/**
 * At 67 characters, with a dot, spaces and an umlaut, this name fits neither pattern in
 * `offeredName`. It can reach a vendor only in translation, and has to come back as it was.
 */
const CONNECTION_TOOL = 'mcp_3f2a1b4c-5d6e-4f70-8192-a3b4c5d6e7f8_invoices.search über alles';
const tool = { name: CONNECTION_TOOL, description: 'Finds invoices', inputSchema: { type: 'object' } };
const question: LlmMessage[] = [{ role: 'user', content: 'Who owes us money?' }];

const ownKeyRoutes = [
  { route: 'Anthropic', model: 'claude-sonnet-5', vendor: 'anthropic', key: 'key-a' },
  { route: 'OpenAI', model: 'gpt-6-sol', vendor: 'openai', key: 'key-o' },
  { route: 'Google', model: 'gemini-3.8-flash', vendor: 'google', key: 'key-g' },
] as const;

const managedRoutes = [
  ...ownKeyRoutes.map((own) => ({ ...own, route: `${own.route} by account`, key: 'account-access' })),
  { route: 'Fireworks by account', model: GLM, vendor: 'openai', key: 'account-access' },
] as const;

const routes = [...ownKeyRoutes, ...managedRoutes];
type Route = (typeof routes)[number];

function open({ vendor, key }: Route): void {
  if (key !== 'account-access') return;
  credentials.keys = {};
  credentials.accessToken = 'account-access';
  vi.stubEnv('TAVRIN_PROXY_URL', models.baseUrls[vendor].replace(/\/v1$/, '/'));
}

// Without this the proxy address set by one test would still be there in the next.
afterEach(() => vi.stubEnv('TAVRIN_PROXY_URL', undefined));

async function listen(request: Partial<LlmStreamRequest>): Promise<LlmStreamChunk[]> {
  return Array.fromAsync(llmGateway.stream({ model: 'claude-sonnet-5', messages: question, ...request }));
}

const textOf = (chunks: LlmStreamChunk[]) =>
  chunks.flatMap((chunk) => (chunk.type === 'token' ? [chunk.content] : [])).join('');

/**
 * Hands the error back instead of throwing it, so that a test can check several of its properties.
 * A call that succeeds gives an array of chunks, which is no `Error`, and so fails the test.
 */
async function fail(request: Partial<LlmStreamRequest>): Promise<Error> {
  const outcome: unknown = await listen(request).catch((error: unknown) => error);
  if (outcome instanceof Error) return outcome;
  throw new Error('The call did not fail');
}

describe.each(routes)('$route', (route) => {
  const { model, vendor, key } = route;

  test('passes text, tool calls, usage and the end on', async () => {
    open(route);
    const calls = [
      { name: CONNECTION_TOOL, input: { name: 'Tallowgate' }, id: 'call_a' },
      { name: CONNECTION_TOOL, input: { name: 'Åse “O”' }, id: 'call_b' },
    ];
    // The vendor answers with the name that it was sent.
    const wireName = await offeredName(route);
    // This reply is set only now because `offeredName` above makes a call of its own, with its own
    // reply.
    models.reply(
      'Two of ',
      'them.',
      { calls: calls.map((call) => ({ ...call, name: wireName })), mixed: true },
      { usage: { inputTokens: 100, outputTokens: 40, cacheReadInputTokens: 800 } },
    );
    const chunks = await listen({ model, systemPrompt: 'Be brief.', tools: [tool] });

    // Google's route uses the tool's name as the id, so both calls share one id there, and it
    // stops with `end_turn` even after tool calls. Usage is checked separately, which leaves its
    // place among the chunks open.
    expect(chunks.filter(({ type }) => type !== 'usage')).toEqual([
      { type: 'token', content: 'Two of ' },
      { type: 'token', content: 'them.' },
      { type: 'final_text', content: 'Two of them.' },
      ...calls.map(({ id, name, input }) => ({
        type: 'tool_call',
        id: vendor === 'google' ? name : id,
        name,
        input,
      })),
      { type: 'stop', reason: vendor === 'google' ? 'end_turn' : 'tool_use' },
    ]);
    // The 800 tokens read from the cache are not part of the 100 input tokens. OpenAI's reader,
    // for example, subtracts them from the prompt's total.
    expect(chunks.filter(({ type }) => type === 'usage')).toEqual([
      expect.objectContaining({ inputTokens: 100, outputTokens: 40, cacheReadInputTokens: 800 }),
    ]);
    // The last request is the one to look at, as the first came from `offeredName`.
    expect(models.requests.at(-1)).toMatchObject({ vendor, key, model });
    if (key === 'account-access')
      expect(models.requests.at(-1)?.headers.authorization).toBe('Bearer account-access');
  });

  test('says when the answer was cut off', async () => {
    open(route);
    models.reply('Two o', { cutOff: true });
    expect(await listen({ model })).toContainEqual({ type: 'stop', reason: 'max_tokens' });
  });

  test('an abort ends the request, and tells what it has cost so far', async () => {
    open(route);
    models.reply('Two of', { stall: true });
    const controller = new AbortController();
    const heard: LlmStreamChunk[] = [];
    const onUnfinished = vi.fn();
    const request = { model, messages: question, signal: controller.signal, onUnfinished };
    const listening = (async () => {
      for await (const chunk of llmGateway.stream(request)) {
        heard.push(chunk);
        // Aborting at the first chunk leaves the call without a usage chunk, so `onUnfinished` is
        // the only place where its cost can show up.
        controller.abort();
      }
    })();
    await expect(listening).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
    expect(heard).toEqual([{ type: 'token', content: 'Two of' }]);
    // OpenAI's protocol tells nothing before the end.
    const paid = onUnfinished.mock.calls.map(([usage]) => usage.inputTokens > 0);
    // An empty list means that the callback was not called at all, not that it was called with
    // zeros.
    expect(paid).toEqual(vendor === 'openai' ? [] : [true]);
    await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
  });

  test('a caller that stops reading ends the request', async () => {
    open(route);
    models.reply('Two of', { stall: true });
    for await (const chunk of llmGateway.stream({ model, messages: question })) {
      expect(chunk.type).toBe('token');
      // Leaving the loop calls `return` on the generator. That runs the `finally` in the gateway,
      // which aborts the vendor's request although the caller passed no signal.
      break;
    }
    await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
  });

  test('failures arrive classified, in the vendor’s words and without the key', async () => {
    open(route);
    models.reply({ fail: 'rateLimited', retryAfter: 4 });
    // The vendor gives the delay in seconds and the error carries milliseconds, so 4 becomes 4000.
    expect(await fail({ model })).toMatchObject({ kind: 'transient', retryable: true, retryAfterMs: 4000 });
    models.reply({ fail: 'overloaded' });
    expect(await fail({ model })).toMatchObject({
      kind: 'transient',
      message: expect.stringMatching(/overloaded/i),
    });
    // Here the failure comes after some text, in the middle of an answer, and must be classified
    // just like one that comes before it.
    models.reply('Two of', { fail: 'overloaded' });
    expect(await fail({ model })).toMatchObject({
      kind: 'transient',
      message: expect.stringMatching(/overloaded/i),
    });
    models.reply('Two of', { drop: true });
    expect(await fail({ model })).toMatchObject({ kind: 'transient' });
    models.reply({ fail: 'outOfCredit' });
    expect(await fail({ model })).toMatchObject({
      kind: 'recoverable',
      message: expect.stringMatching(/billing/i),
    });
    models.reply({ fail: 'contextTooLong' });
    // The pattern allows no braces around the word, so a raw JSON body passed on as the message
    // would fail here.
    expect(await fail({ model })).toMatchObject({
      kind: 'recoverable',
      message: expect.stringMatching(/^[^{]*tokens[^}]*$/),
    });
    models.reply({ fail: 'invalidKey' });
    const refused = await fail({ model });
    expect(refused).toMatchObject({ kind: 'recoverable', message: expect.stringMatching(/api.key/i) });
    // Neither the beginning of a key nor a piece of the vendor's JSON may be left in the message.
    expect(refused.message).not.toMatch(/sk-|[{}]/);
  });

  test('a failed chat can say what to do about it', async () => {
    open(route);
    const outcomes: [Exclude<Part, string>, string][] = [
      [{ fail: 'rateLimited' }, 'busy'],
      [{ fail: 'overloaded' }, 'busy'],
      [{ drop: true }, 'dropped'],
      [{ fail: 'outOfCredit' }, 'no credit'],
      [{ fail: 'contextTooLong' }, 'too long'],
      [{ fail: 'invalidKey' }, 'did not accept'],
    ];
    for (const [failure, expected] of outcomes) {
      // A drop gets some text before it, so that the connection breaks during the answer. The same
      // drop without text is tried below and is explained differently, as a vendor that could not
      // be reached.
      models.reply(...('drop' in failure ? ['Two of', failure] : [failure]));
      expect(explainModelFailure(await fail({ model }))).toContain(expected);
    }
    models.reply({ drop: true });
    expect(explainModelFailure(await fail({ model }))).toContain('could not be reached');
  });
});

/**
 * Makes a call with the tool and reads from the recorded request which name the vendor was given.
 * Anthropic's pattern allows 128 characters, that of the others 64.
 */
async function offeredName({ model, vendor }: Route): Promise<string> {
  models.reply('Yes');
  await listen({ model, tools: [tool] });
  const name = models.requests.at(-1)?.tools[0] ?? '';
  expect(name).toMatch(vendor === 'anthropic' ? /^[\w-]{1,128}$/ : /^[\w-]{1,64}$/);
  return name;
}

test('a key is read anew for each call, and without one the call names the setting', async () => {
  credentials.keys = {};
  await expect(listen({ model: 'gpt-4o' })).rejects.toThrow(
    'OpenAI API key not configured. Go to Settings to add it.',
  );
  await expect(listen({ model: 'gemini-2.5-pro' })).rejects.toThrow(
    'Google API key not configured. Go to Settings to add it.',
  );
  // This model is in no list that one's own key could serve, so the call goes to the account, and
  // the advice is to sign in rather than to add a key.
  await expect(listen({ model: GLM })).rejects.toThrow('Sign in');
  await expect(listen({ model: 'gpt-1' })).rejects.toThrow('gpt-1');
  // All four calls failed before anything was sent.
  expect(models.requests).toEqual([]);

  // The new key works with the very next call, without setting up the gateway again.
  credentials.keys = { openai: 'new' };
  models.reply('Yes');
  await listen({ model: 'gpt-4o' });
  expect(models.requests).toMatchObject([{ key: 'new' }]);
  credentials.accessToken = 'account-access';
  // No call is made to this address. It is set only for the status below, where the two providers
  // without a key count as reachable by account while OpenAI keeps its own key.
  vi.stubEnv('TAVRIN_PROXY_URL', 'http://127.0.0.1:1');
  expect(llmGateway.getProviderStatus()).toEqual({
    anthropic: 'account',
    google: 'account',
    openai: 'own_key',
  });
  // A retired model still belongs to its provider, whereas an unknown one belongs to none.
  expect([getProviderForModel('gemini-2.5-pro'), getProviderForModel('gpt-1')]).toEqual(['google', null]);
  expect(getProviderForModel(GLM)).not.toBeNull();
});

test('a key that comes back in a failure is taken out of it', async () => {
  credentials.keys.anthropic = 'very-secret';
  // Replaces `fetch` for the whole process with an answer that repeats the key, hence the
  // `finally` below, which restores it even when the call turns out differently.
  vi.stubGlobal('fetch', async () =>
    Response.json({ error: 'No account for very-secret here' }, { status: 404 }),
  );
  const error = await fail({}).finally(() => vi.unstubAllGlobals());
  expect(error.message).toBe('No account for [removed] here');
  // Looking nine levels deep and at hidden properties also finds a key that is left in a cause or
  // a non-enumerable field, not just in the message.
  expect(inspect(error, { depth: 9, showHidden: true })).not.toContain('very-secret');
});

test('pictures reach Claude, and nobody else pretends to have seen them', async () => {
  const png = { mimeType: 'image/png', base64: 'aGk=' };
  models.reply('A receipt');
  await listen({ images: [png] });
  expect(models.requests[0]?.body.messages).toEqual([
    {
      role: 'user',
      content: [
        { type: 'text', text: question[0]?.content },
        { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } },
      ],
    },
  ]);
  // The first two models take no pictures at all. The third case goes to Claude, which accepts the
  // PNG, but a single HEIC beside it is enough to refuse the whole call.
  for (const request of [
    { model: 'gpt-6-sol', images: [png] },
    { model: 'gemini-3.8-flash', images: [png] },
    { images: [png, { mimeType: 'image/heic', base64: 'aGk=' }] },
  ]) {
    const error = await fail(request);
    expect(error).toBeInstanceOf(ImagesUnavailableError);
    expect(error).toMatchObject({ ownerReason: expect.stringMatching(/\.$/) });
  }
  // Only the first call of this test reached a vendor; the refusals came before sending.
  expect(models.requests).toHaveLength(1);
});

test('Claude’s reasoning is numbered, and goes back with the call that it led to', async () => {
  models.reply(
    { thinking: ['Let me ', 'see.'], signature: 'c2ln' },
    'One moment.',
    { thinking: ['Found it.'] },
    { calls: [{ name: 'find', input: {} }] },
  );
  const chunks = await listen({ thinking: { budgetTokens: 4000 }, maxTokens: 500 });
  // `blockIndex` counts the blocks of reasoning only: the text between them takes no number, so
  // the second block is 1.
  expect(chunks.slice(0, 8)).toEqual([
    { type: 'thinking_start', blockIndex: 0 },
    { type: 'thinking_delta', content: 'Let me ', blockIndex: 0 },
    { type: 'thinking_delta', content: 'see.', blockIndex: 0 },
    { type: 'thinking_final', blockIndex: 0 },
    { type: 'token', content: 'One moment.' },
    { type: 'thinking_start', blockIndex: 1 },
    { type: 'thinking_delta', content: 'Found it.', blockIndex: 1 },
    { type: 'thinking_final', blockIndex: 1 },
  ]);
  // The budget for thinking is added to the limit for the answer, 500 + 4000 = 4500. This model is
  // not told the budget itself but gets an effort instead.
  expect(models.requests[0]?.body).toMatchObject({
    max_tokens: 4500,
    thinking: { type: 'adaptive' },
    output_config: { effort: 'medium' },
  });

  // Only the text and the call go into this history, not the thinking chunks. The reasoning
  // therefore has to come back on the strength of the call alone.
  const call = chunks.find((chunk) => chunk.type === 'tool_call')!;
  const answer: LlmMessage[] = [
    ...question,
    { role: 'assistant', content: 'One moment.', toolCalls: [call] },
    { role: 'user', content: '', toolResults: [{ toolCallId: call.id, toolName: 'find', result: '[]' }] },
  ];
  models.reply('Nobody');
  await listen({ messages: answer });
  // Both blocks of reasoning stand before the text, although the text arrived between them, and
  // the second has no signature to send along.
  expect(models.requests[1]?.body.messages).toMatchObject([
    {},
    {
      content: [
        { type: 'thinking', thinking: 'Let me see.', signature: 'c2ln' },
        { type: 'thinking', thinking: 'Found it.' },
        { type: 'text' },
        { type: 'tool_use', id: call.id },
      ],
    },
    { content: [{ type: 'tool_result', tool_use_id: call.id }] },
  ]);

  // Other models refuse reasoning that is not their own, and this one refuses to begin between two calls.
  models.reply('Nobody');
  await listen({ model: 'claude-haiku-4-5', messages: answer, thinking: { budgetTokens: 4000 } });
  expect(JSON.stringify(models.requests[2]?.body)).not.toContain('thinking');
  models.reply('Nobody');
  // With a fresh question the same model may think again, and this one takes the budget as a
  // number.
  await listen({ model: 'claude-haiku-4-5', thinking: { budgetTokens: 4000 } });
  expect(models.requests[3]?.body.thinking).toEqual({ type: 'enabled', budget_tokens: 4000 });
});

test('tools go out with their whole schema, and an empty list offers none', async () => {
  const inputSchema = { type: 'object', properties: { q: { type: 'string' } }, additionalProperties: false };
  for (const { model } of ownKeyRoutes) {
    models.reply('Yes');
    await listen({ model, tools: [{ name: 'find', description: 'Finds', inputSchema }] });
    // Searched in the serialized body, because each vendor keeps the schema in a different place.
    expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('"additionalProperties":false');
    models.reply('Yes');
    await listen({ model, tools: [] });
    // The field has to be missing altogether; an empty list would not pass.
    expect(models.requests.at(-1)?.body).not.toHaveProperty('tools');
  }
});

test('a conversation that Gemini began goes on with any vendor', async () => {
  // Only the first call has a signature, and the replay to Gemini must put it back on that call
  // and not on the second.
  const calls = [
    { name: CONNECTION_TOOL, input: { page: 1 }, signature: 'c2ln' },
    { name: CONNECTION_TOOL, input: { page: 2 } },
  ];
  models.reply({ calls });
  const toolCalls = (await listen({ model: 'gemini-3.8-flash' })).filter(
    (chunk) => chunk.type === 'tool_call',
  );
  // Both calls carry the tool's name as their id, so the id cannot tell them apart. That is what
  // the replays to the other vendors have to cope with.
  expect(toolCalls.map(({ id }) => id)).toEqual([CONNECTION_TOOL, CONNECTION_TOOL]);
  const messages: LlmMessage[] = [
    ...question,
    { role: 'assistant', content: '', toolCalls },
    {
      role: 'user',
      content: '',
      toolResults: ['[1]', 'Two'].map((result) => ({
        toolCallId: CONNECTION_TOOL,
        toolName: CONNECTION_TOOL,
        result,
      })),
    },
  ];
  // Sends the same conversation to the given model and returns the body that arrived, together
  // with the name under which the tool was offered there.
  const replay = async (model: string) => {
    models.reply('Yes');
    await listen({ model, messages, tools: [tool] });
    const { body, tools } = models.requests.at(-1)!;
    return { ...(body as { messages: never[]; contents: never[] }), name: tools[0] };
  };

  const gemini = await replay('gemini-3.8-flash');
  // A result that is valid JSON goes out parsed, so `[1]` becomes a list, while `Two` is no JSON
  // and stays a string.
  expect(gemini.contents.slice(1)).toEqual([
    {
      role: 'model',
      parts: [
        { functionCall: { name: gemini.name, args: { page: 1 } }, thoughtSignature: 'c2ln' },
        { functionCall: { name: gemini.name, args: { page: 2 } } },
      ],
    },
    {
      role: 'user',
      parts: [
        { functionResponse: { name: gemini.name, response: { result: [1] } } },
        { functionResponse: { name: gemini.name, response: { result: 'Two' } } },
      ],
    },
  ]);

  const openai = await replay('gpt-4o');
  // The shared id is replaced by numbered ones, `call_0` and `call_1`, and results are matched to
  // calls by their order. The empty text of the assistant becomes `null`.
  expect(openai.messages.slice(1)).toEqual([
    {
      role: 'assistant',
      content: null,
      tool_calls: [1, 2].map((page) => ({
        id: `call_${page - 1}`,
        type: 'function',
        function: { name: openai.name, arguments: `{"page":${page}}` },
      })),
    },
    { role: 'tool', tool_call_id: 'call_0', content: '[1]' },
    { role: 'tool', tool_call_id: 'call_1', content: 'Two' },
  ]);

  const claude = await replay('claude-sonnet-5');
  // Claude gets the same numbered ids, on the calls as well as on the results.
  expect(claude.messages.slice(1)).toMatchObject([
    { content: [0, 1].map((at) => ({ type: 'tool_use', id: `call_${at}`, name: claude.name })) },
    { content: [0, 1].map((at) => ({ type: 'tool_result', tool_use_id: `call_${at}` })) },
  ]);
});

test('OpenAI gets what each of its models takes', async () => {
  // The arguments break off in the middle of a string. The call is still passed on, with an empty
  // input, as the expectation below shows.
  models.reply({ calls: [{ id: 'call_x', name: 'find', input: {}, argumentText: '{"name":"Tal' }] });
  const request = { systemPrompt: '', temperature: 0.2, maxTokens: 300 };
  const inputSchema = { type: 'string' };
  const chunks = await listen({
    model: 'gpt-4o',
    ...request,
    tools: [{ name: 'find', description: 'Finds', inputSchema }],
  });
  expect(chunks).toContainEqual({ type: 'tool_call', id: 'call_x', name: 'find', input: {} });
  // The empty system prompt adds no message, and the schema goes out as it is although it does not
  // describe an object.
  expect(models.requests[0]?.body).toMatchObject({
    messages: question,
    max_tokens: 300,
    temperature: 0.2,
    tool_choice: 'auto',
    tools: [{ function: { parameters: { type: 'string' } } }],
  });
  models.reply('Yes');
  await listen({ model: 'gpt-6-sol', ...request, maxTokens: undefined });
  // Compared as a whole, so the temperature that was asked for must be absent for this model.
  // Without `maxTokens` the default of 8192 applies, under the parameter name that this model
  // takes.
  expect(models.requests[1]?.body).toEqual({
    model: 'gpt-6-sol',
    messages: question,
    max_completion_tokens: 8192,
    reasoning_effort: 'none',
    stream: true,
    stream_options: { include_usage: true },
  });
});

test('a choice of a retired model goes to its successor', async () => {
  models.reply('Yes');
  await listen({ model: 'gemini-2.5-pro' });
  // The old name is still accepted from the caller and replaced only on the way to the vendor.
  expect(models.requests[0]?.model).toBe('gemini-3.8-flash');
});

test('a stalled call can be told by its silence', async () => {
  models.reply('Two of', { stall: true });
  const controller = new AbortController();
  const stream = llmGateway.stream({ model: 'gpt-4o', messages: question, signal: controller.signal });
  // Only then is it the vendor who is silent, and not this computer that is slow to ask.
  await stream.next();
  // The guard goes on with a stream that has already begun. Its callback aborts the vendor's
  // request, but the caller sees the guard's own error and not an `AbortError`.
  const guarded = withLlmStreamIdleTimeout(stream, 300, () => controller.abort(LLM_STREAM_IDLE_ABORT_REASON));
  await expect(Array.fromAsync(guarded)).rejects.toMatchObject({
    name: 'LlmStreamIdleTimeoutError',
    idleMs: 300,
  });
  await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
});

test('half an emoji does not spoil the request', async () => {
  models.reply('Yes');
  // The emoji consists of two UTF-16 units, so the slice leaves a lone surrogate, which the
  // gateway replaces with U+FFFD.
  expect(textOf(await listen({ messages: [{ role: 'user', content: '👍'.slice(0, 1) }] }))).toBe('Yes');
  expect(models.requests[0]?.prompt).toBe('\u{FFFD}');
});
