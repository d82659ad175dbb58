/*
 * Shows three moments of a room's chat: a report of finished work, a problem that is dismissed,
 * and a question that must be found again after scrolling. The findings, runs, review and problem
 * are put in place before the page opens, so the first half reads ready-made history. The second
 * half queues two model replies and starts a live turn that halts at a question until the page
 * answers it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { storeApiKey } from '#main/models/index.ts';
import { listRoomAppProblems, raiseRoomAppProblem } from '#main/rooms/cards/rules/appProblems.ts';
import { WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { askRoom } from '#main/rooms/requests/roomRuns.fixture.ts';
import { addReviewingRoom, itemOf } from '#main/rooms/reviews/review.fixture.ts';
import { addFinding, addRun, addWorkflow } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ repliesForTurns: true });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  const off = { TAVRIN_ROOM_SETUP_INTERVIEW: '0', TAVRIN_ROOM_VOICE: '0' };
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: { ...Object.fromEntries(baseUrls), ...off },
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const inLog = (selector: string) => app.page.locator(`[role=log] ${selector}`);

test('a room tells what it did, a problem is dismissed, and a question scrolled away is found and answered', async () => {
  const { page } = app;
  const room = addReviewingRoom();
  addWorkflow('Price watch', 'orders');
  addFinding(addRun('found', 'Price watch', 0), 'Brass is up by a tenth', {});
  addRun('broken', 'Price watch', 60, { status: 'failed', error: 'The supplier did not answer' });
  const review = room.begin();
  // One item needs the owner and two do not, which gives the "2 summarized or cleared" expected
  // below.
  room.finish(review, [room.needing('a', review), itemOf('b'), itemOf('c')]);
  raiseRoomAppProblem(WORKSPACE, 'orders', {
    aboutTheApp: true,
    problemKey: 'auth',
    reason: 'auth',
    subject: 'Gmail',
  });
  await openScreen(page, '/programs/orders');

  await inLog('::-p-text(Brass is up by a tenth)').wait();
  await inLog('button ::-p-text(Scan details)').click();
  await inLog('::-p-text(2 summarized or cleared)').wait();
  await expectAccessible(page);
  await inLog('button ::-p-text(Dismiss)').click();
  // Dismissing must clear the stored problem, not just hide its card. The check is retried for up
  // to 15 seconds.
  await vi.waitFor(() => expect(listRoomAppProblems(WORKSPACE, 'orders')).toEqual([]), 15_000);

  // Queued in the order of use: this tool call raises the question, and the text after it answers
  // once a finish is chosen. Both must be ready before the room is asked.
  models.reply({
    calls: [
      {
        name: 'ask_user',
        input: { question: 'Which finish?', options: ['Brushed brass', 'Black powder coat'] },
      },
    ],
  });
  models.reply('Black it is.');
  // Not awaited, as the turn cannot end before its question is answered further down.
  askRoom(room, 'Quote the sign');
  await inLog('[data-waiting-card]').wait();
  // A low window leaves the log less room, so that scrolling to its top can take the waiting card
  // out of view.
  await page.setViewport({ width: 1200, height: 600 });
  // The upward wheel event comes first, so that the jump to the top looks like a scroll by the
  // user.
  await page.$eval('[role=log]', (log) => {
    log.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
    log.scrollTo(0, 0);
  });
  await inLog('button ::-p-text(1 waiting for you)').click();
  await inLog('[data-waiting-card] button ::-p-text(Black powder coat)').click();
  await inLog('::-p-text(Black it is.)').wait();
  // The answered card must also go away, or the room would still seem to wait.
  await page.waitForSelector('[data-waiting-card]', { hidden: true });
});
