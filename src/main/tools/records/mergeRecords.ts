/*
 * Joins numbered source lists into one and, when a key field is named, drops repeats. Both
 * exported tools come from one factory and differ only in name, description and which of two equal
 * items survives. A call collects the lists in number order, flattens them, deduplicates if asked,
 * and takes its counts from the lengths before and after.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolInput } from '../registry/toolDefinition.ts';
import { textOrEmpty } from '../support/parseInput.ts';
import { countSchema } from './recordInputs.ts';

type Winner = 'first' | 'last';

/**
 * The input schema is loose, so the lists arrive as extra properties with unchecked values. Other
 * names, and values that are no array, are passed over in silence; a gap in the numbering does no
 * harm.
 */
function sourcesOf(input: ToolInput): unknown[][] {
  return Object.entries(input)
    .flatMap(([name, list]) => {
      const slot = /^source(\d+)$/.exec(name)?.[1];
      // The number is kept for a numeric sort: as text, source10 would come before source2.
      return slot !== undefined && Array.isArray(list) ? { slot: Number(slot), list: list as unknown[] } : [];
    })
    .toSorted((a, b) => a.slot - b.slot)
    .map(({ list }) => list);
}

/** Each key stays where it first stood; items without one follow. */
function deduplicate(items: readonly unknown[], field: string, winner: Winner): unknown[] {
  // A Map compares without conversion, so 1 and "1" are different keys. Setting a key again keeps
  // its place: with `last`, a1, b, a2 gives a2, b.
  const keyed = new Map<unknown, unknown>();
  const unkeyed: unknown[] = [];
  for (const item of items) {
    const key = isRecord(item) && Object.hasOwn(item, field) ? item[field] : undefined;
    // Items without a usable key are not compared with each other, so none of them is lost.
    if (key === undefined || key === null || key === '') unkeyed.push(item);
    else if (winner === 'last' || !keyed.has(key)) keyed.set(key, item);
  }
  return [...keyed.values(), ...unkeyed];
}

const collector = (name: 'merge_records' | 'merge_records_v2', winner: Winner, description: string) =>
  defineTool({
    name,
    description,
    input: z.looseObject({
      dedupBy: textOrEmpty.describe('The field that tells items apart, such as "url"'),
    }),
    outputSchema: z.object({
      results: z.array(z.unknown()),
      sourceCount: countSchema,
      totalCount: countSchema,
      dedupedCount: countSchema,
    }),
    mockResponse: {
      results: [
        { url: 'https://example.com/a', title: 'Sample A' },
        { url: 'https://example.com/b', title: 'Sample B' },
      ],
      sourceCount: 2,
      totalCount: 2,
      dedupedCount: 0,
    },
    sideEffects: 'none',
    reliability: 'idempotent_read',
    parallelSafe: true,
    preserveFullResult: true,
    outputClass: 'structural',
    riskLevel: 'low',
    complianceLevel: 'complete',
    userOnlyInputs: [],
    run({ dedupBy, ...input }) {
      const sources = sourcesOf(input);
      const all = sources.flat();
      // Without a field name nothing is dropped, and `dedupedCount` comes out as 0.
      const results = dedupBy ? deduplicate(all, dedupBy, winner) : all;
      const totalCount = all.length;
      return { results, sourceCount: sources.length, totalCount, dedupedCount: totalCount - results.length };
    },
  });

export const mergeRecords = collector(
  'merge_records',
  'last',
  'Join lists of records, given as source0, source1 and so on. With `dedupBy` the last of equal items stays.',
);

export const mergeRecordsV2 = collector(
  'merge_records_v2',
  'first',
  'Join lists of records, given as source0, source1 and so on. With `dedupBy` the first of equal items stays.',
);
