import { createLogger } from '#main/log/index.ts';
import { resolveFixedModel, type LlmMessage } from '#main/models/index.ts';
import { askModel } from '../../askModel.ts';
import { extractToolOutcomes } from './toolOutcomes.ts';

const log = createLogger('history-compression');

const COMPRESSION_TIMEOUT_MS = 45_000;
const COMPRESSION_RATIO = 0.6;
/** Less than for prose: most of a long conversation is JSON. */
const CHARS_PER_TOKEN = 3;
export const DEFAULT_CONTEXT_WINDOW = 200_000;

export const thresholdOf = (contextWindow: number): number =>
  Math.floor(contextWindow * COMPRESSION_RATIO * CHARS_PER_TOKEN);

/** The turn that a conversation is shortened for. */
export interface CompressionCall {
  /** For another model than the one that usually writes summaries, given how many characters it must read. */
  chooseModel?: (chars: number) => string;
  /** Of the turn's model, in tokens. Without it the newest messages are kept however long they are. */
  contextWindow?: number;
  /** The call is metered for it. */
  workspaceId?: string;
  signal?: AbortSignal;
}

export interface Compression {
  thresholdChars: number;
  keepRecent: number;
  systemPrompt: string;
  /** What stands above the summary of these messages. */
  headingOf?: (older: readonly LlmMessage[]) => string | undefined;
  texts: { started: string; failed: string; incomplete: string; done?: string };
}

/**
 * The conversation with one summary in place of all but its newest messages. The list itself while it is short
 * enough, and whenever there is no summary: the next check tries again.
 */
export async function compressHistory(
  messages: LlmMessage[],
  { thresholdChars, keepRecent, systemPrompt, headingOf, texts }: Compression,
  call: CompressionCall = {},
): Promise<LlmMessage[]> {
  const kept = countKept(messages.slice(-keepRecent), call.contextWindow);
  if (messages.length <= kept) return messages;
  const totalChars = messages.reduce((total, message) => total + lengthOf(message), 0);
  if (totalChars < thresholdChars) return messages;
  const start = startOfRecent(messages, kept);
  if (start === 0) return messages;

  log.info({ totalChars, messages: messages.length }, texts.started);
  const older = messages.slice(0, start);
  const heading = headingOf?.(older);
  const withRecent = (...lines: (string | undefined)[]): LlmMessage[] => [
    { role: 'user', content: [heading, ...lines].filter((line) => line !== undefined).join('\n') },
    ...messages.slice(start),
  ];

  const outcomes = extractToolOutcomes(older);
  const text = older
    .filter(
      ({ content, toolCalls, toolResults }) => !toolCalls?.length && !toolResults?.length && content.trim(),
    )
    .map(({ role, content }) => `${role}: ${content}`)
    .join('\n\n');
  if (!text && !outcomes) return withRecent('[Earlier conversation omitted]');

  const toolLines = outcomes && `\nTools called in this period:\n${outcomes}\n\n`;
  try {
    const summary = await summarize(
      systemPrompt,
      `Summarize this conversation:\n\n${toolLines}${text}`,
      call,
    );
    if (!summary) throw new Error(texts.incomplete);
    if (texts.done) log.info({ summarized: older.length, summaryChars: summary.length }, texts.done);
    return withRecent(
      '[Earlier conversation summary]',
      summary,
      '[End summary — conversation continues below]',
    );
  } catch (err) {
    call.signal?.throwIfAborted();
    const isLate = err instanceof Error && err.name === 'TimeoutError';
    log.warn({ err: isLate ? new Error(texts.incomplete, { cause: err }) : err }, texts.failed);
    return messages;
  }
}

async function summarize(
  systemPrompt: string,
  content: string,
  { chooseModel = () => resolveFixedModel('context_compression'), workspaceId, signal }: CompressionCall,
): Promise<string> {
  const timeout = AbortSignal.timeout(COMPRESSION_TIMEOUT_MS);
  const { text } = await askModel({
    model: chooseModel(content.length),
    systemPrompt,
    content,
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    workspaceId,
    usageType: 'context_compression',
  });
  return text.trim();
}

/** What a message takes of the context: results of tools are most of it. */
function lengthOf({ content, toolCalls = [], toolResults = [] }: LlmMessage): number {
  const calls = toolCalls.reduce(
    (length, { name, input }) => length + name.length + JSON.stringify(input).length,
    0,
  );
  return toolResults.reduce((length, { result }) => length + result.length, content.length + calls);
}

/** All of the newest messages, unless they alone are more than the model can read: every call would fail. */
function countKept(newest: readonly LlmMessage[], contextWindow = Infinity): number {
  const lengths = newest.map(lengthOf).toReversed();
  if (lengths.reduce((total, length) => total + length, 0) <= contextWindow * CHARS_PER_TOKEN)
    return newest.length;
  let room = thresholdOf(contextWindow);
  return Math.max(
    1,
    lengths.findIndex((length) => (room -= length) < 0),
  );
}

/** Vendors refuse a conversation that holds results without their calls. */
function startOfRecent(messages: readonly LlmMessage[], keepRecent: number): number {
  let start = messages.length - keepRecent;
  while (start > 0 && messages[start]?.toolResults?.length) start--;
  return start;
}
