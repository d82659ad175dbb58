import Anthropic from '@anthropic-ai/sdk';
import { GoogleGenAI } from '@google/genai';
import OpenAI from 'openai';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startModelStandIns, type ModelStandIns } from './modelStandIns.ts';

/**
 * What the four libraries report, in common terms. `input` in `usage` leaves out tokens read from
 * or written to a cache, while `stop` keeps each library's own word.
 */
interface Heard {
  text: string;
  thinking: string;
  calls: object[];
  usage: object;
  stop: unknown;
}

/**
 * Rejects with the library's own error, so that tests can look at its status and message.
 */
type Client = (signal?: AbortSignal) => Promise<Heard>;

let models: ModelStandIns;

beforeAll(async () => {
  models = await startModelStandIns();
});
afterAll(() => models.stop());
beforeEach(() => {
  models.forget();
});

const prompt = 'Who owes us money?';
const schema = { type: 'object' as const, properties: { name: { type: 'string' } } };

const anthropic: Client = async (signal) => {
  // Without retries a scripted failure reaches the test at once, and one call uses one reply.
  const client = new Anthropic({ baseURL: models.baseUrls.anthropic, apiKey: 'key', maxRetries: 0 });
  const stream = client.messages.stream(
    {
      model: 'claude-sonnet-5',
      max_tokens: 1000,
      messages: [{ role: 'user', content: prompt }],
      tools: [{ name: 'find', input_schema: schema }],
    },
    { signal },
  );
  // These input tokens already leave out the cached ones, so nothing is subtracted below.
  const { content, usage, stop_reason: stop } = await stream.finalMessage();
  return {
    text: content.map((block) => (block.type === 'text' ? block.text : '')).join(''),
    thinking: content.map((block) => (block.type === 'thinking' ? block.thinking : '')).join(''),
    calls: content.flatMap((block) =>
      block.type === 'tool_use' ? [{ id: block.id, name: block.name, input: block.input }] : [],
    ),
    usage: {
      input: usage.input_tokens,
      output: usage.output_tokens,
      read: usage.cache_read_input_tokens,
      written: usage.cache_creation_input_tokens,
    },
    stop,
  };
};

const chat: Client = async (signal) => {
  const client = new OpenAI({ baseURL: models.baseUrls.openai, apiKey: 'key', maxRetries: 0 });
  const stream = client.chat.completions.stream(
    {
      model: 'gpt-6-sol',
      messages: [{ role: 'user', content: prompt }],
      tools: [{ type: 'function', function: { name: 'find', parameters: schema } }],
      stream_options: { include_usage: true },
    },
    { signal },
  );
  const { choices, usage } = await stream.finalChatCompletion();
  const details = usage?.prompt_tokens_details;
  // The prompt count includes cached tokens. With 100 fresh and 800 read it is 900, and 900 - 800
  // - 0 gives back the 100 that the test expects.
  const [read, written] = [details?.cached_tokens ?? 0, details?.cache_write_tokens ?? 0];
  return {
    text: choices[0]?.message.content ?? '',
    thinking: '',
    calls: (choices[0]?.message.tool_calls ?? []).flatMap((call) =>
      call.type === 'function'
        ? [{ id: call.id, name: call.function.name, input: JSON.parse(call.function.arguments) as unknown }]
        : [],
    ),
    usage: {
      input: (usage?.prompt_tokens ?? 0) - read - written,
      output: usage?.completion_tokens,
      read,
      written,
    },
    stop: choices[0]?.finish_reason,
  };
};

const responses: Client = async (signal) => {
  const client = new OpenAI({ baseURL: models.baseUrls.openai, apiKey: 'key', maxRetries: 0 });
  const stream = client.responses.stream(
    {
      model: 'gpt-6-sol',
      input: [{ role: 'user', content: prompt }],
      tools: [{ type: 'function', name: 'find', parameters: schema, strict: false }],
    },
    { signal },
  );
  const { output, output_text: text, usage, status } = await stream.finalResponse();
  // As in chat completions, the input count includes the cached tokens, which are taken off below.
  const { cached_tokens: read = 0, cache_write_tokens: written = 0 } = usage?.input_tokens_details ?? {};
  return {
    text,
    thinking: output
      .flatMap((item) => (item.type === 'reasoning' ? item.summary.map((part) => part.text) : []))
      .join(''),
    calls: output.flatMap((item) =>
      item.type === 'function_call'
        ? [{ id: item.call_id, name: item.name, input: JSON.parse(item.arguments) as unknown }]
        : [],
    ),
    usage: {
      input: (usage?.input_tokens ?? 0) - read - written,
      output: usage?.output_tokens,
      read,
      written,
    },
    stop: status,
  };
};

const google: Client = async (signal) => {
  const client = new GoogleGenAI({ apiKey: 'key', httpOptions: { baseUrl: models.baseUrls.google } });
  const talk = client.chats.create({
    model: 'gemini-3.8-flash',
    config: {
      abortSignal: signal,
      tools: [{ functionDeclarations: [{ name: 'find', parametersJsonSchema: schema }] }],
    },
  });
  // Filled in chunk by chunk, as the loop below joins the parts itself.
  const heard: Heard = { text: '', thinking: '', calls: [], usage: {}, stop: undefined };
  for await (const { candidates, usageMetadata } of await talk.sendMessageStream({ message: prompt })) {
    for (const part of candidates?.[0]?.content?.parts ?? []) {
      if (part.functionCall)
        heard.calls.push({ name: part.functionCall.name, input: part.functionCall.args });
      else if (part.thought) heard.thinking += part.text;
      else heard.text += part.text;
    }
    const read = usageMetadata?.cachedContentTokenCount ?? 0;
    // Replaced with each chunk, not added up, so the last chunk's counts stand.
    heard.usage = {
      input: (usageMetadata?.promptTokenCount ?? 0) - read,
      output: usageMetadata?.candidatesTokenCount,
      read,
      written: 0,
    };
    // A chunk without a reason keeps the one heard before.
    heard.stop = candidates?.[0]?.finishReason ?? heard.stop;
  }
  // The library keeps only answers that it holds to be whole.
  expect(talk.getHistory(true)).not.toEqual([]);
  return heard;
};

/**
 * `stops` holds the words for a plain end, for an end with calls and for a cut-off answer, in that
 * order. Responses and Gemini use the same word for the first two. `thinks` is false where the
 * listener reports no thinking.
 */
const clients = [
  {
    name: 'Anthropic Messages',
    listen: anthropic,
    thinks: true,
    stops: ['end_turn', 'tool_use', 'max_tokens'],
  },
  { name: 'OpenAI Chat Completions', listen: chat, thinks: false, stops: ['stop', 'tool_calls', 'length'] },
  {
    name: 'OpenAI Responses',
    listen: responses,
    thinks: true,
    stops: ['completed', 'completed', 'incomplete'],
  },
  { name: 'Gemini', listen: google, thinks: true, stops: ['STOP', 'STOP', 'MAX_TOKENS'] },
];

test.each(clients)(
  '$name reads text, thinking, calls, usage and the end',
  async ({ listen, thinks, stops }) => {
    // Two calls of the same tool must stay apart, and the second carries letters and quotes beyond
    // ASCII through the JSON.
    const calls = [
      { name: 'find', input: { name: 'Tallowgate' } },
      { name: 'find', input: { name: 'Åse “O”' } },
    ];
    models.reply(
      { thinking: ['Let me ', 'see.'] },
      'Two of ',
      'them.',
      { calls, mixed: true },
      {
        usage: { inputTokens: 100, outputTokens: 40, cacheReadInputTokens: 800 },
      },
    );
    const heard = await listen();
    expect(heard).toMatchObject({
      text: 'Two of them.',
      thinking: thinks ? 'Let me see.' : '',
      calls,
      usage: { input: 100, output: 40, read: 800, written: 0 },
      stop: stops[1],
    });
    // The match also demands exactly one request, so it has to come before the next replies are
    // listened to.
    expect(models.requests).toMatchObject([{ prompt, tools: ['find'], key: 'key', abandoned: false }]);

    models.reply('Done.');
    expect((await listen()).stop).toBe(stops[0]);
    models.reply('Not do', { cutOff: true });
    expect((await listen()).stop).toBe(stops[2]);
  },
);

test.each(clients)('$name reports failures with their status', async ({ name, listen }) => {
  // The same scripted overload has a different status for Anthropic than for the others.
  const busy = name === 'Anthropic Messages' ? 529 : 503;
  models.reply({ fail: 'invalidKey' });
  await expect(listen()).rejects.toMatchObject({ status: name === 'Gemini' ? 400 : 401 });
  models.reply({ fail: 'rateLimited', retryAfter: 30 });
  // Turns the rejection into a value, so that both status and headers can be examined.
  const limited = (await listen().catch((error: unknown) => error)) as { status: number; headers?: Headers };
  expect(limited.status).toBe(429);
  if (name !== 'Gemini') expect(limited.headers?.get('retry-after')).toBe('30');
  // A pause before the failure must not start the stream, or the client would see no status.
  models.reply({ pause: 5 }, { fail: 'overloaded' });
  await expect(listen()).rejects.toMatchObject({ status: busy });
  models.reply({ fail: 'contextTooLong' });
  await expect(listen()).rejects.toMatchObject({ status: 400 });

  // After some text the status has already gone out, so the failure can only be told within the
  // stream, and just its message is checked.
  models.reply('Two of', { fail: 'overloaded' });
  await expect(listen()).rejects.toThrow(/overloaded/i);
  models.reply('Two of', { drop: true });
  await expect(listen()).rejects.toThrow();
  // Dropped before any text, in contrast to the reply above.
  models.reply({ drop: true });
  await expect(listen()).rejects.toThrow();
  // Nothing is left to answer with, which also shows that each reply above was used exactly once.
  await expect(listen()).rejects.toThrow('No reply is scripted');
});

test.each(clients)('$name gives up on a stalled stream', async ({ listen }) => {
  models.reply('Two of', { stall: true });
  const caller = new AbortController();
  const heard = listen(caller.signal);
  await expect.poll(() => models.requests).toHaveLength(1);
  caller.abort();
  await expect(heard).rejects.toThrow(/abort|timeout/i);
  await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
});
