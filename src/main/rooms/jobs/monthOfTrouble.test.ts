import { expect, it, vi } from 'vitest';
import { getDb, upsertSetting, workflowRuns } from '#main/db/index.ts';
import { eventBus, hasCauseEnded, listHeldWork, releaseEndedHolds } from '#main/lib/index.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { changeGmailConnection } from '../cards/replies/replyRoom.fixture.ts';
import { addRoom, WORKSPACE as W } from '../definitions/room.fixture.ts';
import { recentSessions, reviewedIds } from '../reviews/sessionRows.ts';
import { selectProgramRoomSetupConnection, verifyProgramRoomSetupConnection } from '../setup/bindings.ts';
import { addSetup, planOf, sourceOf } from '../setup/setup.fixture.ts';
import { activateProgramRoomResponsibilities } from './activateJobs.ts';
import { addInbox, call, cleared, useBackgroundChecks, viewOf } from './background/checks.fixture.ts';
import { listProgramRoomResponsibilities } from './jobStatus.ts';

useTestDatabase();
vi.setConfig({ testTimeout: 600_000 });
let isVendorAway = false;
const { gmail, pass } = useBackgroundChecks({ answer: work });

const integrationId = 'google-workspace';
const PATIENCE = { interval: 5 };
const usage = { inputTokens: 2000, outputTokens: 1000 };

/** Goes through whatever the scan has found, and answers every other task at once. */
function work({ body, tools }: ModelRequest): Part[] {
  if (isVendorAway) return [{ fail: 'invalidKey' }];
  if (!tools.includes('scan_source')) return ['Nothing new since the last check.', { usage }];
  const said = JSON.stringify(body.messages);
  // The messages are JSON inside JSON, so quotes may have backslashes before them, which the
  // pattern allows for. The set drops ids that appear more than once.
  const found = new Set([...said.matchAll(/sourceItemId\\*":\\*"([^"\\]+)/g)].map(([, id]) => id!));
  const workSessionId = [...recentSessions(W, 'inbox', 1)][0]?.id;
  const classifications = [...found].map((id) => cleared({ id }));
  const steps = [
    call('begin_program_work_session'),
    call('scan_source', { scanMode: 'full' }),
    call('commit_program_work_batch', { workSessionId, batchKey: 'one', classifications }),
    call('complete_program_work_session', { workSessionId, sourceExhausted: true }),
  ];
  // Each request gets the first step whose name is not yet in the conversation. So the four calls
  // go out one at a time and in order, and plain text ends the run after the last.
  const next = steps.find(({ calls: [made] }) => !said.includes(`"name":"${made?.name}"`));
  return [next ?? 'Nothing new since the last check.', { usage }];
}

const runs = () => getDb().select().from(workflowRuns).all();
const OPEN = new Set(['queued', 'running', 'step_running']);
const rest = () =>
  vi.waitFor(() => expect(runs().filter(({ status }) => OPEN.has(status))).toEqual([]), PATIENCE);

async function turnTo(day: number, hour: number): Promise<void> {
  // Months count from zero, so 2 is March. The target lies one second past the hour, which lets a
  // firing on the hour happen. The difference is turned into minutes: two hours make 120.
  await pass((new Date(2031, 2, day, hour, 0, 1).getTime() - Date.now()) / 60_000);
  await rest();
  releaseEndedHolds();
  // A vendor that is back is asked first, and what waited for it is released with the answer.
  await vi.waitFor(() => {
    releaseEndedHolds();
    expect(isVendorAway || !listHeldWork(W).some(({ cause }) => cause === 'model')).toBe(true);
  }, PATIENCE);
  // What was released has to begin before it can end.
  await new Promise((done) => setTimeout(done, 20));
  await rest();
}

const signIn = () => {
  changeGmailConnection({ status: 'connected' });
  eventBus.emit({ type: 'connection.connected', connectionId: GMAIL_CONNECTION, toolCount: 1 });
};

/** What happens before that hour of a day. */
const weather: Record<string, () => void> = {
  '2 6': () => (isVendorAway = true),
  '2 8': () => (isVendorAway = false),
  '5 6': () => upsertSetting(W, 'monthly_budget_usd', '0.000001'),
  '6 8': () => upsertSetting(W, 'monthly_budget_usd', '1000'),
  '9 6': () => (isVendorAway = true),
  '11 6': () => (isVendorAway = false),
};
/**
 * On each of these days the sign-in is lost at six and comes back at eight the next morning: lost
 * on the 3rd, back on the 4th.
 */
const SIGN_INS_END = [3, 7, 12];
for (const day of SIGN_INS_END) {
  weather[`${day} 6`] = () => changeGmailConnection({ status: 'needs_reauth' });
  weather[`${day + 1} 8`] = signIn;
}
/**
 * Days 14 to 20. Mail still arrives then, but the clock stands still until the 21st has to catch
 * up with it all.
 */
const isLidClosed = (day: number) => day > 13 && day < 21;

it('comes through weeks of lost sign-ins, spent budgets and outages without a word of the owner', async () => {
  vi.setSystemTime(new Date(2031, 2, 1, 0, 1));
  const inbox = await addInbox();
  const cadence = { mode: 'interval' as const, description: '', schedule: '0 6 * * *' };
  const operationalPlan = planOf(
    { title: 'Read orders', cadence, sourceRequirements: [sourceOf(integrationId)] },
    { title: 'Chase bills', cadence },
  );
  addRoom({ programId: 'orders', definition: { operationalPlan } });
  const setup = { ...addSetup(operationalPlan, 'orders'), integrationId };
  selectProgramRoomSetupConnection({ ...setup, connectionId: GMAIL_CONNECTION });
  await verifyProgramRoomSetupConnection(setup);
  activateProgramRoomResponsibilities(W, 'orders');
  await pass(0);

  const jobs = () => listProgramRoomResponsibilities(W, 'orders');
  // A run counts for the day on which it started, and only if it was completed.
  const doneOn = (title: string, day: number) =>
    runs().filter(
      ({ playbookName, status, startTime }) =>
        playbookName === title && status === 'completed' && new Date(startTime).getDate() === day,
    ).length;
  // A hold whose cause has ended does not count, so it cannot excuse work that was left undone.
  const stillHeld = (workId: string) =>
    listHeldWork(W).some((held) => held.workId === workId && !hasCauseEnded(held));

  for (let day = 1; day <= 21; day++) {
    gmail.mailbox.receive({ from: 'ana@mill.example', subject: `Day ${day}`, text: 'News' });
    if (isLidClosed(day)) continue;
    // On a quiet day, the firing of six o'clock is made up for at eight.
    for (const hour of weather[`${day} 6`] ? [6, 8] : [8]) {
      // The trouble sets in before the clock moves on, so the firing at that hour already meets
      // it.
      vi.setSystemTime(Date.now() + 60_000);
      weather[`${day} ${hour}`]?.();
      await turnTo(day, hour);
    }
    // A check that has waited for the jobs begins when they have ended.
    await vi.waitFor(() => {
      const reviewed = reviewedIds(W, inbox.programId);
      const isKnown = [...gmail.mailbox.messages.keys()].every((id) => reviewed.has(id));
      expect([day, viewOf(inbox).enabled, isKnown || stillHeld(inbox.roomId)]).toEqual([day, true, true]);
      for (const { title, held, status } of jobs()) {
        const done = doneOn(title, day);
        // One or two runs are right, and none is right just with a hold. The upper limit also
        // means that the week of closed days is not made up for run by run.
        const isRight = done > 0 ? done <= 2 : held !== null;
        expect([day, title, status, isRight || [done, held]]).toEqual([day, title, 'active', true]);
      }
    }, PATIENCE);
  }
  expect(stillHeld(inbox.roomId)).toBe(false);
  // Each by its own needs: a lost mailbox is nothing to the other job.
  expect(SIGN_INS_END.map((day) => [doneOn('Read orders', day), doneOn('Chase bills', day)])).toEqual([
    [0, 1],
    [0, 1],
    [0, 1],
  ]);
});
