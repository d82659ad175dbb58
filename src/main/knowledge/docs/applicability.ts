/*
 * Records which programs an item of knowledge applies to and where it came from, and finds
 * documents through these records. Writes end in writeKnowledgeApplicability, which checks the
 * input, the item, the programs and the caller's expected time, in that order, before it inserts
 * or updates. The document lists start from the records and join the documents, so a document
 * without a record appears in none of them. Queries are bound to a workspace and a target type,
 * since one table holds the records of four kinds of item.
 */
import { and, eq, inArray, type SQL, sql } from 'drizzle-orm';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import {
  getDb,
  knowledgeApplicability as records,
  knowledgeClaims,
  knowledgeDocs,
  knowledgeEntities,
  memoryItems,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  changeKnowledgeApplicabilitySchema,
  type KnowledgeApplicabilityChange,
} from '#shared/knowledge/index.ts';
import { type KnowledgeDoc, timeAfter } from './docStore.ts';

/** Which programs an item of knowledge applies to. An item without a record applies to none. */
export type KnowledgeApplicability = typeof records.$inferSelect;
type TargetType = KnowledgeApplicability['targetType'];

interface BoundDoc {
  doc: KnowledgeDoc;
  applicability: KnowledgeApplicability;
}

/**
 * Followed by the program's ID, as in "program:p1" for the program p1. The key "*" stands for all
 * programs.
 */
const PROGRAM_SCOPE = 'program:';

const ofTargets = (workspaceId: string, targetType: TargetType, targetIds: readonly string[]) =>
  and(
    eq(records.workspaceId, workspaceId),
    eq(records.targetType, targetType),
    // One parameter, however long the list.
    sql`${records.targetId} IN (SELECT value FROM json_each(${JSON.stringify(targetIds)}))`,
  );

export function listKnowledgeApplicabilityForTargets(
  workspaceId: string,
  targetType: TargetType,
  targetIds: readonly string[],
): Map<string, KnowledgeApplicability> {
  // Spares the query when there is nothing to look up. Targets without a record are missing from
  // the map, so callers have to handle undefined.
  if (targetIds.length === 0) return new Map();
  const found = getDb()
    .select()
    .from(records)
    .where(ofTargets(workspaceId, targetType, targetIds))
    .all();
  // No record is lost by keying on the target: the upsert below relies on a unique index over
  // workspace, type and target, so each target has at most one.
  return new Map(found.map((record) => [record.targetId, record]));
}

export const getKnowledgeApplicability = (
  workspaceId: string,
  targetType: TargetType,
  targetId: string,
): KnowledgeApplicability | null =>
  listKnowledgeApplicabilityForTargets(workspaceId, targetType, [targetId]).get(targetId) ?? null;

export function deleteKnowledgeApplicability(
  workspaceId: string,
  targetType: TargetType,
  targetIds: readonly string[],
): void {
  // IDs without a record are passed over silently, so deleting twice does no harm.
  if (targetIds.length === 0) return;
  getDb()
    .delete(records)
    .where(ofTargets(workspaceId, targetType, targetIds))
    .run();
}

/** Creates or changes the record of one item. A field that is left out keeps its value; null clears it. */
export function writeKnowledgeApplicability(input: KnowledgeApplicabilityChange): KnowledgeApplicability {
  // The expected time is taken out here because the remaining fields go into the table as they
  // are.
  const { expectedUpdatedAt, ...fields } = changeKnowledgeApplicabilitySchema.parse(input);
  const { workspaceId, targetType, targetId, scopeKey, originProgramId } = fields;
  requireTarget(workspaceId, targetType, targetId);
  // For "program:p1" the slice leaves "p1", which has to exist in this workspace. Other keys, such
  // as "*", name no program to look up.
  if (scopeKey.startsWith(PROGRAM_SCOPE)) requireProgram(workspaceId, scopeKey.slice(PROGRAM_SCOPE.length));
  if (originProgramId) requireProgram(workspaceId, originProgramId);

  const stored = getKnowledgeApplicability(workspaceId, targetType, targetId);
  // An expected time also conflicts when there is no record, since undefined differs from it.
  // Without one, the write goes through whatever is stored.
  if (expectedUpdatedAt && expectedUpdatedAt !== stored?.updatedAt) {
    throw new ServiceError('CONFLICT', 'Knowledge scope changed. Reload before saving again.');
  }
  const updatedAt = timeAfter(stored?.updatedAt);
  // On a conflict the ID and createdAt of the stored record survive, because the update does not
  // set them. Drizzle skips undefined values in an update, which is how an omitted field keeps its
  // value while null is written.
  return getDb()
    .insert(records)
    .values({ ...fields, id: generateId(), createdAt: updatedAt, updatedAt })
    .onConflictDoUpdate({
      target: [records.workspaceId, records.targetType, records.targetId],
      set: { ...fields, updatedAt },
    })
    .returning()
    .get();
}

/** The owner's change of scope: where an item came from stays as it is. */
export function changeKnowledgeApplicability(input: KnowledgeApplicabilityChange): KnowledgeApplicability {
  // A stored origin wins over the one passed in: with p1 stored and p2 given, p1 stays. The given
  // one counts only while none is stored.
  const stored = getKnowledgeApplicability(input.workspaceId, input.targetType, input.targetId);
  return writeKnowledgeApplicability({
    ...input,
    originProgramId: stored?.originProgramId ?? input.originProgramId,
  });
}

/** The active documents that apply to a program. */
export const listApplicableKnowledgeDocs = (workspaceId: string, programId: string): BoundDoc[] =>
  listBoundDocs(
    workspaceId,
    inArray(records.scopeKey, ['*', PROGRAM_SCOPE + programId]),
    eq(knowledgeDocs.active, true),
  );

/** The documents that were created in a program's room, active or not, whatever their scope. */
export const listProgramOriginKnowledgeDocs = (workspaceId: string, programId: string): BoundDoc[] =>
  listBoundDocs(workspaceId, eq(records.originProgramId, programId));

/**
 * The conditions narrow the fixed ones on workspace and type. The inner join drops a record whose
 * document is gone or belongs to another workspace, and the rowid keeps the order of the records
 * stable.
 */
function listBoundDocs(workspaceId: string, ...conditions: SQL[]): BoundDoc[] {
  return getDb()
    .select({ doc: knowledgeDocs, applicability: records })
    .from(records)
    .innerJoin(
      knowledgeDocs,
      and(eq(knowledgeDocs.id, records.targetId), eq(knowledgeDocs.workspaceId, workspaceId)),
    )
    .where(and(eq(records.workspaceId, workspaceId), eq(records.targetType, 'knowledge_doc'), ...conditions))
    .orderBy(sql`${records}.rowid`)
    .all();
}

/**
 * The type picks the table to search, so an ID that exists under another type or in another
 * workspace counts as not found.
 */
export function requireTarget(workspaceId: string, targetType: TargetType, targetId: string): void {
  const table = {
    knowledge_doc: knowledgeDocs,
    memory_item: memoryItems,
    knowledge_entity: knowledgeEntities,
    knowledge_claim: knowledgeClaims,
  }[targetType];
  const isTarget = and(eq(table.id, targetId), eq(table.workspaceId, workspaceId));
  if (!getDb().select({ id: table.id }).from(table).where(isTarget).get()) {
    throw new ServiceError('NOT_FOUND', 'Knowledge item not found in this workspace.');
  }
}

function requireProgram(workspaceId: string, programId: string): void {
  if (!programDirectory.hasProgram(workspaceId, programId)) {
    throw new ServiceError('NOT_FOUND', 'Program not found in this workspace.');
  }
}

interface ApplicabilityFilter extends Partial<Pick<KnowledgeApplicability, 'scopeKey' | 'usage'>> {
  workspaceId: string;
  /** What was saved in the program, is scoped to it, or applies everywhere. */
  programId?: string;
  /**
   * Matches the origin alone, unlike programId, which also accepts a record by its scope.
   */
  originProgramId?: string;
}

/** The active documents, without their content, whose record matches all that is given. */
export function listDocsByApplicability({
  programId,
  scopeKey,
  usage,
  originProgramId,
  ...filter
}: ApplicabilityFilter) {
  const { id, workspaceId, title, folder, active, createdAt, updatedAt } = knowledgeDocs;
  // For p1, a record scoped to "program:p2" passes if it originated in p1, and one scoped to "*"
  // passes whatever its origin. One with both scope and origin in p2 does not.
  const concerns = (record: KnowledgeApplicability) =>
    record.originProgramId === programId || ['*', `${PROGRAM_SCOPE}${programId}`].includes(record.scopeKey);
  // Drizzle leaves undefined conditions out of the query, so a filter that is not given does not
  // restrict. The program is checked afterwards on the rows found, in addition to the other
  // filters.
  return getDb()
    .select({ id, workspaceId, title, folder, active, createdAt, updatedAt, applicability: records })
    .from(records)
    .innerJoin(
      knowledgeDocs,
      and(eq(id, records.targetId), eq(workspaceId, records.workspaceId), eq(active, true)),
    )
    .where(
      and(
        eq(records.workspaceId, filter.workspaceId),
        eq(records.targetType, 'knowledge_doc'),
        scopeKey === undefined ? undefined : eq(records.scopeKey, scopeKey),
        usage === undefined ? undefined : eq(records.usage, usage),
        originProgramId === undefined ? undefined : eq(records.originProgramId, originProgramId),
      ),
    )
    .all()
    .filter(({ applicability }) => programId === undefined || concerns(applicability));
}
