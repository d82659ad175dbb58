import { and, asc, eq, inArray, sql } from 'drizzle-orm';
import type { z } from 'zod';
import { getDb, memoryItems, timestamp } from '#main/db/index.ts';
import { deletePatternItems } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';

const log = createLogger('memory-manager');

/** One kind of learning in a workspace's memory. It makes room among its own items only. */
export interface PatternKind {
  category: string;
  contentFormat: string;
  maxItems: number;
}

interface PatternUpdate {
  /** With the source, the item's identity. */
  title: string;
  source: string;
  tags: string[];
  /** Given what the item says so far. */
  content: (prior: string | undefined) => string;
}

const ofKind = (workspaceId: string, { category }: PatternKind) =>
  and(
    eq(memoryItems.workspaceId, workspaceId),
    eq(memoryItems.type, 'pattern'),
    eq(memoryItems.category, category),
  );

export const readPatterns = (workspaceId: string, kind: PatternKind): string[] =>
  getDb()
    .select({ content: memoryItems.content })
    .from(memoryItems)
    .where(ofKind(workspaceId, kind))
    .all()
    .map(({ content }) => content);

/** Answers the ids of the items. */
export function writePatterns(
  workspaceId: string,
  kind: PatternKind,
  updates: readonly PatternUpdate[],
): string[] {
  return getDb().transaction(() => {
    const written = updates.map((update) => writePattern(workspaceId, kind, update));
    evictOldest(workspaceId, kind, written);
    return written;
  });
}

function writePattern(workspaceId: string, kind: PatternKind, update: PatternUpdate): string {
  const db = getDb();
  const { category, contentFormat } = kind;
  const { title, source } = update;
  const prior = db
    .select({ id: memoryItems.id, content: memoryItems.content })
    .from(memoryItems)
    .where(and(ofKind(workspaceId, kind), eq(memoryItems.title, title), eq(memoryItems.source, source)))
    .get();
  const id = prior?.id ?? generateId();
  const content = update.content(prior?.content);
  // Items have no time of change: one that is still being added to counts as new.
  const fields = { content, contentFormat, tags: JSON.stringify(update.tags), createdAt: timestamp() };
  if (prior) db.update(memoryItems).set(fields).where(eq(memoryItems.id, id)).run();
  else {
    db.insert(memoryItems)
      .values({ ...fields, id, workspaceId, type: 'pattern', category, title, source })
      .run();
  }
  return id;
}

function evictOldest(workspaceId: string, kind: PatternKind, justWritten: string[]): void {
  const surplus = getDb()
    .select({ id: memoryItems.id })
    .from(memoryItems)
    .where(ofKind(workspaceId, kind))
    .orderBy(inArray(memoryItems.id, justWritten), asc(memoryItems.createdAt), sql`rowid`)
    .all()
    .slice(0, -kind.maxItems)
    .map(({ id }) => id);
  if (surplus.length === 0) return;
  deletePatternItems(surplus);
  log.debug({ category: kind.category, count: surplus.length }, 'evicted old pattern memoryItems');
}

/** A line for the owner to read, and the figures behind it. */
export function encodeLearning(summary: string, marker: string, payload: object): string {
  // The payload holds error texts, and an HTML page among them would end or begin a comment.
  const json = JSON.stringify(payload).replaceAll('<', '\\u003c').replaceAll('>', '\\u003e');
  return `${summary}\n${marker}${json}-->`;
}

export function decodeLearning<Payload>(
  content: string | undefined,
  marker: string,
  schema: z.ZodType<Payload>,
): Payload | undefined {
  if (!content?.includes(marker)) return undefined;
  const start = content.lastIndexOf(marker) + marker.length;
  const end = content.indexOf('-->', start);
  try {
    return end === -1 ? undefined : schema.safeParse(JSON.parse(content.slice(start, end))).data;
  } catch {
    return undefined;
  }
}

/** Multiplies first, or 29 of 200 would come out just below its half. */
export const percent = (part: number, whole: number): number =>
  whole === 0 ? 0 : Math.round((part * 100) / whole);
