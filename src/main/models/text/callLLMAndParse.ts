import type { z } from 'zod';
import { llmGateway } from '../gateway/llmGateway.ts';
import type { LlmMessage, LlmStopReason, LlmUsage } from '../gateway/types.ts';
import { recordUsage } from '../usage/recordUsage.ts';
import { parseJsonLenient } from './jsonFromText.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_ISSUES_NAMED = 10;

export interface StructuredCallOptions {
  maxTokens?: number;
  /** For the whole call, the repair included. */
  timeoutMs?: number;
  /** No second call when the first answer does not fit the schema. */
  skipRepair?: boolean;
  signal?: AbortSignal;
  /** With a workspace the call records its own usage. */
  workspaceId?: string;
  usageType?: string;
  runId?: string;
  sessionId?: string;
  stepId?: string;
  roomId?: string;
}

export interface StructuredAnswer<Data> {
  data: Data;
  text: string;
  inputTokens: number;
  outputTokens: number;
  /** "max_tokens" when the answer was cut off; a list may then lack its last elements. */
  stopReason: LlmStopReason;
}

/** Callers recognise it by the opening words of its message. */
export class SchemaMismatchError extends Error {
  override readonly name = 'SchemaMismatchError';

  constructor(problem: string) {
    super(`LLM output did not match schema: ${problem}`);
  }
}

/** Asks a model for a record. An answer that does not pass the schema is sent back once to be put right. */
export async function callLLMAndParse<Data>(
  model: string,
  systemPrompt: string,
  userMessage: string,
  schema: z.ZodType<Data>,
  options: StructuredCallOptions = {},
): Promise<StructuredAnswer<Data>> {
  const signal = signalOf(options);
  const tokens = { inputTokens: 0, outputTokens: 0 };
  const messages: LlmMessage[] = [{ role: 'user', content: userMessage }];

  for (let attemptsLeft = options.skipRepair ? 1 : 2; ; attemptsLeft--) {
    const { text, usage, stopReason } = await ask({
      model,
      systemPrompt,
      messages,
      maxTokens: options.maxTokens,
      usageType: options.usageType,
      signal,
      onUnfinished: (soFar) => record(model, soFar, options),
    });
    tokens.inputTokens += usage.inputTokens;
    tokens.outputTokens += usage.outputTokens;
    record(model, usage, options);

    const { problem, data } = read(text, schema);
    if (problem === undefined) return { data: data as Data, text, ...tokens, stopReason };
    if (attemptsLeft === 1) throw new SchemaMismatchError(problem);
    messages.push(
      { role: 'assistant', content: text },
      {
        role: 'user',
        content:
          `This answer could not be used: ${problem}\n` +
          'Answer again with the corrected JSON alone, complete, without any other text.',
      },
    );
  }
}

/** One question and its answer as the model wrote it, for callers that read it themselves. */
export async function callLLMForText(
  model: string,
  systemPrompt: string,
  userMessage: string,
  options: Omit<StructuredCallOptions, 'skipRepair'> = {},
): Promise<string> {
  return (await callLLMForTextAndUsage(model, systemPrompt, userMessage, options)).text;
}

/** The same, for callers that keep an account of their own. */
export async function callLLMForTextAndUsage(
  model: string,
  systemPrompt: string,
  userMessage: string,
  options: Omit<StructuredCallOptions, 'skipRepair'> & { onText?: (piece: string) => void } = {},
): Promise<{ text: string; usage: LlmUsage; stopReason: LlmStopReason }> {
  const { text, usage, stopReason } = await ask({
    onText: options.onText,
    model,
    systemPrompt,
    messages: [{ role: 'user', content: userMessage }],
    maxTokens: options.maxTokens,
    usageType: options.usageType,
    signal: signalOf(options),
    onUnfinished: (soFar) => record(model, soFar, options),
  });
  record(model, usage, options);
  return { text, usage, stopReason };
}

function signalOf({ signal, timeoutMs = DEFAULT_TIMEOUT_MS }: StructuredCallOptions): AbortSignal {
  const timeout = AbortSignal.timeout(timeoutMs);
  return signal ? AbortSignal.any([signal, timeout]) : timeout;
}

async function ask({
  onText,
  ...request
}: Parameters<typeof llmGateway.stream>[0] & { onText?: (piece: string) => void }) {
  let text = '';
  let usage: LlmUsage = { inputTokens: 0, outputTokens: 0 };
  let stopReason: LlmStopReason = 'end_turn';
  for await (const chunk of llmGateway.stream(request)) {
    if (chunk.type === 'token') {
      text += chunk.content;
      onText?.(chunk.content);
    } else if (chunk.type === 'usage') usage = chunk;
    else if (chunk.type === 'stop') stopReason = chunk.reason;
  }
  return { text, usage, stopReason };
}

function read<Data>(text: string, schema: z.ZodType<Data>): { data?: Data; problem?: string } {
  const { value } = parseJsonLenient(text);
  if (value === null) return { problem: 'it holds no valid JSON.' };
  const parsed = schema.safeParse(value);
  if (parsed.success) return { data: parsed.data };
  const issues = parsed.error.issues
    .slice(0, MAX_ISSUES_NAMED)
    .map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`);
  return { problem: issues.join('; ') };
}

function record(model: string, usage: LlmUsage, options: StructuredCallOptions): void {
  const { workspaceId, usageType, runId, sessionId, stepId, roomId } = options;
  if (!workspaceId) return;
  const { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens } = usage;
  recordUsage({
    workspaceId,
    model,
    inputTokens,
    outputTokens,
    cacheReadInputTokens,
    cacheCreationInputTokens,
    usageType,
    runId,
    sessionId,
    stepId,
    roomId,
  });
}
