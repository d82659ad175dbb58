import type { Page } from 'puppeteer-core';

/** Runs in the page. Timers stand still while the clock does not move, and ring once however far it goes on. */
function install(first: number): void {
  const RealDate = Date;
  const { setTimeout: later, clearTimeout: never } = globalThis;
  const begun = performance.now();
  let offset = first - RealDate.now();
  interface Alarm {
    at: number;
    ms: number;
    repeats: boolean;
    ring: () => void;
    real: number;
  }
  const alarms = new Map<number, Alarm>();
  let skipped = 0;
  const clock = () => performance.now() - begun + skipped;
  let lastId = 1_000_000;
  const wind = (id: number, alarm: Alarm) => {
    alarm.real = later(() => ring(id), Math.max(alarm.at - clock(), 0)) as unknown as number;
  };
  const ring = (id: number) => {
    const alarm = alarms.get(id);
    if (!alarm) return;
    if (alarm.repeats) {
      alarm.at = clock() + alarm.ms;
      wind(id, alarm);
    } else alarms.delete(id);
    alarm.ring();
  };
  const set =
    (repeats: boolean) =>
    (callback: (...all: unknown[]) => void, ms = 0, ...args: unknown[]) => {
      const alarm = { at: clock() + (Number(ms) || 0), ms, repeats, ring: () => callback(...args), real: 0 };
      const id = ++lastId;
      alarms.set(id, alarm);
      wind(id, alarm);
      return id;
    };
  const clear = (id: number) => {
    never(alarms.get(id)?.real);
    if (!alarms.delete(id)) never(id);
  };
  class MovedDate extends RealDate {
    constructor(...args: unknown[]) {
      super(...((args.length === 0 ? [RealDate.now() + offset] : args) as [number]));
    }
    static override now = () => RealDate.now() + offset;
  }
  Object.assign(globalThis, {
    Date: new Proxy(MovedDate, { apply: () => new MovedDate().toString() }),
    setTimeout: set(false),
    setInterval: set(true),
    clearTimeout: clear,
    clearInterval: clear,
    /** Another time is shown, and timers have come nearer unless the computer has slept. */
    moveClock(now: number, isAwake: boolean) {
      const ahead = now - MovedDate.now();
      offset += ahead;
      if (!isAwake || ahead <= 0) return;
      skipped += ahead;
      for (const [id, alarm] of alarms.entries().toArray()) {
        never(alarm.real);
        if (alarm.at <= clock()) ring(id);
        else wind(id, alarm);
      }
    },
  });
}

/** The script that each new document begins with. */
const scripts = new WeakMap<Page, string>();

/** Every document that the page loads from now on begins with the clock as it is now. */
async function setForNewDocuments(page: Page): Promise<void> {
  const last = scripts.get(page);
  if (last) await page.removeScriptToEvaluateOnNewDocument(last);
  const { identifier } = await page.evaluateOnNewDocument(install, Date.now());
  scripts.set(page, identifier);
}

/** Gives the page the clock of this process. */
export async function startPageClock(page: Page): Promise<void> {
  await setForNewDocuments(page);
  await page.evaluate(install, Date.now());
}

/** The page's clock follows that of this process. Its timers come nearer only where the computer was awake. */
export async function movePageClock(page: Page, isAwake: boolean): Promise<void> {
  await setForNewDocuments(page);
  await page.evaluate(
    (now, awake) =>
      (globalThis as unknown as { moveClock(now: number, isAwake: boolean): void }).moveClock(now, awake),
    Date.now(),
    isAwake,
  );
}
