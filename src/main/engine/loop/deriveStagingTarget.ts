import { isRecord, textOf } from '#shared/isRecord.ts';

/** The collection that fetched lists belong to, and the field that identifies a record. */
export function deriveStagingTarget(
  playbook: Record<string, unknown> | null | undefined,
): { collection: string; identityField?: string } | undefined {
  const requirements = playbook?.requirementsSnapshotJson;
  const entity = isRecord(requirements) ? requirements.entity : undefined;
  if (!isRecord(entity)) return undefined;
  const collection = textOf(entity.collectionName);
  if (!collection) return undefined;
  const identityField = textOf(entity.identityHint);
  return identityField ? { collection, identityField } : { collection };
}
