/*
 * Copies a value by walking down it, carrying along the objects that enclose the current one.
 * `copy` sorts by kind and gives errors and plain objects to two helpers, which call it again for
 * what they hold. `undefined` means "leave this out" throughout: records drop such a field, and
 * lists put `null` in its place.
 */
import { isTechnicalError } from './isTechnicalError.ts';
import { ownerMessage } from './ownerMessage.ts';

const MAX_DEPTH = 8;

/**
 * A copy that any message can carry: plain data and failures. Functions, sockets, requests and other
 * live objects are left out, and so are technical failures, cycles and whatever cannot be read.
 */
export function safeSerialize(value: unknown): unknown {
  return copy(value, []);
}

function copy(value: unknown, parents: object[]): unknown {
  if (typeof value === 'bigint') return String(value);
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value !== 'object' || value === null) {
    return typeof value === 'function' || typeof value === 'symbol' ? undefined : value;
  }
  // `parents` holds only the enclosing objects, so one object found in two sibling fields is
  // copied twice, while a cycle is cut. An object inside eight others has `parents.length` 8 and
  // is dropped.
  if (parents.length >= MAX_DEPTH || parents.includes(value)) return undefined;
  const inside = [...parents, value];
  try {
    if (value instanceof Date) return value.toISOString();
    // `null` keeps the positions: `[1, () => {}, 3]` becomes `[1, null, 3]`.
    if (Array.isArray(value)) return value.map((item) => copy(item, inside) ?? null);
    if (value instanceof Error) return copyError(value, inside);
    const prototype: unknown = Object.getPrototypeOf(value);
    return prototype === null || prototype === Object.prototype ? copyFields(value, inside) : undefined;
  } catch {
    // Reached when a getter throws, for example, or by an invalid date, whose `toISOString`
    // throws.
    return undefined;
  }
}

function copyError(err: Error, inside: object[]): unknown {
  if (isTechnicalError(err)) return undefined;
  const cause = copy(err.cause, inside);
  const { stack: _, ...fields } = copyFields(err, inside);
  // Name and message come after the copied fields, so fields of the same name cannot replace them.
  return { ...fields, name: err.name, message: ownerMessage(err), ...(cause === undefined ? {} : { cause }) };
}

function copyFields(value: object, inside: object[]): Record<string, unknown> {
  const fields = Object.entries(value)
    .map(([key, field]) => [key, copy(field, inside)] as const)
    .filter(([key, field]) => field !== undefined && key !== '__proto__');
  return Object.fromEntries(fields);
}
