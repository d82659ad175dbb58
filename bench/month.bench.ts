import { liveThrough } from '#tests/durability/quarter/liveThrough.ts';
import { on, type Trouble } from '#tests/durability/quarter/weather.ts';
import type { World } from '#tests/durability/quarter/World.ts';
import { fillSampleCalendar } from '#tests/support/standIns/offline/calendar.ts';
import { median, type Figure } from './measuring.ts';
import type { Size, windowOrders } from './month/windowProcess.ts';
import type { Visit } from './month/visits.ts';

/** Four weeks and two days, of which `TAVRIN_BENCH_DAYS` may take fewer. */
const DAYS = Number(process.env.TAVRIN_BENCH_DAYS ?? 30);
const HOUR_MS = 3_600_000;
/** In the middle of a minute: what is counted in whole ones stays the same while he compares. */
const [MORNING, EVENING] = [8 + 48.5 / 60, 17 + 30.5 / 60];

const TROUBLES = [
  ...on(1, 'offline'),
  ...on(2, 'shop'),
  ...on(8, 'minutes'),
  ...on(9, 'booksHalf'),
  ...on(14, 'office'),
  ...on(15, 'late'),
  ...on(21, 'books'),
  ...on(22, 'offline'),
  ...on(23, 'half'),
];

type WindowOrders = typeof windowOrders;

const order = <Name extends keyof WindowOrders>(
  world: World,
  name: Name,
  ...args: Parameters<WindowOrders[Name]>
): ReturnType<WindowOrders[Name]> =>
  (world as unknown as { order: (...all: unknown[]) => ReturnType<WindowOrders[Name]> }).order(name, ...args);

async function fillServices(world: World): Promise<void> {
  for (const mail of await order(world, 'unreadMails'))
    world.mail.shop.mailbox.receive({ ...mail, text: 'Does Friday suit you?' });
  for (const gmail of Object.values(world.mail)) fillSampleCalendar(gmail);
}

/** The lid is closed at weekends, and on most days while the owner is out. */
const isWeekend = (day: number) => day % 7 > 4;
const staysAwake = (day: number) => day % 7 === 1;

/**
 * A month with the window open all the time, after a year of work. Its owner comes each morning and each evening, looks
 * at every screen and settles what waits.
 */
export async function run(): Promise<Figure[]> {
  process.env.TZ = 'America/New_York';
  // As its owner has it: the log must not grow without end.
  process.env.LOG_LEVEL = 'info';
  const [today, found] = [new Date(), [] as string[]];
  const [sizes, mornings]: [Size[], Visit['times'][]] = [[], []];
  const visit = (day: number, hour: number, time: 'morning' | 'evening'): Trouble => ({
    day,
    hour,
    what: `the owner comes in the ${time}`,
    async begin(world) {
      const { faults, times } = await order(world, 'visit', time);
      found.push(...faults.map((fault) => `${time}: ${fault}`));
      if (time === 'morning') mornings.push(times);
      else sizes.push(await order(world, 'measure'));
    },
  });
  const nap = (day: number): Trouble => ({
    day,
    hour: 9.6,
    what: 'the lid is closed until the evening',
    begin: (world) => world.order('sleep', world.now + 7.2 * HOUR_MS),
  });
  let wrong = 0;
  const { faults, counts } = await liveThrough({
    // From a Monday on.
    first: new Date(today.getFullYear(), today.getMonth(), today.getDate() - ((today.getDay() + 6) % 7)),
    days: DAYS,
    troubles: TROUBLES,
    program: new URL('month/windowProcess.ts', import.meta.url).href,
    away: isWeekend,
    also: (day) => [
      ...(day === 0 ? [{ day, hour: 6.5, what: 'a year of mail', begin: fillServices }] : []),
      visit(day, MORNING, 'morning'),
      ...(staysAwake(day) ? [] : [nap(day)]),
      visit(day, EVENING, 'evening'),
    ],
    onEvening(day, now, lost) {
      wrong += found.length;
      console.log(
        `Day ${day}`,
        JSON.stringify(now),
        JSON.stringify(sizes.at(-1)),
        JSON.stringify(mornings.at(-1)),
      );
      for (const fault of [...lost, ...found.splice(0)]) console.log(`  ${fault}`);
    },
  });
  return [
    { name: 'work due in a month', value: counts.due, unit: 'pieces' },
    { name: 'done twice, lost or held for nothing', value: faults.length, unit: 'pieces', limit: 0 },
    { name: 'shown otherwise than it is stored', value: wrong, unit: 'pieces', limit: 0 },
    ...growthOf(sizes),
    ...screensOf(mornings),
  ];
}

/** What is held at the end against the first days; whatever grew each day would be far above. */
function growthOf(sizes: readonly Size[]): Figure[] {
  const limits = { page: 1.5, process: 1.3, nodes: 2, listeners: 2, handles: 2 };
  const growth = Object.entries(limits).map(([name, limit]): Figure => {
    const values = sizes.map((size) => size[name as keyof typeof limits]);
    return { name: `growth: ${name}`, value: latest(values) / earliest(values), unit: 'times', limit };
  });
  return [...growth, { name: 'the log', value: sizes.at(-1)?.log ?? NaN, unit: 'MB', limit: 50 }];
}

/** What the window and the main process compute for each screen. */
function screensOf(mornings: readonly Visit['times'][]): Figure[] {
  const names = Object.keys(mornings[0] ?? {});
  const of = (name: string) => mornings.flatMap((times) => times[name] ?? []);
  const all = mornings.map((times) => Object.values(times).reduce((sum, time) => sum + time, 0));
  return [
    ...names.flatMap((name): Figure[] => [
      { name: `${name}, in the first days`, value: earliest(of(name)), unit: 'ms' },
      { name: `${name}, in the last days`, value: latest(of(name)), unit: 'ms' },
    ]),
    { name: 'growth: all screens', value: latest(all) / earliest(all), unit: 'times', limit: 1.5 },
  ];
}

const earliest = (values: readonly number[]): number => median(values.slice(0, 3));
const latest = (values: readonly number[]): number => median(values.slice(-3));
