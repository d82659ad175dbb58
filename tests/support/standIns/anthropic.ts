/*
 * Speaks the streaming format of Anthropic Messages for a scripted model. A request is read for
 * its key, model, last user prompt and tool names. A script becomes a run of events:
 * `message_start`, the blocks in order, then the stop reason with the final usage. A failure is
 * either a whole refusal with a status or, within a stream, an `error` event made from the same
 * body.
 */
import {
  bearer,
  event,
  listOf,
  textOf,
  type Frame,
  type Json,
  type Protocol,
  type Refusal,
} from './protocol.ts';
import type { Block, FailureKind, Script } from './script.ts';

const refusals: Record<FailureKind, [status: number, type: string, message: string]> = {
  invalidKey: [401, 'authentication_error', 'invalid x-api-key'],
  rateLimited: [
    429,
    'rate_limit_error',
    'This request would exceed the rate limit for your organization of 50 requests per minute.',
  ],
  overloaded: [529, 'overloaded_error', 'Overloaded'],
  contextTooLong: [400, 'invalid_request_error', 'prompt is too long: 212034 tokens > 200000 maximum'],
  outOfCredit: [
    400,
    'invalid_request_error',
    'Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing to upgrade or purchase credits.',
  ],
  unscripted: [400, 'invalid_request_error', 'No reply is scripted for this request'],
};

/**
 * A given reason replaces the usual message, but not the status or type. Only a 429 carries
 * `retry-after`; for other kinds `retryAfter` has no effect.
 */
function refuse(kind: FailureKind, retryAfter: number, reason?: string): Refusal {
  const [status, type, usual] = refusals[kind];
  const message = reason ?? usual;
  return {
    status,
    body: { type: 'error', error: { type, message }, request_id: 'req_011CStandIn' },
    ...(status === 429 && { headers: { 'retry-after': String(retryAfter) } }),
  };
}

function* writeBlocks(blocks: Block[]): Generator<Frame> {
  let index = 0;
  const start = (block: Json) =>
    event('content_block_start', { type: 'content_block_start', index, content_block: block });
  const delta = (change: Json) =>
    event('content_block_delta', { type: 'content_block_delta', index, delta: change });
  // Moves to the next index only after the event has taken the current one: block 0 stops as 0,
  // and the next start says 1. Each call in a `calls` block gets an index of its own.
  const stop = () => event('content_block_stop', { type: 'content_block_stop', index: index++ });

  for (const block of blocks) {
    switch (block.type) {
      case 'text':
        yield start({ type: 'text', text: '' });
        // A piece that is not a string is already a frame, and goes out between the deltas of the
        // open block.
        for (const piece of block.pieces) {
          yield typeof piece === 'string' ? delta({ type: 'text_delta', text: piece }) : piece;
        }
        yield stop();
        break;
      case 'thinking':
        yield start({ type: 'thinking', thinking: '', signature: '' });
        for (const thinking of block.pieces) yield delta({ type: 'thinking_delta', thinking });
        yield delta({ type: 'signature_delta', signature: block.signature });
        yield stop();
        break;
      case 'calls':
        for (const { id, name, argumentPieces } of block.calls) {
          yield start({ type: 'tool_use', id, name, input: {} });
          // The empty first piece leaves the joined JSON as it was, and gives a call without
          // pieces one delta too.
          for (const piece of ['', ...argumentPieces])
            yield delta({ type: 'input_json_delta', partial_json: piece });
          yield stop();
        }
        break;
      case 'interruption':
        // Goes out as it is and uses up no index.
        yield block.interruption;
    }
  }
}

const stopReasons = { end: 'end_turn', calls: 'tool_use', cutOff: 'max_tokens' };

function* write({ blocks, usage, stop }: Script, model: string): Generator<Frame> {
  const input = {
    input_tokens: usage.inputTokens,
    cache_creation_input_tokens: usage.cacheCreationInputTokens,
    cache_read_input_tokens: usage.cacheReadInputTokens,
  };
  yield event('message_start', {
    type: 'message_start',
    message: {
      id: 'msg_01StandIn',
      type: 'message',
      role: 'assistant',
      model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: { ...input, output_tokens: 1, service_tier: 'standard' },
    },
  });
  yield event('ping', { type: 'ping' });
  yield* writeBlocks(blocks);
  // Repeats the input counts, and gives the scripted output total where `message_start` said 1.
  yield event('message_delta', {
    type: 'message_delta',
    delta: { stop_reason: stopReasons[stop], stop_sequence: null },
    usage: { ...input, output_tokens: usage.outputTokens },
  });
  yield event('message_stop', { type: 'message_stop' });
}

export const anthropicMessages: Protocol = {
  vendor: 'anthropic',
  path: /^\/v1\/messages$/,
  readKey: (headers) => headers['x-api-key'] ?? bearer(headers.authorization),
  readQuestion: (body) => ({
    model: String(body.model),
    prompt: textOf(listOf(body.messages).findLast(({ role }) => role === 'user')?.content),
    tools: listOf(body.tools).map(({ name }) => String(name)),
  }),
  write: (script, { model }) => write(script, model),
  refuse,
  // Only the body is sent; the refusal's status and headers are left out.
  breakOff: ({ body }) => event('error', body),
};
