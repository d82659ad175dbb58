/*
 * Checks a claim's specification before its query is used, and returns the problems as a list of
 * records instead of throwing. The entry function compares the render kind with the container,
 * then hands the payload of a computed value to a check chosen by its source type. Imported
 * datasets and outside connections each have their own lookup and their own SQL gate, and no query
 * is run here. A last helper joins the messages into one line of text.
 */
import {
  COMPUTED_VALUE,
  type ComputedValuePayload,
  type ContainerType,
  type SourcedClaimSpec,
} from '#shared/schemas/sourcedClaim.ts';
import { findDataset } from '../datasetRecords.ts';
import { findConnection } from '../outside/databaseConnections.ts';
import { extractColumnRefs } from '../sql/columnRefs.ts';
import { assertReadOnlySql, assertSelectOnly } from '../sql/gates.ts';

export interface SpecError {
  field: string;
  code: string;
  message: string;
}

/**
 * A render kind that is not listed here fits any container, because the lookup then falls back to
 * the container the spec itself names.
 */
const CONTAINER_OF = new Map<string, ContainerType>([
  ['inline', 'artifact'],
  ['block_table', 'artifact'],
  ['text_span', 'artifact'],
  ['spreadsheet_cell', 'spreadsheet'],
  ['spreadsheet_range', 'spreadsheet'],
  ['table_field', 'table'],
]);

const inPayload = (field: keyof ComputedValuePayload, code: string, message: string): SpecError => ({
  field: `computedValuePayload.${field}`,
  code,
  message,
});

/** With a workspace, a connection of another one counts as missing. Datasets are checked for that when queried. */
export function findSpecErrors(spec: SourcedClaimSpec, workspaceId?: string): SpecError[] {
  const { renderKind, containerType, claimType, computedValuePayload } = spec;
  const errors: SpecError[] = [];
  // For example, table_field in an artifact looks up 'table', which differs, so an error is added.
  // An unlisted kind compares containerType with itself and passes.
  if ((CONTAINER_OF.get(renderKind) ?? containerType) !== containerType) {
    const message = `renderKind=${renderKind} is not valid for containerType=${containerType}`;
    errors.push({ field: 'renderKind', code: 'render_container_mismatch', message });
  }
  // Runs even after a mismatch above, so one call can report both kinds of problem.
  if (claimType === COMPUTED_VALUE) errors.push(...payloadErrors(computedValuePayload, workspaceId));
  return errors;
}

function payloadErrors(payload: ComputedValuePayload | undefined, workspaceId?: string): SpecError[] {
  if (!payload) {
    const message = 'claim_type=computed_value requires a computedValuePayload';
    return [{ field: 'computedValuePayload', code: 'missing_payload', message }];
  }
  const { sourceType } = payload;
  if (sourceType === 'duckdb') return datasetErrors(payload);
  if (sourceType === 'postgres' || sourceType === 'sqlite') return connectionErrors(payload, workspaceId);
  return [inPayload('sourceType', 'unsupported_source', `source_type=${sourceType} is not supported`)];
}

/**
 * Stops at the first problem, since each step needs the one before: the column names come from the
 * dataset found, and references are taken from SQL that has passed the gate.
 */
function datasetErrors({ sourceId, querySql, queryStructured }: ComputedValuePayload): SpecError[] {
  const dataset = findDataset(sourceId);
  if (!dataset) return [inPayload('sourceId', 'source_not_found', `Dataset not found: ${sourceId}`)];
  if (!querySql) {
    // An empty querySql counts as none, so a structured query alone is enough.
    if (queryStructured) return [];
    return [inPayload('querySql', 'missing_query', 'computed_value requires querySql or queryStructured')];
  }
  const verdict = assertSelectOnly(querySql);
  if (!verdict.ok) return [inPayload('querySql', 'sql_not_read_only', verdict.reason)];
  const known = dataset.profile.columns.map(({ name }) => name);
  // With known columns a and b and references to a and c, what remains is c, reported as "Unknown
  // column(s): c".
  const unknown = extractColumnRefs(querySql, known).filter((name) => !known.includes(name));
  if (unknown.length === 0) return [];
  return [inPayload('querySql', 'unknown_columns', `Unknown column(s): ${unknown.join(', ')}`)];
}

function connectionErrors(
  { sourceType, sourceId, querySql }: ComputedValuePayload,
  workspaceId?: string,
): SpecError[] {
  // Gathers instead of stopping early: a bad query and a missing connection are independent, so
  // both can be reported at once.
  const errors: SpecError[] = [];
  if (querySql) {
    const verdict = assertReadOnlySql(querySql);
    if (!verdict.ok) errors.push(inPayload('querySql', 'sql_not_read_only', verdict.reason));
  } else {
    const message = `computed_value with source_type=${sourceType} requires querySql`;
    errors.push(inPayload('querySql', 'missing_query', message));
  }
  const connection = findConnection(sourceId);
  // Without a workspaceId the owner is not compared. The type check sits in the else branch
  // because it needs a connection that was found.
  if (!connection || (workspaceId !== undefined && connection.workspaceId !== workspaceId)) {
    errors.push(inPayload('sourceId', 'source_not_found', `Connection not found: ${sourceId}`));
  } else if (connection.type !== sourceType) {
    const message = `Connection ${sourceId} is type=${connection.type}, not ${sourceType}`;
    errors.push(inPayload('sourceType', 'source_type_mismatch', message));
  }
  return errors;
}

export const describeErrors = (errors: SpecError[]): string =>
  errors.map(({ message }) => message).join('; ');
