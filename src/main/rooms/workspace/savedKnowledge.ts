/*
 * Keeps summaries of room sources as knowledge documents and lists them together with items from
 * two older stores. A saved item is a document plus an applicability row, whose metadata holds the
 * revision, the time of the first save and the source with its excerpt. Saving and removing
 * compare the caller's expected revision with the stored one and throw before they write anything
 * if the two differ. Clearing deletes the items that are scoped to this room and only cuts the tie
 * to those with another scope.
 */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, knowledgeApplicability, programRoomKnowledge, programs, timestamp } from '#main/db/index.ts';
import {
  addKnowledgeDoc,
  deleteKnowledgeDoc,
  knowledgeCore,
  listProgramOriginKnowledgeDocs,
  projectKnowledgeContent,
  writeKnowledgeApplicability,
  writeKnowledgeDocContent,
  type KnowledgeApplicability,
  type KnowledgeDoc,
} from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  KNOWLEDGE_EXCERPT_MAX,
  MAX_PROGRAM_KNOWLEDGE_ITEMS,
  programKnowledgeSchema,
  savedSourceSchema,
  type ProgramKnowledge,
  type RoomSourceRef,
  type SavedSource,
} from '#shared/rooms/index.ts';
import { programRow, type ProgramRow } from '../definitions/programs.ts';
import { readStoredRoom } from './readStoredRoom.ts';
import { readProgramSource } from './roomSources.ts';
import { withdrawStandingRules } from './standingRules.ts';

/**
 * The labels under which an excerpt is captured, looked up by source kind, so a new kind of source
 * needs an entry here.
 */
const CAPTURED_AS = {
  response: { kind: 'chat_exchange', refTable: 'chat_messages' },
  artifact: { kind: 'artifact_span', refTable: 'artifacts' },
  record: { kind: 'mcp_trace', refTable: 'program_work_items' },
} as const;

/**
 * The document id is what later writes and deletions go by; items from the older stores have none.
 */
type SavedItem = ProgramKnowledge & { documentId: string };

/** Undefined for a document that is no saved work: the room's rules, or one that the owner attached. */
function itemOf(doc: KnowledgeDoc, applicability: KnowledgeApplicability): SavedItem | undefined {
  const { sourceKey, sourceId, originProgramId, scopeKey, usage } = applicability;
  // Metadata is checked value by value: a revision that is no number reads as 1, and a missing
  // save time falls back to the document's creation.
  const { revision, savedAt, source: stored } = applicability.metadata ?? {};
  const source = savedSourceSchema.safeParse(stored).data;
  // Standing rules are written without a source key and drop out here.
  if (!sourceKey || !source) return undefined;
  return {
    id: sourceKey,
    summary: projectKnowledgeContent(doc),
    revision: typeof revision === 'number' ? revision : 1,
    source,
    savedAt: typeof savedAt === 'string' ? savedAt : doc.createdAt,
    updatedAt: doc.updatedAt,
    documentId: doc.id,
    ...(sourceId && { sourceId }),
    ...(originProgramId && { originProgramId }),
    scopeKey,
    usage,
    authority: 'user_confirmed',
    applicabilityUpdatedAt: applicability.updatedAt,
  };
}

/**
 * Not cut to the maximum, so saving and removing still find an item that the list would leave out.
 */
const savedItems = (workspaceId: string, programId: string): SavedItem[] =>
  listProgramOriginKnowledgeDocs(workspaceId, programId).flatMap(
    ({ doc, applicability }) => itemOf(doc, applicability) ?? [],
  );

const olderRowsOf = (workspaceId: string, programId: string) =>
  and(eq(programRoomKnowledge.workspaceId, workspaceId), eq(programRoomKnowledge.programId, programId));

/** A custom program had them in its definition, a built-in one in a table. */
function olderItems(workspaceId: string, programId: string, row: ProgramRow | undefined): ProgramKnowledge[] {
  // With a program row, only its definition is read; the table is read only without one. There the
  // knowledge key takes the place of the row's own id, so that ids compare with those of saved
  // items.
  const stored: unknown[] = row
    ? (row.definitionJson.savedKnowledge ?? [])
    : getDb()
        .select()
        .from(programRoomKnowledge)
        .where(olderRowsOf(workspaceId, programId))
        .orderBy(desc(programRoomKnowledge.updatedAt))
        .limit(MAX_PROGRAM_KNOWLEDGE_ITEMS)
        .all()
        .map((item) => ({ ...item, id: item.knowledgeKey, source: item.sourceJson }));
  // An item that does not fit the schema is skipped, so one bad entry does not fail the whole
  // list.
  return stored
    .flatMap((item) => programKnowledgeSchema.safeParse(item).data ?? [])
    .map((item) => ({ ...item, legacy: true }));
}

/** The newest comes first. */
export function listProgramKnowledge(workspaceId: string, programId: string): ProgramKnowledge[] {
  const { row } = readStoredRoom(workspaceId, programId);
  const saved = savedItems(workspaceId, programId);
  // A saved item hides an older one with the same id, which keeps a source from showing twice.
  const older = olderItems(workspaceId, programId, row).filter(
    ({ id }) => !saved.some((item) => item.id === id),
  );
  // The times are compared as text, which orders them rightly only while both stores use one
  // sortable format. The cut comes after the merge, so the maximum covers both stores together.
  return [...saved, ...older]
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, MAX_PROGRAM_KNOWLEDGE_ITEMS);
}

/**
 * Throws when the source cannot be found, so a first save needs a source that still exists.
 */
function readSavedSource(workspaceId: string, programId: string, ref: RoomSourceRef): SavedSource {
  const { kind, id, title, content, at } = readProgramSource(workspaceId, programId, ref);
  return { kind, id, title, excerpt: content.slice(0, KNOWLEDGE_EXCERPT_MAX), at };
}

/** A second save of a source changes its summary; the first excerpt stays. */
export function saveProgramKnowledge(
  workspaceId: string,
  programId: string,
  ref: RoomSourceRef,
  summary: string,
  expectedRevision = 0,
): ProgramKnowledge {
  // A document 'memo' gets the key 'artifact:memo', which is also the id that the item is listed
  // and removed by.
  const sourceKey = `${ref.kind}:${ref.id}`;
  const listed = listProgramKnowledge(workspaceId, programId);
  const previous = savedItems(workspaceId, programId).find(({ id }) => id === sourceKey);
  // A first save must expect 0. An item at revision 2 is saved only by a caller who expects 2, and
  // then stands at 3. Items of the older stores do not count here, so saving the source of one
  // also starts from 0.
  if ((previous?.revision ?? 0) !== expectedRevision) {
    throw new ServiceError('CONFLICT', 'Knowledge changed. Reopen it before saving.');
  }
  // Older items use up the limit too. An update adds no item, so it goes through even when the
  // list is full.
  if (!previous && listed.length >= MAX_PROGRAM_KNOWLEDGE_ITEMS) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `This program has ${MAX_PROGRAM_KNOWLEDGE_ITEMS} saved items. Remove an unused item before saving another.`,
    );
  }
  // Keeping the earlier source lets a summary be changed after the original has been deleted.
  const source = previous?.source ?? readSavedSource(workspaceId, programId, ref);
  const { title } = source;
  const scopeKey = `program:${programId}`;

  return getDb().transaction((db) => {
    // The excerpt is captured once and its id reused; an item that has no source id yet gets one
    // now.
    const sourceId =
      previous?.sourceId ??
      knowledgeCore.captureSource({
        workspaceId,
        ...CAPTURED_AS[source.kind],
        content: source.excerpt,
        refId: source.id,
        metadata: { capturedBy: scopeKey },
      }).sourceId;
    // An update writes into the same document, so whatever refers to its id keeps working. Both
    // branches yield the time that the item is given as `updatedAt`.
    const { id: documentId, updatedAt } = previous
      ? {
          id: previous.documentId,
          ...writeKnowledgeDocContent(db, previous.documentId, { title, content: summary }),
        }
      : addKnowledgeDoc({
          workspaceId,
          title,
          content: summary,
          folder: 'Program Knowledge',
          activationMode: 'when_relevant',
        });
    // On a first save the document's own time becomes `savedAt`, and later saves carry that value
    // on.
    const metadata = { revision: expectedRevision + 1, savedAt: previous?.savedAt ?? updatedAt, source };
    // Scope and usage are taken over from the earlier item. Without that, a second save would pull
    // a document that is shared under '*' back into this room.
    const applicability = writeKnowledgeApplicability({
      workspaceId,
      targetType: 'knowledge_doc',
      targetId: documentId,
      originProgramId: programId,
      scopeKey: previous?.scopeKey ?? scopeKey,
      usage: previous?.usage === 'instruction' ? 'instruction' : 'context',
      sourceId,
      sourceKey,
      metadata,
    });
    return {
      id: sourceKey,
      summary,
      ...metadata,
      updatedAt,
      documentId,
      sourceId,
      originProgramId: programId,
      scopeKey: applicability.scopeKey,
      usage: applicability.usage,
      authority: 'user_confirmed',
      applicabilityUpdatedAt: applicability.updatedAt,
    };
  });
}

/**
 * The rest of the definition is copied from the given row, so a row read too early would write old
 * fields back.
 */
function writeInlineItems(row: ProgramRow, savedKnowledge: ProgramKnowledge[]): void {
  getDb()
    .update(programs)
    .set({ definitionJson: { ...row.definitionJson, savedKnowledge }, updatedAt: timestamp() })
    .where(eq(programs.id, row.id))
    .run();
}

export function removeProgramKnowledge(
  workspaceId: string,
  programId: string,
  id: string,
  expectedRevision: number,
): void {
  const { row } = readStoredRoom(workspaceId, programId);
  const saved = savedItems(workspaceId, programId).find((item) => item.id === id);
  const older = olderItems(workspaceId, programId, row).find((item) => item.id === id);
  // The saved item's revision counts when both stores have the id. If neither has it, the revision
  // is undefined and equals no number, so a missing item is also reported as a conflict.
  if ((saved ?? older)?.revision !== expectedRevision) {
    throw new ServiceError('CONFLICT', 'Knowledge changed. Reload before removing it.');
  }
  getDb().transaction((db) => {
    if (saved) deleteKnowledgeDoc(saved.documentId);
    // Also an older item that the saved one has hidden, which would come back otherwise.
    if (!older) return;
    // The same choice as when older items are read: the definition if there is a row, else the
    // table.
    if (row)
      return writeInlineItems(row, row.definitionJson.savedKnowledge?.filter((item) => item.id !== id) ?? []);
    db.delete(programRoomKnowledge)
      .where(and(olderRowsOf(workspaceId, programId), eq(programRoomKnowledge.knowledgeKey, id)))
      .run();
  });
}

/**
 * Deletes what the room saved and its standing rules. The owner's own documents, and what they have shared with other
 * rooms, are only detached from it.
 */
export function clearAllProgramKnowledge(workspaceId: string, programId: string): void {
  getDb().transaction((db) => {
    const ownScope = `program:${programId}`;
    // This runs while the applicability rows are still there, since the saved items are found
    // through them.
    for (const { documentId, scopeKey } of savedItems(workspaceId, programId))
      if (scopeKey === ownScope) deleteKnowledgeDoc(documentId);
    withdrawStandingRules(workspaceId, programId);
    const { workspaceId: workspace, originProgramId, scopeKey } = knowledgeApplicability;
    // The deletion has to come before the update: once the origin is null, a row no longer matches
    // this condition and would stay behind with its scope.
    const cameFromHere = and(eq(workspace, workspaceId), eq(originProgramId, programId));
    db.delete(knowledgeApplicability)
      .where(and(cameFromHere, eq(scopeKey, ownScope)))
      .run();
    // What the owner has since given to other rooms stays theirs.
    db.update(knowledgeApplicability).set({ originProgramId: null }).where(cameFromHere).run();
    db.delete(programRoomKnowledge).where(olderRowsOf(workspaceId, programId)).run();
    // Read inside the transaction because the whole definition is written back.
    const row = programRow(workspaceId, programId);
    if (row) writeInlineItems(row, []);
  });
}
