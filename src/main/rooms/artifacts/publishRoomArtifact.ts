/*
 * Saves a document that a run has written for its room, either as a new one or as a revision. The
 * id decides which: it is given by the caller or derived from the room, the job and the
 * publication key, so a repeated call finds its own document again. Creation inserts the row with
 * its citations; revision first passes a chain of checks and keeps the old content as a version.
 * The result carries the revision token that the next revision has to present.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import type { RoomScope } from '#main/contracts/agents.ts';
import { artifacts, getDb, getSetting, rfpOpportunities, timestamp } from '#main/db/index.ts';
import { getArtifact, updateArtifact } from '#main/documents/index.ts';
import { insertDocument, prepareArtifactContent } from '#main/files/index.ts';
import { conflict } from '#main/lib/index.ts';
import { saveArtifactVersion } from '#main/tools/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { resetAtKey } from '../definitions/resetRoom.ts';
import { responsibilityForRun } from '../jobs/jobRows.ts';
import { writeRoomRunInputs } from '../requests/requestRows.ts';
import { listMaterials } from '../workspace/materials.ts';
import { readProgramSource } from '../workspace/roomSources.ts';
import { getRoomArtifact, stableArtifactId } from './roomArtifacts.ts';

/**
 * Trims before it measures, so blanks do not count towards the minimum.
 */
const text = (min: number, max: number) => z.string().trim().min(min).max(max);

/**
 * The refinements allow two forms: `artifactId` with `expectedRevision`, or `publicationKey`
 * alone. If both an id and a key are given, the id wins and the key plays no part in finding the
 * document.
 */
export const publishRoomArtifactInputSchema = z
  .object({
    title: text(1, 200),
    body: text(40, 100_000).describe('Complete Markdown, with headings and tables where useful.'),
    publicationKey: text(1, 100)
      .optional()
      .describe('Stable key for this deliverable; required for creation.'),
    artifactId: z
      .string()
      .trim()
      .pipe(z.uuid())
      .optional()
      .describe('The document to revise: one that the owner means, or one that this job keeps.'),
    expectedRevision: z.string().trim().min(1).optional().describe('Its `revision`, as you read it.'),
    sources: z
      .array(z.strictObject({ kind: z.enum(['artifact', 'record']), id: z.string().trim() }))
      .max(20)
      .default([])
      .describe('Room source IDs supporting factual claims.'),
  })
  .refine((value) => !value.artifactId || value.expectedRevision, {
    path: ['expectedRevision'],
    message: 'A revision token is required to update an artifact.',
  })
  .refine((value) => value.artifactId ?? value.publicationKey, {
    path: ['publicationKey'],
    message: 'A publication key is required to create an artifact.',
  });
export type RoomArtifactInput = z.infer<typeof publishRoomArtifactInputSchema>;

interface Publication {
  workspaceId: string;
  scope: RoomScope;
  runId: string;
  value: RoomArtifactInput;
  /**
   * Set when the run writes a proposal. The opportunity is linked to the document on creation
   * only.
   */
  proposalOpportunityId?: string | undefined;
}

type ArtifactRow = typeof artifacts.$inferSelect;

export function publishRoomArtifact(publication: Publication) {
  const { workspaceId, scope, runId, value, proposalOpportunityId } = publication;
  // A job's key means the same document in each of its runs.
  const madeFor = responsibilityForRun(workspaceId, runId) ?? scope.requestId ?? runId;
  // What was written before the room started over is the owner's: the job no longer knows it, and begins anew.
  const startedOver = getSetting(workspaceId, resetAtKey(scope.programId)) ?? '';
  // The reset time is part of the derived id, so after a reset the same job and key lead to a new
  // document, and the old one stays untouched.
  const artifactId =
    value.artifactId ??
    stableArtifactId(scope.roomId, `${madeFor}${startedOver}`, value.publicationKey ?? '');
  // A given `artifactId` is always a revision, even if no such document is found. Only a derived
  // id can lead to creation.
  const created = !value.artifactId && !getArtifact(artifactId);

  // A conflict thrown by `revise` leaves the transaction before the run's inputs or the
  // opportunity are written.
  return getDb().transaction((db) => {
    if (created) create(publication, artifactId);
    else revise(publication, getRoomArtifact(workspaceId, scope.programId, artifactId));
    // Written for an unchanged document too, so that a retry also leaves its run pointing at the
    // result.
    writeRoomRunInputs(runId, { roomPublishedArtifactId: artifactId });
    if (proposalOpportunityId && created) {
      db.update(rfpOpportunities)
        .set({ proposalArtifactId: artifactId })
        .where(
          and(eq(rfpOpportunities.id, proposalOpportunityId), eq(rfpOpportunities.workspaceId, workspaceId)),
        )
        .run();
    }
    // Read again after the write, because the revision handed back must be the current one: the
    // next `expectedRevision` is compared with it.
    const saved = getRoomArtifact(workspaceId, scope.programId, artifactId);
    return { artifactId, title: saved.name, revision: contentTimeOf(saved), created };
  });
}

/** Only what the room has made or keeps can be cited. */
function citationsOf({ workspaceId, scope: { programId }, value }: Publication) {
  // The materials are listed only if there is something to cite. Records, and artifacts not among
  // the materials, get their title from `readProgramSource`.
  const kept = value.sources.length > 0 ? listMaterials(workspaceId, programId) : [];
  return value.sources.map(({ kind, id }) => {
    const material = kind === 'artifact' ? kept.find(({ artifactId }) => artifactId === id) : undefined;
    const metric = material?.name ?? readProgramSource(workspaceId, programId, { kind, id }).title;
    return { tool: 'room_source', result: { kind, id }, metric };
  });
}

function create(publication: Publication, id: string): void {
  const { workspaceId, scope, runId, value } = publication;
  // One time for all three fields, so a new document does not look modified after its creation.
  const now = timestamp();
  insertDocument({
    id,
    workspaceId,
    name: value.title,
    type: 'document',
    ...prepareArtifactContent({ type: 'document', content: value.body }),
    citations: citationsOf(publication),
    createdBySessionId: scope.sessionId,
    createdByRunId: runId,
    createdAt: now,
    lastModified: now,
    contentModifiedAt: now,
  });
}

/** Compared as Markdown: the stored blocks get new ids each time. */
function saysTheSame(row: ArtifactRow, { title, body }: RoomArtifactInput): boolean {
  // The row's own type is kept and only the content replaced, so both sides pass through the same
  // conversion before they are compared.
  const { content, contentFormat } = prepareArtifactContent({ ...row, content: body });
  return (
    row.name === title && markdownOf(row.content, row.contentFormat) === markdownOf(content, contentFormat)
  );
}

/**
 * The order of the checks matters. Identical content returns first, so a plain retry needs no
 * token and adds no version, though new sources are then not stored either. Next come a key reused
 * for other content, a stale token, and the owner's unsaved draft. Nothing is written until all
 * have passed.
 */
function revise(publication: Publication, row: ArtifactRow): void {
  const { value } = publication;
  if (saysTheSame(row, value)) return;
  if (!value.artifactId) {
    throw conflict(
      `This publication key already names a document with other content. To revise it, pass artifactId "${row.id}" and its current revision; for another document use another key.`,
    );
  }
  if (value.expectedRevision !== contentTimeOf(row))
    throw conflict('This document changed since you read it. Read it again, and revise what it says now.');
  if (row.draftContent !== null)
    throw conflict(
      'The owner has unsaved changes in this document. Ask them to save or discard those first.',
    );

  // Built before the first write, so a source that cannot be read stops the revision while the
  // document is still as it was.
  const citations = citationsOf(publication);
  // Must come before `updateArtifact`, which replaces the content that this version preserves.
  saveArtifactVersion(row.id, row.content, "Before the room's revision");
  // A revision without sources keeps the earlier citations instead of emptying them.
  if (citations.length > 0)
    getDb().update(artifacts).set({ citations }).where(eq(artifacts.id, row.id)).run();
  updateArtifact({ id: row.id, name: value.title, content: value.body });
}
