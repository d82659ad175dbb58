import { createHash } from 'node:crypto';
import { and, eq, sql } from 'drizzle-orm';
import { getDb, knowledgeEvidence, knowledgeSources, timestamp } from '#main/db/index.ts';
import { hasWorkReadOutside, holdOutsideText, markOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { parseRecord } from '#shared/parseJson.ts';

const log = createLogger('knowledge-core');

export type KnowledgeSource = typeof knowledgeSources.$inferSelect;
export type SourceKind = KnowledgeSource['kind'];

export interface SourceMetadata {
  sessionId?: string;
  runId?: string;
  agentId?: string;
  authorityWeight?: number;
  capturedBy?: string;
  /** The assistant's message of the exchange. */
  messageId?: string;
  /** Of a document or chat: its time of change when what the source says was last written into the graph. */
  version?: string;
}

/** The `capturedBy` of what a graph build or refresh has read. */
export const CAPTURED_BY_BUILD = 'graph-build';

/** A member of a source's metadata, in a query. */
export const noted = (field: keyof SourceMetadata) =>
  sql<
    string | null
  >`CASE WHEN json_valid(${knowledgeSources.metadata}) THEN ${knowledgeSources.metadata} ->> ${field} END`;

export interface SourceInput {
  workspaceId: string;
  kind: SourceKind;
  content: string;
  refTable?: string | null;
  refId?: string | null;
  metadata?: SourceMetadata;
}

export interface EvidenceInput {
  workspaceId: string;
  targetType: 'claim' | 'entity';
  targetId: string;
  sourceId: string;
  spanStart?: number;
  spanEnd?: number;
  strength?: number;
}

export const computeContentHash = (workspaceId: string, kind: string, content: string): string =>
  createHash('sha256')
    .update(JSON.stringify([workspaceId, kind, content]))
    .digest('hex');

/** `deduped`: the same text had been captured under the same kind, and nothing was written. */
export function captureSource({ metadata, ...source }: SourceInput): { sourceId: string; deduped: boolean } {
  const contentHash = computeContentHash(source.workspaceId, source.kind, source.content);
  const known = getDb()
    .select({ id: knowledgeSources.id })
    .from(knowledgeSources)
    .where(
      and(
        eq(knowledgeSources.workspaceId, source.workspaceId),
        eq(knowledgeSources.contentHash, contentHash),
      ),
    )
    .get();
  if (known) return { sourceId: known.id, deduped: true };
  const id = generateId();
  getDb()
    .insert(knowledgeSources)
    .values({
      ...source,
      id,
      metadata: metadata ? JSON.stringify(metadata) : null,
      contentHash,
      capturedAt: timestamp(),
    })
    .run();
  return { sourceId: id, deduped: false };
}

export const getSource = (id: string): KnowledgeSource | null =>
  getDb().select().from(knowledgeSources).where(eq(knowledgeSources.id, id)).get() ?? null;

const erasedHash = (id: string): string => `erased:${id}`;

export const isErased = (source: KnowledgeSource | null): boolean =>
  source !== null && source.contentHash === erasedHash(source.id);

/** Of a source that is forgotten only the row stays, and `rest`. The same text can then be captured afresh. */
export function eraseSource(id: string, rest = ''): void {
  getDb()
    .update(knowledgeSources)
    .set({ content: rest, contentHash: erasedHash(id) })
    .where(eq(knowledgeSources.id, id))
    .run();
}

/** What the owner has written holds nobody else's words; all other sources may, as what they were taken from. */
function isFromOutside(source: KnowledgeSource | null): boolean {
  if (!source || source.kind === 'manual' || source.kind === 'correction') return false;
  const { sessionId, runId } = parseRecord(source.metadata ?? '');
  const works = [source.refId, sessionId, runId].filter((id) => typeof id === 'string');
  return holdOutsideText([source.refId ?? '']) || works.some(hasWorkReadOutside);
}

export function linkEvidence(evidence: EvidenceInput): string {
  const id = generateId();
  const { workspaceId, targetType: type, targetId } = evidence;
  if (isFromOutside(getSource(evidence.sourceId))) markOutsideText(workspaceId, { type, id: targetId });
  getDb()
    .insert(knowledgeEvidence)
    .values({ ...evidence, id, createdAt: timestamp() })
    .run();
  return id;
}

/** The ids of the claims, of every status, that were drawn from the exchange that ended with the message. */
export function listClaimsFromMessage(workspaceId: string, messageId: string): string[] {
  const { metadata } = knowledgeSources;
  try {
    const links = getDb()
      .select({ claimId: knowledgeEvidence.targetId })
      .from(knowledgeEvidence)
      .innerJoin(knowledgeSources, eq(knowledgeSources.id, knowledgeEvidence.sourceId))
      .where(
        and(
          eq(knowledgeEvidence.workspaceId, workspaceId),
          eq(knowledgeEvidence.targetType, 'claim'),
          sql`CASE WHEN json_valid(${metadata}) THEN ${metadata} ->> '$.messageId' END = ${messageId}`,
        ),
      )
      .orderBy(sql`${knowledgeEvidence}.rowid`)
      .all();
    return [...new Set(links.map(({ claimId }) => claimId))];
  } catch (err) {
    log.warn({ err, workspaceId, messageId }, 'knowledge-core: listClaimsFromMessage failed (non-fatal)');
    return [];
  }
}
