/** The documents and chats that the graph is built from, and which of them it has not read as they now stand. */
import { and, desc, eq, inArray, not, notInArray, or, isNull, sql } from 'drizzle-orm';
import {
  artifacts,
  chatMessages,
  chatSessions,
  getDb,
  knowledgeDocs,
  knowledgeSources,
} from '#main/db/index.ts';
import { isOfIncognitoChat, messagesForModel } from '#main/lib/index.ts';
import { privateRuns, resolveMode, resolveModelForTask } from '#main/models/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { getKnowledgeDoc } from '../docs/docStore.ts';
import { projectKnowledgeContent } from '../docs/docText.ts';
import { isTableFile } from '../docs/listPapers.ts';
import { CAPTURED_BY_BUILD, noted, type SourceKind } from '../graph/sources.ts';

const MAX_DOC_EXTRACT_CHARS = 12_000;
const MAX_ARTIFACT_EXTRACT_CHARS = 12_000;
const MAX_CHAT_EXTRACT_CHARS = 12_000;

/** Drafts say nothing that holds yet, and the other types are no prose. */
const READABLE_TYPES = ['document', 'report', 'note'] as const;

export interface Material {
  kind: SourceKind;
  refTable: 'knowledge_docs' | 'artifacts' | 'chat_sessions';
  refId: string;
  /** The time of its last change. */
  version: string;
  /** The graph has read an earlier version. */
  isKnown: boolean;
  /** Empty when there is nothing to read, or it is gone. */
  read: () => string;
}

/** Of the rows, those whose version no standing source has been taken in as. */
function unread(
  workspaceId: string,
  { kind, refTable }: Pick<Material, 'kind' | 'refTable'>,
  rows: readonly { refId: string; version: string }[],
  read: (id: string) => string,
): Material[] {
  const taken = getDb()
    .select({
      refId: knowledgeSources.refId,
      version: noted('version'),
      stands: sql<number>`octet_length(${knowledgeSources.content}) > 0`,
    })
    .from(knowledgeSources)
    .where(
      and(
        eq(knowledgeSources.refTable, refTable),
        eq(knowledgeSources.workspaceId, workspaceId),
        eq(noted('capturedBy'), CAPTURED_BY_BUILD),
      ),
    )
    .all()
    .filter(({ version }) => version !== null);
  const known = new Set(taken.map(({ refId }) => refId));
  const current = new Map(taken.filter(({ stands }) => stands).map(({ refId, version }) => [refId, version]));
  return rows
    .filter(({ refId, version }) => current.get(refId) !== version)
    .map((row) => ({ ...row, kind, refTable, isKnown: known.has(row.refId), read: () => read(row.refId) }));
}

/** The title often names what the text only calls "they". */
const titled = (title: string, text: string): string => (text.trim() ? `${title}\n\n${text.trim()}` : '');

/** Newest first, as are the other two lists. */
export function unreadDocs(workspaceId: string): Material[] {
  const rows = getDb()
    .select({
      refId: knowledgeDocs.id,
      version: knowledgeDocs.updatedAt,
      sourcePath: knowledgeDocs.sourcePath,
    })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.active, true)))
    .orderBy(desc(knowledgeDocs.updatedAt))
    .all()
    // Rows are asked, not learnt.
    .filter(({ sourcePath }) => !isTableFile(sourcePath));
  return unread(workspaceId, { kind: 'context_file', refTable: 'knowledge_docs' }, rows, (id) => {
    const doc = getKnowledgeDoc(id);
    return doc?.active ? docMaterial(doc.title, projectKnowledgeContent(doc)) : '';
  });
}

/** What is read of a knowledge document. */
export const docMaterial = (title: string, text: string): string =>
  titled(title, text).slice(0, MAX_DOC_EXTRACT_CHARS);

/** Whether the private route's model does the extraction as well. */
const extractsPrivately = (workspaceId: string): boolean =>
  resolveModelForTask('knowledge_extraction', { workspaceId }) === resolveMode(TAVRIN_PRIVATE).model;

/**
 * The chats of which nothing may reach the extractor. Of older answers it was not noted whether they were private,
 * so every one of them that the private route's model wrote counts as such.
 */
function closedChats(workspaceId: string) {
  const { model } = resolveMode(TAVRIN_PRIVATE);
  const mayBePrivate = sql`EXISTS (SELECT 1 FROM ${chatMessages} WHERE session_id = chat_sessions.id AND coalesce(private, model = ${model}))`;
  return getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .where(
      and(
        eq(chatSessions.workspaceId, workspaceId),
        or(eq(chatSessions.incognito, true), extractsPrivately(workspaceId) ? undefined : mayBePrivate),
      ),
    );
}

export function unreadArtifacts(workspaceId: string): Material[] {
  const { id, name, content, contentFormat, createdBySessionId, createdByRunId, lastModified, type } =
    artifacts;
  const rows = getDb()
    .select({ refId: id, version: lastModified })
    .from(artifacts)
    .where(
      and(
        eq(artifacts.workspaceId, workspaceId),
        inArray(type, READABLE_TYPES),
        not(isOfIncognitoChat(createdBySessionId)),
        or(isNull(createdBySessionId), notInArray(createdBySessionId, closedChats(workspaceId))),
        extractsPrivately(workspaceId)
          ? undefined
          : or(isNull(createdByRunId), notInArray(createdByRunId, privateRuns(workspaceId))),
      ),
    )
    .orderBy(desc(lastModified))
    .all();
  return unread(workspaceId, { kind: 'artifact_span', refTable: 'artifacts' }, rows, (refId) => {
    const row = getDb().select({ name, content, contentFormat }).from(artifacts).where(eq(id, refId)).get();
    return row
      ? titled(row.name, plainTextOf(row.content, row.contentFormat)).slice(0, MAX_ARTIFACT_EXTRACT_CHARS)
      : '';
  });
}

export function unreadChats(workspaceId: string): Material[] {
  const rows = getDb()
    .select({ refId: chatSessions.id, version: chatSessions.updatedAt })
    .from(chatSessions)
    .where(
      and(eq(chatSessions.workspaceId, workspaceId), notInArray(chatSessions.id, closedChats(workspaceId))),
    )
    .orderBy(desc(chatSessions.updatedAt))
    .all();
  const learntFrom = getDb()
    .select({ messageId: noted('messageId') })
    .from(knowledgeSources)
    .where(and(eq(knowledgeSources.workspaceId, workspaceId), eq(noted('capturedBy'), 'memory-summarizer')))
    .all();
  const learnt = new Set(learntFrom.map(({ messageId }) => messageId));
  return unread(workspaceId, { kind: 'chat_exchange', refTable: 'chat_sessions' }, rows, (id) =>
    unlearntWords(id, learnt).slice(0, MAX_CHAT_EXTRACT_CHARS),
  );
}

/** What the owner said in the exchanges that were neither forgotten nor learnt from when they took place. */
function unlearntWords(sessionId: string, learnt: ReadonlySet<string | null>): string {
  const { id, role, content, ending, forgottenAt } = chatMessages;
  const messages = getDb()
    .select({ id, role, content, ending, forgottenAt })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, sessionId))
    .orderBy(sql`rowid`)
    .all();
  const kept: string[] = [];
  let said: string[] = [];
  for (const message of messagesForModel(messages)) {
    // Indented, so that no quoted line reads as the start of a turn.
    if (message.role === 'user') said.push(`User: ${message.content.replaceAll('\n', '\n ')}`);
    // A broken-off answer does not end its exchange.
    if (message.role !== 'assistant' || (message.ending && !message.forgottenAt)) continue;
    if (!message.forgottenAt && !learnt.has(message.id)) kept.push(...said);
    said = [];
  }
  return kept.join('\n\n');
}
