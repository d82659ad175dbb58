/*
 * Checks the stored table against a list of rules and reports those that fail, with a few rows as
 * samples. Each rule is turned into SQL that selects its offenders, and one after the other they
 * run on the connection the caller lends. A check that gives `undefined` has passed; any other
 * finding becomes one issue. A rule that cannot be checked is an issue too, with a remark and a
 * count of 0.
 */
import type { DuckDBConnection } from '@duckdb/node-api';
import type {
  ColumnProfile,
  DatasetProfile,
  ValidationIssue,
  ValidationReport,
  ValidationRule,
} from '#shared/schemas/dataset.ts';
import { isNumericType } from '../columnTypes.ts';
import { quoteIdent } from '../sql/sqlText.ts';
import { readColumnDefs } from './buildDatasetProfile.ts';
import { type NamedValues, readCount, readRows, TABLE } from './openSidecar.ts';

const SAMPLE_SIZE = 5;

interface Options {
  profile: DatasetProfile;
  /** Under which name each other dataset is attached, by its id. A dataset that names itself has none. */
  catalogs: ReadonlyMap<string, string>;
}

/**
 * Picks the member of the rule union with this `kind`, so that each check sees just its own
 * fields.
 */
type Rule<Kind> = Extract<ValidationRule, { kind: Kind }>;
/** What is wrong, if anything; `remark` goes behind the rule's label. */
type Finding = (Pick<ValidationIssue, 'count' | 'rowSample'> & { remark?: string }) | undefined;

export async function runValidation(
  connection: DuckDBConnection,
  rules: readonly ValidationRule[],
  options: Options,
): Promise<ValidationReport> {
  const issues: ValidationIssue[] = [];
  for (const rule of rules) {
    const finding = await checkRule(connection, rule, options);
    if (!finding) continue;
    const { remark, ...offenders } = finding;
    issues.push({
      rule: ruleLabel(rule) + (remark ? ` — ${remark}` : ''),
      column: rule.column,
      ...offenders,
    });
  }
  // A rule adds one issue at most, so the rest have passed: 5 rules with 2 issues give 3.
  const failed = issues.length;
  return { passed: rules.length - failed, failed, issues, profileWarnings: options.profile.warnings };
}

function ruleLabel(rule: ValidationRule): string {
  switch (rule.kind) {
    case 'required':
    case 'not_null':
    case 'unique':
    case 'enum':
      return `${rule.kind}(${rule.column})`;
    case 'regex':
      return `regex(${rule.column} ~ /${rule.pattern}/${rule.flags ?? ''})`;
    case 'range':
      return `range(${rule.column} between ${rule.min ?? '-∞'} and ${rule.max ?? '+∞'})`;
    case 'foreign_key_dataset':
      return `foreign_key(${rule.column} -> ${rule.targetDatasetId}.${rule.targetColumn})`;
  }
}

/**
 * Ignores case, as DuckDB does with column names, even quoted ones.
 */
const findColumn = <Column extends { name: string }>(columns: readonly Column[], name: string) =>
  columns.find((column) => column.name.toLowerCase() === name.toLowerCase());

/**
 * An object, not `undefined`, so the rule counts as failed although no row is to blame.
 */
const cannotCheck = (remark: string): Finding => ({ remark, count: 0, rowSample: [] });

async function checkRule(
  connection: DuckDBConnection,
  rule: ValidationRule,
  options: Options,
): Promise<Finding> {
  const column = findColumn(options.profile.columns, rule.column);
  if (!column) return cannotCheck(`unknown column "${rule.column}"`);
  const name = quoteIdent(column.name);
  switch (rule.kind) {
    case 'required':
    case 'not_null':
      return findOffenders(connection, `${name} IS NULL`);
    case 'unique':
      return checkUnique(connection, name);
    case 'regex':
      return checkRegex(connection, name, rule);
    case 'range':
      return checkRange(connection, name, rule);
    case 'enum':
      return checkEnum(connection, column, rule);
    case 'foreign_key_dataset':
      return checkForeignKey(connection, column, rule, options);
  }
}

/**
 * The condition must be true for bad rows alone; a row for which it is NULL is not selected. The
 * sample is read first, so a rule that holds costs one query, and the count over the whole table
 * runs only after an offender was found.
 */
async function findOffenders(
  connection: DuckDBConnection,
  condition: string,
  values?: NamedValues,
): Promise<Finding> {
  const offenders = `FROM ${TABLE} WHERE ${condition}`;
  const rowSample = await readRows(connection, `SELECT * ${offenders} LIMIT ${SAMPLE_SIZE}`, values);
  if (rowSample.length === 0) return undefined;
  return { count: await readCount(connection, `SELECT COUNT(*) AS n ${offenders}`, values), rowSample };
}

/**
 * Counts the rows that share a value, not the values: a, a, a, b, b, c gives 3 + 2 = 5. The sample
 * holds the repeated values with their occurrences instead of table rows. NULLs are no duplicates
 * of each other.
 */
async function checkUnique(connection: DuckDBConnection, name: string): Promise<Finding> {
  const groups = `SELECT ${name} AS "value", COUNT(*) AS occurrences FROM ${TABLE}
    WHERE ${name} IS NOT NULL GROUP BY 1 HAVING COUNT(*) > 1`;
  const rowSample = await readRows(connection, `${groups} LIMIT ${SAMPLE_SIZE}`);
  if (rowSample.length === 0) return undefined;
  return { count: await readCount(connection, `SELECT SUM(occurrences) AS n FROM (${groups})`), rowSample };
}

function checkRegex(
  connection: DuckDBConnection,
  name: string,
  { pattern, flags }: Rule<'regex'>,
): Promise<Finding> {
  // The cast lets numbers and dates be matched as well. A match anywhere in the text is enough, so
  // a pattern for the whole value needs ^ and $. `$flags` stands in the SQL only when it is also
  // bound below.
  const matches = `regexp_matches(CAST(${name} AS VARCHAR), $pattern${flags ? ', $flags' : ''})`;
  return findOffenders(connection, `${name} IS NOT NULL AND NOT ${matches}`, {
    pattern,
    ...(flags && { flags }),
  });
}

async function checkRange(
  connection: DuckDBConnection,
  name: string,
  { min, max }: Rule<'range'>,
): Promise<Finding> {
  // Both bounds belong to the range: with 0 and 10, the values 0 and 10 pass and 11 does not.
  // Comparing with `undefined` keeps a bound of 0 in force.
  const outside = [min !== undefined && `${name} < $min`, max !== undefined && `${name} > $max`].filter(
    Boolean,
  );
  if (outside.length === 0) return undefined;
  return findOffenders(connection, `${name} IS NOT NULL AND (${outside.join(' OR ')})`, {
    ...(min !== undefined && { min }),
    ...(max !== undefined && { max }),
  });
}

async function checkEnum(
  connection: DuckDBConnection,
  column: ColumnProfile,
  { values }: Rule<'enum'>,
): Promise<Finding> {
  if (values.length === 0) return undefined;
  const name = quoteIdent(column.name);
  const isText = column.duckType === 'VARCHAR';
  // For a text column, 7 and "b" become { v0: '7', v1: 'b' }, and the list in the SQL reads `$v0,
  // $v1`. The values are bound, never written into the statement.
  const listed = Object.fromEntries(values.map((value, i) => [`v${i}`, isText ? String(value) : value]));
  const parameters = Object.keys(listed).map((key) => `$${key}`);
  return findOffenders(
    connection,
    `${name} IS NOT NULL AND ${name} NOT IN (${parameters.join(', ')})`,
    listed,
  );
}

async function checkForeignKey(
  connection: DuckDBConnection,
  column: ColumnProfile,
  { targetDatasetId, targetColumn }: Rule<'foreign_key_dataset'>,
  { catalogs }: Options,
): Promise<Finding> {
  const catalog = catalogs.get(targetDatasetId);
  // Without a catalog, the keys are looked up in the dataset's own table.
  const table = catalog ? `${quoteIdent(catalog)}.${TABLE}` : TABLE;
  const target = findColumn(await readColumnDefs(connection, table), targetColumn);
  if (!target) return cannotCheck(`unknown target column "${targetColumn}"`);

  // A number in one file is often a text in the other.
  const areAlike =
    column.duckType === target.duckType || [column, target].every(({ duckType }) => isNumericType(duckType));
  // Two numeric types compare as numbers. Otherwise both sides become text: a number 7 then finds
  // '7', but not '07'.
  const [own, key] = [column, target].map(({ name }) =>
    areAlike ? quoteIdent(name) : `CAST(${quoteIdent(name)} AS VARCHAR)`,
  );
  // A single NULL among the keys would make NOT IN yield NULL for each value without a match, and
  // no offender would ever be found.
  const keys = `FROM ${table} WHERE ${key} IS NOT NULL`;
  // With no keys at all, every filled value would be an offender, so the empty target is reported
  // instead.
  if ((await readCount(connection, `SELECT COUNT(*) AS n ${keys}`)) === 0) {
    return cannotCheck(`target column "${targetColumn}" is empty`);
  }
  return findOffenders(connection, `${own} IS NOT NULL AND ${own} NOT IN (SELECT ${key} ${keys})`);
}
