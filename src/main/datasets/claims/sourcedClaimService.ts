import { isDeepStrictEqual } from 'node:util';
import { and, eq, type SQL } from 'drizzle-orm';
import { getDb, sourcedClaims, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  type ClaimPreview,
  COMPUTED_VALUE,
  type ContainerType,
  type SourcedClaimRecord,
  SourcedClaimRecordSchema,
  type SourcedClaimSpec,
} from '#shared/schemas/sourcedClaim.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { findDataset, lastImportOf } from '../datasetRecords.ts';
import { previewClaim, verifyClaim } from './computeValue.ts';
import { describeErrors, findSpecErrors, type SpecError } from './validateSpec.ts';

const log = createLogger('sourced-claims');

const REFRESHED_AT_ONCE = 4;

type ClaimRow = typeof sourcedClaims.$inferSelect;
type Caller = Pick<DatasetContext, 'runId' | 'sessionId'>;

function rowToRecord(row: ClaimRow): SourcedClaimRecord {
  const stored = Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null));
  const blank = { anchor: {}, textSnapshot: '', sourceRefs: [], evidence: [] };
  return SourcedClaimRecordSchema.parse({ ...blank, lastVerifiedAt: null, lastError: null, ...stored });
}

function applyStaleStatus(claim: SourcedClaimRecord): SourcedClaimRecord {
  const payload = claim.computedValuePayload;
  if (claim.status !== 'verified' || claim.claimType !== COMPUTED_VALUE) return claim;
  if (payload?.sourceType !== 'duckdb' || !payload.sourceFingerprint) return claim;
  const dataset = findDataset(payload.sourceId);
  if (!dataset) return claim;
  // One changed amount may leave the fingerprint as it was.
  const isImportedSince = (lastImportOf(dataset.id) ?? '') > (payload.lastRefreshedAt ?? '');
  return isImportedSince || dataset.profileHash !== payload.sourceFingerprint
    ? { ...claim, status: 'stale' }
    : claim;
}

const readClaims = (condition: SQL | undefined): SourcedClaimRecord[] =>
  getDb().select().from(sourcedClaims).where(condition).all().map(rowToRecord).map(applyStaleStatus);

const findClaim = (id: string) => readClaims(eq(sourcedClaims.id, id))[0] ?? null;

function requireClaim(id: string): SourcedClaimRecord {
  const claim = findClaim(id);
  if (!claim) throw new ServiceError('NOT_FOUND', `Sourced claim not found: ${id}`);
  return claim;
}

function writeClaim(id: string, fields: Partial<ClaimRow>): SourcedClaimRecord {
  getDb()
    .update(sourcedClaims)
    .set({ ...fields, updatedAt: timestamp() })
    .where(eq(sourcedClaims.id, id))
    .run();
  return requireClaim(id);
}

const payloadToRun = ({ claimType, computedValuePayload }: SourcedClaimSpec) =>
  claimType === COMPUTED_VALUE ? computedValuePayload : undefined;

class SourcedClaimServiceImpl {
  validateSpec(spec: SourcedClaimSpec): { ok: boolean; errors: SpecError[] } {
    const errors = findSpecErrors(spec);
    return { ok: errors.length === 0, errors };
  }

  preview(spec: SourcedClaimSpec, options: Partial<DatasetContext> = {}): Promise<ClaimPreview> {
    return previewClaim(spec, { ...options, workspaceId: options.workspaceId ?? DEFAULT_WORKSPACE_ID });
  }

  /** One whose query fails is stored too, in status "error". */
  async commit(spec: SourcedClaimSpec, options: DatasetContext): Promise<SourcedClaimRecord> {
    const { workspaceId } = options;
    const errors = findSpecErrors(spec, workspaceId);
    if (errors.length > 0) {
      throw new ServiceError('BAD_REQUEST', `Cannot commit invalid sourced claim: ${describeErrors(errors)}`);
    }
    const payload = payloadToRun(spec);
    const outcome = payload
      ? await verifyClaim(spec, payload, options)
      : { status: spec.status ?? 'inferred' };
    const id = generateId();
    const now = timestamp();
    getDb()
      .insert(sourcedClaims)
      .values({ ...spec, ...outcome, id, workspaceId, createdAt: now, updatedAt: now })
      .run();
    return requireClaim(id);
  }

  /** Neither checked nor run again. Where a claim stands, its kind and who made it never change. */
  update(id: string, patch: Partial<SourcedClaimSpec>): SourcedClaimRecord {
    const { anchor, textSnapshot, status, sourceRefs, evidence, reasoningSummary, computedValuePayload } =
      patch;
    return writeClaim(id, {
      anchor,
      textSnapshot,
      status,
      sourceRefs,
      evidence,
      reasoningSummary,
      computedValuePayload,
    });
  }

  delete(id: string): boolean {
    return getDb().delete(sourcedClaims).where(eq(sourcedClaims.id, id)).run().changes > 0;
  }

  listForContainer(containerType: ContainerType, containerId: string): SourcedClaimRecord[] {
    return readClaims(
      and(eq(sourcedClaims.containerType, containerType), eq(sourcedClaims.containerId, containerId)),
    );
  }

  get(id: string): SourcedClaimRecord | null {
    return findClaim(id);
  }

  async refresh(id: string, options: Caller = {}): Promise<SourcedClaimRecord> {
    const claim = requireClaim(id);
    const payload = payloadToRun(claim);
    if (!payload) return claim;
    const outcome = await verifyClaim(claim, payload, { ...options, workspaceId: claim.workspaceId });
    // A query that was changed while the old one ran must not be put back.
    const current = requireClaim(id);
    return isDeepStrictEqual(current.computedValuePayload, payload) ? writeClaim(id, outcome) : current;
  }

  async refreshContainer(
    containerType: ContainerType,
    containerId: string,
    options: Caller = {},
  ): Promise<SourcedClaimRecord[]> {
    const refreshOrKeep = ({ id }: SourcedClaimRecord) =>
      this.refresh(id, options).catch((err: unknown) => {
        log.warn({ err, id }, 'refresh failed');
        return findClaim(id);
      });
    const waiting = this.listForContainer(containerType, containerId);
    const refreshed: SourcedClaimRecord[] = [];
    while (waiting.length > 0) {
      const batch = await Promise.all(waiting.splice(0, REFRESHED_AT_ONCE).map(refreshOrKeep));
      refreshed.push(...batch.filter((claim) => claim !== null));
    }
    return refreshed;
  }
}

export const sourcedClaimService = new SourcedClaimServiceImpl();
