/*
 * Reads the documents that belong to a room. Workspace and program ids are first resolved to the
 * room, whose identity then limits what is found. Reading a single document throws when room or
 * document is missing, while the list comes back empty and the lookup by run gives null.
 */
import { and, desc, eq, lt, or, sql } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { roomInputsOf, type ProgramRoomIdentity } from '#shared/rooms/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { isRoomDocument } from '../definitions/accessSet.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { requestAndRunOf } from '../requests/requestRows.ts';
import { readRoomDocuments } from '../requests/servedRequest.ts';
import { stableId } from '../requests/stableId.ts';

const DEFAULT_PAGE = 30;
const MAX_PAGE = 100;

/**
 * The same room, request and key give the same id, so repeated work meets its earlier document;
 * another request gets a new one.
 */
export const stableArtifactId = (roomId: string, requestId: string, key: string): string =>
  stableId([roomId, requestId, key].join(':'));

const roomOf = (workspaceId: string, programId: string) =>
  resolveProgramRoom(workspaceId, programId)?.identity;

const madeIn = (room: ProgramRoomIdentity) =>
  and(eq(artifacts.workspaceId, room.workspaceId), isRoomDocument(room));

export function getRoomArtifact(workspaceId: string, programId: string, artifactId: string) {
  const room = roomOf(workspaceId, programId);
  if (!room) throw new ServiceError('NOT_FOUND', 'Room is unavailable');
  const row = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.id, artifactId), madeIn(room)))
    .get();
  // A document of another room gets the same answer as one that does not exist.
  if (!row) throw new ServiceError('NOT_FOUND', 'Artifact is not available in this room');
  return row;
}

export function readRoomArtifactForRevision(workspaceId: string, programId: string, artifactId: string) {
  const row = getRoomArtifact(workspaceId, programId, artifactId);
  return {
    id: row.id,
    title: row.name,
    body: markdownOf(row.content, row.contentFormat),
    revision: contentTimeOf(row),
  };
}

/** The last changed first. */
export function listRoomArtifacts(input: {
  workspaceId: string;
  programId: string;
  limit?: number | undefined;
  cursor?: { updatedAt: string; id: string } | null | undefined;
}) {
  const { workspaceId, programId, cursor } = input;
  const room = roomOf(workspaceId, programId);
  if (!room) return { artifacts: [], nextCursor: null };
  // Fractions are cut off and the result kept within 1 to 100: 0 becomes 1, 2.7 becomes 2, 500
  // becomes 100.
  const limit = Math.min(Math.max(Math.trunc(input.limit ?? DEFAULT_PAGE), 1), MAX_PAGE);
  const { id, name, type, lastModified, contentModifiedAt, createdByRunId } = artifacts;
  // The time of the content, not of the last change, is what a reviser must hand back; rows
  // without one fall back to `lastModified`.
  const revision = sql<string>`coalesce(${contentModifiedAt}, ${lastModified})`;
  // Must mirror the sort order below: older rows, or rows of the same time with a lower id.
  const afterCursor = cursor
    ? or(lt(lastModified, cursor.updatedAt), and(eq(lastModified, cursor.updatedAt), lt(id, cursor.id)))
    : undefined;
  const rows = getDb()
    .select({ id, title: name, type, updatedAt: lastModified, revision, createdByRunId })
    .from(artifacts)
    .where(and(madeIn(room), afterCursor))
    .orderBy(desc(lastModified), desc(id))
    .limit(limit + 1)
    .all();
  // The extra row merely shows that more follow. With a limit of 2 and three rows, the cursor is
  // taken from the second.
  const last = rows.length > limit ? rows[limit - 1] : undefined;
  return {
    artifacts: rows.slice(0, limit),
    nextCursor: last ? { updatedAt: last.updatedAt, id: last.id } : null,
  };
}

/** The document that the run has published last, while it exists. */
export function getRoomArtifactForRun(workspaceId: string, programId: string, runId: string) {
  const id = roomInputsOf(requestAndRunOf(workspaceId, runId)?.run ?? { inputs: {} }).roomPublishedArtifactId;
  const found = id ? readRoomDocuments(workspaceId, [id]).get(id) : undefined;
  // A document whose session is not the room's present one is not shown.
  if (!found || found.sessionId !== roomOf(workspaceId, programId)?.sessionId) return null;
  return { id: found.id, title: found.title, revision: found.revision };
}
