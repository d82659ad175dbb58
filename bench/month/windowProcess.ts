import { readdirSync, readFileSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { and, eq } from 'drizzle-orm';
import { CallbackRegistry } from 'puppeteer-core/internal/common/CallbackRegistry.js';
import { listBackups, listUnfinishedBackups } from '#main/db/backups/files.ts';
import { connections, getDb, getSqlite, inboxMessages, playbooks, timestamp } from '#main/db/index.ts';
import { letTimeFlow, moveClock, passTime } from '#tests/durability/quarter/movedClock.ts';
import {
  orders,
  surroundings,
  takeOrders,
  watchCalls,
  watchRuns,
} from '#tests/durability/quarter/quarterProcess.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';
import { fillYearOfWork } from '../yearOfWork.ts';
import { movePageClock, startPageClock } from './pageClock.ts';
import { ASKING, Visitor, type Visit } from './visits.ts';

/** While nobody looks at the page, its timers ring once in this time. */
const STEP_MS = 60 * 60_000;

let app: TestApp;
let visitor: Visitor;
const heard: string[] = [];

/** Tavrin as its owner has it, with its window, which stays open. */
export async function start(dataDir: string): Promise<void> {
  moveClock(Number(readFileSync(`${dataDir}/now`, 'utf8')));
  letTimeFlow();
  watchCalls();
  waitForBrowser();
  app = await testApp({ dataDir });
  const { page } = app;
  page.on('console', (said) => {
    if (said.type() === 'error') heard.push(said.text());
  });
  page.on('pageerror', (error) => heard.push(String(error)));
  await startPageClock(page);
  await app.signIn();
  await page.setViewport({ width: 1280, height: 840 });
  visitor = new Visitor(page);
  watchRuns();
  takeOrders({ ...orders, ...windowOrders });
}

/** Its answers take real time, which is long on a clock that is moved. */
function waitForBrowser(): void {
  const { create } = CallbackRegistry.prototype;
  CallbackRegistry.prototype.create = function ask(label, _timeout, request) {
    return create.call(this, label, undefined, request);
  };
}

/** In megabytes, where it is no count. */
export interface Size {
  page: number;
  process: number;
  log: number;
  nodes: number;
  listeners: number;
  handles: number;
}

export const windowOrders = {
  /** With a year of work, and workflows that ask their owner. */
  async moveIn(): Promise<void> {
    await fillYearOfWork();
    await orders.moveIn();
    const oauthScopes = ['https://www.googleapis.com/auth/gmail.modify'];
    getDb().update(connections).set({ oauthScopes }).run();
    const createdAt = timestamp();
    const common = { workspaceId: 'default', defaultAgentId: '__assistant__', createdAt };
    for (const { id, name, instructions } of ASKING) {
      const asks = instructions ? { requiredTools: ['ask_user'] } : { approvalRequired: true };
      getDb()
        .insert(playbooks)
        .values({ ...common, ...asks, id, name, instructions: instructions ?? name, lastModified: createdAt })
        .run();
    }
    await app.page.reload();
  },

  /** What the mail service has to know of, too. */
  async unreadMails(): Promise<{ id: string; from: string; subject: string }[]> {
    const { messageId, senderAddress, subject, gmailUnread, gmailInInbox } = inboxMessages;
    return getDb()
      .select({ id: messageId, from: senderAddress, subject })
      .from(inboxMessages)
      .where(and(eq(gmailUnread, true), eq(gmailInInbox, true)))
      .all()
      .map((mail) => ({ ...mail, from: mail.from ?? '', subject: mail.subject ?? '' }));
  },

  async pass(until: number): Promise<void> {
    while (Date.now() < until) {
      await passTime(Math.min(until, Date.now() + STEP_MS), surroundings);
      await movePageClock(app.page, true);
      await finishBackup();
    }
  },

  async sleep(until: number): Promise<void> {
    await finishBackup();
    orders.sleep(until);
    await movePageClock(app.page, false);
  },

  async visit(time: 'morning' | 'evening'): Promise<Visit> {
    const { faults, times } = await visitor[time]();
    return { times, faults: [...faults, ...heard.splice(0).map((error) => `the page says: ${error}`)] };
  },

  /** What is held once all that is left over has been thrown away. */
  async measure(): Promise<Size> {
    const session = await app.page.createCDPSession();
    await session.send('HeapProfiler.collectGarbage');
    await session.detach();
    const { JSHeapUsedSize = NaN, Nodes = NaN, JSEventListeners = NaN } = await app.page.metrics();
    setFlagsFromString('--expose-gc');
    (runInNewContext('gc') as () => void)();
    return {
      page: JSHeapUsedSize / 1e6,
      process: process.memoryUsage().heapUsed / 1e6,
      log: sizeOf(join(app.dataDir, 'logs')),
      nodes: Nodes,
      listeners: JSEventListeners,
      handles: process.getActiveResourcesInfo().length,
    };
  },
};

/** The daily copy takes real time, and its file has the real time too, by which the next one would be due at once. */
async function finishBackup(): Promise<void> {
  const { name } = getSqlite();
  while (listUnfinishedBackups(name).length > 0) await sleep(100);
  for (const file of listBackups(name)) {
    const [, day, hour, minute] = /backup-(.{10})T(\d\d)-(\d\d)/.exec(file) ?? [];
    const madeAt = new Date(`${day}T${hour}:${minute}:00Z`);
    utimesSync(file, madeAt, madeAt);
  }
}

function sizeOf(folder: string): number {
  const files = readdirSync(folder).map((name) => statSync(join(folder, name)));
  return files.reduce((sum, { size }) => sum + size, 0) / 1e6;
}
