import { createLogger } from '#main/log/index.ts';
import { resolveFixedModel, type LlmMessage, askModel } from '#main/models/index.ts';
import { describePassage, listDoneCalls, noteAnswered, reportedResults } from './describePassage.ts';
import { OMITTED, standingMessages } from './standingMessages.ts';
import { extractToolOutcomes } from './toolOutcomes.ts';

const log = createLogger('history-compression');

/** Long enough to read a whole context. */
const COMPRESSION_TIMEOUT_MS = 120_000;
const COMPRESSION_RATIO = 0.6;
/** Less than for prose: most of a long conversation is JSON. */
const CHARS_PER_TOKEN = 3;
export const DEFAULT_CONTEXT_WINDOW = 200_000;
/** Of the threshold: what the newest messages may take, what else may stay word for word, and what is worth a summary. */
const RECENT_SHARE = 0.85;
const STANDING_SHARE = 0.5;
const SUMMARY_SHARE = 0.15;

const ABOUT_THE_SUMMARY = `
The user's messages stay in the conversation word for word: do not repeat them. Of results keep every name, figure, date, address and id that the work may still need, and the evidence ids and collections from which the rest can be read again.`;

export const thresholdOf = (contextWindow: number): number =>
  Math.floor(contextWindow * COMPRESSION_RATIO * CHARS_PER_TOKEN);

/** The turn that a conversation is shortened for. */
export interface CompressionCall {
  /** For another model than the one that usually writes summaries, given how many characters it must read. */
  chooseModel?: (chars: number) => string;
  /** Of the turn's model, in tokens. Without it the newest messages are kept however long they are. */
  contextWindow?: number;
  /** The message that is worked on. */
  request?: LlmMessage | undefined;
  /** The call is metered for it. */
  workspaceId?: string;
  signal?: AbortSignal;
}

export interface Compression {
  thresholdChars: number;
  keepRecent: number;
  systemPrompt: string;
  /** What stands above the summary of these messages. */
  headingOf?: (summarized: readonly LlmMessage[]) => string | undefined;
  texts: { started: string; failed: string; incomplete: string; done?: string };
}

/**
 * The conversation with its newest messages, all that was said to the model, and one summary in place of the rest. What
 * an earlier summary holds is not summarised again. The list itself while it is short enough, and whenever there is no
 * summary: the next check tries again.
 */
export async function compressHistory(
  messages: LlmMessage[],
  { thresholdChars, keepRecent, systemPrompt, headingOf, texts }: Compression,
  call: CompressionCall = {},
): Promise<LlmMessage[]> {
  const totalChars = lengthOfAll(messages);
  if (totalChars < thresholdChars) return messages;
  const start = startOfRecent(messages, countKept(messages.slice(-keepRecent), call.contextWindow));
  const older = messages.slice(0, start);
  const standing = standingMessages(older, thresholdChars * STANDING_SHARE, call.request);
  const passing = older.filter((message) => !standing.has(message));
  if (lengthOfAll(passing) < thresholdChars * SUMMARY_SHARE) return messages;

  log.info({ totalChars, messages: messages.length }, texts.started);
  const withSummary = (...lines: (string | undefined)[]): LlmMessage[] => [
    ...older.filter((message) => standing.has(message)),
    { role: 'user', content: [headingOf?.(passing), ...lines].filter(Boolean).join('\n') },
    ...messages.slice(start),
  ];

  const reported = reportedResults(messages);
  const outcomes = extractToolOutcomes(passing.filter((message) => reported.has(message)));
  const text = describePassage(older, standing, reported);
  if (!text && !outcomes) return withSummary(OMITTED);

  const toolLines = outcomes && `\nTools called in this period:\n${outcomes}\n\n`;
  try {
    const summary = await summarize(
      systemPrompt + ABOUT_THE_SUMMARY,
      `Summarize this conversation:\n\n${toolLines}${text}`,
      call,
    );
    if (!summary) throw new Error(texts.incomplete);
    if (texts.done) log.info({ summarized: passing.length, summaryChars: summary.length }, texts.done);
    const done = listDoneCalls(passing);
    return withSummary(
      '[Earlier conversation summary]',
      summary,
      noteAnswered(messages, call.request),
      done && `These calls were made and have worked. Do not make them again:\n${done}`,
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

/** What messages take of the context: results of tools are most of it. */
const lengthOfAll = (messages: readonly LlmMessage[]): number =>
  messages.reduce((total, message) => total + lengthOf(message), 0);

function lengthOf({ content, toolCalls = [], toolResults = [] }: LlmMessage): number {
  const calls = toolCalls.reduce(
    (length, { name, input }) => length + name.length + JSON.stringify(input).length,
    0,
  );
  return toolResults.reduce((length, { result }) => length + result.length, content.length + calls);
}

/** All of the newest messages, unless they leave too little room for the others. */
function countKept(newest: readonly LlmMessage[], contextWindow = Infinity): number {
  let room = thresholdOf(contextWindow) * RECENT_SHARE;
  const fitting = newest
    .map(lengthOf)
    .toReversed()
    .findIndex((length) => (room -= length) < 0);
  return fitting === -1 ? newest.length : Math.max(1, fitting);
}

/** Vendors refuse a conversation that holds results without their calls. */
function startOfRecent(messages: readonly LlmMessage[], keepRecent: number): number {
  let start = messages.length - keepRecent;
  while (start > 0 && messages[start]?.toolResults?.length) start--;
  return Math.max(0, start);
}
