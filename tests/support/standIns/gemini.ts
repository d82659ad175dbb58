/*
 * Speaks Gemini's streaming protocol on behalf of a script. `gemini` reads the key, model, prompt
 * and tool names from a request; `write` turns the script's blocks into `data:` frames by way of
 * `toPieces`, and `refuse` builds the error answers. Interruptions travel through both generators
 * unchanged, for the consumer of the frames to act on.
 */
import { listOf, textOf, type Frame, type Json, type Protocol, type Refusal } from './protocol.ts';
import type { Block, FailureKind, Interruption, Script, Usage } from './script.ts';

/**
 * `rateLimited` and `outOfCredit` share code and status, so a client can tell them apart only by
 * the message and by the retry details that the first one carries.
 */
const refusals: Record<FailureKind, [code: number, status: string, message: string]> = {
  invalidKey: [400, 'INVALID_ARGUMENT', 'API key not valid. Please pass a valid API key.'],
  rateLimited: [429, 'RESOURCE_EXHAUSTED', 'You exceeded your current quota of requests per minute.'],
  overloaded: [503, 'UNAVAILABLE', 'The model is overloaded. Please try again later.'],
  contextTooLong: [
    400,
    'INVALID_ARGUMENT',
    'The input token count (1201344) exceeds the maximum number of tokens allowed (1048576).',
  ],
  outOfCredit: [
    429,
    'RESOURCE_EXHAUSTED',
    'You exceeded your current quota, please check your plan and billing details.',
  ],
  unscripted: [400, 'INVALID_ARGUMENT', 'No reply is scripted for this request'],
};

/** Gemini names the wait in the body, twice; there is no header for it. */
function refuse(kind: FailureKind, retryAfter: number, said?: string): Refusal {
  const [code, status, usual] = refusals[kind];
  // Words given in `said` replace the usual ones, but a rate limit still gets its wait appended:
  // with `retryAfter` 7 the message ends in “Please retry in 7s.”
  const reason = said ?? usual;
  const message = kind === 'rateLimited' ? `${reason} Please retry in ${retryAfter}s.` : reason;
  const type = (name: string) => `type.googleapis.com/google.rpc.${name}`;
  const details = {
    ...(kind === 'invalidKey' && {
      '@type': type('ErrorInfo'),
      reason: 'API_KEY_INVALID',
      domain: 'googleapis.com',
    }),
    ...(kind === 'rateLimited' && { '@type': type('RetryInfo'), retryDelay: `${retryAfter}s` }),
  };
  const hasDetails = Object.keys(details).length > 0;
  return {
    status: code,
    body: { error: { code, message, status, ...(hasDetails && { details: [details] }) } },
  };
}

/** The parts of each streamed piece. Calls are never split, and those made together arrive together. */
function* toPieces(blocks: Block[]): Generator<Json[] | Interruption> {
  for (const block of blocks) {
    switch (block.type) {
      case 'text':
        // A piece that is not a string is an interruption, which lets a text break off in the
        // middle.
        for (const piece of block.pieces) yield typeof piece === 'string' ? [{ text: piece }] : piece;
        break;
      case 'thinking':
        for (const text of block.pieces) yield [{ text, thought: true }];
        break;
      case 'calls':
        // The signature is compared with undefined, so an empty one is still sent.
        yield block.calls.map(({ name, input, signature }) => ({
          functionCall: { name, args: input },
          ...(signature !== undefined && { thoughtSignature: signature }),
        }));
        break;
      case 'interruption':
        yield block.interruption;
    }
  }
}

/** The figures of every piece cover the answer so far. */
function toUsage(usage: Required<Usage>, outputTokens: number): Json {
  // Cached tokens are part of the prompt's count: 10 fresh and 90 read from the cache give 100,
  // with the 90 named again on their own.
  const promptTokenCount = usage.inputTokens + usage.cacheReadInputTokens + usage.cacheCreationInputTokens;
  return {
    promptTokenCount,
    candidatesTokenCount: outputTokens,
    totalTokenCount: promptTokenCount + outputTokens,
    ...(usage.cacheReadInputTokens > 0 && { cachedContentTokenCount: usage.cacheReadInputTokens }),
  };
}

function* write({ blocks, usage, stop }: Script, model: string): Generator<Frame> {
  // All pieces are gathered first, because the last one with content must be known before it is
  // written.
  const pieces = [...toPieces(blocks)];
  // The finish reason belongs to the last piece with content, even if an interruption follows. A
  // script without content gets an empty text to carry it.
  const last = pieces.findLastIndex((piece) => Array.isArray(piece));
  if (last === -1) pieces.push([{ text: '' }]);
  const finishAt = last === -1 ? pieces.length - 1 : last;
  for (const [index, piece] of pieces.entries()) {
    if (!Array.isArray(piece)) {
      yield piece;
      continue;
    }
    const isLast = index === finishAt;
    const candidate = {
      content: { parts: piece, role: 'model' },
      ...(isLast && { finishReason: stop === 'cutOff' ? 'MAX_TOKENS' : 'STOP' }),
      index: 0,
    };
    // Output grows by one per piece up to the total, and the finishing piece states the total: 5
    // tokens in 3 pieces read 1, 2, 5.
    const usageMetadata = toUsage(
      usage,
      isLast ? usage.outputTokens : Math.min(index + 1, usage.outputTokens),
    );
    const chunk = { candidates: [candidate], usageMetadata, modelVersion: model, responseId: 'standin' };
    yield `data: ${JSON.stringify(chunk)}\r\n\r\n`;
  }
}

export const gemini: Protocol = {
  vendor: 'google',
  path: /^\/v1(beta)?\/models\/[^/:]+:streamGenerateContent$/,
  readKey: (headers) => headers['x-goog-api-key'],
  // The model is taken from the path. The prompt is the last content that does not come from the
  // model, which may also be one that holds only results.
  readQuestion: ({ contents, tools }, path) => ({
    model: /models\/([^/:]+):/.exec(path)?.[1] ?? '',
    prompt: textOf(listOf(contents).findLast(({ role }) => role !== 'model')?.parts),
    tools: listOf(tools).flatMap((tool) => listOf(tool.functionDeclarations).map(({ name }) => String(name))),
  }),
  write: (script, { model }) => write(script, model),
  refuse,
  // The error goes out as one more frame of the stream; its status is not used here.
  breakOff: ({ body }) => `data: ${JSON.stringify(body)}\r\n\r\n`,
};
