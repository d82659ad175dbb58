import type { Cron } from 'croner';
import { getAppSetting, lastRestore, raiseDataNotice, setAppSetting, timestamp } from '#main/db/index.ts';
import { eventBus, holdOf, parseSchedule, prevFireAt } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { workOf } from '../holds/hookHolds.ts';
import { noteMissed } from '../holds/missedSchedules.ts';
import { activeHooksOfType, readHook, type HookRow } from '../hooks/hookRows.ts';

const log = createLogger('scheduler');

/** The clock is looked at this often at least, because it may be set or the computer may have slept. */
const LONGEST_SLEEP_MS = 30_000;
/** A firing that is noticed later than this was missed. */
const PUNCTUAL_MS = 60_000;

/** After a start the connections, which the work needs, take a moment to come back. */
const CATCH_UP_DELAY_MS = 60_000;

const STOPPED_AT_KEY = 'schedules_stopped_at';

interface Job {
  hookId: string;
  schedule: Cron;
  /** What the schedule was read from. */
  source: string;
  catchUpMissed: boolean;
  /** In milliseconds; Infinity for a schedule that is over. */
  next: number;
  /** The last time at which it fired. What was missed comes again when the clock that said so was wrong. */
  last?: number;
}

/** Publishes `schedule.triggered` whenever a schedule hook is due. */
export class HookScheduler {
  #jobs = new Map<string, Job>();
  #timer: NodeJS.Timeout | undefined;
  #startedAt: number | undefined;
  #lastLook = 0;

  /** Also makes up what was missed since the last stop, for the hooks that want it. */
  start(): () => void {
    const now = Date.now();
    this.#startedAt = now;
    this.#lastLook = now;
    const hooks = activeHooksOfType('schedule');
    this.#follow(hooks);
    // What was due before a safety copy took the database's place may have been done: the copy does not know.
    const known = [getAppSetting(STOPPED_AT_KEY), lastRestore()?.restoredAt];
    this.#tellOfRestore(hooks);
    for (const hook of hooks) {
      const job = this.#jobs.get(hook.id);
      // What is held makes up for it when its cause has gone.
      if (!job || holdOf(workOf(hook.id))) continue;
      const due = missedFiring(job.schedule, now, hook, known);
      if (due === undefined) continue;
      if (!job.catchUpMissed) {
        noteMissed(hook, due);
        continue;
      }
      log.info({ hookId: hook.id }, 'Making up a schedule that was missed');
      job.next = Math.min(job.next, now + CATCH_UP_DELAY_MS);
    }
    this.#wait();
    return () => this.#stop();
  }

  /** Follows the active schedule hooks as they stand now. */
  reload(): void {
    if (this.#startedAt === undefined) return;
    // A firing that is due this very moment must not get lost.
    this.#look();
    this.#follow(activeHooksOfType('schedule'));
    this.#wait();
  }

  #stop(): void {
    clearTimeout(this.#timer);
    this.#jobs.clear();
    const now = Date.now();
    // Before that, what was missed earlier may still have to be made up.
    if (now >= (this.#startedAt ?? now) + CATCH_UP_DELAY_MS) setAppSetting(STOPPED_AT_KEY, timestamp(now));
    this.#startedAt = undefined;
  }

  #follow(hooks: readonly HookRow[]): void {
    const now = Date.now();
    const jobs = hooks.flatMap((hook): Job[] => {
      const { id: hookId, config } = hook;
      const source = JSON.stringify([config.cron, config.timezone]);
      const catchUpMissed = config.catchUpMissed === true;
      const known = this.#jobs.get(hookId);
      if (known?.source === source) return [{ ...known, catchUpMissed }];
      const schedule = parseSchedule(config);
      if (schedule) return [{ hookId, schedule, source, catchUpMissed, next: firingAfter(schedule, now) }];
      log.warn({ hookId, cron: config.cron, timezone: config.timezone }, 'A schedule cannot be read');
      return [];
    });
    this.#jobs = new Map(jobs.map((job) => [job.hookId, job]));
  }

  #wait(): void {
    clearTimeout(this.#timer);
    const next = Math.min(...[...this.#jobs.values()].map((job) => job.next));
    const ms = Math.min(Math.max(next - Date.now(), 0), LONGEST_SLEEP_MS);
    this.#timer = setTimeout(() => {
      this.#look();
      this.#wait();
    }, ms);
    this.#timer.unref();
  }

  #look(): void {
    const now = Date.now();
    const wasSetBack = now < this.#lastLook;
    this.#lastLook = now;
    for (const job of this.#jobs.values()) {
      if (wasSetBack) job.next = firingAfter(job.schedule, now, job.last);
      if (job.next > now) continue;
      const due = prevFireAt(job.schedule, now) ?? job.next;
      job.next = firingAfter(job.schedule, now);
      if (job.catchUpMissed || now - due <= PUNCTUAL_MS) {
        job.last = due;
        this.#fire(job.hookId);
      } else {
        log.info({ hookId: job.hookId, due: timestamp(due) }, 'A schedule was missed');
        const hook = readHook(job.hookId);
        if (hook) noteMissed(hook, due);
      }
    }
  }

  #tellOfRestore(hooks: readonly HookRow[]): void {
    const { copiedAt, restoredAt } = lastRestore() ?? {};
    if (copiedAt === undefined || restoredAt === undefined) return;
    const due = hooks.filter(({ id }) => {
      const schedule = this.#jobs.get(id)?.schedule;
      return schedule && (prevFireAt(schedule, Date.parse(restoredAt)) ?? 0) > Date.parse(copiedAt);
    });
    const on = hooks.filter(({ id }) => this.#jobs.has(id));
    if (on.length === 0) return;
    const namesOf = (rows: readonly HookRow[]) =>
      rows.map(({ name }) => `“${name.replace(/^Auto: /, '')}”`).join(', ');
    const missing =
      due.length > 0
        ? ` Since then these were due: ${namesOf(due)}. What they did is missing in your data, and Tavrin does none of it again by itself. Look before you run them by hand.`
        : '';
    raiseDataNotice({
      id: `restored:${restoredAt}`,
      title:
        due.length > 0
          ? 'Some schedules may have run already'
          : 'Your schedules are those of the safety copy',
      text: `These start by themselves, as when the safety copy was made: ${namesOf(on)}. Turn off what you had turned off since.${missing}`,
    });
  }

  #fire(hookId: string): void {
    eventBus.emit({ type: 'schedule.triggered', hookId });
  }
}

export const hookScheduler = new HookScheduler();

/** The last firing, if nobody can have seen to it. */
function missedFiring(
  schedule: Cron,
  now: number,
  { lastTriggeredAt, createdAt }: HookRow,
  known: readonly (string | null | undefined)[],
): number | undefined {
  const due = prevFireAt(schedule, now);
  const seen = [...known, lastTriggeredAt, createdAt].map((at) => Date.parse(at ?? ''));
  // Times after now are from a clock that was wrong.
  return due !== undefined && due > Math.max(...seen.filter((at) => at <= now)) ? due : undefined;
}

/** `handled` is not fired a second time when the clock is set back before it. */
function firingAfter(schedule: Cron, now: number, handled?: number): number {
  const next = schedule.nextRun(new Date(now));
  if (!next) return Infinity;
  return next.getTime() === handled ? firingAfter(schedule, handled) : next.getTime();
}
