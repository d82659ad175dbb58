/*
 * Takes a room through its details dialog in the owner's place: schedules, pauses, crew, rules,
 * budget, activity and at last removal. beforeAll creates the room with two jobs, activates them
 * and skips the setup before it opens the dialog, so the test begins with a room ready for use.
 * Clicks go through accessible names and roles, and the effects are checked both on the screen and
 * through the room modules. The test is one sequence over a single room, so later expectations
 * count on earlier choices, and the removal has to come last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeApiKey } from '#main/models/index.ts';
import { addAgent } from '#main/rooms/definitions/room.fixture.ts';
import * as roomDefinitions from '#main/rooms/definitions/index.ts';
import * as roomJobs from '#main/rooms/jobs/index.ts';
import * as roomSetup from '#main/rooms/setup/index.ts';
import { activateProgramRoomResponsibilities } from '#main/rooms/jobs/activateJobs.ts';
import { addRoomWithJobs, HOURLY } from '#main/rooms/jobs/jobs.fixture.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;
let room: ReturnType<typeof addRoomWithJobs>;

beforeAll(async () => {
  models = await startModelStandIns({ repliesForTurns: true });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: { ...Object.fromEntries(baseUrls), TAVRIN_ROOM_SETUP_INTERVIEW: '0' },
  });
  // The order matters: the test reads the late orders job as index 0 of its states and the stock
  // job as index 1.
  room = addRoomWithJobs(
    { title: 'Chase late orders', cadence: HOURLY },
    { title: 'Count the stock', cadence: { mode: 'manual', description: 'On request' } },
  );
  addAgent('otto');
  activateProgramRoomResponsibilities(room.workspaceId, room.programId);
  roomSetup.skipRoomSetup(room.workspaceId, room.programId);
  await openScreen(app.page, `/programs/${room.programId}?panel=direvi`);
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Finds a control by its accessible name and role, so a control that loses its label fails the
 * test as well.
 */
const named = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const see = (text: string) => app.page.locator(`::-p-text(${text})`).wait();

test('the owner steers a room from its details, and at last removes it', async () => {
  const { page } = app;
  const key = [room.workspaceId, room.programId] as const;
  // Reduces a job to its status and whether it has a next time, so ['active', false] is a job that
  // is switched on but has nothing scheduled.
  const states = () => room.jobs().map(({ status, nextEligibleAt }) => [status, nextEligibleAt !== null]);

  await named('Check in the background', 'switch').click();
  await see('Next check:');
  await named('Count the stock').click();
  await named('Runs', 'combobox').click();
  await named('Every day at 9:00 AM', 'option').click();
  // The stock job started as manual, so a next time can come only from the schedule just chosen.
  await expect.poll(() => states()[1]).toEqual(['active', true]);
  await named('Runs', 'combobox').click();
  await named('Another time…', 'option').click();
  // The offset puts the click near the left edge, on the hour part of the field. The keys then run
  // on through the parts: 02, 30 and PM make 2:30 PM.
  await page.locator('input[type=time]').click({ offset: { x: 14, y: 14 } });
  await page.keyboard.type('0230PM');
  await named('Save').click();
  await see('Every day at 2:30 PM');
  await named('Pause Chase late orders').click();
  // The changed label shows that the pause has taken effect, which the checks of the states
  // further down rely on.
  await named('Resume Chase late orders').wait();
  await expectAccessible(page);

  // A pause of the room leaves every choice as it was.
  await named('Pause room').click();
  await named('Pause').click();
  await see('Room paused.');
  // The stock job stays active but loses its next time, while the job paused by hand keeps its own
  // status. That difference is what lets resuming the room restore the earlier choices.
  expect(states()).toEqual([
    ['paused', false],
    ['active', false],
  ]);
  // Asking for a check at once must not get round the pause, so no run may start.
  expect((await roomJobs.checkRoomBackground({ ...room, now: true })).runId).toBeNull();
  await page.locator('[role=dialog] ::-p-aria([name="Resume"][role="button"])').click();
  await see('Room is active');
  // Resuming the room gives the stock job its next time back, and leaves the job that was paused
  // on its own as it was.
  expect(states()).toEqual([
    ['paused', false],
    ['active', true],
  ]);
  expect(roomJobs.getRoomBackground(...key)).toMatchObject({ enabled: true, reason: null });
  await named('Resume Chase late orders').click();
  await named('Pause Chase late orders').wait();
  expect(states()[0]).toEqual(['active', true]);

  await named('Crew', 'tab').click();
  await named('+ Add a teammate').click();
  await named('Otto', 'menuitem').click();
  await named('More for Otto').wait();
  await named('Schedule', 'tab').click();
  await named('Actions for Count the stock').click();
  await named('Otto', 'menuitem').click();
  await named('Crew', 'tab').click();
  await see('Owns: Count the stock');
  // Handing a job to a teammate must not count as a change of the room's scope.
  expect(roomJobs.getRoomBackground(...key).scopeChanged).toBe(false);
  await expectAccessible(page);

  await named('About', 'tab').click();
  await named('New standing rule', 'textbox').fill('Never promise a date');
  await named('Add rule').click();
  await page.locator('[role=dialog] li ::-p-text(Never promise a date)').wait();
  await expectAccessible(page);
  await named('Knowledge', 'tab').click();
  await see('standing rules');
  await expectAccessible(page);

  await named('Advanced', 'tab').click();
  await named('Monthly budget', 'textbox').fill('2,500');
  await page.keyboard.press('Enter');
  await see('of 2,500 credits');
  // The typed thousands separator must be understood: "2,500" is stored as the number 2500.
  expect(roomJobs.getProgramRoomBudget(...key).monthlyLimitCredits).toBe(2500);
  await expectAccessible(page);

  // What is typed is kept, even when the dialog is closed in the middle of it.
  await named('About', 'tab').click();
  await named('Guardrails', 'textbox').fill('Ask before refunds');
  // Closes the dialog with no save step before it. The value is then polled, as it may be written
  // a moment later.
  await page.keyboard.press('Escape');
  await expect
    .poll(() => roomDefinitions.getProgramCharter(...key)?.guardrailsText)
    .toBe('Ask before refunds');

  // Queued before the message is sent, so that the turn finds its reply waiting.
  models.reply('Two orders are late.');
  await page.locator('textarea[aria-label="Message the room"]').fill('Which orders are late?');
  await page.keyboard.press('Enter');
  await named('Activity', 'tab').click();
  await see('Next scheduled check:');
  await page.locator('[aria-label="Past activity"] ::-p-text(Which orders are late?)').click();
  await see('No tool actions recorded yet.');
  await expectAccessible(page);
  await named('Back to Activity').click();

  await openScreen(page, '?panel=advanced');
  await named('Remove…').click();
  // The confirmation counts both jobs, also after one was rescheduled and given to a teammate.
  await see('2 standing jobs');
  await named('Remove room').click();
  await see('was removed.');
  expect(roomSetup.listWorkspacePrograms(room.workspaceId).map(({ id }) => id)).not.toContain(room.programId);
});
