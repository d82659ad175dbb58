/*
 * Keeps the list of workspace documents that belong to a room's work and turns it into context
 * references. The list lives in the room's extras record as ids with a date, while names are
 * looked up in the artifacts table at each reading. Adding and removing both end in
 * `listMaterials`, which also clears out entries whose document no longer exists. Text pasted at
 * creation is imported as a document first and then takes the same path.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { importProvidedSource } from '#main/files/index.ts';
import { ServiceError, type ContextRef } from '#main/lib/index.ts';
import type { ProgramFirstRun } from '#shared/rooms/index.ts';
import { listAllPrograms, requireProgram } from '../definitions/programs.ts';
import { resolveProgramIdForPlaybook } from './crew/playbookPrograms.ts';
import { changeExtras, readExtras } from './extrasRecord.ts';

/** A workspace document that the owner keeps for a room, so that all of the room's work can read it. */
export interface Material {
  artifactId: string;
  addedAt: string;
  name: string;
}

/**
 * Ids without a row are missing from the map, which is how callers notice a deleted document. One
 * from another workspace is missing too.
 */
function documentNames(workspaceId: string, ids: string[]): Map<string, string> {
  const rows = getDb()
    .select({ id: artifacts.id, name: artifacts.name })
    .from(artifacts)
    .where(and(eq(artifacts.workspaceId, workspaceId), inArray(artifacts.id, ids)))
    .all();
  return new Map(rows.map(({ id, name }) => [id, name]));
}

/** Drops the entries whose document is gone. */
export function listMaterials(workspaceId: string, programId: string): Material[] {
  const { materials } = readExtras(workspaceId, programId);
  if (materials.length === 0) return [];
  const names = documentNames(
    workspaceId,
    materials.map(({ artifactId }) => artifactId),
  );
  const live = materials.filter(({ artifactId }) => names.has(artifactId));
  // This read can write: the shortened list is saved, so a dead entry is cleared once. When
  // nothing is missing, the record is left alone.
  if (live.length < materials.length) changeExtras(workspaceId, programId, () => ({ materials: live }));
  return live.map((entry) => ({ ...entry, name: names.get(entry.artifactId) ?? '' }));
}

export function addMaterial(workspaceId: string, programId: string, artifactId: string): Material[] {
  requireProgram(workspaceId, programId);
  if (!documentNames(workspaceId, [artifactId]).has(artifactId)) {
    throw new ServiceError('NOT_FOUND', 'That file is not in this workspace.');
  }
  // An empty change leaves the list as it is, so adding a document twice keeps one entry with its
  // first `addedAt`.
  changeExtras(workspaceId, programId, ({ materials }) =>
    materials.some((entry) => entry.artifactId === artifactId)
      ? {}
      : { materials: [...materials, { artifactId, addedAt: timestamp() }] },
  );
  return listMaterials(workspaceId, programId);
}

export function removeMaterial(workspaceId: string, programId: string, artifactId: string): Material[] {
  requireProgram(workspaceId, programId);
  // An id that is not in the list changes nothing and raises no error.
  changeExtras(workspaceId, programId, ({ materials }) => ({
    materials: materials.filter((entry) => entry.artifactId !== artifactId),
  }));
  return listMaterials(workspaceId, programId);
}

/**
 * Looks at the stored entries of each Program directly, without the clearing that `listMaterials`
 * does.
 */
export const roomsKeepingMaterial = (workspaceId: string, artifactId: string): string[] =>
  listAllPrograms(workspaceId)
    .map(({ id }) => id)
    .filter((id) => readExtras(workspaceId, id).materials.some((entry) => entry.artifactId === artifactId));

export const materialContextRefs = (workspaceId: string, programId: string): ContextRef[] =>
  listMaterials(workspaceId, programId).map(({ artifactId }) => ({ type: 'artifact', id: artifactId }));

export function materialRefsForPlaybook(workspaceId: string, playbookId: string): ContextRef[] {
  const programId = resolveProgramIdForPlaybook(workspaceId, playbookId);
  // A playbook that belongs to no Program simply brings no materials.
  return programId ? materialContextRefs(workspaceId, programId) : [];
}

/** Keeps what the owner pasted for a new room. The text may name a file, so it must never be a model's. */
export async function keepProvidedSourceAtCreation(input: {
  workspaceId: string;
  programId: string;
  programName: string;
  firstRun?: ProgramFirstRun | null | undefined;
}): Promise<string | null> {
  const { workspaceId, programId, firstRun } = input;
  // Also covers a missing `firstRun`, so a room made without one imports nothing.
  if (firstRun?.sourceMode !== 'provided') return null;
  const pastedName = `${input.programName} — source material`;
  const artifactId = await importProvidedSource({ workspaceId, text: firstRun.sourceText ?? '', pastedName });
  // `addMaterial` requires both the Program and the document, so the Program has to exist before
  // this function is called and the import has to finish first. If the import yields no id,
  // nothing is kept.
  if (artifactId) addMaterial(workspaceId, programId, artifactId);
  return artifactId;
}
