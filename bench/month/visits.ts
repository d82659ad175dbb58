import { setTimeout as sleep } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import type { CDPSession, Page } from 'puppeteer-core';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { waitingCount } from '#main/home/index.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import { openScreen, SCREENS } from '../screens.ts';

/** Workflows that go on only with the owner's word, and the button with which he gives it. */
export const ASKING = [
  {
    id: 'lettering',
    name: 'Choose the lettering',
    instructions: 'Question',
    button: 'Painted steel',
    ends: 'completed',
  },
  {
    id: 'discounts',
    name: 'Write down our discounts',
    instructions: undefined,
    button: 'Approve',
    ends: 'completed',
  },
  {
    id: 'refunds',
    name: 'Write down our refunds',
    instructions: undefined,
    button: 'Reject',
    ends: 'failed',
  },
] as const;

/** What these show is another thing each day. */
const CHANGING = new Map([
  ['Documents', 'Flour orders'],
  ['Jobs', 'Last run'],
  ['a run', 'All runs'],
  // Of what is remembered, the latest: in the end, his own questions.
  ['Memory', 'supplier'],
]);

const LIST = '[data-tour=briefings]';
const PATIENCE_MS = 20_000;

export interface Visit {
  faults: string[];
  /** Milliseconds that the page and the main process have computed until each screen could be used. */
  times: Record<string, number>;
}

/** One who looks into the window and settles what waits there, and notes whatever is not as it is stored. */
export class Visitor {
  readonly #page: Page;
  #client: CDPSession | undefined;
  #faults: string[] = [];
  #visits = 0;

  constructor(page: Page) {
    this.#page = page;
  }

  async morning(): Promise<Visit> {
    await this.#compareWithFresh();
    await this.#go('/');
    await this.#checkHome();
    await this.#runMissed();
    await this.#settleWaiting();
    await this.#ask();
    const times: Visit['times'] = {};
    for (const [name, clicked, shown] of SCREENS) {
      // The first job is one that needs the owner, and may never have run.
      if (name === 'a run' && !(await this.#page.$$eval(clicked, ({ length }) => length))) continue;
      const before = await this.#computed();
      await openScreen(this.#page, clicked, CHANGING.get(name) ?? shown).catch(
        (error: Error) => void this.#faults.push(error.message),
      );
      times[name] = (await this.#computed()) - before;
      await sleep(300);
    }
    return this.#leave(times);
  }

  async evening(): Promise<Visit> {
    await this.#compareWithFresh();
    await this.#go('/');
    await this.#checkHome();
    await this.#runMissed();
    for (const { id } of ASKING)
      await callFromPage(this.#page, 'mutation', 'runs.start', { playbookId: id, workspaceId: 'default' });
    return this.#leave({});
  }

  /** Milliseconds, whatever else the machine does. */
  async #computed(): Promise<number> {
    this.#client ??= await this.#page.createCDPSession();
    await this.#client.send('Performance.enable', { timeDomain: 'threadTicks' });
    const { metrics } = await this.#client.send('Performance.getMetrics');
    const { user, system } = process.threadCpuUsage();
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000 + (user + system) / 1000;
  }

  /** Each time on another screen, which stays open until the next visit. */
  async #leave(times: Visit['times']): Promise<Visit> {
    const links = await this.#page.$$eval('nav a[href]', (all) =>
      all.map((a) => a.getAttribute('href') ?? ''),
    );
    await this.#go(links[(this.#visits++ * 3) % links.length] ?? '/');
    await this.#settled();
    return { faults: this.#faults.splice(0), times };
  }

  /** What a screen shows that was left open is what it shows to one who has just opened it. */
  async #compareWithFresh(): Promise<void> {
    const left = await this.#settled();
    const href = await this.#page.evaluate(() => location.pathname + location.search);
    await this.#go(href === '/' ? '/skills' : '/');
    await this.#settled();
    await this.#go(href);
    const shown = await this.#settled();
    const stale = left.filter((line) => !shown.includes(line));
    const missing = shown.filter((line) => !left.includes(line));
    if (stale.length + missing.length > 0)
      this.#faults.push(`${href} was left open and says “${stale.join(' / ')}” for “${missing.join(' / ')}”`);
  }

  /** The lines of the page once they stay the same for a while. How long ago and how long never do. */
  async #settled(): Promise<string[]> {
    let last = '';
    let since = performance.now();
    const begun = since;
    while (performance.now() - since < 1500 && performance.now() - begun < PATIENCE_MS) {
      await sleep(100);
      const now = (await this.#text('nav, main')).replace(/\b\d+[sm] ago|just now|\b\d+h \d+m\b/g, '…');
      if (now !== last) since = performance.now();
      last = now;
    }
    return last.split('\n').flatMap((line) => line.trim() || []);
  }

  #go(href: string): Promise<void> {
    return this.#page.evaluate((to) => {
      document.querySelector<HTMLElement>(`nav a[href="${to}"]`)?.click();
    }, href);
  }

  async #see(what: string, isSo: () => Promise<boolean>): Promise<boolean> {
    for (const begun = performance.now(); performance.now() - begun < PATIENCE_MS; await sleep(100))
      if (await isSo()) return true;
    this.#faults.push(what);
    return false;
  }

  #text = (where: string): Promise<string> =>
    this.#page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));

  async #checkHome(): Promise<void> {
    const today = new Date().toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric' });
    await this.#see(`Home does not say ${today}`, async () => (await this.#text('body')).includes(today));
    await this.#see('The rail does not count what waits', async () => {
      const shown = /^Home\n?(\d*)/m.exec(await this.#text('nav'))?.[1];
      return Number(shown || 0) === waitingCount('default');
    });
  }

  /** By keyboard: a toast may lie over the button. */
  async #press(label: string, ofCard: string): Promise<boolean> {
    const isFound = await this.#see(`“${ofCard}” has no “${label}”`, () =>
      this.#page.$$eval(
        `${LIST} article`,
        (cards, text, name) => {
          const card = cards.find(({ textContent }) => textContent.includes(text));
          const buttons = [...(card?.querySelectorAll<HTMLElement>('button:enabled, a') ?? [])];
          const button = buttons.find((one) => (one.ariaLabel ?? one.textContent).trim() === name);
          button?.focus();
          return button !== undefined && button === document.activeElement;
        },
        ofCard,
        label,
      ),
    );
    if (isFound) await this.#page.keyboard.press('Enter');
    return isFound;
  }

  async #runMissed(): Promise<void> {
    const text = await this.#text(LIST);
    if (text.includes('Run them now')) await this.#press('Run them now', 'did not run when they were due');
    else if (text.includes('Run now')) await this.#press('Run now', 'did not run when it was due');
  }

  async #settleWaiting(): Promise<void> {
    for (const { id, name, button, ends } of ASKING) {
      const open = getDb()
        .select()
        .from(workflowRuns)
        .where(eq(workflowRuns.playbookId, id))
        .all()
        .filter(({ status }) => status.startsWith('awaiting'));
      for (const run of open) {
        if (!(await this.#press(button, name))) continue;
        await this.#see(`“${name}” does not go on`, async () => {
          const row = getDb().select().from(workflowRuns).where(eq(workflowRuns.id, run.id)).get();
          return row?.status === ends;
        });
        await this.#see(`“${name}” still waits on Home`, async () => {
          const cards = await this.#page.$$eval(`${LIST} article`, (all) =>
            all.map((one) => one.textContent),
          );
          return !cards.some((card) => card.includes(name) && card.includes(button));
        });
      }
    }
  }

  async #ask(): Promise<void> {
    // Whoever holds an element holds its whole screen, long after it has gone.
    await using field = await this.#page.waitForSelector('footer textarea, footer [role=textbox]');
    await field?.type('Which of our suppliers is dearer this week?');
    await this.#page.keyboard.press('Enter');
    await this.#see('The question in the chat has no answer', async () =>
      (await this.#text('main')).includes('this answer was made up on this computer'),
    );
  }
}
