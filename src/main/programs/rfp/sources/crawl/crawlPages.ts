/** The crawl's books: each page is planned and charged before it is fetched. */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpScanSourceCalls as calls } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { PUBLIC_WEB_SOURCE, type RfpSourceReceipt } from '#shared/rfp/index.ts';
import {
  reserveRfpScanBudget,
  RFP_SCAN_MAX_CALLS,
  RFP_SCAN_MAX_COST_MICROS,
  RfpScanBudgetExceededError,
  settleRfpScanBudget,
} from '../../scans/budget.ts';
import type { TaskRow } from '../../scans/scanRows.ts';
import {
  appendSourceReceipt,
  assertActive,
  finishSourceCall,
  latestSourceCall,
  planSourceCall,
  type SourceCall,
} from '../../scans/sourceCalls.ts';

/**
 * Both limits hold for the whole scan, across its tasks. Failed attempts have rows of their own
 * and count towards the 30 pages.
 */
const MAX_PUBLIC_WEB_ROUTE_SEEDS = 6;
const MAX_PUBLIC_WEB_CRAWL_PAGES = 30;
const TOOL_NAME = 'rfp_public_web_crawl';
/**
 * Matches the messages that the crawl throws itself. Other error text stays out of the books, and
 * is recorded as 'detail_fetch_failed'.
 */
const KNOWN_FAILURE = /^(?:http_\d{3}|not_html|page_too_large)$/;

export interface CrawlTarget {
  kind: 'seed' | 'detail';
  seedUrl: string;
  targetUrl: string;
}

/**
 * A page that is planned and charged. It must end in `finishPublicWebCrawlPage` or
 * `failPublicWebCrawlPage`, or its call stays 'planned' and blocks a further attempt.
 */
export interface CrawlPage extends CrawlTarget {
  call: SourceCall;
  reservationId: string;
}

/** The query of an address may hold a token of the site's. */
const logForm = (url: string): string => url.replace(/\?.*/s, (query) => `?${hashJson(query).slice(0, 8)}`);

function appendCrawlReceipt(
  unit: Pick<SourceCall, 'taskId' | 'workspaceId' | 'workUnitKey' | 'attempt'>,
  outcome: Pick<RfpSourceReceipt, 'status' | 'reasonCode' | 'message'>,
): void {
  const { taskId, workspaceId, workUnitKey, attempt } = unit;
  const workUnitId = `public-web-crawl:${workUnitKey}`;
  appendSourceReceipt(taskId, workspaceId, { ...outcome, sourceId: PUBLIC_WEB_SOURCE, workUnitId, attempt });
}

const LEFT_OUT = {
  status: 'limited',
  reasonCode: 'budget_exhausted',
  message: 'The scan budget left some public-web detail pages unexpanded.',
} as const;

function isOverBounds(scanId: string, { kind, seedUrl }: CrawlTarget): boolean {
  const pages = getDb()
    .select({ meta: calls.resultMeta })
    .from(calls)
    .where(and(eq(calls.scanId, scanId), eq(calls.toolName, TOOL_NAME)))
    .all();
  // Seeds are stored in their log form, so the lookup below must use `logForm` too, or a known
  // seed would pass for a new one.
  const seeds = new Set(pages.flatMap(({ meta }) => (isRecord(meta?.query) ? [meta.query.seedUrl] : [])));
  const isNewSeed = kind === 'seed' && !seeds.has(logForm(seedUrl));
  // With six seeds on the books a seventh is refused, while detail pages and retries of known
  // seeds go on until there are 30 pages.
  return (
    pages.length >= MAX_PUBLIC_WEB_CRAWL_PAGES || (isNewSeed && seeds.size >= MAX_PUBLIC_WEB_ROUTE_SEEDS)
  );
}

/** Undefined for a page that is done, in flight, or left out, which a receipt says. Fails once discovery has closed. */
export function planPublicWebCrawlPage(worker: TaskRow, target: CrawlTarget): CrawlPage | undefined {
  const { id: taskId, workspaceId, scanId } = worker;
  const { kind, seedUrl, targetUrl } = target;
  // Made from the full addresses, so pages that differ only in their query are separate units. The
  // seed is part of the key: one notice linked from two lists makes two units.
  const workUnitKey = hashJson([kind, seedUrl, targetUrl]);
  // The checks, the call's row and the reservation share a transaction, so an unexpected error
  // leaves no planned call without its reservation.
  return getDb().transaction(() => {
    assertActive(taskId, workspaceId);
    const latest = latestSourceCall(taskId, TOOL_NAME, workUnitKey);
    // Only a failed page may be tried again; `planSourceCall` then gives it the next attempt
    // number.
    if (latest && latest.status !== 'failed') return undefined;
    if (isOverBounds(scanId, target)) {
      // The fixed key and attempt make `appendSourceReceipt` drop repeats: a task gets one such
      // receipt, however many pages are left out.
      appendCrawlReceipt({ taskId, workspaceId, workUnitKey: 'bounds', attempt: 1 }, LEFT_OUT);
      return undefined;
    }
    const query = { kind, seedUrl: logForm(seedUrl), targetUrl: logForm(targetUrl) };
    const unit = { toolName: TOOL_NAME, workUnitKey, sources: [PUBLIC_WEB_SOURCE], resultMeta: { query } };
    const call = planSourceCall(worker, unit);
    if (!call) return undefined;
    try {
      const { id: reservationId } = reserveRfpScanBudget({
        workspaceId,
        scanId,
        runId: worker.runId ?? taskId,
        phase: 'discovery',
        workUnitKey: `public-web-crawl:${taskId}:${workUnitKey}`,
        attempt: call.attempt,
        costMicros: 0,
        calls: 1,
        maxCostMicros: RFP_SCAN_MAX_COST_MICROS,
        maxCalls: RFP_SCAN_MAX_CALLS,
      });
      return { ...target, call, reservationId };
    } catch (error) {
      // Caught inside the transaction, so the call's row is kept and marked as failed. Any other
      // error is thrown on and rolls the row back.
      if (!(error instanceof RfpScanBudgetExceededError)) throw error;
      finishSourceCall(call.id, 'failed', LEFT_OUT.reasonCode);
      appendCrawlReceipt(call, LEFT_OUT);
      return undefined;
    }
  });
}

/** `keep` stores what the page gave, in one transaction with its end. Fails once discovery has closed. */
export function finishPublicWebCrawlPage({ call, kind, reservationId }: CrawlPage, keep?: () => void): void {
  const { workspaceId } = call;
  const usage = { phase: kind === 'seed' ? 'public_web_route_page' : 'public_web_detail_page' };
  // Settled before the transaction, because the page was fetched in any case: the charge stands
  // even when `assertActive` then throws.
  settleRfpScanBudget({ workspaceId, reservationId, status: 'settled', costMicros: 0, calls: 1, usage });
  getDb().transaction(() => {
    // Asked again, since the scan may have closed during the fetch. If this or `keep` throws,
    // neither the page's yield nor its success is stored.
    assertActive(call.taskId, workspaceId);
    keep?.();
    finishSourceCall(call.id, 'succeeded');
    // A page is no search, and is not counted as one; but its earlier failure must not stand.
    if (call.attempt > 1) appendCrawlReceipt(call, { status: 'succeeded' });
  });
}

/** Fails once discovery has closed, which keeps no late failure. */
export function failPublicWebCrawlPage({ call, reservationId }: CrawlPage, error: unknown): void {
  const { workspaceId } = call;
  // 'http_404' is kept as the reason, while a timeout becomes 'detail_fetch_failed'.
  const reasonCode =
    error instanceof Error && KNOWN_FAILURE.test(error.message) ? error.message : 'detail_fetch_failed';
  const usage = { phase: 'discovery', result: reasonCode };
  // As in the successful case, the reservation is settled first, so a late failure still closes it
  // although its receipt is not kept.
  settleRfpScanBudget({ workspaceId, reservationId, status: 'unknown', usage });
  getDb().transaction(() => {
    assertActive(call.taskId, workspaceId);
    finishSourceCall(call.id, 'failed', reasonCode);
    const message = 'A bounded public-web detail page could not be read; search coverage is partial.';
    appendCrawlReceipt(call, { status: 'failed', reasonCode, message });
  });
}
