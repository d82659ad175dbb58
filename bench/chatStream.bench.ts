import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { build } from 'vite';
import { chatMessages, chatSessions, getDb, timestamp, upsertSetting } from '#main/db/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { startModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { testApp } from '#tests/support/testApp.ts';
import { median, type Figure } from './measuring.ts';

const ANSWER_CHARS = 20_000;
const TOKEN_CHARS = 7;
const LONG_CHAT = 5000;
const SHORT_CHAT = 200;
const FRAME_MS = 1000 / 60;
/** What other programs do to a single answer does not count. */
const ROUNDS = 5;

const SECTION = `## What the offers have in common

The van insurance runs out on **Friday**. Three things decide which offer is best for a workshop:

1. **Tools in the van.** Only two of the offers cover them overnight.
2. **Named drivers.** One is under 25, which costs extra with *some* of them.

| Offer | Price | Excess |
|---|---:|---:|
| Harbour | $1,284 | $250 |
| Northway | $1,410 | $250 |

- Ask for a written offer, and keep it with \`insurance.pdf\`.
- Compare it with last year's.

`;

function answer(lastWords: string): Part[] {
  // The section is repeated often enough to reach the length and then cut, so the text has 20,000
  // characters whatever the section's size.
  const text = SECTION.repeat(Math.ceil(ANSWER_CHARS / SECTION.length)).slice(0, ANSWER_CHARS);
  // [^] also matches line breaks, which a dot would leave out. Pieces of seven characters make
  // 2,858 tokens, the last one shorter.
  const tokens = text.match(new RegExp(`[^]{1,${TOKEN_CHARS}}`, 'g')) ?? [];
  // A pause after each token spreads the answer over many frames. The last words differ by round,
  // so their appearance shows that this answer is complete.
  return [...tokens.flatMap((token): Part[] => [token, { pause: 1 }]), `\n\n${lastWords}`];
}

/** A chat with a past. */
function fillChat(id: string, count: number): void {
  const createdAt = timestamp();
  getDb()
    .insert(chatSessions)
    .values({ id, workspaceId: 'default', title: id, createdAt, updatedAt: createdAt })
    .run();
  const messages = Array.from({ length: count }, (_, index) => ({
    id: `${id}-${index}`,
    sessionId: id,
    role: index % 2 === 0 ? ('user' as const) : ('assistant' as const),
    content:
      index % 2 === 0
        ? `Question ${index}`
        : `**Answer ${index}.** ${'A few words more. '.repeat(index % 20)}`,
    createdAt,
  }));
  getDb().transaction((tx) => {
    // Rows go in by 500, which keeps the number of bound values in one statement within SQLite's
    // limit.
    for (let at = 0; at < count; at += 500) {
      tx.insert(chatMessages)
        .values(messages.slice(at, at + 500))
        .run();
    }
  });
}

async function openChat(page: Page, id: string, count: number): Promise<void> {
  await page.locator(`aside ::-p-text(${id})`).click();
  // The last message has to be an answer for this text to exist, so count must be even: with 200
  // messages it waits for "Answer 199."
  await page.locator(`::-p-text(Answer ${count - 1}.)`).wait();
  await sleep(500);
}

/** The times between frames while a reply is coming: its clock tells when that is. */
const framesOfReply = (page: Page): Promise<number[]> =>
  page.evaluate(async () => {
    const frame = () => new Promise<number>((resolve) => void requestAnimationFrame(resolve));
    let clock: Element | null;
    // The timer element appears once the reply is under way, so the frames before it are not
    // counted.
    while (!(clock = document.querySelector('[role=timer]'))) await frame();
    // Searching the page with every frame would be counted as the page's own work.
    const isComing = () => clock.isConnected;
    const times: number[] = [];
    // Each pass waits for one frame and stores its distance from the one before. Frames at 0, 17
    // and 50 ms give 17 and 33. The loop ends when the timer element has left the page.
    for (let last = await frame(), now = 0; isComing(); last = now) times.push((now = await frame()) - last);
    return times;
  });

/** Processor time of the page in seconds: what other programs do meanwhile does not count. */
async function watchWork(page: Page): Promise<() => Promise<number>> {
  const session = await page.createCDPSession();
  // With thread ticks, TaskDuration counts time on the processor and not time on the clock. The
  // domain is set once, and the function returned reads the running total.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN;
  };
}

export async function run(): Promise<Figure[]> {
  await build({ configFile: 'vite.config.ts', logLevel: 'error' });
  const models = await startModelStandIns();
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  const app = await testApp({ env: Object.fromEntries(baseUrls) });
  const { page } = app;
  try {
    await page.setViewport({ width: 1400, height: 900 });
    await app.signIn();
    storeApiKey('anthropic', 'stand-in-key');
    // Spent at once, so that nothing but the chat asks the models.
    upsertSetting('default', 'monthly_budget_usd', '0.000001');
    fillChat('Long past', LONG_CHAT);
    fillChat('Short past', SHORT_CHAT);
    await page.evaluate(() => history.pushState({}, '', '/?view=chat'));
    // The chats were written behind the page's back, so it is loaded anew, now at the address of
    // the chat view.
    await page.reload();

    await openChat(page, 'Long past', LONG_CHAT);
    const drawn = await page.$$eval('[role=log] [data-index]', (rows) => rows.length);

    await openChat(page, 'Short past', SHORT_CHAT);
    const workSoFar = await watchWork(page);
    const dropped: number[] = [];
    const work: number[] = [];
    for (let round = 1; round <= ROUNDS; round++) {
      const lastWords = `That was answer ${round}.`;
      models.reply(...answer(lastWords));
      await page.locator('textarea').fill(`Round ${round}`);
      const before = await workSoFar();
      // Not awaited yet: the watching must already be running in the page when Enter starts the
      // reply, or its first frames would be missed.
      const counting = framesOfReply(page);
      await page.keyboard.press('Enter');
      const times = await counting;
      // The total is in seconds, so 0.9 s of work over 300 frames gives 3 ms a frame.
      work.push((((await workSoFar()) - before) * 1000) / times.length);
      // One and a half frames are 25 ms, so a gap of two frames counts as a drop while small
      // jitter does not.
      dropped.push(times.filter((time) => time > 1.5 * FRAME_MS).length);
      await page.locator(`::-p-text(${lastWords})`).wait();
      await sleep(300);
    }
    return [
      {
        name: 'chat: frames dropped while 20,000 characters arrive',
        value: median(dropped),
        unit: 'frames',
        limit: 0,
      },
      { name: 'chat: work for each frame meanwhile', value: median(work), unit: 'ms', limit: 4 },
      { name: 'chat: rows drawn of 5,000 messages', value: drawn, unit: 'rows', limit: 40 },
    ];
  } finally {
    await app.stop();
    await models.stop();
  }
}
