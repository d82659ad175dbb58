import { Cron } from 'croner';
import { nameOf, type StandingWork, type Work } from './works.ts';

/** What an outsider sees at the end of a day. */
export interface Seen {
  /** When each piece of work was done, by what has arrived, be it a mail or a finished run. */
  done: ReadonlyMap<string, readonly number[]>;
  /** The cards of Home. */
  cards: readonly { decisionKey: string; title: string; what: string | null }[];
}

/** What stands in the way of a piece of work in the world itself, in the words of `causeOf`. */
export type Hindrances = (work: Work) => string[];

interface Due {
  at: number;
  state: 'owed' | 'told' | 'done';
}

/** How long a piece of work may take to begin, with its retries after short trouble. */
const PATIENCE_MS = 60 * 60_000;

/**
 * Judges each day by one law: what was due was done once, or is held for a cause that still stands, or has been told to
 * the owner; nothing else. What is made up for settles all that was due until then.
 */
export class Ledger {
  readonly #works: Work[];
  readonly #dues = new Map<string, Due[]>();
  readonly #judged = new Map<string, number>();
  #until: number;
  readonly counts = { due: 0, done: 0, held: 0, told: 0, twice: 0, lost: 0 };

  constructor(works: readonly Work[], since: number) {
    this.#works = [...works];
    this.#until = since;
  }

  /** It has just come up. */
  add(work: Work): void {
    this.#works.push(work);
  }

  judge(now: number, { done, cards }: Seen, hindrances: Hindrances): string[] {
    const faults: string[] = [];
    const standing = new Set(this.#works.flatMap(hindrances));
    for (const { decisionKey, title } of cards) {
      const cause = causeOf(decisionKey);
      if (cause !== undefined && !standing.has(cause)) faults.push(`“${title}” holds work for nothing`);
    }
    for (const work of this.#works) {
      const dues = this.#dues.get(work.id) ?? [];
      this.#dues.set(work.id, dues);
      const found =
        'at' in work
          ? [work.at].filter((at) => at > this.#until && at <= now)
          : firings(work, this.#until, now);
      dues.push(...found.map((at): Due => ({ at, state: 'owed' })));
      this.counts.due += found.length;

      const deeds = done.get(work.id) ?? [];
      for (const at of deeds.slice(this.#judged.get(work.id) ?? 0)) {
        const settled = dues.filter((due) => due.state !== 'done' && due.at <= at);
        if (settled.length === 0) {
          faults.push(`${nameOf(work)} was done twice, the second time at ${clock(at)}`);
          this.counts.twice++;
        }
        for (const due of settled) due.state = 'done';
      }
      this.#judged.set(work.id, deeds.length);

      const owed = dues.filter((due) => due.state === 'owed' && due.at < now - PATIENCE_MS);
      if (owed.length === 0) continue;
      const isHeld = hindrances(work).some((cause) =>
        cards.some((card) => causeOf(card.decisionKey) === cause),
      );
      if (isHeld) {
        this.counts.held += owed.length;
        continue;
      }
      const isTold = cards.some(({ title, what }) => `${title} ${what}`.includes(nameOf(work)));
      for (const due of owed) {
        due.state = 'told';
        if (isTold) continue;
        faults.push(`${nameOf(work)}, due at ${clock(due.at)}, was lost without a word`);
        this.counts.lost++;
      }
    }
    this.#until = now;
    const all = [...this.#dues.values()].flat();
    this.counts.done = all.filter(({ state }) => state === 'done').length;
    this.counts.told = all.filter(({ state }) => state === 'told').length - this.counts.lost;
    return faults;
  }
}

/** What a card of Home says that work waits for, such as `connection:shop`. */
const causeOf = (decisionKey: string): string | undefined => /^held:(\w+:[^:]*):/.exec(decisionKey)?.[1];

const clock = (at: number): string =>
  new Date(at).toLocaleString('en', { dateStyle: 'medium', timeStyle: 'short' });

/** After `since` and until `now`. */
function firings({ cron, timezone }: StandingWork, since: number, now: number): number[] {
  const schedule = new Cron(cron, { paused: true, ...(timezone && { timezone }) });
  const found: number[] = [];
  for (let at = schedule.nextRun(new Date(since)); at && +at <= now; at = schedule.nextRun(at))
    found.push(+at);
  return found;
}
