/*
 * Speaks OpenAI's Responses protocol: a script's blocks become output items, and each item is
 * streamed as added, its content, and done. The function write owns the sequence number and the
 * list of finished items, and lends its send function to the smaller writers. The final event
 * repeats the finished items together with the usage. Items are written one after another, never
 * interleaved.
 */
import { refuseAsOpenai } from './openaiRefusals.ts';
import { bearer, event, isJson, listOf, textOf, type Frame, type Json, type Protocol } from './protocol.ts';
import type { Block, Script, Usage } from './script.ts';

/**
 * Takes the event's name without the "response." prefix, which write adds.
 */
type Send = (type: string, content: Json) => string;

function* writeMessage(
  pieces: Extract<Block, { type: 'text' }>['pieces'],
  send: Send,
  place: Json,
): Generator<Frame> {
  // A message has a single part here, so its index is fixed at 0.
  const at = { ...place, content_index: 0 };
  const part = (text: string) => ({ type: 'output_text', annotations: [], logprobs: [], text });
  yield send('content_part.added', { ...at, part: part('') });
  for (const piece of pieces) {
    yield typeof piece === 'string'
      ? send('output_text.delta', { ...at, delta: piece, logprobs: [] })
      : piece;
  }
  // Joins just the strings, so the final text equals the deltas sent, and raw frames among the
  // pieces stay out of it.
  const text = pieces.filter((piece) => typeof piece === 'string').join('');
  yield send('output_text.done', { ...at, text, logprobs: [] });
  yield send('content_part.done', { ...at, part: part(text) });
}

function* writeSummary(pieces: string[], send: Send, place: Json): Generator<Frame> {
  const at = { ...place, summary_index: 0 };
  const part = (text: string) => ({ type: 'summary_text', text });
  yield send('reasoning_summary_part.added', { ...at, part: part('') });
  for (const delta of pieces) yield send('reasoning_summary_text.delta', { ...at, delta });
  yield send('reasoning_summary_text.done', { ...at, text: pieces.join('') });
  yield send('reasoning_summary_part.done', { ...at, part: part(pieces.join('')) });
}

function* writeArguments(pieces: string[], send: Send, place: Json): Generator<Frame> {
  // Arguments have no part events around them, unlike texts and summaries.
  for (const delta of pieces) yield send('function_call_arguments.delta', { ...place, delta });
  yield send('function_call_arguments.done', { ...place, arguments: pieces.join('') });
}

/** An item as it begins, as it ends, and what is sent in between. */
interface Item {
  begun: Json;
  done: Json;
  /**
   * Takes the place as an argument, because the item's index and id are known only when write
   * reaches it. The generators behind it run lazily, so sequence numbers are drawn in the order of
   * sending.
   */
  content: (place: Json) => Iterable<Frame>;
}

function toItems(block: Exclude<Block, { type: 'interruption' }>, send: Send): Item[] {
  switch (block.type) {
    case 'text': {
      const text = block.pieces.filter((piece) => typeof piece === 'string').join('');
      const message = { type: 'message', role: 'assistant' };
      return [
        {
          begun: { ...message, content: [] },
          done: { ...message, content: [{ type: 'output_text', annotations: [], logprobs: [], text }] },
          content: (place) => writeMessage(block.pieces, send, place),
        },
      ];
    }
    case 'thinking':
      return [
        {
          begun: { type: 'reasoning', summary: [] },
          done: { type: 'reasoning', summary: [{ type: 'summary_text', text: block.pieces.join('') }] },
          content: (place) => writeSummary(block.pieces, send, place),
        },
      ];
    case 'calls':
      // Each call becomes an item of its own. A block's mixed flag is not read here, so one call's
      // arguments end before the next call begins.
      return block.calls.map(({ id, name, argumentPieces }) => {
        const call = { type: 'function_call', call_id: id, name };
        return {
          begun: { ...call, arguments: '' },
          done: { ...call, arguments: argumentPieces.join('') },
          content: (place) => writeArguments(argumentPieces, send, place),
        };
      });
  }
}

function toUsage({ inputTokens, outputTokens, ...cache }: Required<Usage>): Json {
  // The input total includes the cache, and the details repeat the cached shares: 10 fresh, 80
  // read and 10 written tokens give input_tokens 100 with cached_tokens 80.
  const allInput = inputTokens + cache.cacheReadInputTokens + cache.cacheCreationInputTokens;
  return {
    input_tokens: allInput,
    input_tokens_details: {
      cached_tokens: cache.cacheReadInputTokens,
      cache_write_tokens: cache.cacheCreationInputTokens,
    },
    output_tokens: outputTokens,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: allInput + outputTokens,
  };
}

function* write({ blocks, usage, stop }: Script, model: string): Generator<Frame> {
  let sequence = 0;
  const send: Send = (name, content) => {
    const type = `response.${name}`;
    // The number goes up with each event sent, starting from 0. Raw frames from the script bypass
    // send and take no number.
    return event(type, { type, sequence_number: sequence++, ...content });
  };
  // The fields shared by every event that carries the whole response. Status and output are added
  // at each use, and usage stays null until the end.
  const response = {
    id: 'resp_standin',
    object: 'response',
    created_at: Math.floor(Date.now() / 1000),
    model,
    error: null,
    incomplete_details: null,
    instructions: null,
    metadata: {},
    parallel_tool_calls: true,
    temperature: 1,
    tool_choice: 'auto',
    tools: [],
    top_p: 1,
    usage: null,
  };
  yield send('created', { response: { ...response, status: 'in_progress', output: [] } });
  yield send('in_progress', { response: { ...response, status: 'in_progress', output: [] } });

  const output: Json[] = [];
  for (const block of blocks) {
    // An interruption is no item: it takes no index and is missing from the final output.
    if (block.type === 'interruption') {
      yield block.interruption;
      continue;
    }
    for (const { begun, done, content } of toItems(block, send)) {
      // The count of finished items gives both the id and the index, so the push below must wait
      // until the content has been sent.
      const id = `item_${output.length}`;
      const at = { output_index: output.length };
      yield send('output_item.added', { ...at, item: { id, ...begun, status: 'in_progress' } });
      yield* content({ ...at, item_id: id });
      // The same finished item goes into the done event and into the final response, so the two
      // agree.
      const item = { id, ...done, status: 'completed' };
      output.push(item);
      yield send('output_item.done', { ...at, item });
    }
  }

  const whole = { ...response, output, usage: toUsage(usage) };
  // Only a cut-off ends as incomplete. A stop for calls counts as completed, and the reader learns
  // of the calls from the output items.
  if (stop === 'cutOff') {
    const reason = { incomplete_details: { reason: 'max_output_tokens' } };
    yield send('incomplete', { response: { ...whole, ...reason, status: 'incomplete' } });
  } else yield send('completed', { response: { ...whole, status: 'completed' } });
}

export const openaiResponses: Protocol = {
  vendor: 'openai',
  path: /^\/v1\/responses$/,
  readKey: (headers) => bearer(headers.authorization),
  // The input may be a plain string, which is the prompt itself, or a list, whose last user entry
  // is taken.
  readQuestion: ({ model, input, tools }) => ({
    model: String(model),
    prompt:
      typeof input === 'string'
        ? input
        : textOf(listOf(input).findLast(({ role }) => role === 'user')?.content),
    tools: listOf(tools).map(({ name }) => String(name)),
  }),
  write: (script, { model }) => write(script, model),
  refuse: refuseAsOpenai,
  // The error's fields are laid flat in the event. The type is set last, so "error" replaces one
  // such as "server_error", while code and message stay.
  breakOff: ({ body }) => event('error', { ...(isJson(body.error) ? body.error : {}), type: 'error' }),
};
