/*
 * Takes the raw result of a call, digs the search answer out of it and updates the row of each
 * playbook source that the call used. A result without a payload is dropped silently, one that
 * can't be parsed with a warning, and in both cases the rows stay as they were.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbookSources, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { SourcePreparation } from './prepareSourceAwareToolCall.ts';
import { SearchAnswerSchema } from './sourceServers.ts';

const log = createLogger('source-health');

/** Keeps with a playbook's sources which of them answered a call, and with how many results. Never fails. */
export function writeBackSourceHealth(preparation: SourcePreparation, rawResult: unknown): void {
  // Workspace keys alone lead to no rows, so there may be nothing to update.
  if (!preparation.applied || preparation.sourceRowIds.length === 0) return;
  let answer;
  try {
    const payload = payloadOf(rawResult);
    if (payload === undefined) return;
    answer = SearchAnswerSchema.parse(payload);
  } catch (err) {
    log.warn({ err }, 'writeBackSourceHealth: failed to parse MCP result; skipping');
    return;
  }

  const errors = new Map(answer.errors.map(({ source, error }) => [source, error ?? 'unknown']));
  const now = timestamp();
  for (const [index, rowId] of preparation.sourceRowIds.entries()) {
    // The two lists run in parallel: the row at an index uses the source type at the same index.
    const sourceTypeId = preparation.sourceTypeIds[index];
    // A source that the answer doesn't mention has no error, so it counts as a success with 0
    // results.
    const error = errors.get(sourceTypeId);
    const lastResultCount = answer.results.filter(({ sourceId }) => sourceId === sourceTypeId).length;
    // Caught per row, so that one failed update doesn't keep the others from being written.
    try {
      getDb()
        .update(playbookSources)
        .set({
          updatedAt: now,
          lastResultCount,
          ...(error === undefined ? { lastSuccess: now, lastError: null } : { lastError: error }),
        })
        .where(eq(playbookSources.id, rowId))
        .run();
    } catch (err) {
      log.warn({ err, rowId }, 'writeBackSourceHealth: update failed; continuing');
    }
  }
}

/** An answer arrives as its content or as the value that the content holds. */
function payloadOf(rawResult: unknown): unknown {
  if (!Array.isArray(rawResult)) {
    return typeof rawResult === 'object' && rawResult !== null ? rawResult : undefined;
  }
  const blocks = rawResult as { type?: unknown; text?: unknown }[];
  // Only the first text block is read. Broken JSON throws here and is caught by the caller.
  const text = blocks.find((block) => block.type === 'text')?.text;
  return typeof text === 'string' ? JSON.parse(text) : undefined;
}
