/** The model calls of this folder: within the budget, metered, and never taken for whole when they were cut off. */
import type { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import {
  callLLMAndParse,
  callLLMForTextAndUsage,
  checkMonthlyBudget,
  explainModelFailure,
  type LlmStopReason,
  SchemaMismatchError,
  type StructuredCallOptions,
} from '#main/models/index.ts';

const TIMEOUT_MS = 300_000;

export interface ModelCall {
  model: string;
  workspaceId: string;
  maxTokens: number;
  signal?: AbortSignal | undefined;
}

/**
 * The answer is checked against the schema, so the result has the schema's type; a mismatch
 * reaches the caller as a ServiceError.
 */
export async function askForRecord<Data>(
  call: ModelCall,
  systemPrompt: string,
  userMessage: string,
  schema: z.ZodType<Data>,
): Promise<Data> {
  const ask = (options: StructuredCallOptions) =>
    callLLMAndParse(call.model, systemPrompt, userMessage, schema, options);
  return (await wholeAnswer(call, ask)).data;
}

export async function askForText(call: ModelCall, systemPrompt: string, userMessage: string) {
  const ask = (options: StructuredCallOptions) =>
    callLLMForTextAndUsage(call.model, systemPrompt, userMessage, options);
  return (await wholeAnswer(call, ask)).text;
}

/**
 * Both callers pass in only the request itself. The generic type keeps each one's own answer, so
 * that one can read data and the other text.
 */
async function wholeAnswer<Answer extends { stopReason: LlmStopReason }>(
  { workspaceId, maxTokens, signal }: ModelCall,
  ask: (options: StructuredCallOptions) => Promise<Answer>,
): Promise<Answer> {
  // Stands outside the catch below, so that what it throws reaches the caller as it is and no
  // request is made.
  checkMonthlyBudget(workspaceId);
  const answer = await ask({
    workspaceId,
    maxTokens,
    timeoutMs: TIMEOUT_MS,
    usageType: 'artifact_generate',
    ...(signal && { signal }),
  }).catch((cause: unknown) => {
    throw new ServiceError('INTERNAL_SERVER_ERROR', reasonOf(cause), { cause });
  });
  // Even an answer that parsed is refused here if it ended at the token limit.
  if (answer.stopReason !== 'max_tokens') return answer;
  throw new ServiceError(
    'UNPROCESSABLE_CONTENT',
    'The answer was too long and was cut off, so nothing of it was used. Try again, or ask for less.',
  );
}

/**
 * The schema mismatch is tested first to get its fixed sentence. Otherwise the raw message serves
 * only where explainModelFailure returns null or undefined.
 */
function reasonOf(failure: unknown): string {
  if (failure instanceof SchemaMismatchError) return "The model's answer could not be used. Try again.";
  return explainModelFailure(failure) ?? (failure instanceof Error ? failure.message : String(failure));
}
