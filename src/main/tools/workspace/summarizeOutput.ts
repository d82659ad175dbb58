/*
 * Takes the final result of a run and makes the card for it. The input is cut to the sizes that
 * the card allows, stored on the run's row if the task belongs to a run, and returned. The turn's
 * closing text is chosen apart from this, from the uncut input, so shortening the card never
 * shortens the result.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { defineTool } from '../registry/defineTool.ts';
import { oneOfOrNone, textsOrOne, wantedText } from '../support/parseInput.ts';

const log = createLogger('workspace-tools');

/**
 * What is too long is cut, not refused: of seven texts the first five stay, each up to the given
 * length. A missing list becomes an empty one.
 */
const cutList = (texts: readonly string[] = [], length: number): string[] =>
  texts.slice(0, 5).map((text) => text.slice(0, length));

const SummarySchema = z.object({
  result: wantedText.describe('The whole answer, as the owner reads it in the opened card. Markdown'),
  headline: z.string().describe('At most 80 characters'),
  teaser: wantedText.describe('One or two sentences, at most 280 characters'),
  highlights: textsOrOne.optional().describe('At most 5, each at most 120 characters'),
  nothingFound: z
    .boolean()
    .optional()
    .describe('There was nothing to report, so nothing had to be sent or saved'),
  silent: z.boolean().optional().describe('Nothing worth a card'),
  kind: oneOfOrNone(['brief', 'insight']),
  severity: oneOfOrNone(['info', 'warning', 'critical']).describe(
    'critical: not to be missed today, such as a reminder that the owner asked for',
  ),
  sources: textsOrOne.optional(),
});

/** What the Home feed shows of a run. */
function toRunSummary({
  headline,
  teaser,
  nothingFound,
  silent = false,
  kind = 'brief',
  severity,
  ...lists
}: z.infer<typeof SummarySchema>) {
  // An empty list of sources leaves its key out of the summary, as do a missing severity and a
  // nothingFound that is not true. Highlights stay, even as an empty list.
  const sources = cutList(lists.sources, 200);
  return {
    headline: headline.slice(0, 80),
    teaser: teaser.slice(0, 280),
    highlights: cutList(lists.highlights, 120),
    silent,
    ...(nothingFound && { nothingFound }),
    kind,
    ...(severity && { severity }),
    ...(sources.length > 0 && { sources }),
  };
}

export const summarizeOutput = defineTool({
  name: 'summarize_output',
  description:
    'Hand in the result of this run, with the card that shows it on Home. Call it once, when all else is done: the run ends with it.',
  input: SummarySchema,
  sideEffects: 'internal_write',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  // Words beside the call may be no more than "Here is the card", so they never stand for the result.
  endsTurn: (words, { input: { result, silent, teaser } }) =>
    textOf(result) ?? (silent === true ? words || textOf(teaser) : undefined),
  run(input, { workspaceId, task }) {
    const runSummary = toRunSummary(input);
    // A task without a run has no row to write to, but its card is still returned.
    if (task.runId) {
      try {
        getDb()
          .update(workflowRuns)
          .set({ runSummary })
          .where(and(eq(workflowRuns.id, task.runId), eq(workflowRuns.workspaceId, workspaceId)))
          .run();
      } catch (err) {
        // A failed write costs only the stored card. Throwing here would make the whole call fail
        // at the very end of the work.
        log.warn({ err, runId: task.runId }, 'summarize_output persist failed (non-fatal)');
      }
    }
    // The mark is added to the answer alone. The stored summary goes without it.
    return { ...runSummary, __runSummary: true };
  },
});
