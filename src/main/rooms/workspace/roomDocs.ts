/** The knowledge documents that a room works from. A document belongs to one room at a time, or to all. */
import { and, eq, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import {
  deleteKnowledgeApplicability,
  getKnowledgeApplicability,
  listDocsByApplicability,
  listKnowledgeApplicabilityForTargets,
  writeKnowledgeApplicability,
  type KnowledgeApplicability,
} from '#main/knowledge/index.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import { localStoredProgram } from '../definitions/programs.ts';
import { getProgramMachinery } from './crew/machinery.ts';
import { readExtras } from './extrasRecord.ts';

type Usage = KnowledgeApplicability['usage'];

export interface RoomDoc {
  docId: string;
  title: string;
  updatedAt: string | null;
  source: 'pack' | 'program' | 'rules' | 'uploaded' | 'new' | 'attached';
  /**
   * False for the room's guidelines, true for what the owner attached.
   */
  detachable: boolean;
}

const TARGET = 'knowledge_doc';
/**
 * A scope key is either `*` for all rooms or the prefix below with a Program id, such as
 * `program:bills`.
 */
const ALL_ROOMS = '*';
const ONE_ROOM = 'program:';
const MAX_CANDIDATES = 50;

function guidelinesOf(workspaceId: string, programId: string): RoomDoc[] {
  const criteriaId = localStoredProgram(workspaceId, programId)?.guidelineDocId;
  const rulesId = readExtras(workspaceId, programId).guidelineDocId;
  // `packId` decides first and is left out of the result. A document that is both the rules and
  // the criteria counts as `program`, and a Program without machinery has no guidelines.
  return (getProgramMachinery(workspaceId, programId)?.guidelines ?? []).map(({ packId, ...doc }) => ({
    ...doc,
    source: packId ? 'pack' : doc.docId === rulesId && doc.docId !== criteriaId ? 'rules' : 'program',
    detachable: false,
  }));
}

function ownersDoc(
  { id, title, updatedAt }: { id: string; title: string; updatedAt: string },
  { metadata }: KnowledgeApplicability,
): RoomDoc {
  // Any other value, including the default `existing` of `attachRoomDoc`, reads as `attached`.
  const source =
    metadata?.addedVia === 'upload' ? 'uploaded' : metadata?.addedVia === 'new' ? 'new' : 'attached';
  return { docId: id, title, updatedAt, source, detachable: true };
}

/** Saved work is listed with the room's knowledge instead. */
export function listRoomDocs(
  workspaceId: string,
  programId: string,
): { instructions: RoomDoc[]; context: RoomDoc[] } {
  const guidelines = guidelinesOf(workspaceId, programId);
  // Entries with a `metadata.source` are saved work. Guidelines are taken out as well, since one
  // that also has a scope record would otherwise be listed twice.
  const scoped = listDocsByApplicability({ workspaceId, scopeKey: ONE_ROOM + programId }).filter(
    ({ id, applicability }) =>
      !applicability.metadata?.source && !guidelines.some(({ docId }) => docId === id),
  );
  const usedAs = (usage: Usage) =>
    scoped
      .filter(({ applicability }) => applicability.usage === usage)
      .map((doc) => ownersDoc(doc, doc.applicability));
  // Guidelines count as instructions whatever usage their own scope record may hold.
  return { instructions: [...guidelines, ...usedAs('instruction')], context: usedAs('context') };
}

/**
 * With a `docId` this gives one row or none, as `and` ignores an undefined condition. The fixed
 * order matters to `roomDocCandidates`, which cuts the list off.
 */
const activeDocs = (workspaceId: string, docId?: string) => {
  const { id, title, folder, updatedAt, active } = knowledgeDocs;
  return getDb()
    .select({ id, title, folder, updatedAt })
    .from(knowledgeDocs)
    .where(
      and(
        eq(knowledgeDocs.workspaceId, workspaceId),
        eq(active, true),
        docId === undefined ? undefined : eq(id, docId),
      ),
    )
    .orderBy(sql`rowid`)
    .all();
};

/**
 * Writes a scope record only for a document that has none. An existing record is never
 * overwritten, so moving a document to another room or usage means detaching it first.
 */
export function attachRoomDoc(
  workspaceId: string,
  programId: string,
  docId: string,
  usage: Usage,
  addedVia = 'existing',
): RoomDoc {
  const [doc] = activeDocs(workspaceId, docId);
  // An inactive document and one of another workspace get the same answer as an unknown id.
  if (!doc) throw new ServiceError('NOT_FOUND', 'That document is not available.');
  const scopeKey = ONE_ROOM + programId;
  const scope = getKnowledgeApplicability(workspaceId, TARGET, docId);
  if (!scope) {
    const target = { workspaceId, targetType: TARGET, targetId: docId } as const;
    return ownersDoc(
      doc,
      writeKnowledgeApplicability({
        ...target,
        scopeKey,
        usage,
        originProgramId: programId,
        metadata: { addedVia },
      }),
    );
  }
  if (scope.scopeKey === ALL_ROOMS) throw refusal('This document already applies to all rooms.');
  if (scope.scopeKey !== scopeKey) throw refusal('This document is already used by another room.');
  // Past the two checks above, the document is already this room's. Asking again for the same
  // usage succeeds and returns the stored record, so its first `addedVia` is kept.
  if (scope.usage === usage) return ownersDoc(doc, scope);
  throw refusal(
    usage === 'context'
      ? 'This document is already one of this room’s instructions.'
      : 'This document is already in this room’s Knowledge.',
  );
}

/** The document itself stays. */
export function detachRoomDoc(workspaceId: string, programId: string, docId: string): { detached: boolean } {
  const scope = getKnowledgeApplicability(workspaceId, TARGET, docId);
  // A document that has no scope, or belongs to another room or to all, is reported as not
  // detached instead of raising an error.
  if (scope?.scopeKey !== ONE_ROOM + programId) return { detached: false };
  // Both refusals must come before the deletion, because a guideline or saved work can carry this
  // room's scope key too.
  if (guidelinesOf(workspaceId, programId).some((guideline) => guideline.docId === docId)) {
    throw refusal('This guideline belongs to the room and can be edited, not detached.');
  }
  if (scope.metadata?.source) throw refusal('Remove saved work from the room’s Knowledge list instead.');
  // With its scope record gone, the document can be attached to any room again.
  deleteKnowledgeApplicability(workspaceId, TARGET, [docId]);
  return { detached: true };
}

/** The documents whose title holds the query, each with whose it is. */
export function roomDocCandidates(workspaceId: string, programId: string, query = '') {
  const wanted = query.trim().toLowerCase();
  // An empty query is part of every title, so it lists the first 50 active documents. The cut
  // comes after the title filter, so a match far down the table is still found.
  const found = activeDocs(workspaceId)
    .filter(({ title }) => title.toLowerCase().includes(wanted))
    .slice(0, MAX_CANDIDATES);
  // One lookup serves all the candidates, and a document absent from the result has no scope.
  const scopes = listKnowledgeApplicabilityForTargets(
    workspaceId,
    TARGET,
    found.map(({ id }) => id),
  );
  const guidelineIds = new Set(guidelinesOf(workspaceId, programId).map(({ docId }) => docId));
  const statusOf = (id: string): Usage | 'free' | 'all_rooms' | 'other_room' => {
    const scope = scopes.get(id);
    // Checked before the scope, because a guideline without a scope record would otherwise be
    // offered as `free`.
    if (guidelineIds.has(id)) return 'instruction';
    if (!scope) return 'free';
    if (scope.scopeKey === ALL_ROOMS) return 'all_rooms';
    return scope.scopeKey === ONE_ROOM + programId ? scope.usage : 'other_room';
  };
  return found.map(({ id, title, folder }) => {
    const status = statusOf(id);
    // Cuts the prefix off the scope key: `program:bills` gives `bills`. For any other status the
    // expression is false and becomes null.
    const otherProgramId =
      (status === 'other_room' && scopes.get(id)?.scopeKey.slice(ONE_ROOM.length)) || null;
    return { docId: id, title, folder, status, otherProgramId };
  });
}
