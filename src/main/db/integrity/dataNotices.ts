import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { getSqlite } from '../connection/current.ts';

const log = createLogger('database');

const NoticeSchema = z.object({ id: z.string(), title: z.string(), text: z.string() });
const StoredSchema = z.array(NoticeSchema.extend({ isRead: z.boolean() }));

/** Damage to the owner's data, in words for the owner. `id` names the trouble, however often it is found. */
export type DataNotice = z.infer<typeof NoticeSchema>;
type Stored = z.infer<typeof StoredSchema>;

/** Beside the database and not in it: that may be what is damaged. */
const noticesFile = (dbPath: string): string => `${dbPath}.notices.json`;

/** Of a database that is kept in memory only, and what a full disk has no room for. */
const unstored = new WeakMap<object, Stored>();

function readNotices(): Stored {
  return unstored.get(getSqlite()) ?? storedNotices(getSqlite().name);
}

function storedNotices(dbPath: string): Stored {
  try {
    return StoredSchema.parse(JSON.parse(readFileSync(noticesFile(dbPath), 'utf8')));
  } catch {
    return [];
  }
}

/** Whether they outlast Tavrin's end. */
function writeNotices(notices: Stored): boolean {
  unstored.set(getSqlite(), notices);
  if (getSqlite().memory) return false;
  const file = noticesFile(getSqlite().name);
  try {
    writeFileSync(`${file}.partial`, JSON.stringify(notices));
    renameSync(`${file}.partial`, file);
    unstored.delete(getSqlite());
    return true;
  } catch (err) {
    log.error({ err, notices }, 'What the owner must be told about the data could not be kept');
    return false;
  }
}

/**
 * Waits for the owner, over restarts too, unless it answers that this could not be stored. Trouble that is known already
 * is not told again.
 */
export function raiseDataNotice(notice: DataNotice): boolean {
  const notices = readNotices();
  if (notices.some(({ id }) => id === notice.id)) return !unstored.has(getSqlite());
  return writeNotices([...notices, { ...notice, isRead: false }]);
}

/** The trouble is over; should it come back, it is news again. */
export function withdrawDataNotice(noticeId: string): void {
  const notices = readNotices();
  if (notices.some(({ id }) => id === noticeId)) writeNotices(notices.filter(({ id }) => id !== noticeId));
}

/** Also one that the owner has read. Of a database that is not open yet when its path is given. */
export const isDataNoticeRaised = (noticeId: string, dbPath?: string): boolean =>
  (dbPath === undefined ? readNotices() : storedNotices(dbPath)).some(({ id }) => id === noticeId);

export const unreadDataNotices = (): DataNotice[] =>
  readNotices().flatMap(({ isRead, ...notice }) => (isRead ? [] : notice));

export function markDataNoticeRead(noticeId: string): void {
  writeNotices(
    readNotices().map((notice) => (notice.id === noticeId ? { ...notice, isRead: true } : notice)),
  );
}
