import { sql, type SQL, type SQLWrapper } from 'drizzle-orm';
import { stagedRecords } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** From a field's name to the value it must have, or to operators such as `{ gte: 70 }`. */
export type RecordFilter = Record<string, unknown>;

/** Leaving out what cannot be read would select more than was meant, and that may then be published. */
export class UnsupportedFilterError extends Error {
  override readonly name = 'UnsupportedFilterError';

  constructor(field: string, condition: unknown) {
    super(
      `Unsupported filter on "${field}": ${JSON.stringify(condition)}. Give a text, number, boolean or null ` +
        'to test for equality, or an object with gt, gte, lt, lte, ne, in or contains.',
    );
  }
}

const COMPARISONS = new Map(Object.entries({ gt: '>', gte: '>=', lt: '<', lte: '<=', ne: '!=' }));
const NUMERIC_TEXT = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)\s*$/;

/** The name comes from a model, so the path is bound. A dotted name reaches a nested member. */
export const fieldValue = (name: string): SQL => sql`json_extract(${stagedRecords.fields}, ${`$.${name}`})`;

/** It binds one parameter, however long the list. */
export const isAmong = (value: SQLWrapper, list: readonly unknown[]): SQL =>
  sql`${value} IN (SELECT value FROM json_each(${JSON.stringify(list)}))`;

type Scalar = string | number | boolean;

const isScalar = (value: unknown): value is Scalar => ['string', 'number', 'boolean'].includes(typeof value);

/** SQLite reads JSON's true and false as 1 and 0. */
const bindable = (value: Scalar): string | number => (typeof value === 'boolean' ? Number(value) : value);

export function fieldConditions(where: RecordFilter = {}): SQL[] {
  return Object.entries(where).flatMap(([name, condition]) => {
    if (condition === undefined) return [];
    const field = fieldValue(name);
    const parts = isRecord(condition)
      ? Object.entries(condition)
          .filter(([, operand]) => operand !== undefined)
          .map(([operator, operand]) => operatorCondition(field, operator, operand))
      : [equality(field, condition)];
    if (parts.length > 0 && parts.every((part) => part !== undefined)) return parts;
    throw new UnsupportedFilterError(name, condition);
  });
}

function equality(field: SQL, value: unknown): SQL | undefined {
  if (value === null) return sql`${field} IS NULL`;
  return isScalar(value) ? sql`${field} = ${bindable(value)}` : undefined;
}

function operatorCondition(field: SQL, operator: string, operand: unknown): SQL | undefined {
  if (operator === 'in') return isAmong(field, [operand].flat());
  if (operator === 'ne' && operand === null) return sql`${field} IS NOT NULL`;
  if (!isScalar(operand)) return undefined;
  if (operator === 'contains') return sql`${field} GLOB ${containsPattern(String(operand))}`;

  const sign = COMPARISONS.get(operator);
  if (!sign) return undefined;
  const isNumber = typeof operand === 'number' || (operator !== 'ne' && NUMERIC_TEXT.test(String(operand)));
  if (!isNumber) return sql`${field} ${sql.raw(sign)} ${bindable(operand)}`;
  // A text equals its own cast only when all of it is a number: "85" is compared, "high" never matches.
  const number = sql`CAST(${field} AS NUMERIC)`;
  return sql`(${number} ${sql.raw(sign)} ${Number(operand)} AND ${number} = ${field})`;
}

/** As LIKE with its `%` and `_`, which itself knows the case of A to Z only. */
function containsPattern(text: string): string {
  const pattern = text.replace(/./gsu, (character) => {
    if (character === '%') return '*';
    if (character === '_') return '?';
    const cases = new Set([character, character.toLowerCase(), character.toUpperCase()]);
    const letters = [...cases].filter((letter) => letter.length === character.length).join('');
    return cases.size > 1 || '*?['.includes(character) ? `[${letters}]` : character;
  });
  return `*${pattern}*`;
}
