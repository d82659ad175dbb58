/*
 * Mends the slips in what a model sends as requirements, plan or single operation, before
 * validation sees it. Each step unwraps JSON text where needed, swaps known aliases for their
 * canonical words and copies what it changes, so the given records stay untouched. Most of the
 * functions answer with the value and a list of the repairs, which the caller can log. What no
 * rule covers is passed on unchanged and gets its verdict from the schema.
 */
import { coerceToolArgs } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { getSemanticOperationJsonSchema, PLANNED_OPERATION_TYPES } from './proposalSchemas.ts';

/** What a model sent, with the slips mended that have only one meaning. The rest is left for validation. */
export interface Repaired {
  value: unknown;
  /**
   * Empty when no slip was found.
   */
  applied: { path: string; from: string; to: string }[];
}

/**
 * Turns the table round for lookup by alias: `{ search_records: ['search'] }` becomes a map from
 * `search` to `search_records`. The key type is `unknown`, so a value can be looked up without
 * testing first that it is text.
 */
const aliasesOf = (table: Record<string, string[]>): ReadonlyMap<unknown, string> =>
  new Map(
    Object.entries(table).flatMap(([canonical, aliases]) => aliases.map((alias) => [alias, canonical])),
  );

const CADENCE_KIND_ALIASES = aliasesOf({ schedule: ['scheduled', 'cron', 'recurring'] });

const OPERATION_TYPE_ALIASES = aliasesOf({
  search_records: ['search'],
  filter_unseen: ['classify'],
  write_artifact: ['create'],
  send_message: ['send'],
  create_todo: ['create_todos', 'add_todo', 'todo', 'create_task'],
  fetch_records: ['fetch'],
  normalize_records: ['transform'],
  rank_records: ['filter', 'filter_records', 'select_records'],
});

const INPUT_TYPE_ALIASES = aliasesOf({
  text: ['textarea', 'longtext', 'long_text', 'multiline', 'string', 'str', 'email', 'url', 'tel', 'phone'],
  number: ['int', 'integer', 'float', 'double', 'decimal'],
  boolean: ['bool', 'checkbox', 'toggle'],
  select: ['dropdown', 'enum', 'choice', 'radio'],
  date: ['datetime', 'date_time', 'timestamp', 'time'],
});

const CADENCE_KIND_ALLOWED = ['manual', 'schedule', 'skipped'];

/** Models often send a nested record as its JSON text. */
export function unwrapRoot(value: unknown): Repaired {
  // Only text that begins with a brace is tried. Other text is no record, and validation reports
  // it.
  if (typeof value !== 'string' || !value.trim().startsWith('{')) return { value, applied: [] };
  try {
    return {
      value: JSON.parse(value),
      applied: [{ path: '(root)', from: 'JSON string', to: 'parsed object' }],
    };
  } catch {
    // Broken JSON is handed on as the text it was, with no repair listed.
    return { value, applied: [] };
  }
}

function withCanonicalTypes(
  list: unknown[],
  name: string,
  canonicalOf: (type: string) => string | undefined,
  applied: Repaired['applied'],
): unknown[] {
  // Entries without a known alias stay in their places, so the indexes in later issues still fit
  // what the model sent. Repairs are pushed into the list of the caller.
  return list.map((entry, index) => {
    if (!isRecord(entry) || typeof entry.type !== 'string') return entry;
    const type = canonicalOf(entry.type);
    if (!type) return entry;
    applied.push({ path: `${name}[${index}].type`, from: entry.type, to: type });
    return { ...entry, type };
  });
}

export function normalizeRequirements(given: unknown): Repaired {
  const { value, applied } = unwrapRoot(given);
  if (!isRecord(value)) return { value, applied };
  const { cadence, entity, inputs } = value;
  const repaired = { ...value };
  const kind = isRecord(cadence) && CADENCE_KIND_ALIASES.get(cadence.kind);
  if (kind) {
    repaired.cadence = { ...cadence, kind };
    applied.push({ path: 'cadence.kind', from: String(cadence.kind), to: kind });
  }
  // A label stands in for a missing type and is then removed: `{ label: 'invoice' }` becomes `{
  // type: 'invoice' }`. When a type is given as text, both stay as they are.
  if (isRecord(entity) && typeof entity.label === 'string' && typeof entity.type !== 'string') {
    const { label, ...rest } = entity;
    repaired.entity = { ...rest, type: label };
    applied.push({ path: 'entity.label', from: label, to: `entity.type=${label}` });
  }
  if (Array.isArray(inputs)) {
    // Input types are matched without regard to case, so `Integer` becomes `number`.
    const canonicalOf = (type: string) => INPUT_TYPE_ALIASES.get(type.toLowerCase());
    repaired.inputs = withCanonicalTypes(inputs, 'inputs', canonicalOf, applied);
  }
  return { value: repaired, applied };
}

export function normalizeSemanticPlan(given: unknown): Repaired {
  const { value, applied } = unwrapRoot(given);
  if (!isRecord(value) || !Array.isArray(value.operations)) return { value, applied };
  // Matched exactly, unlike the input types: `Search` is left for validation to judge.
  const canonicalOf = (type: string) => OPERATION_TYPE_ALIASES.get(type);
  const operations = withCanonicalTypes(value.operations, 'operations', canonicalOf, applied);
  return { value: { ...value, operations }, applied };
}

/** One operation by itself, or a part of one, as those of a whole plan are read. */
export function normalizeOperation(given: unknown): unknown {
  // Coerced against the schema first, then wrapped in a plan of one operation so that the same
  // aliases apply. A part without a `type` passes through the alias step unchanged.
  const { value } = coerceToolArgs(unwrapRoot(given).value, getSemanticOperationJsonSchema());
  const { value: plan } = normalizeSemanticPlan({ operations: [value] });
  return isRecord(plan) && Array.isArray(plan.operations) ? plan.operations[0] : value;
}

/**
 * Takes the zone of the system this process runs on for that of the owner, and gives undefined
 * when it cannot be told.
 */
export function ownerTimezone(): string | undefined {
  try {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    return timeZone && timeZone !== 'Etc/Unknown' ? timeZone : undefined;
  } catch {
    return undefined;
  }
}

export function fillCadenceTimezone(value: unknown, ownerZone: string | undefined): Repaired {
  const untouched = { value, applied: [] };
  if (!ownerZone || !isRecord(value) || !isRecord(value.cadence)) return untouched;
  const { kind, timezone } = value.cadence;
  // Null, undefined and blank text count as missing. A value of another type is no gap and is left
  // for validation.
  const isMissing = timezone == null || (typeof timezone === 'string' && !timezone.trim());
  if (kind !== 'schedule' || !isMissing) return untouched;
  return {
    value: { ...value, cadence: { ...value.cadence, timezone: ownerZone } },
    applied: [{ path: 'cadence.timezone', from: '(missing)', to: ownerZone }],
  };
}

export function appendAllowList(path: string, message: string): string {
  const allowing = (values: readonly string[]) => `${message} (allowed: ${values.join(' | ')})`;
  if (path === 'cadence.kind') return allowing(CADENCE_KIND_ALLOWED);
  // Matches `operations.2.type`, `operations[2].type` and `operations.type`, but not
  // `operations.2.id`, whose message stays as it is.
  return /^operations(\.\d+|\[\d+\])?\.type$/.test(path)
    ? allowing(PLANNED_OPERATION_TYPES.options)
    : message;
}
