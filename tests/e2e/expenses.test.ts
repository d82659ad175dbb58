import { readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { endProviderAccess } from '#main/connections/authorization/endProviderAccess.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { createFromIntent, skipRoomSetup } from '#main/rooms/setup/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { QUICKBOOKS_CONNECTION } from '../support/standIns/connectQuickbooks.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { addSampleReceipts } from '../support/standIns/offline/expenses.ts';
import { startQuickbooksStandIn } from '../support/standIns/quickbooksStandIn.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
const gmail = new GmailStandIn();
/**
 * Started while the module loads, so that the books below can be a constant and the env is ready
 * when the app starts.
 */
const quickbooks = await startQuickbooksStandIn();
const { books } = quickbooks;
let models: ModelStandIns;
let app: TestApp;
/**
 * Set by the first test. The card helpers below read it when they are called, so they are of no
 * use before that.
 */
let room: string;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  await gmail.start();
  // The receipts lie in the mailbox before the app starts, so the Inbox finds them on its first
  // reading.
  addSampleReceipts(gmail.mailbox);
  app = await testApp({
    signedIn: true,
    env: { ...models.env, ...gmail.env, ...quickbooks.env, TAVRIN_OFFLINE: '1' },
  });
  await app.page.setViewport({ width: 1400, height: 900 });
  // Needs the data directory of the started app, so it can't move further up.
  await connectOffline(app.dataDir);
});

afterAll(async () => {
  // The app goes first, while the services that it may still be calling are there to answer.
  await app.stop();
  await models.stop();
  gmail.stop();
  quickbooks.stop();
});

const WALL = 'aside[aria-label=Wall]';
const ASKING = '[role=alertdialog]';
const go = (path: string) => openScreen(app.page, path);
/**
 * Reads the rendered text, so hidden parts don't count. Where nothing matches, the result is an
 * empty string instead of an error, which lets a poll go on until the element appears.
 */
const textOf = (where: string) =>
  app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));
const see = (text: string, where = WALL) => expect.poll(() => textOf(where)).toContain(text);
/**
 * The locator waits until a matching button is there and enabled. The text may be just a part of
 * the label, so the second argument narrows the place where a label could occur twice.
 */
const press = (text: string, within = WALL, count = 1) =>
  app.page.locator(`${within} button:enabled::-p-text(${text})`).click({ count });

/**
 * Records without an expense candidate give an empty list, which flatMap drops, so ordinary cards
 * of the room are left out.
 */
const cardIds = () =>
  listRoomRecords(workspaceId, room).flatMap(({ row, result }) => (result.expenseCandidate ? row.id : []));

async function openCard(id: string) {
  await go(`/programs/${room}`);
  await app.page.locator(`[data-card-id="${id}"] h3`).click();
}

/** Sends a sender's receipt from the Inbox, and opens the card that it became. */
async function sendFromInbox(sender: string) {
  await go('/programs/inbox');
  // Noted before the press: the new card is known only as the id that was not there earlier.
  const before = new Set(cardIds());
  await press('Send to', `${WALL} article[aria-label="${sender}"]`);
  // Waits for the notice before the ids are read again. Read too early, the list would still be
  // the old one and no new id would be found.
  await see('Nothing goes to QuickBooks until you approve it there.', 'body');
  const id = cardIds().find((one) => !before.has(one)) ?? '';
  await openCard(id);
  return id;
}

/**
 * Nothing is fetched from this address. It is compared with the one the provider redirects to, and
 * the page from the docs folder is run in its place.
 */
const REDIRECT = 'https://birchroofing.example/quickbooks.html';

/** The owner's browser: from the provider to the page that they host, whose script leads back to Tavrin. */
async function signInThroughOwnPage(address: string) {
  // The redirect is not followed, so that its location header can be read here.
  const { headers } = await fetch(address, { redirect: 'manual' });
  const { href, search } = new URL(headers.get('location') ?? '');
  // The provider must lead to exactly this page, with nothing added but the query.
  expect(href).toBe(REDIRECT + search);
  const page = readFileSync(new URL('../../docs/quickbooks-redirect.html', import.meta.url), 'utf8');
  // Runs the page's own script with a bare location and document. Its replace function is the
  // promise's resolve, so the address that the script would go to becomes the result. If the
  // script never calls it, the wait doesn't end.
  const back = await new Promise<string>((replace) =>
    runInNewContext(/<script>(.*)<\/script>/s.exec(page)?.[1] ?? '', {
      location: { search, replace },
      document: { getElementById: () => ({}) },
    }),
  );
  // Stands for the browser arriving back at the app, which completes the sign-in.
  await fetch(back);
}

describe('receipts on their way into the books', () => {
  test('a room for receipts is set up', async () => {
    const intent = 'Log my receipts in QuickBooks';
    const made = await createFromIntent({ workspaceId, intent, ignorePackMatch: true });
    if (made.kind !== 'created') throw new Error('No room was made');
    room = made.programId;
    await go(`/programs/${room}`);
    await press('The largest amounts', '[role=log]');
    await press('Looks good', '[role=log]');
    await see('All set.', '[role=log]');

    await go(`/programs/${room}?wall=channels`);
    await press('Create address');
    await app.page.locator('::-p-aria([name="Take in email"][role="switch"])').click();
    await expect.poll(() => textOf(WALL)).toMatch(/Checked|Not checked yet/);
    await go(`/programs/${room}?panel=direvi`);
    await app.page.locator('::-p-aria([name="Process expenses automatically"][role="switch"])').click();
    // The count is 0 because no receipt has been sent to the room yet.
    await see('0 unresolved cards are tracked now.', ASKING);
    await press('Start processing', ASKING);
    await see('Each new receipt is read', '[role=dialog]');
    await expectAccessible(app.page);

    installSolutionPack('email-triage', workspaceId);
    // Until its interview has ended, the Inbox reads no mail.
    skipRoomSetup(workspaceId, 'inbox');
    await go('/programs/inbox');
    // It reads the only Gmail account unasked.
    await see('Kestrel Films');
  });

  test('one with a new vendor and an unclear account is answered, approved and posted to the cent', async () => {
    await sendFromInbox('Kestrel Films');
    await press('Mastercard');
    await expectAccessible(app.page);
    await press('Import to QuickBooks');
    await see('Kestrel Films (new: posting this adds it', ASKING);
    expect(await textOf(ASKING)).toMatch(/Birch Roofing.*\$1,104\.35.*Office Supplies.*Mastercard/s);
    await expectAccessible(app.page);
    // Looked at before the approval: the question alone must not have posted anything. The one
    // vendor was in the books from the start.
    expect([books.Purchase.length, books.Vendor.length]).toEqual([0, 1]);

    // Clicks twice on purpose. The check of the purchases below accepts a list of exactly one, so
    // a second posting from the second click would fail it.
    await press('Approve and post', ASKING, 2);
    await see('Logged in QuickBooks (Birch Roofing)');
    // The empty object matches the vendor that was already there; the new one must come second,
    // and there may be no third.
    expect(books.Vendor).toMatchObject([{}, { DisplayName: 'Kestrel Films' }]);
    expect(books.Purchase).toMatchObject([
      {
        TotalAmt: 1104.35,
        AccountRef: { value: '41' },
        EntityRef: { value: books.Vendor[1]?.Id },
        Line: [{ Amount: 1104.35, AccountBasedExpenseLineDetail: { AccountRef: { value: '15' } } }],
      },
    ]);
  });

  test('its twin is recognised', async () => {
    await sendFromInbox('Cardpost');
    // The warning has to name the number of the purchase posted by the test before, so this test
    // can't run alone.
    await see(`This may be a duplicate of reference ${String(books.Purchase[0]?.DocNumber)}`);
    expect(await textOf(WALL)).not.toContain('Import to QuickBooks');
    await press('Close as duplicate');
    await see('Closed without an import.');
    expect(books.Purchase).toHaveLength(1);
  });

  test('one waits out an expired sign-in, and is found again when its confirmation is lost', async () => {
    // Happens before the receipt is sent, so the card is made while QuickBooks already refuses the
    // sign-in.
    quickbooks.expireSignIn();
    const id = await sendFromInbox("O'Brien Paper");
    await see('QuickBooks needs sign-in.');
    await see('Resume this card');
    await app.page.locator(`${WALL} a::-p-text(Open Connections)`).click();
    // Has to be set before the press on reconnect, since the address opened by that press is
    // expected to lead to this page.
    vi.stubEnv('QUICKBOOKS_OAUTH_REDIRECT_URL', REDIRECT);
    await app.page.locator('[aria-label="Reconnect QuickBooks"]').click();
    // The app notes the addresses it opens outside its own page; the last one is where the owner
    // would sign in.
    await expect.poll(() => app.opened.at(-1)).toContain('/authorize?');
    await signInThroughOwnPage(app.opened.at(-1)!);

    // The way through Connections left the room, so the card is opened anew.
    await openCard(id);
    await see('Ready for QuickBooks');
    // Set up before the import: the purchase reaches the books, but the app gets no confirmation
    // of it.
    void quickbooks.troubleNextPurchase('saveThenDrop');
    await press('Import to QuickBooks');
    await press('Approve and post', ASKING);
    await see('QuickBooks did not confirm this purchase.');
    await press('Check status');
    await see('Logged in QuickBooks');
    // The exact list shows that the status check found the saved purchase. Posting it again would
    // have given 19.99 twice.
    expect(books.Purchase.map(({ TotalAmt }) => TotalAmt)).toEqual([1104.35, 19.99]);
  });

  test('the sign-in is ended in the form that QuickBooks takes', async () => {
    expect(await endProviderAccess(QUICKBOOKS_CONNECTION)).toBe('revoked');
  });
});
