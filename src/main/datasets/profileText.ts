import { createHash } from 'node:crypto';
import type { ColumnDef, ColumnProfile, DatasetMetadata, DatasetProfile } from '#shared/schemas/dataset.ts';

/** A dataset's fingerprint. Claims that were computed from it have it stored, so its form must not change. */
export function hashProfile({ rowCount, columns }: DatasetProfile, schema: readonly ColumnDef[]): string {
  const digestForm = {
    rows: rowCount,
    schema: schema.map(({ name, duckType }) => ({ n: name, t: duckType })),
    cols: columns.map(({ name, nullCount, distinctCount, min, max }) => ({
      n: name,
      nc: nullCount,
      dc: distinctCount,
      mn: min,
      mx: max,
    })),
  };
  return createHash('sha256').update(JSON.stringify(digestForm)).digest('hex');
}

/** What an agent is told of a dataset, in up to three lines. */
export function renderPromptSummary(
  { id, name, rowCount, description }: Pick<DatasetMetadata, 'id' | 'name' | 'rowCount' | 'description'>,
  columns: readonly ColumnProfile[],
  warnings: readonly string[],
): string {
  const lines = [
    `- ${id}: ${name} (${rowCount.toLocaleString('en-US')} rows)${description && ` — ${description}`}`,
  ];
  const items = columns.map(
    (column) => `${column.name}${column.semanticLabel ? `:${column.semanticLabel}` : ''} ${column.duckType}`,
  );
  if (items.length > 0) lines.push(`  Columns: ${items.join(', ')}`);
  if (warnings.length > 0) lines.push(`  Warnings: ${warnings.join('; ')}`);
  return lines.join('\n');
}

export const datasetSummary = (dataset: DatasetMetadata): string => {
  const { rowCount, columns, warnings } = dataset.profile;
  return renderPromptSummary({ ...dataset, rowCount }, columns, warnings);
};
