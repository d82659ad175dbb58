import { hash } from 'node:crypto';

/** Every column of an event but its own hash, in the order of the table. */
export const HASHED_COLUMNS = [
  'event_id',
  'seq',
  'workspace_id',
  'occurred_at',
  'recorded_at',
  'actor_type',
  'actor_id',
  'actor_display',
  'on_behalf_of_id',
  'action',
  'outcome',
  'reason',
  'object_type',
  'object_id',
  'object_name',
  'object_snapshot',
  'run_id',
  'session_id',
  'step_id',
  'trigger',
  'app_version',
  'details',
  'prev_hash',
] as const;

type HashedColumn = (typeof HASHED_COLUMNS)[number];

export type StoredValue = string | number | null | Uint8Array;

/** One event without its own hash. */
export type HashedRow = Record<HashedColumn, StoredValue>;

/** The values of a `HashedRow` in the order of `HASHED_COLUMNS`. */
export type HashedValues = readonly StoredValue[];

/** The names for use in SQL, where one of them is a word of the language. */
export const hashedColumnsInSql = HASHED_COLUMNS.map((column) => `"${column}"`).join(', ');

/** What stands in place of a previous hash in the first event of every chain. */
export const GENESIS_PREV_HASH: Uint8Array = Buffer.alloc(32);

export const toHex = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('hex');

/**
 * The SHA-256 over an event, in hexadecimal. The previous event's hash is among the values, which is
 * what links the chain. Changing this function would make every stored chain look forged.
 */
export function computeRowHash(values: HashedValues): string {
  const canonical = values.map((value) => (value instanceof Uint8Array ? toHex(value) : value));
  return hash('sha256', JSON.stringify(canonical), 'hex');
}
