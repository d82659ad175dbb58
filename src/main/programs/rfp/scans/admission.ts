/** Every request becomes at most one scan for its key, and a workspace has at most one active scan. */
import { and, eq, gte, inArray, type SQL } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, rfpScanReductions, rfpScans, rfpScanTasks, timestamp } from '#main/db/index.ts';
import { readRun, startRun } from '#main/engine/index.ts';
import { getProgramFlag, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { ACTIVE_RFP_SCAN_STATES, RFP_ROLE_SOURCE, type RfpScanReport } from '#shared/rfp/index.ts';
import { federalRfpSources } from '../sources/readiness.ts';
import { rfpSearchContext } from '../sources/searchContext.ts';
import { cancelRuns, dispatchRfpScan, wakeRfpScan } from './dispatch.ts';
import { newScanProfile, scanProducts, withFocus, type ScanSubject } from './profile.ts';
import { reconcileRfpScan } from './reconcile.ts';
import {
  endReduction,
  getRfpScanReport,
  isReductionLive,
  reductionOfScan,
  scanProfile,
  scanRow,
  tasksOfScan,
  writeTask,
} from './scanRows.ts';
import { landingPlaybooks, RFP_SCOUT_PACKS } from './scouts.ts';
import { recoverRfpDiscoveryCalls } from './sourceCalls.ts';

const log = createLogger('rfp-scans');

/**
 * Six minutes, counted from the reservation. It is written into the report of scans that have a
 * reducer; others get no such deadline.
 */
const DISCOVERY_MS = 6 * 60_000;
/** A reducer that takes the application down each time must not do so for ever. */
const MAX_REDUCER_EXECUTIONS = 4;
/** The room's daily search and that of its mail have their hours, and one of them is enough for both. */
const DAILY_SEARCH = /^(?:scheduled-rfp|rfp-email-daily):/;
/**
 * Six hours: a daily search admitted at 06:00 can still answer the other schedule at 11:00, but
 * not at 13:00.
 */
const SAME_MORNING_MS = 6 * 3_600_000;
const NO_PRODUCTS =
  'Say what your company sells first, in a message to the Government RFP Scout, so that the search knows what to look for.';

const { federal, state_local: stateLocal, public_web: publicWeb } = RFP_ROLE_SOURCE;
/**
 * With a reducer, state and local sources and the public web are separate tasks, so that each has
 * its own status and error.
 */
const COLLECTORS = [
  { channel: 'federal', sourceRole: 'federal', expectedSources: [federal] },
  { channel: 'sled', sourceRole: 'state_local', expectedSources: [stateLocal] },
  { channel: 'sled', sourceRole: 'public_web', expectedSources: [publicWeb] },
] as const;
/**
 * Without a reducer, one task covers both of them.
 */
const COLLECTORS_WITHOUT_REDUCER = [
  { channel: 'federal', expectedSources: [federal] },
  { channel: 'sled', expectedSources: [stateLocal, publicWeb] },
] as const;

export interface RfpScanAdmission {
  /** Absent when each scout runs on its own. */
  scanId?: string;
  /**
   * The same as scanId for a scan. When scouts run on their own, it is a new id that their runs
   * carry among their inputs.
   */
  groupId: string;
  /**
   * Holds the runs known at this moment. A task that has no run yet is missing here, so the list
   * can be shorter than the number of tasks.
   */
  runIds: string[];
  /**
   * Scouts that couldn't take part are told here and don't make the call fail.
   */
  errors: string[];
  /** False when an earlier scan is the answer, which knows nothing of this request's focus. */
  isNew: boolean;
}

interface ScanOptions extends Pick<ScanSubject, 'scheduledBy' | 'origin'> {
  products?: string | undefined;
  focus?: string | undefined;
  /**
   * Names a request, so that repeating it gives the scan it already has. Without one a new id is
   * made up, and just an active scan can be the answer.
   */
  requestKey?: string | undefined;
  /**
   * Research is left out on an explicit false; an absent value means that it is done.
   */
  researchProductContext?: boolean | undefined;
}

type Scouts = ReturnType<typeof landingPlaybooks>;

const scanIdsWhere = (workspaceId: string, condition: SQL): string[] =>
  getDb()
    .select({ id: rfpScans.id })
    .from(rfpScans)
    .where(and(eq(rfpScans.workspaceId, workspaceId), condition))
    .all()
    .map(({ id }) => id);

export const activeScanIds = (workspaceId: string): string[] =>
  scanIdsWhere(workspaceId, inArray(rfpScans.lifecycle, ACTIVE_RFP_SCAN_STATES));

/**
 * The scan of this very key comes first, even when it has ended and another is active. So a
 * repeated request gets its own result, and a new one joins the active scan.
 */
function existingRfpScanAdmission(workspaceId: string, requestKey?: string): RfpScanReport | null {
  const [ofKey] = requestKey ? scanIdsWhere(workspaceId, eq(rfpScans.requestKey, requestKey)) : [];
  const scanId = ofKey ?? activeScanIds(workspaceId)[0];
  return scanId ? getRfpScanReport(workspaceId, scanId) : null;
}

/** The day's search, when another schedule has made it a short while ago and it went well. */
function searchOfThisMorning(workspaceId: string, requestKey: string, products: string): string | undefined {
  // Both sides must be daily searches: this request here, and the earlier scan below. A search
  // that someone asks for by hand is therefore not answered with the morning's.
  if (!DAILY_SEARCH.test(requestKey)) return undefined;
  const since = gte(rfpScans.createdAt, timestamp(Date.now() - SAME_MORNING_MS));
  // Products are compared as whole strings, so a changed product or focus leads to a new search. A
  // scan that ended with incomplete accounting or with no coverage doesn't count either.
  return scanIdsWhere(workspaceId, since).find((scanId) => {
    const scan = scanRow(workspaceId, scanId);
    const report = getRfpScanReport(workspaceId, scanId);
    return (
      scan &&
      DAILY_SEARCH.test(scan.requestKey) &&
      scanProfile(scan).products === products &&
      report?.lifecycle === 'completed' &&
      report.accountingComplete &&
      report.coverage !== 'none'
    );
  });
}

/**
 * Used for new and existing scans alike, so asking again also wakes a scan that has come to rest.
 * The tasks are read after the wake-up.
 */
function admit(workspaceId: string, { scanId, isNew }: { scanId: string; isNew: boolean }): RfpScanAdmission {
  wakeRfpScan(workspaceId, scanId);
  const tasks = tasksOfScan(scanId);
  const runIds = tasks.flatMap(({ runId }) => runId ?? []);
  return { scanId, groupId: scanId, runIds, errors: tasks.flatMap(({ error }) => error ?? []), isNew };
}

/**
 * The steps go from cheap to costly: an existing scan is returned before anything is checked or
 * researched, and missing scouts or products are refused before the research. Rows are written
 * last.
 */
export async function startRfpScan(
  workspaceId: string,
  options: ScanOptions = {},
): Promise<RfpScanAdmission> {
  const { requestKey, scheduledBy, origin } = options;
  const existing = existingRfpScanAdmission(workspaceId, requestKey);
  if (existing) return admit(workspaceId, { scanId: existing.scanId, isNew: false });

  const scouts = landingPlaybooks(workspaceId);
  if (scouts.length === 0) throw new ServiceError('PRECONDITION_FAILED', 'Add the RFP program first.');
  const sold = scanProducts(workspaceId, options.products);
  if (!sold) throw new ServiceError('PRECONDITION_FAILED', NO_PRODUCTS);
  // Tells the research whether the caller named the products. Mere blanks count as not named.
  const explicit = Boolean(options.products?.trim());
  const researched =
    options.researchProductContext === false
      ? undefined
      : await rfpSearchContext({ workspaceId, products: sold, explicit });
  // The focus is added after the research, to its products or, failing those, to the ones known
  // before.
  const products = withFocus(researched?.products ?? sold, options.focus);
  if (!getProgramFlag(workspaceId, 'programs.unifiedRfpScan'))
    return startScouts(workspaceId, scouts, products);

  // Has to wait until here, because it compares the final text of the products, with research and
  // focus included.
  const done = requestKey && searchOfThisMorning(workspaceId, requestKey, products);
  if (done) return admit(workspaceId, { scanId: done, isNew: false });
  const subject = { ...researched, products, scheduledBy, origin };
  const reserved = reserveRfpScan({
    ...subject,
    workspaceId,
    requestKey: requestKey ?? generateId(),
    scouts,
  });
  return admit(workspaceId, reserved);
}

/**
 * The callback has no await, so no other request of this process comes between the second look and
 * the insert. If anything in it throws, the scan, its tasks and its reduction are undone together.
 */
function reserveRfpScan(input: ScanSubject & { workspaceId: string; requestKey: string; scouts: Scouts }) {
  const { workspaceId, requestKey, scouts, ...subject } = input;
  return getDb().transaction((tx) => {
    // Another request may have come while this one researched the products.
    const existing = existingRfpScanAdmission(workspaceId, requestKey);
    if (existing) return { scanId: existing.scanId, isNew: false };

    const scanId = generateId();
    const profile = newScanProfile(workspaceId, subject);
    // The version in the new profile decides on the reducer, and with it on the deadline, the set
    // of collectors and the reduction row.
    const isReduced = profile.orchestrationVersion !== undefined;
    const now = timestamp();
    const report = isReduced ? { discoveryDeadlineAt: timestamp(Date.now() + DISCOVERY_MS) } : {};
    tx.insert(rfpScans)
      .values({ id: scanId, workspaceId, requestKey, profile, lifecycle: 'queued', report, createdAt: now })
      .run();
    // A function rather than an object, because the tasks and the reduction each need an id and a
    // reserved run id of their own.
    const reservation = () => {
      const ids = { id: generateId(), workspaceId, scanId, reservedRunId: generateId() };
      return { ...ids, status: 'reserved', createdAt: now, updatedAt: now } as const;
    };
    for (const collector of isReduced ? COLLECTORS : COLLECTORS_WITHOUT_REDUCER) {
      // Taken by position: the federal pack must stay first in the list and the state and local
      // one second.
      const [federalPack, sledPack] = RFP_SCOUT_PACKS;
      const pack = collector.channel === 'federal' ? federalPack : sledPack;
      const playbookId = scouts.find(({ packId }) => packId === pack.packId)?.playbookId;
      // Holds the playbook's id rather than a plain true, which is what lets the next line pass it
      // on. If the federal scout isn't installed, the fixed list of sources is used.
      const isFederal = isReduced && collector.channel === 'federal' && playbookId;
      const sources = isFederal ? federalRfpSources(workspaceId, playbookId) : collector.expectedSources;
      const error = `The ${pack.label} scout is not installed. Add the RFP program again to search there.`;
      // A scout that isn't installed still gets its row, as a failed one: the later spread
      // overrides the reserved status. That way the gap is on record, and admit returns its error
      // to the caller.
      tx.insert(rfpScanTasks)
        .values({
          ...reservation(),
          ...collector,
          expectedSources: [...sources],
          ...(playbookId ? { playbookId } : { status: 'failed', error }),
        })
        .run();
    }
    if (isReduced) {
      tx.insert(rfpScanReductions)
        .values({ ...reservation(), attempt: 1, phase: 'discovering' })
        .run();
    }
    // Comes after the inserts, since it is given no more than the ids and has to find the rows in
    // place.
    reconcileRfpScan(workspaceId, scanId);
    return { scanId, isNew: true };
  });
}

/**
 * Starts the scouts one after another, without a scan row. A scout that fails adds a line to the
 * errors, and the loop goes on.
 */
async function startScouts(workspaceId: string, scouts: Scouts, products: string): Promise<RfpScanAdmission> {
  const group: RfpScanAdmission = { groupId: generateId(), runIds: [], errors: [], isNew: true };
  const ownInputs = { products, rfpScanGroupId: group.groupId };
  for (const { playbookId, label } of scouts) {
    try {
      // Two steps: this one creates the run, and the engine then sets it going by its id.
      const { runId } = await startRun({ workspaceId, playbookId, force: true, ownInputs });
      executionEngine.startRun(runId);
      group.runIds.push(runId);
    } catch (err) {
      group.errors.push(`${label}: ${err instanceof Error ? err.message : String(err)}`);
      log.warn({ err, playbookId }, 'RFP scout could not start; the rest of the search continues');
    }
  }
  return group;
}

/**
 * The order matters: discovery calls are recovered first, then stuck tasks are released and the
 * scan reconciled, and dispatch comes last, when the rows are up to date.
 */
async function recoverRfpScanAdmissions(workspaceId: string): Promise<void> {
  recoverRfpDiscoveryCalls(workspaceId);
  for (const scanId of activeScanIds(workspaceId)) {
    for (const { id, status, runId } of tasksOfScan(scanId)) {
      // Such a task was caught between being picked up and having a run. Back in the state it was
      // created with, it can be dispatched anew; one that has a run keeps it.
      if (status === 'preparing' && !runId) writeTask(id, { status: 'reserved' });
    }
    reconcileRfpScan(workspaceId, scanId);
    resumeReducer(workspaceId, scanId);
    await dispatchRfpScan(workspaceId, scanId);
  }
}

/** The engine resumes only what it knows to be harmless. A reducer always is, since it publishes nothing twice. */
function resumeReducer(workspaceId: string, scanId: string): void {
  const reduction = reductionOfScan(workspaceId, scanId);
  if (!reduction?.runId || !isReductionLive(reduction)) return;
  // A reducer in any other state needs no help from here.
  if (readRun(reduction.runId)?.status !== 'interrupted') return;
  // With a limit of 4, a reducer at generation 3 is resumed once more, and one at generation 4 is
  // given up.
  if (reduction.leaseGeneration < MAX_REDUCER_EXECUTIONS) return executionEngine.resumeRun(reduction.runId);
  // The reduction is closed before its run is cancelled, so that the reason for giving up is on
  // record by then.
  endReduction(reduction.id, { status: 'failed', error: 'The assessment was interrupted again and again.' });
  cancelRuns([reduction.runId]);
}

/**
 * Goes through the workspaces in turn. An error in one is logged and doesn't keep the next from
 * being recovered.
 */
export async function recoverRfpScans(): Promise<void> {
  const workspaces = getDb().selectDistinct({ id: rfpScans.workspaceId }).from(rfpScans).all();
  for (const { id: workspaceId } of workspaces) {
    await recoverRfpScanAdmissions(workspaceId).catch((err: unknown) =>
      log.error({ err, workspaceId }, 'An interrupted RFP scan could not be taken up'),
    );
  }
}
