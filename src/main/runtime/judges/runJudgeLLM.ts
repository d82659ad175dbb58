/*
 * Puts one question to a model and returns either data that fits the caller's schema or a reason
 * why there is none. Budget and model are settled first, so those two refusals cost no request.
 * After that a single time limit, joined with the caller's own signal, covers the call, and
 * whatever it throws is sorted into a skip reason. Callers therefore test `ran` instead of
 * catching errors.
 */
import type { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { callLLMAndParse, resolveModelForTask, withinBudget } from '#main/models/index.ts';

const log = createLogger('judge');

const DEFAULT_JUDGE_TIMEOUT_MS = 20_000;

export interface JudgeCall<Data> {
  workspaceId: string;
  /** Which model is chosen, and what its cost is booked as. */
  task?: 'judge' | 'authoring_alternatives';
  systemPrompt: string;
  userMessage: string;
  schema: z.ZodType<Data>;
  modelOverride?: string | undefined;
  maxTokens?: number;
  timeoutMs?: number;
  signal?: AbortSignal;
  usage?: { runId?: string | undefined; sessionId?: string | undefined; stepId?: string | undefined };
  /** For the log, in place of the workspace's id. */
  logCtx?: Record<string, unknown>;
}

export type JudgeSkipReason = 'budget' | 'provider-error' | 'timeout' | 'parse-failed';

export interface SkippedJudge {
  ran: false;
  skippedReason: JudgeSkipReason;
  /**
   * Missing when the judge was skipped before a model had been chosen.
   */
  judgeModel?: string;
}

export type JudgeResult<Data> =
  | { ran: true; data: Data; judgeModel: string; inputTokens: number; outputTokens: number }
  | SkippedJudge;

/** Asks a model to judge. Whoever asks goes on without the verdict when there is none. */
export async function runJudgeLLM<Data>(call: JudgeCall<Data>): Promise<JudgeResult<Data>> {
  const { workspaceId, systemPrompt, userMessage, schema, modelOverride, maxTokens, usage } = call;
  const { task = 'judge' } = call;
  const logCtx = call.logCtx ?? { workspaceId };
  if (!withinBudget(workspaceId)) {
    log.info(logCtx, 'judge skipped — budget');
    return { ran: false, skippedReason: 'budget' };
  }
  const judgeModel = resolveModelForTask(task, { workspaceId, modelOverride: modelOverride ?? null });
  if (!judgeModel) {
    log.info(logCtx, 'judge skipped — no provider available');
    return { ran: false, skippedReason: 'provider-error' };
  }

  const { timeoutMs = DEFAULT_JUDGE_TIMEOUT_MS } = call;
  const timeout = AbortSignal.timeout(timeoutMs);
  // Whichever fires first ends the call. The joined signal does not tell them apart later, so a
  // caller's cancellation is reported as "timeout" too.
  const signal = call.signal ? AbortSignal.any([call.signal, timeout]) : timeout;
  try {
    const { data, inputTokens, outputTokens } = await callLLMAndParse(
      judgeModel,
      systemPrompt,
      userMessage,
      schema,
      {
        signal,
        timeoutMs,
        workspaceId,
        usageType: task,
        ...usage,
        ...(maxTokens !== undefined && { maxTokens }),
      },
    );
    return { ran: true, data, judgeModel, inputTokens, outputTokens };
  } catch (err) {
    // The state of the signal is passed along because an aborted call may throw an error whose
    // text does not say so.
    const skippedReason = skipReasonOf(err, signal.aborted);
    if (skippedReason === 'timeout') log.info(logCtx, 'judge skipped — timeout');
    else if (skippedReason === 'provider-error') log.warn({ err, ...logCtx }, 'judge provider error');
    // An answer that could not be parsed comes back without a log line from here; the reason in
    // the result is the only trace this function leaves.
    return { ran: false, skippedReason, judgeModel };
  }
}

function skipReasonOf(err: unknown, isAborted: boolean): JudgeSkipReason {
  const message = err instanceof Error ? err.message : String(err);
  const isMismatch = message.includes('LLM output did not match schema');
  // The signal outranks the message. A schema mismatch is exempt from the word search, so one that
  // happens to quote "timeout" still counts as "parse-failed".
  if (isAborted || (!isMismatch && /timeout|aborted/i.test(message))) return 'timeout';
  // The word JSON catches the messages of JSON.parse, such as "... is not valid JSON". What fits
  // neither is put down to the provider.
  return isMismatch || message.includes('JSON') ? 'parse-failed' : 'provider-error';
}
