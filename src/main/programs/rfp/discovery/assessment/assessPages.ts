/** Works through a run's candidates, a page at a time. What has a current judgment is not asked about again. */
import { gt } from 'drizzle-orm';
import type { RfpRunContext } from '#main/contracts/rfpCandidates.ts';
import { rfpScanCandidates as candidates } from '#main/db/index.ts';
import { runStaging } from '#main/tools/index.ts';
import { countOf } from '#shared/countOf.ts';
import type { RfpAssessmentPage } from '#shared/rfp/index.ts';
import { candidatesOf, type CandidateRow } from '../identity/identityContext.ts';
import type { Asker, ScanBudget } from './askModel.ts';
import { assessBatch, keepJudgment, pageRecord, type PageRecord } from './assessBatch.ts';
import {
  isExpired,
  latestRfpAssessment,
  requireAssessmentContext,
  rfpAssessmentInputs,
} from './assessmentRows.ts';
import { retrieveNotices } from './verifyNotice.ts';

const PAGE_SIZE = 8;
const MAX_PAGE_SIZE = 24;
const BATCH_SIZE = 4;

interface PageOptions {
  after?: string | undefined;
  limit?: number | undefined;
  /** Only reports the assessments that there are: nothing is fetched and no model is asked. */
  publicationOnly?: boolean | undefined;
  scanBudget?: ScanBudget | undefined;
}

function rfpAssessmentCandidatePage(input: {
  workspaceId: string;
  runId: string;
  after?: string | undefined;
  limit: number;
}) {
  const { context } = requireAssessmentContext(input.workspaceId, input.runId);
  return candidatesOf(
    context,
    input.after ? gt(candidates.canonicalKey, input.after) : undefined,
    input.limit + 1,
  );
}

function currentRecord({ workspaceId, runId }: Asker, key: string): PageRecord | undefined {
  const { candidate, manifest } = rfpAssessmentInputs(workspaceId, runId, key);
  const row = latestRfpAssessment(candidate, manifest);
  return row?.judgment && !isExpired(row) ? pageRecord(key, row) : undefined;
}

async function assessAll(ctx: RfpRunContext, asker: Asker, open: CandidateRow[]): Promise<PageRecord[]> {
  const attempts = await Promise.all(open.map((candidate) => retrieveNotices(ctx, candidate)));
  const items = open.map(({ canonicalKey }, at) => ({
    ...rfpAssessmentInputs(asker.workspaceId, asker.runId, canonicalKey),
    retrievalAttempts: attempts[at] ?? [],
  }));
  const records: PageRecord[] = [];
  const unknown = items.filter((item) => {
    const record = keepJudgment(asker, item);
    if (record) records.push(record);
    return !record;
  });
  for (let at = 0; at < unknown.length; at += BATCH_SIZE)
    records.push(...(await assessBatch(asker, unknown.slice(at, at + BATCH_SIZE))));
  return records;
}

export async function assessManagedRfpCandidates(
  ctx: RfpRunContext,
  { after, limit: wanted, publicationOnly, scanBudget }: PageOptions = {},
): Promise<RfpAssessmentPage> {
  const { workspaceId, signal } = ctx;
  const { context, runId } = requireAssessmentContext(workspaceId, ctx.task.runId);
  const asker = { workspaceId, runId, signal, scanBudget };
  const limit = Math.min(Math.max(Math.floor(wanted || PAGE_SIZE), 1), MAX_PAGE_SIZE);
  const rows = rfpAssessmentCandidatePage({ workspaceId, runId, after, limit });
  const page = rows.slice(0, limit);

  const known = new Map(page.map(({ canonicalKey: key }) => [key, currentRecord(asker, key)]));
  const open = publicationOnly ? [] : page.filter(({ canonicalKey }) => !known.get(canonicalKey));
  for (const record of await assessAll(ctx, asker, open)) {
    const { key } = record;
    known.set(key, record);
    // So that the staged record shows its assessment to the collector's agent.
    if (context.kind === 'worker' && record.status !== 'unprocessed')
      runStaging.stageRecord({ ...ctx.task, workspaceId }, 'opportunities', key, { canonicalKey: key });
  }
  const records = [...known].map(
    ([key, record]): PageRecord => record ?? { key, status: 'unprocessed', score: null },
  );
  return {
    records,
    assessed: records.filter(({ status }) => status !== 'unprocessed').length,
    nextCursor: rows.length > limit ? (page.at(-1)?.canonicalKey ?? null) : null,
    incomplete: records.some(({ status }) => status === 'unprocessed'),
  };
}

interface PageHooks {
  onBeforePage?(after: string | undefined, pageNumber: number): unknown;
  onPage?(page: RfpAssessmentPage, after: string | undefined, pageNumber: number): unknown;
}

async function drainRfpPages(
  input: PageHooks & {
    fetchPage(after: string | undefined): Promise<RfpAssessmentPage>;
    after?: string | undefined;
    signal?: AbortSignal | undefined;
  },
) {
  const total = { records: [] as PageRecord[], assessed: 0, unresolved: 0, incomplete: false, pages: 0 };
  const seen = new Set<string | undefined>();
  for (let { after } = input; !seen.has(after);) {
    seen.add(after);
    total.pages++;
    input.signal?.throwIfAborted();
    await input.onBeforePage?.(after, total.pages);
    input.signal?.throwIfAborted();
    const page = await input.fetchPage(after);
    total.records.push(...page.records);
    total.assessed += page.assessed;
    total.unresolved += page.records.filter(({ status }) => status === 'unprocessed').length;
    total.incomplete ||= page.incomplete;
    await input.onPage?.(page, after, total.pages);
    if (page.nextCursor === null) return total;
    after = page.nextCursor;
  }
  throw new Error('RFP assessment cursor did not advance');
}

export async function drainManagedRfpCandidatePages(
  ctx: RfpRunContext,
  options: PageOptions & PageHooks = {},
) {
  const fetchPage = (after: string | undefined) => assessManagedRfpCandidates(ctx, { ...options, after });
  const total = await drainRfpPages({ ...options, fetchPage, signal: ctx.signal });
  const note = total.incomplete
    ? `${countOf(total.unresolved, 'candidate')} could not be validated after their bounded repair attempt.`
    : 'All candidate pages were assessed.';
  return { ...total, nextCursor: null, note };
}
