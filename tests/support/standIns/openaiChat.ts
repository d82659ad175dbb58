/*
 * Speaks OpenAI's chat completions protocol: reads the key and the question from a request, and
 * turns a script into a stream of chunks. The stream opens with the assistant's role, carries the
 * blocks in order, then gives the finish reason, the usage if the request asked for it, and the
 * end marker.
 */
import { refuseAsOpenai } from './openaiRefusals.ts';
import { bearer, isJson, listOf, textOf, type Frame, type Json, type Protocol } from './protocol.ts';
import type { Script, ScriptedCall } from './script.ts';

/** The fragments of several calls, which only their index tells apart. */
function callFragments(calls: ScriptedCall[], firstIndex: number, mixed: boolean): Json[] {
  // Only a call's first fragment has its id and name. Those that follow add pieces of the
  // arguments and are tied to it by index.
  const fragments = calls.map(({ id, name, argumentPieces }, position): Json[] => {
    const index = firstIndex + position;
    return [
      { index, id, type: 'function', function: { name, arguments: '' } },
      ...argumentPieces.map((piece) => ({ index, function: { arguments: piece } })),
    ];
  });
  if (!mixed) return fragments.flat();
  const rounds = Array.from(
    { length: Math.max(...fragments.map((list) => list.length)) },
    (_, round) => round,
  );
  // Each round takes one fragment from every call, last call first, and a shorter list adds
  // nothing once it runs out. Call A with two pieces and B with one give B0 A0 B1 A1 A2, so each
  // call is still opened before its arguments.
  return rounds.flatMap((round) => fragments.toReversed().flatMap((list) => list.slice(round, round + 1)));
}

const finishReasons = { end: 'stop', calls: 'tool_calls', cutOff: 'length' };

function* write({ blocks, usage, stop }: Script, model: string, includeUsage: boolean): Generator<Frame> {
  // The content is spread last, so the closing chunk's real usage replaces the null that the
  // others carry.
  const chunk = (content: Json) =>
    `data: ${JSON.stringify({
      id: 'chatcmpl-standin',
      object: 'chat.completion.chunk',
      created: Math.floor(Date.now() / 1000),
      model,
      service_tier: 'default',
      system_fingerprint: 'fp_standin',
      ...(includeUsage && { usage: null }),
      ...content,
    })}\n\n`;
  const choice = (delta: Json, finishReason: string | null = null) =>
    chunk({ choices: [{ index: 0, delta, logprobs: null, finish_reason: finishReason }] });

  yield choice({ role: 'assistant', content: '', refusal: null });
  // Runs on across blocks, so that calls in a second block do not reuse the indexes of the first.
  let callCount = 0;
  for (const block of blocks) {
    switch (block.type) {
      case 'text':
        // A piece that is not a string is already a frame and goes out as it stands.
        for (const piece of block.pieces)
          yield typeof piece === 'string' ? choice({ content: piece }) : piece;
        break;
      case 'calls':
        for (const fragment of callFragments(block.calls, callCount, block.mixed)) {
          yield choice({ tool_calls: [fragment] });
        }
        callCount += block.calls.length;
        break;
      // Thinking leaves no trace in this form of the stream.
      case 'thinking':
        break;
      case 'interruption':
        yield block.interruption;
    }
  }
  yield choice({}, finishReasons[stop]);
  if (includeUsage) {
    const { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens } = usage;
    // The prompt's count includes the cache: 10 fresh tokens, 80 read and 10 written make 100.
    const promptTokens = inputTokens + cacheReadInputTokens + cacheCreationInputTokens;
    yield chunk({
      choices: [],
      usage: {
        prompt_tokens: promptTokens,
        completion_tokens: outputTokens,
        total_tokens: promptTokens + outputTokens,
        prompt_tokens_details: {
          cached_tokens: cacheReadInputTokens,
          cache_write_tokens: cacheCreationInputTokens,
          audio_tokens: 0,
        },
        completion_tokens_details: { reasoning_tokens: 0 },
      },
    });
  }
  // The end marker is bare text, not JSON.
  yield 'data: [DONE]\n\n';
}

export const openaiChat: Protocol = {
  vendor: 'openai',
  path: /^\/v1\/chat\/completions$/,
  readKey: (headers) => bearer(headers.authorization),
  // The prompt is the last message from the user, even when tool results follow it.
  readQuestion: (body) => ({
    model: String(body.model),
    prompt: textOf(listOf(body.messages).findLast(({ role }) => role === 'user')?.content),
    tools: listOf(body.tools).map((tool) => (isJson(tool.function) ? String(tool.function.name) : '')),
  }),
  write: (script, { model }, body) =>
    write(script, model, isJson(body.stream_options) && body.stream_options.include_usage === true),
  refuse: refuseAsOpenai,
  // A failure in mid-stream is sent as one more data line with the error body, as the status has
  // already gone out.
  breakOff: ({ body }) => `data: ${JSON.stringify(body)}\n\n`,
};
