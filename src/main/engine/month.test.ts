/*
 * Plays thirty days of an owner's computer with a faked clock, a scripted model and a test
 * database, but with the engine, hooks and scheduler running. Three daily hooks are due while a
 * table of events takes away the model, the mail connection, the budget or the process and gives
 * them back. After each afternoon every hook must have completed one run or be held for a cause
 * that still stands. Time moves by pass, which also lets the work that came due finish before it
 * goes on.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, gte, inArray } from 'drizzle-orm';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  connections,
  getDb,
  hooks,
  llmUsage,
  rowCount,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { eventBus, hasCauseEnded, holdOf } from '#main/lib/index.ts';
import { llmGateway } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createScriptedRuntime, provideScriptedAgents, type AgentScript } from './engine.fixture.ts';
import { addPlaybook, connect, WORKSPACE } from './preparation/preparation.fixture.ts';
import { withoutRunReports } from './realEngine.fixture.ts';
import { startExecutionEngine } from './startExecutionEngine.ts';
import { keepHeldWork } from './triggers/holds/keepHeldWork.ts';
import { workOf } from './triggers/holds/hookHolds.ts';
import { HookScheduler } from './triggers/schedules/HookScheduler.ts';
import { startHooks } from './triggers/startHooks.ts';
import { addHook } from './triggers/triggers.fixture.ts';

const MINUTE = 60_000;
/** In minutes. */
const STEP = 20;
/** How long the computer stays open from noon on. */
const AFTERNOON = 60;
const MODEL = 'claude-sonnet-4-6';

useTestDatabase();
vi.setConfig({ testTimeout: 600_000 });
/**
 * Read at each answer, so the table below can switch the outage on and off in mid-run.
 */
let isVendorDown = false;
useModelStandIns({ answer: () => (isVendorDown ? [{ fail: 'overloaded' }] : ['Done.']) });

let hangs = false;
const askModel: AgentScript = async () => {
  // Never settles: the run stays at work until the process is killed.
  if (hangs) await new Promise(() => {});
  const messages = [{ role: 'user' as const, content: 'What is new?' }];
  const chunks = await Array.fromAsync(llmGateway.stream({ model: MODEL, messages, maxTokens: 100 }));
  return chunks.flatMap((chunk) => (chunk.type === 'final_text' ? chunk.content : [])).join('');
};

/** What the application starts, in its order. A killed one leaves everything as it stands. */
function startProcess() {
  // kill picks the stops by position, so the order matters there too.
  const stops = [
    provideScriptedAgents((turn) => askModel(turn)),
    startHooks(),
    startExecutionEngine({ createRuntime: () => createScriptedRuntime(askModel) }),
    keepHeldWork(),
  ];
  // Has no entry in `stops`; what ends it in kill is the clearing of the timers.
  new HookScheduler().start();
  return { stops };
}

let running: ReturnType<typeof startProcess>;
function kill() {
  const now = Date.now();
  // That sets the clock back as well.
  vi.clearAllTimers();
  vi.setSystemTime(now);
  // The engine's stop, third in the list, is passed over, so its runs stay in the database as a
  // crash would leave them.
  const [withdraw, stopHooks, , forget] = running.stops;
  for (const stop of [forget, stopHooks, withdraw]) stop?.();
}

beforeEach(() => {
  withoutRunReports();
  // setImmediate stays real, because pass needs it to let pending work proceed while the clock
  // stands still.
  vi.useFakeTimers({
    now: new Date('2026-03-01T06:30:00Z'),
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  // Looks up `running` at the end, so it kills the process that was started last.
  onTestFinished(() => {
    kill();
    vi.useRealTimers();
  });
});

const runsOf = (hookId: string, since: string) =>
  getDb()
    .select()
    .from(workflowRuns)
    .where(and(eq(workflowRuns.triggeredBy, hookId), gte(workflowRuns.startTime, since)))
    .all();

const isAtWork = () =>
  rowCount(workflowRuns, inArray(workflowRuns.status, ['queued', 'running', 'step_running'])) > 0;

async function pass(minutes: number): Promise<void> {
  // 35 minutes pass as 20 and 15. Small steps keep the clock from running far ahead of a run that
  // has just begun.
  for (let left = minutes; left > 0; left -= STEP) {
    await vi.advanceTimersByTimeAsync(Math.min(left, STEP) * MINUTE);
    // Waits in real turns until no run is at work. A hanging run would make that endless, hence
    // the second condition.
    do await nextTurn();
    while (isAtWork() && !hangs);
  }
}

/**
 * The loss is just written to the row, while the return is also announced on the bus.
 */
const setMail = (status: 'connected' | 'needs_reauth') => {
  getDb().update(connections).set({ status }).where(eq(connections.id, 'mail')).run();
  if (status === 'connected')
    eventBus.emit({ type: 'connection.connected', connectionId: 'mail', toolCount: 1 });
};

const setBudget = (dollars: string) => upsertSetting(WORKSPACE, 'monthly_budget_usd', dollars);

/** Day and hour of all that happens to this owner's computer in a month. */
const weather: Record<string, () => void> = {
  '3 06': () => (isVendorDown = true),
  '3 07:05': () => (isVendorDown = false),
  '7 06': () => setMail('needs_reauth'),
  '8 12': () => setMail('connected'),
  '10 06': () => (isVendorDown = true),
  '12 12': () => (isVendorDown = false),
  '14 06': () => setMail('needs_reauth'),
  '15 12': () => setMail('connected'),
  '17 06': () => (hangs = true),
  '17 12': () => {
    kill();
    // Cleared before the restart, so that what the new process asks of the model gets an answer.
    hangs = false;
    running = startProcess();
  },
  '20 06': () => setBudget('1'),
  '22 12': () => setBudget('100'),
  '21 06': () => setMail('needs_reauth'),
  '23 12': () => setMail('connected'),
  '28 06': () => setMail('needs_reauth'),
  '29 12': () => setMail('connected'),
};

it('does all that is due in a month of trouble once, or holds it for a cause that still stands', async () => {
  connect('mail', ['search_mail']);
  const names = ['brief', 'mail', 'night'];
  // The mail playbook alone needs the connection, so its loss must not hold up the other two.
  for (const id of names) addPlaybook({ id, name: id, requiredTools: id === 'mail' ? ['search_mail'] : [] });
  const createdAt = timestamp();
  const at = (cron: string) => ({ cron, timezone: 'UTC' });
  addHook({ id: 'brief', playbookId: 'brief', config: at('0 7 * * *'), createdAt });
  addHook({ id: 'mail', playbookId: 'mail', config: at('0 8 * * *'), createdAt });
  // Due at three, when the computer is closed, so it depends on being caught up in the morning.
  addHook({
    id: 'night',
    playbookId: 'night',
    config: { ...at('0 3 * * *'), catchUpMissed: true },
    createdAt,
  });
  // Five dollars already spent this month: over the budget of 1 that day 20 sets, under the 100 of
  // day 22.
  const usage = { workspaceId: WORKSPACE, model: MODEL, inputTokens: 1, outputTokens: 1, cost: 5 };
  getDb()
    .insert(llmUsage)
    .values({ ...usage, id: 'spent', createdAt })
    .run();
  running = startProcess();

  const held: string[] = [];
  for (let day = 1; day <= 30; day++) {
    const morning = timestamp();
    for (const time of ['06', '07:05', '12']) {
      // The day opens at 06:30, which the table calls `06`; 35 minutes lead to 07:05 and 295 more
      // to 12:00. The afternoon ends at 13:00, and the jump of 1050 minutes leads back to 06:30.
      await pass(time === '06' ? 0 : time === '12' ? 295 : 35);
      weather[`${day} ${time}`]?.();
    }
    await pass(AFTERNOON);
    for (const id of names) {
      // One run is expected also on day 12, after two days on hold: missed days don't pile up.
      const done = runsOf(id, morning).filter(({ status }) => status === 'completed').length;
      const hold = holdOf(workOf(id));
      if (hold) held.push(`${day} ${id}: ${hold.cause}`);
      // In the first night there was no schedule yet.
      const isDue = id !== 'night' || day > 1;
      // A hold whose cause has ended fails here, since the left side then says false and the right
      // side true.
      expect({ day, id, done, isHeld: hold !== undefined && !hasCauseEnded(hold) }).toEqual({
        day,
        id,
        done: hold || !isDue ? 0 : 1,
        isHeld: hold !== undefined,
      });
    }
    // The lid is closed until half past six.
    vi.setSystemTime(Date.now() + (24 * 60 - AFTERNOON - 330) * MINUTE);
  }
  // Days on which the cause ends by noon, such as 3, 8 and 17, are missing because the work gets
  // done that afternoon. On day 22 the budget is back but the mail connection isn't, so mail alone
  // stays held.
  expect(held).toEqual([
    '7 mail: connection',
    ...[10, 11].flatMap((day) => names.map((id) => `${day} ${id}: model`)),
    '14 mail: connection',
    ...[20, 21].flatMap((day) => names.map((id) => `${day} ${id}: budget`)),
    '22 mail: connection',
    '28 mail: connection',
  ]);
  // No failure or hold along the way may have switched a hook off.
  expect(
    getDb()
      .select()
      .from(hooks)
      .all()
      .every(({ active }) => active),
  ).toBe(true);
});
