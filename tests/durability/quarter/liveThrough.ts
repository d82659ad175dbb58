/*
 * Plays a span of days against a `World` and has a `Ledger` judge each evening on which the lid
 * was open. Each such day mixes the given troubles with a customer's mail and a receipt, begins
 * them in order of time and lets the clock run between them. In the evening `look` gathers what an
 * outsider could see, and the ledger compares it with what was due. The world is ended even when a
 * day throws.
 */
import { Ledger, type Seen } from './Ledger.ts';
import type { Trouble } from './weather.ts';
import { World } from './World.ts';
import { JOBS, MAILBOXES, nameOf, WORKFLOWS, type SingleWork, type Work } from './works.ts';

/**
 * Hours of the local day with fractions: 6.5 becomes 23400 seconds after midnight, so 06:30.
 */
const LID_OPENS = 6.5;
const EVENING = 21.5;
const LID_CLOSES = 22.5;

interface Life {
  first: Date;
  days: number;
  troubles: readonly Trouble[];
  /** Days on which the lid stays closed, and nights in which it stays open. */
  away?: (day: number) => boolean;
  /**
   * Asked with the day before the night: `awake(3)` keeps the lid open between day 3 and day 4.
   */
  awake?: (day: number) => boolean;
  /** Runs Tavrin; without its window, unless another program is named. */
  program?: string;
  /** What else comes on a day. */
  also?: (day: number) => Trouble[];
  onEvening?: (day: number, counts: Ledger['counts'], faults: string[]) => void;
}

/** Has Tavrin and its owner live through some days, and judges each of them in the evening. */
export async function liveThrough({ first, days, troubles, away, awake, program, also, onEvening }: Life) {
  /** In local time, which skips or repeats an hour when the clocks change. */
  const timeOn = (day: number, hour: number) =>
    new Date(first.getFullYear(), first.getMonth(), first.getDate() + day, 0, 0, hour * 3600).getTime();
  const world = new World(timeOn(0, LID_OPENS), program);
  const ledger = new Ledger([...WORKFLOWS, ...JOBS], world.now);
  const singles: SingleWork[] = [];
  // Due at the very moment it comes up, and entered in both lists: the ledger judges it, and
  // `look` searches for it.
  const comeUp = (id: string, reads: SingleWork['reads']) => {
    const work = { id, at: world.now, ...(reads && { reads }) };
    singles.push(work);
    ledger.add(work);
  };
  const ordinary = (day: number): Trouble[] => [
    {
      day,
      hour: 10.5,
      what: 'a customer writes',
      begin() {
        // The full stop keeps the days apart when cards are searched for the name: `order 1.` is
        // not part of `order 12.`.
        const subject = nameOf({ id: `order ${day}.` });
        world.mail.shop.mailbox.receive({
          from: 'Ana <ana@mill.example>',
          subject,
          text: 'Could you make one?',
        });
        comeUp(`order ${day}.`, 'shop');
      },
    },
    {
      day,
      hour: 15,
      what: 'a receipt',
      async begin() {
        // Entered before the booking, so the receipt counts as due even if the booking goes wrong.
        comeUp(`receipt of $${amountOf(day)}`, 'books');
        await world.order('book', amountOf(day));
      },
    },
  ];
  // The words must match what `causeOf` cuts from a card's key: `held:budget::` gives `budget:`,
  // hence the colon with nothing after it.
  const hindrances = ({ reads }: Work) => [
    ...(world.isBudgetSpent ? ['budget:'] : []),
    ...(world.isVendorAway || world.isOffline ? ['model:anthropic'] : []),
    ...(reads && world.signedOut.has(reads) ? [`connection:${reads}`] : []),
  ];
  // Kept over all evenings, because the list of runs reaches back only 100 entries.
  const runs = new Map<string, FinishedRun>();
  const faults: string[] = [];
  const coming: Trouble[] = [];
  try {
    await world.begin(troubles.filter(({ isCrash }) => isCrash).length);
    for (let day = 0; day < days; day++) {
      coming.push(...troubles.filter((trouble) => trouble.day === day));
      // Nothing begins and nothing is judged on such a day. Its troubles stay in `coming`, and the
      // next evening's judgement covers the whole time since the last.
      if (away?.(day)) continue;
      // After a closed night the clock jumps. After an open one there is no jump, and the next
      // `pass` lives through the night hour by hour.
      if (day > 0 && !awake?.(day - 1)) await world.order('sleep', timeOn(day, LID_OPENS));
      const today = [...coming.splice(0), ...ordinary(day), ...(also?.(day) ?? [])];
      for (const { hour, begin, day: since } of today.toSorted(
        (one, other) => one.day - other.day || one.hour - other.hour,
      )) {
        // What has happened meanwhile is there when the lid opens.
        if (since === day) await world.pass(timeOn(day, hour));
        await begin(world);
      }
      await world.pass(timeOn(day, EVENING));
      // Before looking, so that no trap or doubled answer disturbs the look itself.
      world.calmDown();
      const found = ledger.judge(world.now, await look(world, singles, runs), hindrances);
      faults.push(...found);
      onEvening?.(day, ledger.counts, found);
      await world.pass(timeOn(day, LID_CLOSES));
    }
  } finally {
    await world.end();
  }
  return { faults, counts: ledger.counts };
}

/** No two receipts have the same. */
const amountOf = (day: number): number => 10 + day + 0.25;

interface FinishedRun {
  id: string;
  playbookName: string;
  endTime: string;
}

/** Looks into the mailboxes and the books, and at what the window would show. Of the runs it lists only the newest. */
async function look(
  world: World,
  singles: readonly SingleWork[],
  runs: Map<string, FinishedRun>,
): Promise<Seen> {
  const listed = await world.order('ask', 'runs.list', { limit: 100, status: 'completed' });
  // Keyed by id, so a run listed on several evenings counts once.
  for (const run of listed as FinishedRun[]) runs.set(run.id, run);
  const { cards } = (await world.order('ask', 'home.decisionStack', {})) as { cards: Seen['cards'] };
  const mails = MAILBOXES.flatMap((id) => world.mail[id].mailbox.sent);
  const inbox = await world.order('readInbox');
  const unbooked = await world.order('attendExpenses');
  const done = new Map<string, number[]>();
  for (const work of [...WORKFLOWS, ...JOBS]) {
    const name = nameOf(work);
    // Work that sends is judged by its mails, so a run that finished without sending does not
    // count as done.
    const times = work.sends
      ? mails.filter(({ subject }) => subject === name).map(({ at }) => at)
      : [...runs.values()]
          .filter(({ playbookName }) => playbookName === name)
          .map(({ endTime }) => Date.parse(endTime));
    // The ledger skips as many entries as it has judged before, so new ones must come at the end.
    done.set(
      work.id,
      times.toSorted((one, other) => one - other),
    );
  }
  // No time is taken from the books or the inbox, so the evening itself stands for it. A purchase
  // of 13.25 matches `receipt of $13.25`; the dollar sign keeps 3.25 from matching it too.
  for (const { id, reads } of singles) {
    const found =
      reads === 'books'
        ? world.books.books.Purchase.filter(({ TotalAmt }) => id.endsWith(`$${String(TotalAmt)}`))
        : inbox.filter((card) => card.includes(nameOf({ id })));
    done.set(
      id,
      found.map(() => world.now),
    );
  }
  // Receipts not yet booked count as cards, so the ledger takes them as told to the owner. Their
  // key does not begin with `held:`, so they never name a cause.
  const inRoom = unbooked.map(({ amount, state }) => ({
    decisionKey: `expense:${amount}`,
    title: nameOf({ id: `receipt of $${amount}` }),
    what: state,
  }));
  return { done, cards: [...cards, ...inRoom] };
}
