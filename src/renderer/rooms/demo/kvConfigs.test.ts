/*
 * Checks the digest lines that the demo rooms make from their records. Each row of the table names
 * a config, the records passed to digestsOf and the exact lines expected, so both the grouping and
 * the wording are covered.
 */
import { expect, it } from 'vitest';
import type { DemoProgramId } from '#shared/rooms/index.ts';
import { digestsOf, KV_CONFIGS } from './kvConfigs.ts';

const record = (
  headline: string,
  payload: Record<string, unknown>,
  runId: string | null = 'run',
  day = 1,
) => ({
  id: headline,
  headline,
  payload,
  runId,
  createdAt: `2026-03-0${day}T12:00:00.000Z`,
});

// The last row has no run ids, so its records of days 1 and 3 form two groups of one, while the
// rows above share the run id 'run' and give one line each.
it.each<[DemoProgramId, ReturnType<typeof record>[], string[]]>([
  [
    'kv-shipments',
    [record('A', { health: 'on_track' }), record('B', {}), record('Harlow Foods', { health: 'held' })],
    ['Scanned 3 shipments — 2 exceptions on the wall. Start with "Harlow Foods".'],
  ],
  [
    'kv-messages',
    [record('A', {}), record('B', { priority: 'needs_reply' })],
    ['While you slept: 2 messages triaged, 1 needs a reply. Start with "A".'],
  ],
  [
    'kv-messages',
    [record('A', { priority: 'needs_reply' }, null), record('B', {}, null, 3)],
    ['Filed one: "A". It needs a reply.', 'Filed one: "B".'],
  ],
])('%s tells of each run and each day in one line', (programId, records, lines) => {
  expect(digestsOf(KV_CONFIGS[programId], records).map(({ line }) => line)).toEqual(lines);
});
