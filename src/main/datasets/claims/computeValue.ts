/** From a claim's query to the value that it keeps. */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  type ClaimPreview,
  COMPUTED_VALUE,
  type ComputedValuePayload,
  type SourcedClaimSpec,
} from '#shared/schemas/sourcedClaim.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { findDataset } from '../datasetRecords.ts';
import { datasetService } from '../datasetService.ts';
import { type AdapterResult, getAdapter } from '../outside/queryAdapters.ts';
import type { QueryForm } from '../sql/planQuery.ts';
import { describeErrors, findSpecErrors } from './validateSpec.ts';

const log = createLogger('sourced-claims');

export const BLOCK_TABLE_SNAPSHOT_ROW_CAP = 50;

const SINGLE_VALUE_KINDS = new Set(['inline', 'spreadsheet_cell', 'table_field']);

function runQueryForSource(
  sourceType: string,
  sourceId: string,
  query: QueryForm & { limit?: number | undefined },
  scope: DatasetContext,
): Promise<AdapterResult> {
  return sourceType === 'postgres' || sourceType === 'sqlite'
    ? getAdapter(sourceType).query(sourceId, query.sql ?? '')
    : datasetService.query(scope, { datasetId: sourceId, ...query });
}

const firstValue = ({ rows }: AdapterResult): unknown => Object.values(rows[0] ?? {})[0];

/** Never fails: a refusal and a database's failure are part of the answer. */
export async function previewClaim(spec: SourcedClaimSpec, scope: DatasetContext): Promise<ClaimPreview> {
  try {
    const errors = findSpecErrors(spec, scope.workspaceId);
    if (errors.length > 0) return { ok: false, error: describeErrors(errors) };
    const payload = spec.computedValuePayload;
    if (spec.claimType !== COMPUTED_VALUE || !payload) return { ok: true };

    const isInline = spec.renderKind === 'inline';
    const query = { ...payload.queryStructured, sql: payload.querySql, limit: isInline ? 1 : undefined };
    const found = await runQueryForSource(payload.sourceType, payload.sourceId, query, scope);
    const { rows, rowCount, truncated } = found;
    const priorValue = isInline ? await findPriorValue(payload, scope) : undefined;
    return { ok: true, rows, rowCount, truncated, value: firstValue(found), priorValue };
  } catch (error) {
    return { ok: false, error: (error instanceof Error ? error.message : String(error)) || 'unknown error' };
  }
}

async function findPriorValue(payload: ComputedValuePayload, scope: DatasetContext): Promise<unknown> {
  const { sourceType, sourceId, comparison, comparisonSql: sql } = payload;
  if (!comparison || !sql?.trim()) return undefined;
  try {
    return firstValue(await runQueryForSource(sourceType, sourceId, { sql, limit: 1 }, scope));
  } catch (err) {
    log.warn({ err, sourceId }, 'comparison query failed');
    return undefined;
  }
}

function computeValueSnapshot(
  renderKind: string,
  { value, rows = [], truncated = false }: ClaimPreview & { ok: true },
): { value?: unknown; truncated: boolean } {
  if (SINGLE_VALUE_KINDS.has(renderKind)) return { value, truncated: false };
  if (renderKind !== 'block_table') return { truncated };
  return {
    value: rows.slice(0, BLOCK_TABLE_SNAPSHOT_ROW_CAP),
    truncated: truncated || rows.length > BLOCK_TABLE_SNAPSHOT_ROW_CAP,
  };
}

/** Runs a computed claim and answers the fields that change. A failure leaves the last good value alone. */
export async function verifyClaim(
  spec: SourcedClaimSpec,
  payload: ComputedValuePayload,
  scope: DatasetContext,
) {
  // Before the query: if an import lands while it runs, the value must read as stale.
  const sourceFingerprint =
    payload.sourceType === 'duckdb' ? findDataset(payload.sourceId)?.profileHash : undefined;
  const preview = await previewClaim(spec, scope);
  if (!preview.ok) return { status: 'error', lastError: preview.error };
  const { value, truncated } = computeValueSnapshot(spec.renderKind, preview);
  const now = timestamp();
  return {
    status: 'verified',
    lastError: null,
    lastVerifiedAt: now,
    computedValuePayload: {
      ...payload,
      lastValue: value,
      priorValue: preview.priorValue,
      lastRowCount: preview.rowCount,
      truncated,
      lastRefreshedAt: now,
      sourceFingerprint,
    },
  };
}
