/*
 * Turns a query form into one statement capped by a LIMIT, along with the columns it refers to;
 * nothing is run here. Written SQL passes the gate, has its column names checked and is then
 * wrapped as a subquery. Without it, the statement is put together from the parts, whose column
 * names must match the profile and come out quoted. Whatever is refused is thrown as an error.
 */
import type { DatasetProfile } from '#shared/schemas/dataset.ts';
import { extractColumnRefs, suggestColumns } from './columnRefs.ts';
import { assertSelectOnly } from './gates.ts';
import {
  DATASET_TABLE,
  quoteIdent,
  withoutComments,
  withoutFinalSemicolon,
  wrapWithLimit,
} from './sqlText.ts';

/** A statement, or else the parts of one. */
export interface QueryForm {
  sql?: string | undefined;
  select?: readonly string[] | undefined;
  where?: string | undefined;
  orderBy?: string | undefined;
}

export class UnknownColumnError extends Error {
  override readonly name = 'UnknownColumnError';
  /** For each unknown name, the columns that are close to it. */
  readonly didYouMean: Record<string, string[]>;

  constructor(names: readonly string[], { columns }: DatasetProfile) {
    const known = columns.map(({ name }) => name);
    super(`Unknown column(s): ${names.join(', ')}. Known columns: ${known.join(', ')}.`);
    this.didYouMean = Object.fromEntries(names.map((name) => [name, suggestColumns(name, columns)]));
  }
}

const ORDER_TERM = /^(?:"((?:[^"]|"")+)"|([a-z_]\w*))(?:\s+(asc|desc))?(?:\s+nulls\s+(first|last))?$/i;
const SHOWN_TERM_CHARS = 60;

/** The statement that gives at most `limit` rows. Fails with a sentence for the agent. */
export function planQuery(
  input: QueryForm,
  profile: DatasetProfile,
  limit: number,
): { statement: string; referencedColumns: string[] } {
  const known = profile.columns.map(({ name }) => name);
  if (!input.sql?.trim()) {
    // An empty or absent `select` becomes `*` in the statement, so all known columns count as
    // referenced.
    const referencedColumns = input.select?.length ? [...input.select] : known;
    return { statement: buildStructuredQuery(input, profile, limit), referencedColumns };
  }
  const verdict = assertSelectOnly(input.sql);
  if (!verdict.ok) throw new Error(verdict.reason);
  const referencedColumns = extractColumnRefs(input.sql, known);
  // Known columns come back in the profile's spelling, whatever case the query used, so an exact
  // comparison leaves only the unknown ones.
  const unknown = referencedColumns.filter((name) => !known.includes(name));
  if (unknown.length > 0) throw new UnknownColumnError(unknown, profile);
  // A LIMIT of the query's own stays inside the subquery: with LIMIT 500 inside and a `limit` of
  // 3, at most 3 rows come out.
  return { statement: wrapWithLimit(withoutComments(input.sql), limit), referencedColumns };
}

function buildStructuredQuery(input: QueryForm, profile: DatasetProfile, limit: number): string {
  const column = (name: string, part: string) => {
    if (profile.columns.some((known) => known.name === name)) return quoteIdent(name);
    throw new Error(`Unknown column in ${part}: ${name}`);
  };
  // An empty list joins to an empty string, which `||` turns into `*`; `??` would let it through.
  const list = input.select?.map((name) => column(name, 'select')).join(', ') || '*';
  let statement = `SELECT ${list} FROM ${quoteIdent(DATASET_TABLE)}`;

  if (input.where?.trim()) {
    // The gate judges whole statements, so the clause is tried inside a throwaway SELECT. There
    // `1=1) OR (1=1` fails, because its first parenthesis closes one that was never opened.
    const verdict = assertSelectOnly(`SELECT 1 FROM x WHERE ${input.where}`);
    if (!verdict.ok) throw new Error(`Invalid where clause: ${verdict.reason}`);
    statement += ` WHERE ${withoutFinalSemicolon(withoutComments(input.where))}`;
  }
  if (input.orderBy?.trim()) {
    const terms = input.orderBy.split(',').map((term) => {
      const [, quoted, bare, direction, nulls] = ORDER_TERM.exec(term.trim()) ?? [];
      const name = quoted?.replaceAll('""', '"') ?? bare;
      if (!name) throw new Error(`Invalid orderBy term: ${term.trim().slice(0, SHOWN_TERM_CHARS)}`);
      // Direction and nulls are each optional, and a missing one adds nothing: `status nulls last`
      // gives `"status" NULLS LAST`.
      const order = [direction, nulls && `NULLS ${nulls}`].flatMap((word) => word?.toUpperCase() ?? []);
      return [column(name, 'orderBy'), ...order].join(' ');
    });
    statement += ` ORDER BY ${terms.join(', ')}`;
  }
  return `${statement} LIMIT ${limit}`;
}
