import { and, eq, isNotNull, lte, isNull, or } from 'drizzle-orm';
import { getDb, knowledgeDocs as docs, timestamp } from '#main/db/index.ts';
import { markOutsideText, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { assertPublicHttpUrl, extractWebContent, PrivateNetworkError, WebError } from '#main/web/index.ts';
import { convertText } from './convertText.ts';
import {
  getKnowledgeDoc,
  keepOwnersText,
  requireKnowledgeDoc,
  setDocColumns,
  timeAfter,
} from './docStore.ts';
import { isSameContent } from './storedContent.ts';

const log = createLogger('url-sync');

const HOUR_MS = 3_600_000;
const PERIOD_MS = { daily: 24 * HOUR_MS, weekly: 7 * 24 * HOUR_MS };

const running = new Map<string, { url: string | null | undefined; sync: Promise<void> }>();
/** While the service runs. */
let lifetime: AbortController | undefined;
let lastRound: Promise<void> = Promise.resolve();

/** Keeps the documents that come from web pages up to date. */
export const urlSyncService = {
  /**
   * For every workspace. It looks once an hour for what is due, so a computer that was off or asleep catches
   * up, and a page that failed is tried again.
   */
  start(): () => Promise<void> {
    const controller = new AbortController();
    lifetime = controller;
    const cutOff = getDb().select({ id: docs.id }).from(docs).where(eq(docs.syncStatus, 'syncing')).all();
    for (const { id } of cutOff) if (!running.has(id)) setDocColumns(id, { syncStatus: 'error' });
    const timer = setInterval(() => urlSyncService.reload(), HOUR_MS).unref();
    urlSyncService.reload();
    return async () => {
      clearInterval(timer);
      controller.abort();
      lifetime = undefined;
      await lastRound;
    };
  },

  /** Call it when a schedule or an address has changed. */
  reload(): void {
    const signal = lifetime?.signal;
    if (!signal) return;
    lastRound = lastRound
      .then(() => syncDue(signal))
      .catch((err: unknown) => log.warn({ err }, 'The linked pages could not be looked through'));
  },

  /** Reads one document's page now. A failure marks the document and leaves its text. */
  syncOne(docId: string): Promise<void> {
    const url = getKnowledgeDoc(docId)?.sourceUrl;
    const under = running.get(docId);
    // The owner may have changed the address while the old page is being read.
    if (under && under.url === url) return under.sync;
    const sync = syncPage(docId, lifetime?.signal).finally(() => {
      if (running.get(docId)?.sync === sync) running.delete(docId);
    });
    running.set(docId, { url, sync });
    return sync;
  },
};

async function syncDue(signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  const isDue = (schedule: keyof typeof PERIOD_MS) =>
    and(
      eq(docs.syncSchedule, schedule),
      or(isNull(docs.lastSyncedAt), lte(docs.lastSyncedAt, timestamp(Date.now() - PERIOD_MS[schedule]))),
    );
  const due = getDb()
    .select({ id: docs.id })
    .from(docs)
    .where(and(isNotNull(docs.sourceUrl), eq(docs.active, true), or(isDue('daily'), isDue('weekly'))))
    .all();
  for (const { id } of due) {
    if (signal.aborted) return;
    await urlSyncService.syncOne(id).catch((err: unknown) => log.warn({ err, docId: id }, 'URL sync failed'));
  }
}

/** Stands until the page has told its own title. */
export function titleFromUrl(url: string): string {
  const { hostname = url, pathname = '' } = URL.parse(url) ?? {};
  return hostname.replace(/^www\./, '') + pathname.replace(/\/+$/, '');
}

async function syncPage(id: string, signal: AbortSignal | undefined): Promise<void> {
  const before = requireKnowledgeDoc(id);
  const url = before.sourceUrl;
  if (!url) throw new ServiceError('PRECONDITION_FAILED', 'This document is not linked to a web page.');
  setDocColumns(id, { syncStatus: 'syncing' });
  try {
    const page = await readPage(url, signal);
    const text = page.markdownClean;
    // A sign-in wall or a notice of maintenance is no new version of a page that read well.
    const hasCollapsed = page.quality === 'poor' && before.lastSyncedAt && before.ingestQuality !== 'poor';
    if (text.trim() === '' || hasCollapsed) {
      throw new WebError(
        'unreadable',
        'The page has next to no text just now. Open it in a browser to see why.',
      );
    }
    // A page that is as it was leaves the document alone, with whatever the owner did to it.
    const stored = text === before.contentOriginal ? undefined : await convertText(text);
    const asLastRead = stored && (await convertText(before.contentOriginal ?? ''));

    const doc = getKnowledgeDoc(id);
    if (doc?.sourceUrl !== url) return;
    if (!stored || !asLastRead) return setDocColumns(id, { syncStatus: 'idle', lastSyncedAt: timestamp() });
    const now = timeAfter(doc.updatedAt);
    getDb().transaction(() => {
      if (!isSameContent(doc, asLastRead)) keepOwnersText(doc);
      markOutsideText(doc.workspaceId, { type: 'context_file', id });
      setDocColumns(id, {
        ...stored,
        ...(doc.title === titleFromUrl(url) && page.title !== 'Untitled' && { title: page.title }),
        contentOriginal: text,
        contentMigrationError: null,
        ingestQuality: page.quality,
        ingestQualityReasons: JSON.stringify(page.qualityReasons),
        ingestStrategy: page.strategy,
        syncStatus: 'idle',
        lastSyncedAt: now,
        updatedAt: now,
      });
    });
  } catch (error) {
    if (getKnowledgeDoc(id)?.sourceUrl === url) setDocColumns(id, { syncStatus: 'error' });
    throw error instanceof WebError
      ? new ServiceError('PRECONDITION_FAILED', error.message, { cause: error })
      : error;
  }
}

/** The owner may link a page of their own network; a public page may not lead there. */
async function readPage(url: string, signal: AbortSignal | undefined) {
  const allowPrivateNetwork = await assertPublicHttpUrl(url).then(
    () => false,
    (error: unknown) => error instanceof PrivateNetworkError,
  );
  return extractWebContent(url, undefined, { allowPrivateNetwork, signal });
}
