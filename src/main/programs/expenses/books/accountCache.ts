/** Each connection's chart of accounts as last fetched, so that listing cards never waits on QuickBooks. */
import { eq } from 'drizzle-orm';
import { getDb, quickbooksAccountCache as cache, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { quickBooksCompanyOf } from '#main/rooms/requests/index.ts';
import { connectionState } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { Accounts } from './accounts.ts';
import { accountRecord, quickBooksSaid } from './answers.ts';
import { listAccounts } from './reads.ts';

const log = createLogger('expense-accounts');

const FETCH_TIMEOUT_MS = 30_000;
/**
 * The pause after a failed fetch, and also the least time between two log lines about a connection
 * that is not live.
 */
const RETRY_MS = 60_000;
const FRESH_MS = 3_600_000;

/**
 * These three live in memory by connection id, so a restart forgets pauses and running fetches,
 * while the lists stay in the database.
 */
const inFlight = new Set<string>();
const retryAfter = new Map<string, number>();
const loggedNotLive = new Map<string, number>();

/** None when the connection has been signed in to another company since. */
function cacheRow(connectionId: string) {
  const row = getDb().select().from(cache).where(eq(cache.connectionId, connectionId)).get();
  // Compared with the company of today, which each stored account carries beside its own fields.
  // One account of another company rules out the whole row.
  const companyId = row && quickBooksCompanyOf(connectionId);
  return row?.accountsJson.every((it) => isRecord(it) && it.companyId === companyId) ? row : undefined;
}

/**
 * Null means that no usable row exists. Stored entries that accountRecord() cannot read are left
 * out.
 */
export const cachedAccounts = (connectionId: string): Accounts | null =>
  cacheRow(connectionId)?.accountsJson.flatMap((stored) => accountRecord(stored) ?? []) ?? null;

export function storeAccounts(
  workspaceId: string,
  connectionId: string,
  companyId: string | null,
  accounts: Accounts,
): void {
  // The company goes into each account because cacheRow() checks it there on every read.
  const accountsJson = accounts.map((account) => ({ ...account, companyId }));
  const set = { workspaceId, accountsJson, fetchedAt: timestamp() };
  getDb()
    .insert(cache)
    .values({ connectionId, ...set })
    .onConflictDoUpdate({ target: cache.connectionId, set })
    .run();
}

/** What is cached. A list that is missing or old is fetched for the next time. */
export function accountsForChoices(workspaceId: string, connectionId: string): Accounts {
  // The fetch is not awaited: a list that is 61 minutes old is still returned now, and the new one
  // serves a later call. With no row the caller gets an empty list.
  const fetchedAt = cacheRow(connectionId)?.fetchedAt;
  if (!fetchedAt || Date.now() - Date.parse(fetchedAt) > FRESH_MS)
    refreshAccountsSoon(workspaceId, connectionId);
  return cachedAccounts(connectionId) ?? [];
}

export function refreshAccountsSoon(workspaceId: string, connectionId: string): void {
  const now = Date.now();
  // One fetch at a time for each connection, and none for a minute after a failure.
  if (inFlight.has(connectionId) || (retryAfter.get(connectionId) ?? 0) > now) return;
  const connection = connectionRow(connectionId);
  // A revoked connection counts as one without a status, whatever its row says.
  const status = connection?.revoked ? undefined : connection?.status;
  const state = connectionState(connectionId, status);
  if (state === 'live') return void fetchAccounts(workspaceId, connectionId);
  // This limits the log alone. The state is looked up on each call, so a connection that has
  // become live is fetched without delay.
  if (now - (loggedNotLive.get(connectionId) ?? 0) < RETRY_MS) return;
  loggedNotLive.set(connectionId, now);
  log.info({ connectionId, state, status }, 'QuickBooks accounts not fetched: connection not live');
}

async function fetchAccounts(workspaceId: string, connectionId: string): Promise<void> {
  // Runs before the first await, so a second call in the same tick already finds the connection in
  // flight.
  inFlight.add(connectionId);
  log.info({ connectionId }, 'Fetching QuickBooks accounts for card choices');
  // It can only reject, and so serves as the time limit in the race below. The request that loses
  // is not cancelled; its answer is ignored.
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(
    () => late.reject(new Error(`no answer in ${FETCH_TIMEOUT_MS / 1000}s`)),
    FETCH_TIMEOUT_MS,
  ).unref();
  try {
    // Read before the request: if the owner signs in to another company meanwhile, the list is
    // stored under the old one and cacheRow() turns it down.
    const companyId = quickBooksCompanyOf(connectionId);
    const answer = await Promise.race([listAccounts(connectionId), late.promise]);
    if (answer.kind === 'ok') {
      storeAccounts(workspaceId, connectionId, companyId, answer.value);
      log.info({ connectionId, count: answer.value.length }, 'QuickBooks accounts cached');
    } else {
      retryAfter.set(connectionId, Date.now() + RETRY_MS);
      const text = answer.text.slice(0, 200);
      log.info({ connectionId, kind: answer.kind, text }, 'QuickBooks accounts not cached');
    }
  } catch (error) {
    // A time-out, a failed request and a failed write to the database all end here, and the list
    // stored before stays.
    retryAfter.set(connectionId, Date.now() + RETRY_MS);
    log.warn({ connectionId, error: quickBooksSaid(error) }, 'QuickBooks account fetch failed');
  } finally {
    clearTimeout(timer);
    inFlight.delete(connectionId);
  }
}
