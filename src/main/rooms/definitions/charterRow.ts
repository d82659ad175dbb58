/*
 * Finds the charter row of a program in a workspace, and creates it only when a writer asks for
 * it. Reading inserts nothing, so a room without a row simply counts as not paused.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, programCharters, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

export type ProgramCharterRow = typeof programCharters.$inferSelect;

export const readProgramCharterRow = (
  workspaceId: string,
  programId: string,
): ProgramCharterRow | undefined =>
  getDb()
    .select()
    .from(programCharters)
    .where(and(eq(programCharters.workspaceId, workspaceId), eq(programCharters.programId, programId)))
    .get();

/**
 * An existing row comes back untouched. A new one carries only its keys and the mark of the
 * writer; the caller's update fills in the rest.
 */
export const ensureProgramCharterRow = (workspaceId: string, programId: string): ProgramCharterRow =>
  readProgramCharterRow(workspaceId, programId) ??
  getDb()
    .insert(programCharters)
    .values({ id: generateId(), workspaceId, programId, updatedAt: timestamp(), updatedBy: 'user' })
    .returning()
    .get();

/** While the owner has paused a room, nothing starts in it by itself. */
export const isProgramPaused = (workspaceId: string, programId: string): boolean =>
  Boolean(readProgramCharterRow(workspaceId, programId)?.pausedAt);
