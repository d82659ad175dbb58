import { z } from 'zod';

/** From a column's name to a value that JSON can carry. */
export const DatasetRowSchema = z.record(z.string(), z.unknown());
export type DatasetRow = z.infer<typeof DatasetRowSchema>;

export const ColumnDefSchema = z.object({
  name: z.string(),
  duckType: z.string(),
  nullable: z.boolean().default(true),
  semanticLabel: z.string().optional(),
  description: z.string().optional(),
});
export type ColumnDef = z.infer<typeof ColumnDefSchema>;

/** A number for a numeric column, a text for a temporal one. */
const bound = z.union([z.number(), z.string()]).optional();

export const ColumnProfileSchema = ColumnDefSchema.omit({ description: true }).extend({
  nullCount: z.int(),
  distinctCount: z.int().optional(),
  min: bound,
  max: bound,
  /** All of its values, when there are few. */
  sampleValues: z.array(z.unknown()).optional(),
});
export type ColumnProfile = z.infer<typeof ColumnProfileSchema>;

export const DatasetProfileSchema = z.object({
  rowCount: z.int().nonnegative(),
  columns: z.array(ColumnProfileSchema),
  sampleRows: z.array(DatasetRowSchema),
  warnings: z.array(z.string()),
  /** Those of the warnings that whoever adds up must know: of totals among the rows, of dates that can be read in two ways. */
  fileWarnings: z.array(z.string()).optional(),
  /** The way in which its file was read: see `READING`. */
  reading: z.int().optional(),
});
export type DatasetProfile = z.infer<typeof DatasetProfileSchema>;

const path = z.string().min(1);

export const ImportSourceSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('csv'),
    path,
    delimiter: z.string().optional(),
    header: z.boolean().optional(),
    autoDetect: z.boolean().optional(),
  }),
  z.object({ kind: z.literal('json'), path, format: z.string().optional() }),
  z.object({
    kind: z.literal('xlsx'),
    path,
    sheetIndex: z.int().nonnegative().optional(),
    sheetName: z.string().optional(),
  }),
  z.object({ kind: z.literal('inline'), rows: z.array(DatasetRowSchema) }),
]);
export type ImportSource = z.infer<typeof ImportSourceSchema>;

export const ImportModeSchema = z.enum(['create', 'replace', 'append']);
export type ImportMode = z.infer<typeof ImportModeSchema>;

const column = z.string().min(1);
const scalar = z.union([z.string(), z.number(), z.boolean()]);

export const ValidationRuleSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['required', 'not_null', 'unique']), column }),
  z.object({ kind: z.literal('regex'), column, pattern: z.string(), flags: z.string().optional() }),
  z.object({ kind: z.literal('range'), column, min: bound, max: bound }),
  z.object({ kind: z.literal('enum'), column, values: z.array(scalar) }),
  z.object({
    kind: z.literal('foreign_key_dataset'),
    column,
    targetDatasetId: z.string(),
    targetColumn: column,
  }),
]);
export type ValidationRule = z.infer<typeof ValidationRuleSchema>;

export const ValidationIssueSchema = z.object({
  rule: z.string(),
  column: z.string(),
  /** How many rows offend. */
  count: z.int(),
  rowSample: z.array(DatasetRowSchema),
});
export type ValidationIssue = z.infer<typeof ValidationIssueSchema>;

export const ValidationReportSchema = z.object({
  passed: z.int(),
  failed: z.int(),
  issues: z.array(ValidationIssueSchema),
  profileWarnings: z.array(z.string()),
});
export type ValidationReport = z.infer<typeof ValidationReportSchema>;

export type DatasetScopeKind = 'run' | 'session' | 'workspace';
export type DatasetStatus = 'active' | 'promoted' | 'deleted';

export interface DatasetMetadata {
  id: string;
  workspaceId: string;
  /** Not unique, and not the name of its table. */
  name: string;
  description: string;
  scopeKind: DatasetScopeKind;
  scopeId: string | null;
  storagePath: string;
  schema: ColumnDef[];
  profile: DatasetProfile;
  /** Changes when the count of rows, a column, or a column's counts or range do. */
  profileHash: string;
  rowCount: number;
  byteSize: number;
  status: DatasetStatus;
  createdAt: string;
  updatedAt: string;
  promotedAt: string | null;
}
