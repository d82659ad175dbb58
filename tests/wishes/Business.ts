import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pageRenderer, type PageRenderer } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { upsertSetting } from '#main/db/index.ts';
import { hookScheduler } from '#main/engine/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { appRouter } from '#main/router/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { chatChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { dateBy } from '#tests/support/dateBy.ts';
import { APPLICATION_PATIENCE_MS } from '#tests/support/patience.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelRequest } from '#tests/support/standIns/modelStandIns.ts';
import { connectOffline } from '#tests/support/standIns/offline/connectOffline.ts';
import { startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { startWithoutWindow } from '#tests/support/startWithoutWindow.ts';
import { Mind } from './Mind.ts';
import { findPassage } from './passages.ts';
import { compareTraces, readTraces } from './traces.ts';
import type { Moment, Place, Wish, Words } from './Wish.ts';

const NOBODY = 'http://127.0.0.1:1';
const LOOKS_EVERY_MS = 50;
const SHOWN_CHARS = 400;
const api = appRouter.createCaller({});

/**
 * Taken before open() replaces the global Date, so it goes on reading the real clock, against
 * which setClock() measures.
 */
const now = Date.now;
/**
 * Milliseconds between the real clock and the one that the application sees. It is the difference
 * that is fixed and not the time, so the clock runs on: three seconds after it is set to 08:00:00
 * it shows 08:00:03.
 */
let ahead = 0;
const setClock = (time: string): void => void (ahead = Date.parse(time) - now());

/**
 * An owner with mail, books and files, and the whole of Tavrin but its window, which lives through one wish after another
 * on a clock of its own. One for each process.
 */
export class Business {
  readonly #mind = new Mind();
  readonly #gmail = new GmailStandIn();
  #books: object = {};
  readonly #dataDir = mkdtempSync(join(tmpdir(), 'tavrin-wishes-'));
  readonly #folder = `${this.#dataDir}-folder`;
  readonly #stops: (() => unknown)[] = [];
  #sessionId = '';

  async open(): Promise<this> {
    process.env.TZ = 'UTC';
    globalThis.Date = dateBy(() => now() + ahead);
    setClock('2026-12-28T08:00Z');
    const models = await startModelStandIns({ answer: (request) => this.#mind.answer(request) });
    const quickbooks = await startQuickbooksStandIn();
    await this.#gmail.start();
    this.#books = quickbooks.books;
    this.#stops.push(models.stop, quickbooks.stop, () => this.#gmail.stop());
    Object.assign(process.env, models.env, quickbooks.env, this.#gmail.env, {
      TAVRIN_USER_DATA: this.#dataDir,
      TAVRIN_OFFLINE: '1',
      TAVRIN_ADVISORY_URL: NOBODY,
      TAVRIN_NPM_REGISTRY_URL: NOBODY,
      TAVRIN_PYPI_REGISTRY_URL: NOBODY,
    });
    const dbPath = join(this.#dataDir, 'workspaces/default/workspace.db');
    mkdirSync(dirname(dbPath), { recursive: true });
    await startWithoutWindow(dbPath);
    // Files that go out with a mail can then be read.
    const toPdf: PageRenderer['toPdf'] = async (html) => Buffer.from(html);
    provide(pageRenderer, { toPdf } as Partial<PageRenderer> as PageRenderer);
    upsertSetting(workspaceId, 'user_name', 'Ada Lindqvist');
    await connectOffline(this.#dataDir);
    return this;
  }

  async close(): Promise<void> {
    for (const stop of this.#stops) await stop();
    for (const folder of [this.#dataDir, this.#folder])
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  /** Answers in sentences what the questions lacked, and what is not as it should be in the end. */
  async grant(wish: Wish): Promise<{ faults: string[]; questions: ModelRequest[] }> {
    const { world, moments, leaves = [] } = wish;
    // New arrays and not emptied ones, since the result of an earlier wish still holds the old
    // ones.
    Object.assign(this.#mind, { faults: [], questions: [] });
    await world?.(this.#place());
    const read = () => readTraces({ mailbox: this.#gmail.mailbox, books: this.#books, folder: this.#folder });
    // Read after the world is prepared, so that the mails and files put there do not count as
    // something the wish has changed.
    const before = read();
    for (const moment of moments) {
      // Without a time of its own, a moment goes on from wherever the clock has got to, even from
      // the wish before.
      if (moment.at) setClock(moment.at);
      this.#mind.begin(moment);
      const open = await (moment.says ? this.#say(moment.says, moment) : this.#letJobStart(moment));
      for (const words of open) this.#mind.faults.push(`The owner was not asked about “${words}”`);
      this.#mind.end();
    }
    // Compared again and again below until nothing is missing. A trace that does not come
    // therefore costs the whole wait, and what is there besides is judged by the last reading.
    let traces = compareTraces(before, read(), leaves);
    // Some of it comes after the answer.
    await until(() => (traces = compareTraces(before, read(), leaves)).missing.length === 0);
    const { faults, questions } = this.#mind;
    faults.push(
      ...traces.missing.map((words) => `In the end there is no “${words}”`),
      ...traces.besides.map((text) => `In the end there is also: ${text.slice(0, SHOWN_CHARS)}`),
    );
    return { faults, questions };
  }

  #place(): Place {
    const [folder, { mailbox, others }] = [this.#folder, this.#gmail];
    const items: object[] = [];
    return {
      mailbox,
      keep(path, content) {
        mkdirSync(dirname(join(folder, path)), { recursive: true });
        writeFileSync(join(folder, path), content);
      },
      async bringIn(path) {
        const upload = { workspaceId, name: basename(path, '.docx'), sourcePath: join(folder, path) };
        const { pendingDocx } = await api.artifacts.uploadFile(upload);
        for (const { tempPath } of pendingDocx)
          await api.artifacts.confirmDocxUpload({ tempPath, mode: 'file' });
      },
      plan({ start, end, ...event }) {
        // Takes a time to the minute and without a zone: 2026-12-28T09:00 becomes
        // 2026-12-28T09:00:00Z. The owner's time is UTC, as open() sets TZ.
        const at = (time: string) => ({ dateTime: `${time}:00Z` });
        items.push({ id: `event${items.length}`, ...event, start: at(start), end: at(end) });
        others['/calendar/v3/calendars/primary/events'] = { items };
      },
    };
  }

  /** Answers what the owner was not asked. */
  async #say(content: string, { goesOn, agreesTo = [] }: Moment): Promise<Words[]> {
    if (!goesOn) this.#sessionId = (await api.chat.createSession({ workspaceId })).id;
    const sessionId = this.#sessionId;
    // A copy, since shift() below would otherwise use up the wish's own list.
    const open = [...agreesTo];
    let isOver = false;
    const onEvent = (event: AgentEvent) => {
      if (event.type === 'error') this.#mind.faults.push(`“${content}” failed: ${JSON.stringify(event)}`);
      isOver ||= event.type === 'error';
      if (event.type !== 'ui_panel') return;
      const { inputId, props } = event;
      const shown = JSON.stringify(props);
      // Only the first of the open words is compared, so panels have to come in the order of
      // agreesTo. One that comes too early is rejected and noted as a fault, and the words stay
      // open.
      const isExpected = open[0] !== undefined && findPassage([shown], open[0]) !== undefined;
      if (isExpected) open.shift();
      else this.#mind.faults.push(`The owner was also asked: ${shown.slice(0, SHOWN_CHARS)}`);
      const answer = JSON.stringify({ action: isExpected ? 'approve' : 'reject' });
      setImmediate(() => void api.chat.answerPanel({ inputId, sessionId, answer }));
    };
    // The chat is over once memory.saved names its session, or once an error has come. Events of
    // other sessions do not end it.
    const onSaved = (event: { sessionId: string }) => void (isOver ||= event.sessionId === sessionId);
    // Both listeners are on before the message goes out, or an early event could be lost and the
    // wait would run to its end.
    agentRuntime.on(chatChannel(sessionId), onEvent);
    eventBus.on('memory.saved', onSaved);
    await api.chat.sendMessage({ workspaceId, sessionId, content });
    await until(() => isOver);
    eventBus.off('memory.saved', onSaved);
    agentRuntime.off(chatChannel(sessionId), onEvent);
    if (!isOver) this.#mind.faults.push(`“${content}” has not been answered`);
    return open;
  }

  /**
   * What is due by now begins. What the computer slept through waits for the owner on Home, as does all that a run asks
   * him. Answers what he was not asked.
   */
  async #letJobStart({ at, agreesTo = [] }: Moment): Promise<Words[]> {
    const open = [...agreesTo];
    let isOver = false;
    const onEnd = () => void (isOver = true);
    eventBus.on('run.completed', onEnd);
    eventBus.on('run.failed', onEnd);
    hookScheduler.reload();
    // Each look presses at most one card, the one for the first open words, which are dropped only
    // once a button was there. Cards that come one after another, such as a missed run and then
    // the mail it wants to send, are thus pressed in turn.
    await until(async () => {
      if (open[0] && (await pressOnHome(open[0]))) open.shift();
      return isOver;
    });
    eventBus.off('run.completed', onEnd);
    eventBus.off('run.failed', onEnd);
    if (!isOver) this.#mind.faults.push(`The job of ${at} has not come to its end`);
    return open;
  }
}

/** Looks until it is so, or for as long as a test waits. */
async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
  // Time is measured with performance.now(), which the replaced Date does not touch. Running out
  // of time throws nothing, so each caller looks afterwards at what it waited for.
  for (
    const start = performance.now();
    performance.now() - start < APPLICATION_PATIENCE_MS;
    await sleep(LOOKS_EVERY_MS)
  )
    if (await isSo()) return;
}

/** Presses the first button of the card that tells of it. False while there is none. */
async function pressOnHome(about: Words): Promise<boolean> {
  const { cards } = await api.home.decisionStack({ workspaceId });
  const button = cards.find((card) => findPassage([JSON.stringify(card)], about))?.actions[0];
  if (!button) return false;
  const { via, ...input } = button.resolves;
  const [group = '', name = ''] = via.split('.');
  const groups = api as unknown as Record<string, Record<string, (given: object) => unknown>>;
  await groups[group]?.[name]?.({ workspaceId, ...input });
  return true;
}
