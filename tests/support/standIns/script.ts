/**
 * What a stood-in model says, whichever vendor's protocol it speaks. A text is a piece of the answer:
 * `['Hel', 'lo', { calls: [{ name: 'search', input: { query: 'acrylic' } }] }]`.
 */
export type Part = string | Thinking | Calls | Totals | Interruption;

/** One block of reasoning. Where a protocol has no place for it, it is left out. */
interface Thinking {
  thinking: string[];
  signature?: string;
}

interface Calls {
  calls: ToolCall[];
  /** The pieces of several calls arrive mixed and the last call begins, in the protocol that can do so. */
  mixed?: boolean;
}

export interface ToolCall {
  name: string;
  input: object;
  id?: string;
  /** The opaque signature that Gemini attaches to a call. */
  signature?: string;
  /** Sent in place of the input's JSON, to break it. */
  argumentText?: string;
}

/** How the answer ends: without it with an estimated usage, and as the parts suggest. */
interface Totals {
  usage?: Usage;
  /** The answer hit the cap on its length. */
  cutOff?: boolean;
}

/** Input tokens count neither what was read from the prompt cache nor what was written to it. */
export interface Usage {
  inputTokens: number;
  outputTokens: number;
  cacheReadInputTokens?: number;
  cacheCreationInputTokens?: number;
}

export type Interruption =
  /** For so many milliseconds, or until the test lets it go on. */
  | { pause: number | Promise<void> }
  /** Nothing more arrives, and the connection stays open until the client gives up. */
  | { stall: true }
  /** The connection breaks. */
  | { drop: true }
  /** A refusal when it comes first, an error inside the stream later on. */
  | Failure;

export interface Failure {
  fail: FailureKind;
  /** In seconds. */
  retryAfter?: number;
}

export type FailureKind =
  | 'invalidKey'
  | 'rateLimited'
  | 'overloaded'
  | 'contextTooLong'
  | 'outOfCredit'
  | 'unscripted';

/** A script in the form that the protocols write out. */
export interface Script {
  blocks: Block[];
  usage: Required<Usage>;
  stop: 'end' | 'calls' | 'cutOff';
}

export type Block =
  | { type: 'text'; pieces: (string | Interruption)[] }
  | { type: 'thinking'; pieces: string[]; signature: string }
  | { type: 'calls'; calls: ScriptedCall[]; mixed: boolean }
  | { type: 'interruption'; interruption: Interruption };

export interface ScriptedCall {
  id: string;
  name: string;
  input: object;
  argumentPieces: string[];
  signature: string | undefined;
}

function isInterruption(part: Part): part is Interruption {
  return typeof part === 'object' && ('pause' in part || 'stall' in part || 'drop' in part || 'fail' in part);
}

function inPieces(text: string): string[] {
  const size = Math.ceil(text.length / 3);
  return [text.slice(0, size), text.slice(size, 2 * size), text.slice(2 * size)].filter(Boolean);
}

function toBlocks(parts: Part[], nextCallId: () => string): Block[] {
  const blocks: Block[] = [];
  for (const part of parts) {
    const last = blocks.at(-1);
    if (typeof part === 'string') {
      if (last?.type === 'text') last.pieces.push(part);
      else blocks.push({ type: 'text', pieces: [part] });
    } else if (isInterruption(part)) {
      if (last?.type === 'text') last.pieces.push(part);
      else blocks.push({ type: 'interruption', interruption: part });
    } else if ('thinking' in part) {
      blocks.push({ type: 'thinking', pieces: part.thinking, signature: part.signature ?? 'c2lnbmF0dXJl' });
    } else if ('calls' in part) {
      const calls = part.calls.map(({ id, name, input, signature, argumentText }) => ({
        id: id ?? nextCallId(),
        name,
        input,
        argumentPieces: inPieces(argumentText ?? JSON.stringify(input)),
        signature,
      }));
      blocks.push({ type: 'calls', calls, mixed: part.mixed ?? false });
    }
  }
  return blocks;
}

/** About four characters make a token. */
function estimateTokens(content: unknown): number {
  return Math.ceil(JSON.stringify(content).length / 4);
}

export function toScript(parts: Part[], request: object, nextCallId: () => string): Script {
  const totals = Object.assign({}, ...parts.filter((part) => typeof part === 'object')) as Totals;
  const blocks = toBlocks(parts, nextCallId);
  const hasCalls = blocks.some((block) => block.type === 'calls');
  return {
    blocks,
    usage: {
      inputTokens: estimateTokens(request),
      outputTokens: estimateTokens(parts),
      cacheReadInputTokens: 0,
      cacheCreationInputTokens: 0,
      ...totals.usage,
    },
    stop: totals.cutOff ? 'cutOff' : hasCalls ? 'calls' : 'end',
  };
}
