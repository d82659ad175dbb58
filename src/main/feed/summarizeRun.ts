/*
 * Finds or creates the short summary of a finished run and keeps it in the run's row. summarizeRun
 * tries the cheapest source first: a summary handed in, then the stored one, then one the agent
 * wrote into its outputs, and last a model's answer. Whatever is found outside the row goes
 * through storeRunSummary, which cuts it to size, so the next call finds it stored.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { RunSummarySchema, type RunSummary } from '#shared/feed/index.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import { askAboutRun, OUTPUTS_ARE_DATA, type FinishedRun, type RunQuestion } from './askAboutRun.ts';
import {
  clampSummary,
  clampSummaryCandidate,
  extractPreauthoredSummary,
  parseAuthoredSummaryFromText,
} from './authoredSummary.ts';

const log = createLogger('feed');

const summaryQuestion: RunQuestion<RunSummary> = {
  task: 'run_summary',
  maxTokens: 400,
  systemPrompt: `You sum up a finished run for the busy owner of a small business, who reads it in a notification.

${OUTPUTS_ARE_DATA}

Say what was found or done, not how the run worked. Use only what the outputs say, with numbers exactly as they are written there. Write plain text in the language of the outputs.

Answer with one JSON object and nothing else:
- "headline": the main finding, at most 80 characters
- "teaser": the most useful detail, at most 280 characters
- "highlights": up to 5 further facts of at most 120 characters each; [] when there are none
- "silent": true only when the outputs hold nothing new or changed. Work that failed is news.
- "kind": "insight" for a risk or an anomaly that the owner should act on, else "brief"
- "severity": for an insight only: "info", "warning" or "critical"
- "sources": optional, up to 5 places that the outputs name as their sources`,
  schema: z.preprocess(clampSummaryCandidate, RunSummarySchema),
  lines: {
    overBudget: 'summarizeRun skipped — over budget',
    callFailed: 'summarizeRun LLM call failed; leaving run_summary null',
    noJson: 'summarizeRun JSON parse failed; leaving run_summary null',
    invalid: 'summarizeRun schema validation failed; leaving run_summary null',
  },
};

/** A summary that can't be read counts as none. */
export function storedRunSummary(runId: string): RunSummary | undefined {
  // The try covers the query as well as the reading of the stored value, so a failure of either
  // looks like a run without a summary.
  try {
    const run = getDb()
      .select({ runSummary: workflowRuns.runSummary })
      .from(workflowRuns)
      .where(eq(workflowRuns.id, runId))
      .get();
    // A missing row, a null column and a value of the wrong shape all fail the parse, and data is
    // then undefined.
    return RunSummarySchema.safeParse(run?.runSummary).data;
  } catch {
    return undefined;
  }
}

/** Whether the run itself says that there was nothing to report: in its summary, or later in its answer. */
export const hasFoundNothing = (runId: string, answer: string): boolean =>
  [storedRunSummary(runId), parseAuthoredSummaryFromText(answer)].some(
    (summary) => summary?.silent === true || summary?.nothingFound === true,
  );

/**
 * Returns the clamped summary, not the one passed in, so callers hold the same text that was
 * written. When no run has this id, the update matches no row and the summary is returned all the
 * same.
 */
export function storeRunSummary(runId: string, summary: RunSummary): RunSummary {
  const runSummary = clampSummary(summary);
  getDb().update(workflowRuns).set({ runSummary }).where(eq(workflowRuns.id, runId)).run();
  return runSummary;
}

/** The summary that the run has, or that its agent wrote into its answer. */
export function summaryOfRun({ runId, outputs }: Pick<FinishedRun, 'runId' | 'outputs'>) {
  const stored = storedRunSummary(runId);
  if (stored) return stored;
  const answer = typeof outputs === 'string' ? outputs : extractRunOutputText(outputs);
  // A summary marked as such in the outputs goes before one parsed from the answer's text. An
  // answer without text is parsed as an empty string.
  const authored = extractPreauthoredSummary(outputs) ?? parseAuthoredSummaryFromText(answer ?? '');
  // Storing it here means that even a caller that only looks for a summary may write to the run's
  // row.
  return authored && storeRunSummary(runId, authored);
}

/** Gives a run its summary. A model is asked only when neither the caller, the run nor its answer has one. */
export async function summarizeRun(
  run: FinishedRun & { preauthored?: RunSummary | undefined },
): Promise<RunSummary | undefined> {
  const { runId, preauthored } = run;
  // Replaces a summary that the run may already have, since the stored one is not read first.
  if (preauthored) return storeRunSummary(runId, preauthored);
  const known = summaryOfRun(run);
  if (known) return known;

  // Checked only after the known summaries, so the switch stops the model call but not the storing
  // of what a caller or agent wrote. Only the exact value 1 counts.
  if (process.env.TAVRIN_DISABLE_RUN_SUMMARY === '1') {
    log.debug({ runId }, 'summarizeRun skipped (TAVRIN_DISABLE_RUN_SUMMARY=1)');
    return undefined;
  }
  const written = await askAboutRun(run, summaryQuestion);
  // Without a usable answer nothing is stored, so a later call for the same run asks again.
  return written && storeRunSummary(runId, written);
}
