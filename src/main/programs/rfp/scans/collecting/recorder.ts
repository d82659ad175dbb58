/** Stands around each search of a collector: planned and charged before, recorded after. */
import type { AgentTask } from '#main/contracts/agents.ts';
import type { RfpCollection, SearchResult } from '#main/contracts/rfpCollection.ts';
import { getDb } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { messageOf } from '#shared/messageOf.ts';
import { PUBLIC_WEB_SOURCE, type RfpSourceReceipt } from '#shared/rfp/index.ts';
import { rfpSourceMeta } from '#shared/rfpSources.ts';
import {
  screenManagedSledRecords,
  screenPublicWebRfpRecords,
} from '../../discovery/screening/screenRecords.ts';
import { crawlPublicWebRoutingSeeds, type CrawlCandidate } from '../../sources/crawl/crawl.ts';
import {
  reserveRfpScanBudget,
  RFP_SCAN_MAX_CALLS,
  RFP_SCAN_MAX_COST_MICROS,
  RfpScanBudgetExceededError,
  settleRfpScanBudget,
} from '../budget.ts';
import { reconcileRfpScan } from '../reconcile.ts';
import { hasReducer, scanProfile, scanRow, taskOfRun, type TaskRow } from '../scanRows.ts';
import {
  appendSourceReceipt,
  assertActive,
  finishSourceCall,
  planSourceCall,
  sourceCallsOf,
  type SourceCall,
} from '../sourceCalls.ts';
import { noteBudgetExhausted } from './allowance.ts';
import {
  answerOf,
  cleanRecord,
  isWebSearch,
  noticeTextsOf,
  queryIdentity,
  rowsOf,
  sourceErrorsOf,
  type FoundRecord,
} from './answers.ts';
import { managedRfpDiscoveryTask, recordRfpScanObservation } from './observations.ts';

/** A source's allowance is the owner's, and the scan's calls must last for the assessment. */
const MAX_SEARCHES_PER_TASK = 15;
/** A model that makes its searches one by one is asked for more until then. */
const ENOUGH_SEARCHES = 3;

const NO_MORE_SEARCHES = 'This scan allows no further searches. Say what was searched, and end.';
const SEARCHED_BEFORE = 'This very search was made before, and what it found is saved. Do not repeat it.';
const SAVED = 'The records are saved for the assessment. Do not judge or list them.';

interface Search {
  task: AgentTask;
  worker: TaskRow;
  call: SourceCall;
  reservationId: string;
}

type Outcome = Omit<RfpSourceReceipt, 'sourceId' | 'workUnitId' | 'attempt' | 'recordedAt'>;

export const beginSearch: RfpCollection['beginSearch'] = (task, tool, input) => {
  const known = managedRfpDiscoveryTask(task, tool);
  if (!known) return undefined;
  const isWeb = isWebSearch(tool);
  const toolName = isWeb ? tool : 'search_rfps';
  const sources = known.expectedSources.filter((id) => (id === PUBLIC_WEB_SOURCE) === isWeb);
  const query = queryIdentity(input, sources);
  const unit = { toolName, workUnitKey: hashJson(query), sources, resultMeta: { query } };
  try {
    return getDb().transaction(() => {
      const worker = assertActive(known.id, known.workspaceId);
      const made = sourceCallsOf(worker.id).filter((call) => call.toolName === toolName);
      if (made.length >= MAX_SEARCHES_PER_TASK) return { refuse: NO_MORE_SEARCHES };
      const call = planSourceCall(worker, unit);
      if (!call) return { answer: { note: SEARCHED_BEFORE } };
      const search = { task, worker, call, reservationId: charge(call) };
      return { record: (result: SearchResult) => recordSearch(search, result) };
    });
  } catch (error) {
    if (!(error instanceof RfpScanBudgetExceededError)) return { refuse: messageOf(error) };
    noteBudgetExhausted(known, sources, error.message);
    return { refuse: NO_MORE_SEARCHES };
  }
};

export const hasSearchedEnough: RfpCollection['hasSearchedEnough'] = ({ workspaceId, runId }) => {
  const worker = runId ? taskOfRun(workspaceId, runId) : undefined;
  const scan = worker && scanRow(workspaceId, worker.scanId);
  if (!scan || !hasReducer(scan)) return false;
  return sourceCallsOf(worker.id).filter(({ status }) => status === 'succeeded').length >= ENOUGH_SEARCHES;
};

const charge = ({ workspaceId, scanId, runId, taskId, workUnitKey, attempt }: SourceCall): string =>
  reserveRfpScanBudget({
    workspaceId,
    scanId,
    runId: runId ?? taskId,
    phase: 'discovery',
    workUnitKey,
    attempt,
    costMicros: 0,
    calls: 1,
    maxCostMicros: RFP_SCAN_MAX_COST_MICROS,
    maxCalls: RFP_SCAN_MAX_CALLS,
  }).id;

async function recordSearch(search: Search, result: SearchResult): Promise<unknown> {
  const { task, worker, call, reservationId } = search;
  const { workspaceId, scanId } = worker;
  const isWeb = isWebSearch(call.toolName);
  const { payload, texts } = noticeTextsOf(answerOf(result.output));
  const rows = result.error ? undefined : rowsOf(payload, call.toolName);
  const records = (rows ?? [])
    .flatMap((row) => cleanRecord(row, isWeb, task) ?? [])
    .filter(({ sourceId }) => call.sources.includes(sourceId));
  settleRfpScanBudget({ workspaceId, reservationId, status: 'settled', costMicros: 0, calls: 1 });
  try {
    const scan = scanRow(workspaceId, scanId);
    const products = scan ? scanProfile(scan).products : '';
    const answer = { payload, rows, records, error: result.error, isWeb, products };
    const outcomes = call.sources.map((sourceId) => ({
      sourceId,
      ...outcomeOf(call.sources.length > 1 ? shareOf(sourceId, answer) : answer),
    }));
    getDb().transaction(() => {
      assertActive(worker.id, workspaceId);
      for (const record of records) recordRfpScanObservation(worker, record, texts.get(record.externalId));
      closeCall(call, outcomes);
    });
    if (isWeb) {
      const keep = (candidate: CrawlCandidate) => {
        const record = cleanRecord(candidate, true, task);
        if (record) recordRfpScanObservation(worker, record);
      };
      await crawlPublicWebRoutingSeeds({ task, worker, records, products, keep });
    }
    reconcileRfpScan(workspaceId, scanId);
    if (!rows) return result.output;
    if (isWeb || !scan || !hasReducer(scan)) return payload;
    const { errors, notes, nextCursor } = payload;
    return { saved: records.length, errors, notes, nextCursor, hint: SAVED };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/** A search that one of its sources has not answered may be made again. */
function closeCall(call: SourceCall, outcomes: (Outcome & { sourceId: string })[]): void {
  const { workUnitKey: workUnitId, attempt } = call;
  const failure = outcomes.find(({ status }) => status !== 'succeeded' && status !== 'limited');
  finishSourceCall(call.id, failure ? 'failed' : 'succeeded', failure?.reasonCode);
  for (const outcome of outcomes) {
    appendSourceReceipt(call.taskId, call.workspaceId, { ...outcome, workUnitId, attempt });
  }
}

interface Answer {
  payload: Record<string, unknown>;
  rows: unknown[] | undefined;
  records: FoundRecord[];
  error: string | undefined;
  isWeb: boolean;
  products: string;
}

/** What one of several sources has given to their common answer. */
function shareOf(sourceId: string, { payload, rows, records, ...rest }: Answer): Answer {
  const errors = sourceErrorsOf(payload).filter(({ source }) => source === sourceId);
  const notes = [payload.notes]
    .flat()
    .filter((note) => textOf(note)?.startsWith(rfpSourceMeta(sourceId).label));
  return {
    ...rest,
    payload: { ...payload, errors, notes },
    rows: rows?.filter((row) => isRecord(row) && row.sourceId === sourceId),
    records: records.filter((record) => record.sourceId === sourceId),
  };
}

function outcomeOf(answer: Answer): Outcome {
  const { payload, rows, records, error, isWeb, products } = answer;
  const [refusal] = sourceErrorsOf(payload);
  if (!rows || (refusal && rows.length === 0)) {
    const { kind = 'unavailable', error: message = error ?? 'The source could not be read.' } = refusal ?? {};
    if (kind === 'rate_limit') return { status: 'blocked', reasonCode: 'source_quota_exhausted', message };
    return {
      status: ['missing_key', 'auth', 'plan'].includes(kind) ? 'blocked' : 'failed',
      reasonCode: kind,
      message,
    };
  }
  const screen = isWeb ? screenPublicWebRfpRecords : screenManagedSledRecords;
  const { selectedCount, deferredCount, auditSelectedCount } = screen(records, products);
  const read = {
    nextCursor: textOf(payload.nextCursor) ?? null,
    returnedCount: rows.length,
    screening: { selectedCount, deferredCount, auditSelectedCount },
  };
  // A web page without a title is no lost notice.
  if (!isWeb && records.length < rows.length) {
    const message = 'Some of the records that the source returned could not be read.';
    return { ...read, status: 'limited', reasonCode: 'incomplete_source_accounting', message };
  }
  const note = Array.isArray(payload.notes) ? textOf(payload.notes[0]) : undefined;
  return note
    ? { ...read, status: 'limited', reasonCode: 'result_limit_reached', message: note }
    : { ...read, status: 'succeeded' };
}
