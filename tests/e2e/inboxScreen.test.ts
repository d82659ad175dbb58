import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { checkRoomBackground } from '#main/rooms/jobs/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import type { Mail } from '../support/standIns/gmail/mailbox.ts';
import { fillSampleInbox } from '../support/standIns/gmail/sampleInbox.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const room = { workspaceId: 'default', programId: 'inbox' };
const gmail = new GmailStandIn();
const { mailbox } = gmail;
let models: ModelStandIns;
let app: TestApp;
let unread: Mail[];

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  await gmail.start();
  // Kept so that mailsFrom can find a sender's mails later, even after their labels have changed.
  unread = fillSampleInbox(mailbox);
  app = await testApp({
    signedIn: true,
    env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1', TAVRIN_ROOM_SETUP_INTERVIEW: '0' },
  });
  await app.page.setViewport({ width: 1280, height: 800 });
  await connectOffline(app.dataDir);
  await preloadMarkdownConversion();
  installSolutionPack('email-triage', room.workspaceId);
});

afterAll(async () => {
  await app.stop();
  await models.stop();
  gmail.stop();
});

const WALL = 'aside[aria-label=Wall]';
const REPLY = 'textarea[aria-label=Reply]';
const sender = (name: string) => `${WALL} article[aria-label="${name}"]`;
/**
 * Runs the read again until the matcher passes or time is up, so it has to be given a function
 * that reads afresh, not a value.
 */
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read);
/**
 * Joins the text of all that matches. Nothing found gives an empty string, so see goes on polling
 * for a card that is not drawn yet.
 */
const textOf = (where = WALL) =>
  app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));
const see = (text: string, where = WALL) => eventually(() => textOf(where)).toContain(text);
/**
 * Waits for a button that is neither disabled nor marked aria-disabled, so a press during a
 * running action waits for its end. The text need only be contained, which is why callers narrow
 * the search with within.
 */
async function press(text: string, within = WALL) {
  const button = await app.page
    .locator(`${within} button:enabled:not([aria-disabled])::-p-text(${text})`)
    .waitHandle();
  // Clear of the list's header, under which a button counts as in view.
  await button.evaluate((found) => found.scrollIntoView({ block: 'center' }));
  await button.asLocator().click();
}
const choose = (text: string) =>
  app.page.locator(`[role=menu] [role=menuitem]:not([data-disabled]) ::-p-text(${text})`).click();
const filterBy = (chip: string) =>
  app.page.locator(`[aria-label="Filter Work"] > span ::-p-text(${chip})`).click();
/**
 * Searches only the mails of the sample inbox. Those that a test receives later are not in the
 * list, so they do not change its counts.
 */
const mailsFrom = (name: string) => unread.filter((mail) => mail.header('From').includes(name));
/**
 * Asks the mailbox by id at each call, and gives undefined for a mail that is missing.
 */
const labelsOf = (mail: Mail | undefined) => mailbox.messages.get(mail?.id ?? '')?.labels;
/** Each sender that is drawn, and how far down the window it stands. */
const places = () =>
  app.page.$$eval('[data-sender-key]', (cards) =>
    cards.map((card) => [card.ariaLabel, card.getBoundingClientRect().top]),
  );

/** A check that the window knows nothing of. It reads again when the owner comes back to it. */
async function checkBehindItsBack() {
  // The check has to be finished before the event is sent, or the page would read the old state
  // again.
  await checkRoomBackground({ ...room, now: true });
  await app.page.evaluate(() => document.dispatchEvent(new Event('visibilitychange', { bubbles: true })));
}

describe('a day in the Inbox', { timeout: 300_000 }, () => {
  test('opening the room reviews the mailbox', async () => {
    const { page } = app;
    await openScreen(page, '/programs/inbox');
    // The only Gmail account needs no choice.
    await eventually(() => textOf()).toMatch(/Reviewed your \d+ newest unread in \d+ conversations at/);
    await see('Review reply', sender('Greg Stone'));
    // The word boundary matters: "12 newest unread" in the review line does not match, while "2
    // new" does.
    expect(await textOf()).not.toMatch(/Waiting to be sorted|\d new\b/);
    await expectAccessible(page);
  });

  test('a reply is edited, renewed for a newer mail with its text kept, and sent once', async () => {
    const { page } = app;
    const greg = sender('Greg Stone');
    const [first] = mailsFrom('Greg Stone');
    // Answers Greg's first mail with the same sender and subject, so that it lands in the
    // conversation his card already stands for.
    const gregAdds = (text: string) =>
      mailbox.receive({
        from: first?.header('From') ?? '',
        to: mailbox.account,
        inReplyTo: first,
        subject: first?.header('Subject') ?? '',
        text,
      });
    await press('Review reply', greg);
    await page.locator(REPLY).fill('Hi Greg, the proof goes out at noon.');
    await expectAccessible(page);

    // Unsaved text outlives the card's passing to a newer mail.
    gregAdds('And could it be in green?');
    await checkBehindItsBack();
    // The check has moved the card to the newer mail while the reply was still unsaved, so the
    // owner has to say what becomes of the text.
    await press('Keep my changes', greg);
    await press('Send email', greg);
    // A mail that no check has seen yet stops the reply, until the owner takes it on.
    gregAdds('Sorry, make that blue.');
    // Confirming is not enough here: the mailbox holds a mail that came after the last check, and
    // the card shows a warning instead of sending.
    await press('Send email', '[role=alertdialog]');
    await see('This reply answers an earlier email.', greg);
    await press('Reply to the newer email', greg);
    await eventually(() => textOf(greg)).not.toContain('This reply answers an earlier email.');
    await see('Review reply', greg);
    await press('Send email', greg);
    await see('Send this exact reply?', 'body');
    // Two confirmations have been asked for by now and one was given, yet nothing may have left
    // before the next press.
    expect(mailbox.sent).toEqual([]);
    await press('Send email', '[role=alertdialog]');

    await see('Sent and marked read.');
    await eventually(() => page.$(greg)).toBeNull();
    // One element in the array means one mail in all, so the attempt that was stopped did not go
    // out late.
    expect(mailbox.sent).toMatchObject([{ text: expect.stringContaining('the proof goes out at noon') }]);
    await press('Close', `${WALL} [data-card-id]`);
  });

  test('archive, remind, unsubscribe, and a mark-all that is undone', async () => {
    const { page } = app;
    // The mailbox already holds the reply of the test before, so only what comes after this count
    // belongs to this test.
    const before = mailbox.sent.length;
    await press('Archive', sender('Anna Holt'));
    await eventually(() => page.$(sender('Anna Holt'))).toBeNull();
    // Read once and not polled: the mailbox must have been changed by the time the card is gone.
    expect(labelsOf(mailsFrom('Anna Holt')[0])).not.toContain('INBOX');

    await press('More', sender('Maria Lopez'));
    await choose('Tomorrow');
    await see('Comes back on', sender('Maria Lopez'));
    // A reminder only puts the mail off. It stays unread in the mailbox, unlike one that is marked
    // read.
    expect(labelsOf(mailsFrom('Maria Lopez')[0])).toContain('UNREAD');

    await filterBy('Newsletters');
    await press('Unsubscribe', sender('Riverton Gazette'));
    await press('Unsubscribe', '[role=alertdialog]');
    await eventually(() => mailbox.sent.slice(before).map((mail) => mail.header('To'))).toEqual([
      expect.stringContaining('unsubscribe@rivertongazette.example'),
    ]);

    const weekly = sender('Sign Trade Weekly');
    const stillUnread = () =>
      mailsFrom('Sign Trade Weekly').filter((mail) => labelsOf(mail)?.includes('UNREAD')).length;
    await press('Channel letters are back', weekly);
    // Makes sure that the first press has taken effect before the same button is pressed again.
    await page.waitForSelector(`${weekly} iframe`);
    await press('Channel letters are back', weekly);
    await press('Summarize', weekly);
    await see('Summary of 6 emails', weekly);
    await page
      .locator(`${weekly} button[aria-label="Rank Sign Trade Weekly lower"]:not([aria-disabled])`)
      .click();
    await see('Move now', weekly);
    await expectAccessible(page);
    // Only the names are kept, not the heights, since Undo has to restore the order and not each
    // pixel.
    const order = (await places()).map(([name]) => name);
    await page.locator(`${weekly} button[aria-label^="More for"]`).click();
    await choose('Mark all 6 from Sign Trade Weekly read');
    await see('Marked 6 emails from Sign Trade Weekly read');
    await eventually(() => page.$(weekly)).toBeNull();
    expect(stillUnread()).toBe(0);
    await see('no older unread left');
    await press('Undo');
    await eventually(async () => (await places()).map(([name]) => name)).toEqual(order);
    // The six mails that went from unread to 0 are all unread again, so Undo reached the mailbox
    // and not just the page.
    expect(stillUnread()).toBe(6);
    await filterBy('All');
  });

  test('a mail that is read in Gmail closes here, and the lookup says so', async () => {
    const { page } = app;
    await page.waitForSelector(sender('Tom Becker'));
    // Changes the label in the mailbox directly, as reading the mail elsewhere would, so the page
    // learns of it only through the check.
    mailbox.relabel(mailsFrom('Tom Becker')[0]?.id ?? '', { remove: ['UNREAD'] });
    await checkBehindItsBack();
    await eventually(() => page.$(sender('Tom Becker'))).toBeNull();
    await page.locator('input[aria-label="Find an email"]').fill('becker');
    await see('Not on Work: read in Gmail');
    await page.locator(`${WALL} button[aria-label=Clear]`).click();
  });

  test('the list holds still under the hand while new mail arrives', async () => {
    const { page } = app;
    // The pointer has to rest on the list before the mail comes, as this is the state in which
    // nothing may move.
    await page.hover('[data-sender-key]');
    const before = await places();
    mailbox.receive({
      from: 'Ana Ruiz <ana@mill.example>',
      subject: 'Shop sign',
      text: 'Could you make one?',
    });
    await checkBehindItsBack();
    await see('1 new, 1 needs you');
    // Compares names and distances from the top, so even a card that only slid down by some pixels
    // would fail. The new mail is announced in a line and joins the list after Show.
    expect(await places()).toEqual(before);
    await press('Show');
    await see('Shop sign', sender('Ana Ruiz'));
  });
});
