import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition, ToolInput } from '../registry/toolDefinition.ts';
import { countSchema } from './recordInputs.ts';

type Winner = 'first' | 'last';

function sourcesOf(input: ToolInput): unknown[][] {
  return Object.entries(input)
    .flatMap(([name, list]) => {
      const slot = /^source(\d+)$/.exec(name)?.[1];
      return slot !== undefined && Array.isArray(list) ? { slot: Number(slot), list: list as unknown[] } : [];
    })
    .toSorted((a, b) => a.slot - b.slot)
    .map(({ list }) => list);
}

/** Each key stays where it first stood; items without one follow. */
function deduplicate(items: readonly unknown[], field: string, winner: Winner): unknown[] {
  const keyed = new Map<unknown, unknown>();
  const unkeyed: unknown[] = [];
  for (const item of items) {
    const key = isRecord(item) && Object.hasOwn(item, field) ? item[field] : undefined;
    if (key === undefined || key === null || key === '') unkeyed.push(item);
    else if (winner === 'last' || !keyed.has(key)) keyed.set(key, item);
  }
  return [...keyed.values(), ...unkeyed];
}

const collector = (name: string, winner: Winner, description: string): ToolDefinition => ({
  name,
  description,
  inputSchema: {
    type: 'object',
    properties: {
      dedupBy: { type: 'string', description: 'The field to deduplicate by, such as "url" (optional)' },
    },
    additionalProperties: true,
  },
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
  sideEffectClass: 'read',
  reliability: 'idempotent_read',
  parallelSafe: true,
  preserveFullResult: true,
  outputClass: 'structural',
  riskLevel: 'low',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  async execute(input) {
    const { dedupBy } = input;
    const sources = sourcesOf(input);
    const all = sources.flat();
    const results = typeof dedupBy === 'string' && dedupBy ? deduplicate(all, dedupBy, winner) : all;
    const totalCount = all.length;
    return { results, sourceCount: sources.length, totalCount, dedupedCount: totalCount - results.length };
  },
});

export const mergeRecords = collector(
  'merge_records',
  'last',
  'Concatenate several upstream lists of records into one. Each search or fetch step is wired to a positional input (source0, source1, ...), and they are read in order. The optional `dedupBy` names the field to deduplicate by: the last write wins, and items without that key pass through unchanged.',
);

export const mergeRecordsV2 = collector(
  'merge_records_v2',
  'first',
  'A deterministic fan-in collector. Each search or fetch step is wired to a positional input (source0, source1, ...), and they are read in slot order. With `dedupBy` the first write wins, which makes weekly playbook runs reproducible; items without that key pass through unchanged.',
);
