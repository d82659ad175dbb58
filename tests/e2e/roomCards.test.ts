import { afterAll, beforeAll, expect, test } from 'vitest';
import { publishRoomResultTool } from '#main/rooms/cards/publishing/publishRoomResultTool.ts';
import { bindGmail, callAsAgent, replyTo } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { connectGmail } from '../support/standIns/gmail/connectGmail.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '../support/standIns/modelStandIns.ts';
import { answerAboutRun } from '../support/standIns/offline/runReports.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const gmail = new GmailStandIn();
let models: ModelStandIns;
let app: TestApp;
let mailId: string;

/** Rewrites the reply with the day that the owner's answer names. */
function answer({ tools, prompt, body }: ModelRequest) {
  // A request without tools cannot publish anything, so it gets a report about the run, or an
  // empty JSON list when there is none to give.
  if (tools.length === 0) return [answerAboutRun({ prompt, body }) ?? '[]'];
  const messages = JSON.stringify(body.messages);
  // A tool result among the messages means that the card has been published already. Plain text
  // ends the turn here; another call would publish again.
  if (messages.includes('tool_use_id')) return ['The reply is rewritten.'];
  // The day is read from the owner's answer in the serialized messages: "Which day?: Friday"
  // captures Friday and gives "They come on Friday."
  const input = replyTo(mailId, {
    draft: `Hi Dana,\n\nThey come on ${/Which day\?: (\w+)/.exec(messages)?.[1]}.`,
  });
  return [{ calls: [{ name: 'publish_room_result', input }] }];
}

beforeAll(async () => {
  await gmail.start();
  models = await startModelStandIns({ answer });
  app = await testApp({
    signedIn: true,
    env: {
      ...models.env,
      ...gmail.env,
      TAVRIN_OFFLINE: '1',
      TAVRIN_PROPOSED_ACTIONS: '0',
      TAVRIN_ROOM_SETUP_INTERVIEW: '0',
    },
  });
  await app.page.setViewport({ width: 1400, height: 900 });
  await connectGmail();
});
afterAll(async () => {
  await app.stop();
  await models.stop();
  gmail.stop();
});

const WALL = 'aside[aria-label=Wall]';
const REPLY = 'textarea[aria-label=Reply]';
const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', ({ innerText }) => innerText)).toContain(text);
const button = (text: string, within = WALL) => app.page.locator(`${within} button::-p-text(${text})`);
/**
 * Reads the value, because typing in a textarea does not change its text content.
 */
const reply = () => app.page.$eval(REPLY, ({ value }) => value);

test("a card's question is answered, its reply edited, and sent once", { timeout: 300_000 }, async () => {
  const { page } = app;
  const room = addRoom();
  bindGmail(room);
  mailId = gmail.mailbox.receive({
    from: 'Dana Reyes <dana@shop.example>',
    subject: 'Chairs',
    text: 'When do they come?',
  }).id;
  const options = ['Tuesday', 'Friday'].map((day) => ({ value: day, label: day }));
  const missing = [{ key: 'day', label: 'Which day?', options, suggested: 'Tuesday' }];
  // The draft holds the placeholder [day] and names the matching missing fact, which is what makes
  // the card ask before the reply can be finished.
  await callAsAgent(room, publishRoomResultTool, replyTo(mailId, { draft: 'They come on [day].', missing }));
  await openScreen(page, '/programs/orders');

  await page.locator(`${WALL} h3::-p-text(Dana asks about the chairs)`).click();
  await see('Replace draft placeholders');
  await expectAccessible(page);
  await button('Friday').click();
  await button('Update reply').click();
  await expect.poll(reply).toContain('They come on Friday.');

  await page.locator(REPLY).fill('They come on Friday, before noon.');
  // The edit has not been sent or confirmed, so the reload shows that it outlives the page. The
  // card must then be opened again.
  await page.reload();
  await see('Unsaved changes');
  await page.locator(`${WALL} h3::-p-text(Dana asks about the chairs)`).click();
  await button('Review reply').click();
  await button('Send email').click();
  await see('Send this exact reply?');
  await expectAccessible(page);
  // The first Send email merely opens the confirmation, so the mailbox must still be empty here.
  expect(gmail.mailbox.sent).toEqual([]);
  // A double click on purpose: the check below compares the whole list, so a second mail would
  // fail it.
  await button('Send email', '[role=alertdialog]').click({ count: 2 });

  await see('Sent and marked read.');
  expect(gmail.mailbox.sent).toMatchObject([
    { text: expect.stringContaining('They come on Friday, before noon.') },
  ]);
});
