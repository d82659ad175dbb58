import type { World } from './World.ts';
import type { MailboxName } from './works.ts';

/** Something that befalls the owner's computer or a service, at a time of the owner's clock, as in 7.25 for a quarter past seven. */
export interface Trouble {
  day: number;
  hour: number;
  what: string;
  /** Tavrin ends by it and starts again. */
  isCrash?: true;
  begin: (world: World) => unknown;
}

type Kind = (day: number) => Trouble[];

const MINUTES = 1 / 60;

/** The sign-in ends in the morning, and the owner renews it the next day at noon. */
const signInEnds =
  (account: MailboxName): Kind =>
  (day) => [
    { day, hour: 6.6, what: `the sign-in to the ${account} ends`, begin: (world) => world.signOut(account) },
    { day: day + 1, hour: 12.2, what: `${account}: signs in`, begin: (world) => world.signIn(account) },
  ];

const vendorIsAway =
  (days: number, hours: number): Kind =>
  (day) => [
    { day, hour: 6.95, what: 'no model answers', begin: (world) => void (world.isVendorAway = true) },
    {
      day: day + days,
      hour: 6.95 + hours,
      what: 'models answer',
      begin: (world) => void (world.isVendorAway = false),
    },
  ];

/** For an afternoon nothing outside this computer can be reached. */
const networkIsAway: Kind = (day) => [
  { day, hour: 13, what: 'no network', begin: (world) => void (world.isOffline = true) },
  { day, hour: 17, what: 'the network is back', begin: (world) => void (world.isOffline = false) },
];

const budgetIsSpent: Kind = (day) => [
  { day, hour: 6.8, what: 'the budget is spent', begin: (world) => world.setBudget(0.01) },
  { day: day + 1, hour: 13, what: 'the owner raises the budget', begin: (world) => world.setBudget(10_000) },
];

/** The service has done what it was asked, and Tavrin is gone before it hears of it. */
const killedWhileSending =
  (hour: number, how: Parameters<World['crash']>[0] = {}): Kind =>
  (day) => [
    {
      day,
      hour: hour - MINUTES,
      what: how.isPowerCut ? 'a power cut' : 'a kill',
      isCrash: true,
      begin(world) {
        const struck = Object.values(world.mail).map((gmail) => gmail.fail('send', 'hang-after').struck);
        world.trap(Promise.race(struck), async () => {
          for (const gmail of Object.values(world.mail)) gmail.heal();
          await world.crash(how);
        });
      },
    },
  ];

const killedWhileReading: Kind = (day) => [
  {
    day,
    hour: 7 - MINUTES,
    what: 'a kill while it reads',
    isCrash: true,
    begin(world) {
      const { struck } = world.mail.shop.fail('list', 'hang');
      world.trap(struck, async () => {
        world.mail.shop.heal();
        await world.crash();
      });
    },
  },
];

const diskIsFull: Kind = (day) => [
  { day, hour: 7.9, what: 'the disk is full', begin: (world) => world.order('fillDisk', true) },
  { day, hour: 9.5, what: 'there is room again', begin: (world) => world.order('fillDisk', false) },
];

/** A mail leaves, and the answer that says so gets lost; another does not leave. */
const mailAnswersHalf: Kind = (day) => [
  {
    day,
    hour: 7.5,
    what: 'the mail service answers half',
    begin(world) {
      world.mail.shop.fail('send', 'drop-after');
      world.mail.office.fail('send', 'drop');
    },
  },
];

/** Calls are never answered until they are given up. */
const mailAnswersLate: Kind = (day) => [
  {
    day,
    hour: 7.5,
    what: 'the mail service answers too late',
    begin(world) {
      const { struck } = world.mail.shop.fail('send', 'hang-after');
      world.trap(struck, () => world.order('giveUpWaiting'));
    },
  },
];

const everythingAnswersTwice: Kind = (day) => [
  { day, hour: 7.7, what: 'answers come twice', begin: (world) => void (world.isStuttering = true) },
];

const booksEnd: Kind = (day) => [
  { day, hour: 6.7, what: 'the sign-in to the books ends', begin: (world) => world.expireBooks() },
  { day: day + 1, hour: 12.3, what: 'books: signs in', begin: (world) => world.signInToBooks() },
];

const booksAnswerHalf: Kind = (day) => [
  {
    day,
    hour: 7.6,
    what: 'the books save and do not say so',
    begin: (world) => void world.books.troubleNextPurchase('saveThenDrop'),
  },
];

/** The lid is closed for some hours. */
const nap =
  (from: number, until: number): Kind =>
  (day) => [
    {
      day,
      hour: from,
      what: 'a nap',
      begin: (world) => world.order('sleep', world.now + (until - from) * 3_600_000),
    },
  ];

const KINDS = {
  shop: signInEnds('shop'),
  office: signInEnds('office'),
  books: booksEnd,
  minutes: vendorIsAway(0, 3 * MINUTES),
  days: vendorIsAway(1, 5),
  offline: networkIsAway,
  budget: budgetIsSpent,
  kill: killedWhileSending(8),
  reading: killedWhileReading,
  powerCut: killedWhileSending(18, { isPowerCut: true }),
  disk: diskIsFull,
  half: mailAnswersHalf,
  late: mailAnswersLate,
  twice: everythingAnswersTwice,
  booksHalf: booksAnswerHalf,
  siesta: nap(13.2, 14.9),
  errand: nap(15.3, 17.8),
  supper: nap(18.3, 21.4),
} satisfies Record<string, Kind>;

/** What begins on that day. */
export const on = (day: number, ...kinds: (keyof typeof KINDS)[]): Trouble[] =>
  kinds.flatMap((kind) => KINDS[kind](day));

const SMALL = ['minutes', 'kill', 'reading', 'powerCut', 'disk', 'half', 'late', 'siesta'] as const;

/** Three months: what comes by the calendar, and every other day something else. */
export function threeMonths(random: () => number): { days: number; troubles: Trouble[] } {
  const days = 90;
  const troubles = Array.from({ length: days }, (_, day) => [
    ...(day % 7 === 2 ? on(day, 'shop') : []),
    ...(day % 7 === 4 ? on(day, 'office') : []),
    ...(day % 30 === 10 ? on(day, 'books') : []),
    ...(day % 30 === 20 ? on(day, 'days') : []),
    ...(day % 30 === 26 ? on(day, 'budget') : []),
    ...(day % 5 === 3 ? on(day, 'booksHalf') : []),
    ...(day % 9 === 6 ? on(day, 'twice') : []),
    ...(random() < 0.5 ? on(day, SMALL[Math.floor(random() * SMALL.length)] ?? 'minutes') : []),
  ]);
  return { days, troubles: troubles.flat() };
}
