/*
 * Plays through the rooms of a demo workspace: the records of one, a prepared request, a form, a
 * reply saved as a workflow, and an agent who joins another. The page does what the owner would
 * do, while flags and one finished reply are written directly from this process. The room is
 * opened by the first test, and the next two go on in it, so the order counts. Replies for its
 * turns come from a queue that each test fills as it needs.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { chatMessages, getDb, playbooks, timestamp } from '#main/db/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { addAgent, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { programRoomIncludesAgent } from '#main/rooms/definitions/roomAgents.ts';
import { roomRow } from '#main/rooms/definitions/roomBinding.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;
/** For the room's turns. Every other call of a model fails, a rehearsal's too. */
const replies: string[] = [];

beforeAll(async () => {
  models = await startModelStandIns({
    // A turn of the room is known by the name of its tool in the request. Only then is a reply
    // taken from the queue, so other calls cannot use one up; with the queue empty, a turn fails
    // as well.
    answer: ({ body }) => [
      (JSON.stringify(body).includes('publish_room_result') && replies.shift()) || { fail: 'unscripted' },
    ],
  });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: Object.fromEntries(baseUrls),
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const FIELD = 'textarea[aria-label="Message the room"]';
const see = (text: string) => app.page.locator(`::-p-text(${text})`).wait();
const open = () => openScreen(app.page, '/programs/kv-shipments');
/**
 * The newest request of the room itself, since other calls may have been made after it.
 */
const lastTurn = () =>
  models.requests
    .map(({ body }) => JSON.stringify(body))
    .findLast((body) => body.includes('publish_room_result'));

async function sendDelays(more: string, reply: string) {
  // Opens the list of prepared requests. Enter puts the chosen one into the field, and the further
  // text is typed after it.
  await app.page.type(FIELD, '/del');
  await app.page.locator('[role=option] ::-p-text(Delayed shipments)').wait();
  await app.page.keyboard.press('Enter');
  await app.page.type(FIELD, more);
  // Waits until the button can be pressed, so that the click is not lost.
  await app.page.locator('form button[type=submit]:enabled').click();
  await see(reply);
}

test('the demo room shows its records, and a prepared request asks for its review', async () => {
  await open();
  await see('It belongs to the Kel Vane demo workspace');
  // Before this the room only says where it belongs. With the flag set, a reload brings its
  // records.
  setProgramFlag(WORKSPACE, 'programs.kelvaneDemo', true);
  await app.page.reload();
  await see('Scanned 3 shipments — 2 exceptions on the wall');
  await see('Rotterdam to Newark · Northreach Line');
  await expectAccessible(app.page);

  replies.push('One is held.', 'Here is the notice.');
  await sendDelays(' Be brief.', 'One is held.');
  expect(lastTurn()).toContain('Kel Vane demo: Shipment Watch');
  // The request went out with words added to it, and the question for the review is missing. Sent
  // again as it was prepared, it carries the question.
  expect(lastTurn()).not.toContain('Is this notice right for the customer?');
  await sendDelays('', 'Here is the notice.');
  expect(lastTurn()).toContain('Is this notice right for the customer?');
});

test('a form of the chat opens under the same character', async () => {
  // Typed into the room that the test before left open, to show that the command works there as in
  // a chat.
  await app.page.type(FIELD, '/todo');
  await app.page.keyboard.press('Enter');
  await see('What has to be done?');
  await app.page.locator('button ::-p-text(Cancel)').click();
});

test('a reply that searched is saved as a workflow, and one that only talked is not', async () => {
  const { page } = app;
  await page.locator('button[aria-label="Save as workflow"]').click();
  // The replies so far used no tools, so there are no steps to save, and the dialog says so.
  await page.locator('[role=dialog] [role=alert]').wait();
  await page.keyboard.press('Escape');

  // The reply written below has to belong to the room's own conversation, or the open page would
  // not show it.
  const { sessionId = '' } = roomRow(WORKSPACE, 'kv-shipments') ?? {};
  // Each query gives a call and its result under the same id, so two searches make four entries.
  // The dialog counts two queries from them.
  const executionTrace = ['port delays', 'rail strikes'].flatMap((query, id) => [
    { type: 'tool_call', tool: 'web_search', input: { query }, id: `${id}` },
    { type: 'tool_result', tool: 'web_search', output: {}, durationMs: 1, outcome: 'ok', id: `${id}` },
  ]);
  const reply = { id: 'reply', sessionId, role: 'assistant' as const, content: 'Two ports are slow.' };
  // Written past the agent. The page has to pick it up without a reload.
  getDb()
    .insert(chatMessages)
    .values({ ...reply, executionTrace, createdAt: timestamp() })
    .run();
  await see('Two ports are slow.');
  // The locator waits until the conversation, which grows by this reply, has come to rest.
  await page
    .locator(
      '::-p-xpath((//*[text()="Two ports are slow."]/following::button[@aria-label="Save as workflow"])[1])',
    )
    .click();
  await see('Search the web with these 2 queries');
  await expectAccessible(page);
  await page.locator('button ::-p-text(Save workflow)').click();
  await see('it runs Mondays at 9:00 AM');
  // Polled until the check of the new workflow is over. Its rehearsal gets no reply from the
  // models, so the schedule, Mondays at 9:00, is stored but stays off.
  await vi.waitFor(() => {
    const learned = getDb()
      .select()
      .from(playbooks)
      .all()
      .find(({ programId }) => programId === 'kv-shipments');
    expect(learned?.trigger).toMatchObject({ schedule: '0 9 * * 1', enabled: false });
    expect(learned?.trigger?.pendingVerification).toBeUndefined();
  }, 20_000);
  await page.keyboard.press('Escape');
  await see('left the schedule off');
});

test('an agent joins a room from its direct chat', async () => {
  setProgramFlag(WORKSPACE, 'programs.oneTeammate', false);
  // The agent is created while the path is put together, so it exists before its chat is opened.
  await openScreen(app.page, `/programs/direct/${addAgent('penny')}`);
  await app.page.locator('button ::-p-text(Add to a room)').click();
  await app.page.locator('[role=menu] ::-p-text(Quote Desk)').click();
  await see('Added to the crew');
  // Asked of the room itself, so the message on the screen is not the only proof.
  expect(programRoomIncludesAgent(WORKSPACE, 'kv-quotes', 'penny')).toBe(true);
});
