import { createHash } from 'node:crypto';
import { and, count, desc, eq, gt, lt, sql, type Column } from 'drizzle-orm';
import { SecretMask } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, runWorkbenchEvidence as evidence, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { normalizeUrl } from './normalizeUrl.ts';
import { resolveScope } from './resolveScope.ts';

const log = createLogger('run-workbench');

const MAX_SEARCH_HITS = 20;
const DAY_MS = 24 * 60 * 60_000;
const SESSION_LIFETIME_MS = 30 * DAY_MS;
const MAX_ROWS_PER_SESSION = 200;

export type EvidenceTask = Pick<
  AgentTask,
  'secretsAccessed' | 'workspaceId' | 'parentScopeId' | 'runId' | 'sessionId' | 'incognito'
>;

export interface EvidenceText {
  task: EvidenceTask;
  sourceTool: string;
  content: string;
  url?: string | undefined;
  title?: string | undefined;
  sourceDocId?: string | undefined;
  publishedAt?: string | undefined;
}

type Row = typeof evidence.$inferSelect;

export type EvidenceSummary = Pick<
  Row,
  'id' | 'url' | 'title' | 'sourceTool' | 'fetchedAt' | 'publishedAt' | 'bytes'
>;

const summaryOf = <From extends Record<keyof EvidenceSummary, unknown>>(from: From) => {
  const { id, url, title, sourceTool, fetchedAt, publishedAt, bytes } = from;
  return { id, url, title, sourceTool, fetchedAt, publishedAt, bytes } as Pick<From, keyof EvidenceSummary>;
};

/** The plus keeps SQLite to the index of the scope: that of the workspace would lead through all its rows. */
const also = (column: Column, value: string | null) => sql`+${column} IS ${value}`;
const newestFirst = () => [desc(evidence.fetchedAt), desc(sql`rowid`)];

/**
 * The texts that the tools of a run or a chat have read from outside, whole. Those of an incognito chat never
 * reach the disk.
 */
export class RunWorkbenchImpl {
  /** By scope, in the order of writing. */
  private readonly incognitoStores = new Map<string, Row[]>();

  /** The id of the evidence, also when the text was filed before. Null for a task without a scope. */
  writeEvidence({ task, sourceTool, sourceDocId, publishedAt, ...found }: EvidenceText): string | null {
    const scope = resolveScope(task);
    if (!scope) return null;
    // A page may show a secret that this task has sent to it.
    const mask = task.secretsAccessed?.size ? new SecretMask(task.secretsAccessed) : undefined;
    const masked = (text: string) => mask?.text(text) ?? text;
    const content = masked(found.content);
    const url = found.url && masked(found.url);
    const title = found.title && masked(found.title);
    const row: Row = {
      id: generateId(),
      ...scope,
      workspaceId: task.workspaceId,
      sourceTool,
      url: url || null,
      urlNormalized: url ? normalizeUrl(url) : null,
      title: title ?? null,
      content,
      contentHash: createHash('sha256').update(content).digest('hex'),
      sourceDocId: sourceDocId ?? null,
      fetchedAt: timestamp(),
      publishedAt: publishedAt ?? null,
      bytes: Buffer.byteLength(content),
    };
    const sameIn = ['workspaceId', 'scopeKind', 'sourceTool', 'url'] as const;

    if (task.incognito) {
      const rows = this.getIncognitoStore(row.scopeId);
      const repeat = rows.find(
        (kept) => kept.contentHash === row.contentHash && sameIn.every((field) => kept[field] === row[field]),
      );
      if (!repeat) this.incognitoStores.set(row.scopeId, [...rows, row]);
      return (repeat ?? row).id;
    }
    const repeat = getDb()
      .select({ id: evidence.id })
      .from(evidence)
      .where(
        and(
          eq(evidence.scopeId, row.scopeId),
          eq(evidence.contentHash, row.contentHash),
          ...sameIn.map((field) => also(evidence[field], row[field])),
        ),
      )
      .get();
    if (!repeat) getDb().insert(evidence).values(row).run();
    return (repeat ?? row).id;
  }

  /** Null for the evidence of another scope or workspace. */
  readEvidence(
    evidenceId: string,
    task: EvidenceTask,
  ): Pick<Row, 'content' | 'url' | 'title' | 'bytes'> | null {
    const scope = resolveScope(task);
    if (!scope) return null;
    const row = task.incognito
      ? this.getIncognitoStore(scope.scopeId).find(({ id }) => id === evidenceId)
      : getDb().select().from(evidence).where(eq(evidence.id, evidenceId)).get();
    if (row?.scopeId !== scope.scopeId || row.workspaceId !== task.workspaceId) return null;
    return { content: row.content, url: row.url, title: row.title, bytes: row.bytes };
  }

  /** The newest comes first. */
  listEvidence(task: EvidenceTask): EvidenceSummary[] {
    const scope = resolveScope(task);
    if (!scope) return [];
    if (task.incognito) {
      const rows = this.getIncognitoStore(scope.scopeId);
      return rows
        .filter(({ workspaceId }) => workspaceId === task.workspaceId)
        .map(summaryOf)
        .reverse();
    }
    return getDb()
      .select(summaryOf(evidence))
      .from(evidence)
      .where(and(eq(evidence.scopeId, scope.scopeId), also(evidence.workspaceId, task.workspaceId)))
      .orderBy(...newestFirst())
      .all();
  }

  /** Normalised, in the order of writing. */
  listEvidenceUrls(scopeId: string, incognito: boolean): string[] {
    const rows = incognito
      ? this.getIncognitoStore(scopeId)
      : getDb()
          .select({ urlNormalized: evidence.urlNormalized })
          .from(evidence)
          .where(eq(evidence.scopeId, scopeId))
          .orderBy(sql`rowid`)
          .all();
    return rows.flatMap(({ urlNormalized }) => urlNormalized ?? []);
  }

  /** The newest comes first. */
  listEvidenceContent(
    scopeId: string,
    incognito: boolean,
    limit = 25,
  ): Pick<Row, 'url' | 'title' | 'content'>[] {
    if (incognito) {
      const newest = this.getIncognitoStore(scopeId).toReversed().slice(0, limit);
      return newest.map(({ url, title, content }) => ({ url, title, content }));
    }
    return getDb()
      .select({ url: evidence.url, title: evidence.title, content: evidence.content })
      .from(evidence)
      .where(eq(evidence.scopeId, scopeId))
      .orderBy(...newestFirst())
      .limit(limit)
      .all();
  }

  /** The newest texts that hold the query, in any case. Not with LIKE, which knows the case of A to Z only. */
  searchEvidence(task: EvidenceTask, query: string): EvidenceSummary[] {
    const wanted = new RegExp(RegExp.escape(query), 'i');
    return this.listEvidence(task)
      .values()
      .filter(
        ({ id, title }) =>
          wanted.test(title ?? '') || wanted.test(this.readEvidence(id, task)?.content ?? ''),
      )
      .take(MAX_SEARCH_HITS)
      .toArray();
  }

  /** For whoever deletes runs or chats: their evidence goes with them. Joins the caller's transaction. */
  deleteEvidence(scopeIds: readonly string[]): void {
    for (const scopeId of scopeIds) {
      getDb().delete(evidence).where(eq(evidence.scopeId, scopeId)).run();
      this.incognitoStores.delete(scopeId);
    }
  }

  /** Thins out what chats have read, and says how many rows went. A run's evidence stays as long as the run. */
  gcSessionEvidence(): number {
    const db = getDb();
    const tooOld = new Date(Date.now() - SESSION_LIFETIME_MS).toISOString();
    const ofChats = eq(evidence.scopeKind, 'session');
    let deleted = db
      .delete(evidence)
      .where(and(ofChats, lt(evidence.fetchedAt, tooOld)))
      .run().changes;

    const crowded = db
      .select({ scopeId: evidence.scopeId })
      .from(evidence)
      .where(ofChats)
      .groupBy(evidence.scopeId)
      .having(gt(count(), MAX_ROWS_PER_SESSION))
      .all();
    for (const { scopeId } of crowded) {
      const ofChat = and(eq(evidence.scopeId, scopeId), also(evidence.scopeKind, 'session'));
      const oldestKept = db
        .select({ fetchedAt: evidence.fetchedAt })
        .from(evidence)
        .where(ofChat)
        .orderBy(desc(evidence.fetchedAt))
        .limit(1)
        .offset(MAX_ROWS_PER_SESSION - 1);
      deleted += db
        .delete(evidence)
        .where(and(ofChat, lt(evidence.fetchedAt, oldestKept)))
        .run().changes;
    }
    if (deleted > 0) log.info({ deleted }, 'Workbench evidence GC completed');
    return deleted;
  }

  private getIncognitoStore(scopeId: string): readonly Row[] {
    return this.incognitoStores.get(scopeId) ?? [];
  }
}

export const runWorkbench = new RunWorkbenchImpl();
