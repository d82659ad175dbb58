import { editDistance } from '#main/tools/index.ts';
import { type SqlToken, tokenize, wordSet } from './sqlText.ts';

/** None of them is ever taken for the name of a column. */
export const RESERVED_WORDS = wordSet(`
  select from where group by order limit offset and or not in is null as on join left right inner outer full
  cross using with union all distinct having over partition between like ilike asc desc case when then else
  end exists any some except intersect window qualify
  true false unknown
  count sum avg min max cast coalesce nullif round floor ceil ceiling abs length lower upper trim substring
  replace concat array_agg string_agg first last rank dense_rank row_number lag lead median percentile_cont
  percentile_disc stddev variance
  date time timestamp interval datetime current_date current_time current_timestamp now date_part date_trunc
  date_diff extract epoch year month day hour minute second years months days hours minutes seconds
  varchar text string integer bigint smallint tinyint double float real decimal numeric boolean bool blob uuid
  json struct array map
  data`);

/** What the engine knows without a table. A dataset may still have a column of such a name. */
const ENGINE_WORDS = wordSet(`
  rowid rows range groups unbounded current both leading trailing lateral grouping similar glob exclude rename
  localtime localtimestamp week quarter dow isodow doy isoyear yearweek weekday dayofweek dayofmonth dayofyear
  decade century millennium millisecond milliseconds microsecond microseconds timezone`);

/** A statement with one of these has names that no table and no AS explains. */
const MAKES_NAMES = wordSet(`
  pivot unpivot unnest values lambda range generate_series summarize describe struct row json_each json_tree`);

const BEFORE_A_TABLE = wordSet('from join');
const BEFORE_A_VALUE = wordSet(`
  select distinct where and or not by on having qualify case when then else between like ilike
  ( , = < > + - * / % |`);
/** What follows a function, a table's alias, a parameter, or a name that is being given. */
const AFTER_NO_COLUMN = wordSet('( . : := => ->');

const isIdentifier = ({ kind }: SqlToken) => kind === 'word' || kind === 'name';

function nameOf({ kind, text }: SqlToken): string {
  return kind === 'name' ? text.slice(1, -1).replaceAll('""', '"') : text;
}

/** The known columns that a statement uses, in their own spelling, and what can only be meant as a column. */
export function extractColumnRefs(sql: string, knownColumns: readonly string[]): string[] {
  const tokens = tokenize(sql).filter(({ kind }) => kind !== 'blank' && kind !== 'comment');
  const words = tokens.map(({ text }) => text.toLowerCase());
  const known = new Map(knownColumns.map((name) => [name.toLowerCase(), name]));
  const aliases = new Set<string>();
  const uses = new Map<string, { name: string; places: number[] }>();
  for (const [at, token] of tokens.entries()) {
    if (!isIdentifier(token)) continue;
    const name = nameOf(token);
    const key = name.toLowerCase();
    if (words[at - 1] === 'as') aliases.add(key);
    const use = uses.get(key) ?? { name, places: [] };
    use.places.push(at);
    uses.set(key, use);
  }
  return [...uses].flatMap(([key, { name, places }]) => {
    if (!key || RESERVED_WORDS.has(key) || aliases.has(key)) return [];
    return known.get(key) ?? (places.every((at) => looksLikeUnknownColumn(words, at)) ? name : []);
  });
}

/** In doubt it does not: the engine refuses a wrong name too, but nobody can run a sound query refused here. */
function looksLikeUnknownColumn(words: readonly string[], at: number): boolean {
  const [before = '', word = '', after = ''] = [words[at - 1], words[at], words[at + 1]];
  const isTypedLiteral = after.startsWith("'");
  const namesSubquery = after === 'as' && ['(', 'materialized', 'not'].includes(words[at + 2] ?? '');
  if (ENGINE_WORDS.has(word) || AFTER_NO_COLUMN.has(after) || isTypedLiteral || namesSubquery) return false;
  if (BEFORE_A_TABLE.has(before)) return true;
  if (!BEFORE_A_VALUE.has(before) || words.some((other) => MAKES_NAMES.has(other))) return false;
  return !standsInNameList(words, at);
}

/** As in `WITH t(a, b) AS (…)`, `(…) AS t(a, b)` and `(a, b) -> a + b`. */
function standsInNameList(words: readonly string[], at: number): boolean {
  const open = words.lastIndexOf('(', at);
  const close = words.indexOf(')', open);
  if (open < 0 || close < at) return false;
  const follows = words[close + 1];
  const followsAlias =
    !RESERVED_WORDS.has(words[open - 1] ?? '') && ['as', ')'].includes(words[open - 2] ?? '');
  return followsAlias || follows === '->' || (follows === 'as' && words[close + 2] === '(');
}

/** The columns whose names are closest to a misspelt one. */
export function suggestColumns(name: string, columns: readonly { name: string }[], limit = 3): string[] {
  const reach = Math.max(2, Math.ceil(name.length / 2));
  return columns
    .map((column) => ({ name: column.name, distance: editDistance(name, column.name) }))
    .filter(({ distance }) => distance <= reach)
    .toSorted((a, b) => a.distance - b.distance)
    .slice(0, limit)
    .map((column) => column.name);
}
