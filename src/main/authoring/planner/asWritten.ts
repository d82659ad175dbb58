/*
 * Copies a proposal without the fields that say nothing new, by walking it recursively and looking
 * up each field's dotted path in a description table and in the table of usual values. The input
 * itself is not changed.
 */
import { isRecord } from '#shared/isRecord.ts';
import {
  REQUIREMENTS_FIELD_DESCRIPTIONS,
  SEMANTIC_PLAN_FIELD_DESCRIPTIONS,
  type FieldDescriptions,
} from './fieldDescriptions.ts';

/** What validation fills in by itself. */
const USUAL = new Map<string, unknown>([
  ['entity.fieldShape.items.source', 'extracted'],
  ['entity.fieldShape.items.required', false],
  ['operations.items.onEmpty', 'continue'],
]);

/**
 * Covers null, undefined, [] and {}; the values 0, false and "" are kept.
 */
const isEmpty = (value: unknown): boolean =>
  value == null || (typeof value === 'object' && Object.keys(value).length === 0);

/**
 * An array adds "items" to the path instead of an index, so operations[2].onEmpty is looked up as
 * "operations.items.onEmpty".
 */
function told(value: unknown, path: string, table: FieldDescriptions): unknown {
  if (Array.isArray(value)) return value.map((item) => told(item, `${path}.items`, table));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, part]) => {
      const place = path ? `${path}.${key}` : key;
      // Only an explicit null hides a field; one that the table lacks is kept. Emptiness is tested
      // before the recursion, so an object whose fields all drop out remains as {}.
      if (table[place] === null || isEmpty(part) || USUAL.get(place) === part) return [];
      return [[key, told(part, place, table)]];
    }),
  );
}

/** A proposal as the planner itself would write it: without what is empty, usual or not its own. */
export const asWritten = ({
  requirements,
  semanticPlan,
}: {
  requirements: unknown;
  semanticPlan: unknown;
}) => ({
  requirements: told(requirements, '', REQUIREMENTS_FIELD_DESCRIPTIONS),
  semanticPlan: told(semanticPlan, '', SEMANTIC_PLAN_FIELD_DESCRIPTIONS),
});
