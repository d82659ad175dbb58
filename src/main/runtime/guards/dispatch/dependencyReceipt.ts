/*
 * Reads what was found out about a run's dependencies and reduces it to the connections that were
 * cleared for it. A run without a record yields undefined, which has to be handled before asking
 * for the connections.
 */
import { desc, eq } from 'drizzle-orm';
import { dependencyReceipts, getDb } from '#main/db/index.ts';

export type DependencyReceipt = Pick<
  typeof dependencyReceipts.$inferSelect,
  'checkedAt' | 'expiresAt' | 'resolutionsJson'
>;

/** The newest record of what was there when the run was prepared. */
export const getReceiptForRun = (runId: string): DependencyReceipt | undefined =>
  getDb()
    .select({
      checkedAt: dependencyReceipts.checkedAt,
      expiresAt: dependencyReceipts.expiresAt,
      resolutionsJson: dependencyReceipts.resolutionsJson,
    })
    .from(dependencyReceipts)
    .where(eq(dependencyReceipts.runId, runId))
    .orderBy(desc(dependencyReceipts.checkedAt))
    .get();

/** Their subject is no connection: none was settled on. */
const UNSETTLED: ReadonlySet<unknown> = new Set(['ambiguous', 'missing']);

/**
 * A cleared connection is neither blocking nor unsettled. With 'a' ready and 'lost' blocking, the
 * set holds 'a' alone.
 */
export const clearedConnectionIds = ({ resolutionsJson }: DependencyReceipt): ReadonlySet<string> =>
  new Set(
    resolutionsJson.flatMap(({ kind, severity, status, subject }) =>
      kind === 'connection' &&
      severity !== 'blocking' &&
      !UNSETTLED.has(status) &&
      typeof subject === 'string'
        ? subject
        : [],
    ),
  );
