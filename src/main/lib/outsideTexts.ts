import { and, eq, inArray, notInArray, sql } from 'drizzle-orm';
import { getDb, outsideTexts, timestamp } from '#main/db/index.ts';

/** A document, memory, rule or the like, by the type under which agents read it. */
export interface TextHolder {
  type: string;
  id: string;
}

/** Not texts themselves: what has read one, and where one may want what is known to be sent. */
const WORK = 'work';
const WEBSITE = 'website';

/** Of chats that are kept in memory only, and so are their marks. */
const unstoredWork = new Set<string>();
const unstoredWebsites = new Set<string>();

interface Keeping {
  incognito?: boolean | undefined;
}

/** Notes that it may hold what a stranger wrote. The mark goes when the owner has written or approved all of it. */
export function markOutsideText(workspaceId: string, ...holders: readonly TextHolder[]): void {
  if (holders.length === 0) return;
  const createdAt = timestamp();
  getDb()
    .insert(outsideTexts)
    .values(holders.map(({ type, id }) => ({ entityType: type, entityId: id, workspaceId, createdAt })))
    .onConflictDoNothing()
    .run();
}

export function unmarkOutsideText(id: string): void {
  getDb()
    .delete(outsideTexts)
    .where(and(eq(outsideTexts.entityId, id), notInArray(outsideTexts.entityType, [WORK, WEBSITE])))
    .run();
}

/** Those that may hold what a stranger wrote. Ids are unique, and one thing is read under several types. */
export function outsideTextsAmong(ids: Iterable<string>): Set<string> {
  const given = [...new Set(ids)];
  if (given.length === 0) return new Set();
  const rows = getDb()
    .select({ id: outsideTexts.entityId })
    .from(outsideTexts)
    .where(
      and(
        notInArray(outsideTexts.entityType, [WORK, WEBSITE]),
        sql`${outsideTexts.entityId} IN (SELECT value FROM json_each(${JSON.stringify(given)}))`,
      ),
    )
    .all();
  return new Set(rows.map(({ id }) => id));
}

export const holdOutsideText = (ids: Iterable<string>): boolean => outsideTextsAmong(ids).size > 0;

/** For whatever is made from a text: a copy, a summary, the same text in another place. */
export function passOnOutsideText(workspaceId: string, from: Iterable<string>, to: TextHolder): void {
  if (holdOutsideText(from)) markOutsideText(workspaceId, to);
}

const isMarked = (type: string, ids: readonly string[]): boolean =>
  getDb()
    .select({ id: outsideTexts.entityId })
    .from(outsideTexts)
    .where(and(eq(outsideTexts.entityType, type), inArray(outsideTexts.entityId, [...ids])))
    .get() !== undefined;

/** Work is a chat or a run with its steps and helpers, by the id of the chat or run. */
export function markWork(workspaceId: string, id: string, { incognito }: Keeping = {}): void {
  if (incognito) unstoredWork.add(id);
  else markOutsideText(workspaceId, { type: WORK, id });
}

/** Whether the work has read what a stranger may have written. */
export const hasWorkReadOutside = (id: string): boolean => unstoredWork.has(id) || isMarked(WORK, [id]);

/** Notes websites of which work with outside text has made up an address. */
export function markMadeUpWebsites(
  workspaceId: string,
  hosts: readonly string[],
  { incognito }: Keeping = {},
): void {
  if (incognito) for (const host of hosts) unstoredWebsites.add(host);
  else markOutsideText(workspaceId, ...hosts.map((id) => ({ type: WEBSITE, id })));
}

/** Whether an address of this website that stands in something stored may be an agent's own. */
export const isWebsiteMadeUp = (host: string): boolean =>
  unstoredWebsites.has(host) || isMarked(WEBSITE, [host]);
