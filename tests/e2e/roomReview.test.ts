import { afterAll, beforeAll, expect, test } from 'vitest';
import { bindGmail } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { INBOX_WORK_CONTRACT } from '#main/rooms/definitions/inboxWorkContract.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { verifyEmailSource } from '#main/rooms/definitions/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { connectGmail, GMAIL_CONNECTION } from '../support/standIns/gmail/connectGmail.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import type { Mail } from '../support/standIns/gmail/mailbox.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const gmail = new GmailStandIn();
const { mailbox } = gmail;
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  await gmail.start();
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1', TAVRIN_ROOM_SETUP_INTERVIEW: '0' },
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
const DIALOG = '[role=alertdialog]';
const sender = (name: string) => `${WALL} article[aria-label="${name}"]`;
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read);
/**
 * Gives the visible text of all matches, one per line, and an empty string when nothing matches,
 * so a check for absence also holds when the element is gone.
 */
const textOf = (where: string) =>
  app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));
const see = (text: string, where = WALL) => eventually(() => textOf(where)).toContain(text);
/**
 * Skips disabled buttons in both forms, the attribute and aria-disabled, so the click waits until
 * the action can be taken.
 */
const press = (text: string, within = WALL) =>
  app.page.locator(`${within} button:enabled:not([aria-disabled])::-p-text(${text})`).click();
const choose = (text: string) =>
  app.page.locator(`[role=menu] [role=menuitem]:not([data-disabled]) ::-p-text(${text})`).click();
/**
 * Returns the cards in document order, which is the order of rank on the wall.
 */
const senders = () => app.page.$$eval('[data-sender-key]', (cards) => cards.map((card) => card.ariaLabel));
/**
 * Takes the label first and the mail second, so it fits map and filter. It looks the message up
 * anew at each call, because labels change while the test runs.
 */
const has = (label: string) => (mail: Mail) => mailbox.messages.get(mail.id)?.labels.includes(label);

test('a custom room reviews its mail into sender cards and ranked work', async () => {
  const { page } = app;
  const room = addRoom({ definition: { workContract: INBOX_WORK_CONTRACT } });
  bindGmail(room);
  // Comes after the binding and before the page opens, so the review starts from a verified
  // source.
  await verifyEmailSource({ ...room, connectionId: GMAIL_CONNECTION });
  mailbox.receive({
    from: 'Dana Reyes <dana@shop.example>',
    subject: 'Cake',
    text: 'Can you confirm today?',
  });
  mailbox.receive({ from: 'Omar Haddad <omar@cafe.example>', subject: 'Rye', text: 'Do you bake rye?' });
  const holiday = mailbox.receive({
    from: 'Lena Fox <lena@mill.example>',
    subject: 'Holiday',
    text: 'We close in May.',
  });
  const notice = mailbox.receive({
    from: 'Swiftpost <track@swiftpost.example>',
    subject: 'Delivered',
    text: 'Your parcel has arrived.',
    headers: { 'Auto-Submitted': 'auto-generated' },
  });
  // These three carry an unsubscribe header and the parcel notice above an automatic one, while
  // Lena's mail has neither. That difference shows in what is marked read later.
  const news = ['Spelt', 'Prices', 'Ovens'].map((subject) =>
    mailbox.receive({
      from: 'Flour Weekly <news@flour.example>',
      subject,
      text: `All about ${subject}.`,
      headers: { 'List-Unsubscribe': '<https://flour.example/leave>' },
    }),
  );

  await openScreen(page, '/programs/orders');
  await press('Review my unread email', '[aria-label="Room actions"]');
  await choose('Full source scan');
  // Seven mails from five senders: two senders ask something, and the other three are handled. The
  // counts are of cards, so the three newsletters make one.
  await see('Handled for you · 3');
  await see('Needs you · 2');
  // The older mail leads, for its deadline.
  expect((await senders()).slice(0, 2)).toEqual(['Dana Reyes', 'Omar Haddad']);
  // Once: what the room tells of a review stands for the reply of its run.
  await see('I reviewed 7 emails', 'body');
  // Polled, as the run's own reply may show for a moment before the room's account takes its
  // place.
  await eventually(() => textOf('body')).not.toContain('7 emails reviewed');
  await expectAccessible(page);

  const flour = sender('Flour Weekly');
  await press('Mark all 3 read', flour);
  await see('Marked 3 read', flour);
  expect(news.map(has('UNREAD'))).toEqual([false, false, false]);

  // A member leaves the digest before the undo, which changes the digest's revision.
  await page.locator(`${flour} li:first-child button[aria-haspopup=menu]:enabled`).click();
  await choose('Move to Work');
  await see('Needs you · 3');
  // Noted before the undo, to know which newsletter left the digest.
  const moved = await textOf(`${flour} li[data-card-id]`);
  await press('Undo', flour);
  // The undo reaches just the mails still in the digest. If Spelt was moved, it stays read while
  // the other two turn unread: false, true, true.
  await eventually(() => news.map(has('UNREAD'))).toEqual(
    news.map(({ subject }) => !moved.includes(subject)),
  );

  await press('Archive', sender('Swiftpost'));
  await see('gmail_archive', DIALOG);
  await see(notice.id, DIALOG);
  // The dialog names the tool and the message, but nothing may happen to the mail until Run action
  // is pressed.
  expect(has('INBOX')(notice)).toBe(true);
  await press('Run action', DIALOG);
  await see('Archived', sender('Swiftpost'));
  expect(has('INBOX')(notice)).toBe(false);

  await page.locator(`${WALL} h3::-p-text(Reviewed emails)`).click();
  await see('Agent judgment · 90%');
  await press('Mark 3 fact-backed read');
  await see('Mark 3 fact-backed messages read?', DIALOG);
  await press('Mark read', DIALOG);
  // Lena's mail was judged by the agent and not by a fact such as a header, so it must be the one
  // left unread among these five.
  await eventually(() => [notice, ...news, holiday].filter(has('UNREAD'))).toEqual([holiday]);
  await press('Keep unread');
  // Keep unread offers a rule for this sender, and the rule joins the room's rules only after Add
  // rule is pressed.
  await see('Keep messages from Lena Fox');
  await expectAccessible(page);
  await press('Add rule');
  await see('Added to this room’s rules.', 'body');

  await press('Cake', sender('Dana Reyes'));
  await page.waitForSelector(`${sender('Dana Reyes')} textarea[aria-label=Reply]`);
  // Opening the reply must not send it, and the whole review before it has sent nothing either.
  expect(mailbox.sent).toEqual([]);
});
