/*
 * Plays a quarter through liveThrough and turns its counts into figures. Those with a limit of 0
 * must not occur at all, while the numbers of work due, done, held and told carry no limit and
 * only inform.
 */
import { random, SEED } from '#tests/durability/processes.ts';
import { liveThrough } from '#tests/durability/quarter/liveThrough.ts';
import { threeMonths } from '#tests/durability/quarter/weather.ts';
import type { Figure } from './measuring.ts';

/** An owner's quarter with its troubles, and what has become of all that was due. `TAVRIN_DURABILITY_SEED` varies the weather. */
export async function run(): Promise<Figure[]> {
  // Set before the first local date is built below, since that date depends on the time zone.
  process.env.TZ = 'America/New_York';
  const begun = performance.now();
  const { faults, counts } = await liveThrough({
    ...threeMonths(random),
    // The clocks go back in November.
    first: new Date(2026, 8, 14),
    // Seven days, from 60 to 66.
    away: (day) => day >= 60 && day < 67,
    awake: (day) => day % 7 === 5,
    onEvening: (day, now, found) => console.log(`Day ${day}`, JSON.stringify(now), ...found),
  });
  const pieces = (name: string, value: number, limit?: number): Figure => ({
    name,
    value,
    unit: 'pieces',
    limit,
  });
  return [
    pieces(`work due in a quarter (seed ${SEED})`, counts.due),
    pieces('done', counts.done),
    pieces('held for a while', counts.held),
    pieces('told to the owner instead', counts.told),
    pieces('done twice', counts.twice, 0),
    pieces('lost', counts.lost, 0),
    pieces('other faults', faults.length - counts.twice - counts.lost, 0),
    { name: 'the whole quarter', value: (performance.now() - begun) / 1000, unit: 's', limit: 3600 },
  ];
}
