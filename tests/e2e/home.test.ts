import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  connections,
  feedItems,
  getDb,
  knowledgeGaps,
  playbooks,
  rfpOpportunities,
  timestamp,
  todos,
  workflowRuns,
} from '#main/db/index.ts';
import { publishOpenGaps } from '#main/knowledge/gaps/gapCards.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { publishRoomResultTool } from '#main/rooms/cards/publishing/publishRoomResultTool.ts';
import { callAsAgent } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { verifyEmailSource } from '#main/rooms/definitions/index.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
const DAY_MS = 86_400_000;
const gmail = new GmailStandIn();
let models: ModelStandIns;
let app: TestApp;

/** Asks for a colour and repeats it. Everything else is answered as in an ordinary conversation. */
function answer(request: ModelRequest) {
  // Turned into one line of text, so that the pattern below can search across messages: line
  // breaks inside them are escaped.
  const messages = JSON.stringify(request.body.messages);
  // Requests without tools get the ordinary answer even if they hold the phrase, since ask_user
  // could not be called there.
  if (request.tools.length === 0 || !messages.includes('Ask for the colour')) return answerFriendly(request);
  // Looks only behind the first tool_result, because the question itself offers both colours. On
  // the first request there is none, so the colour stays undefined and the question is asked; once
  // the owner has chosen blue, the match is blue.
  const [, colour] = /tool_result.*?(green|blue)/.exec(messages) ?? [];
  if (colour) return [`The signs will be ${colour}.`];
  const input = {
    question: 'Which colour should the signs have?',
    options: ['green', 'blue'],
    inputId: 'colour',
  };
  // This call is what makes the run stop and wait for the owner.
  return [{ calls: [{ name: 'ask_user', input }] }];
}

beforeAll(async () => {
  models = await startModelStandIns({ answer });
  await gmail.start();
  app = await testApp({
    signedIn: true,
    env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1', TAVRIN_ROOM_SETUP_INTERVIEW: '0' },
  });
  await app.page.setViewport({ width: 1280, height: 800 });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
  gmail.stop();
});

const LIST = '[data-tour=briefings]';
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read);
const textOf = (where: string) =>
  app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));
const see = (text: string, where = LIST) => eventually(() => textOf(where)).toContain(text);
/**
 * Reads just the cards, so the same words elsewhere, as in a toast, don't count. It also holds
 * when no card is left at all.
 */
const isGone = (text: string) => eventually(() => textOf(`${LIST} article`)).not.toContain(text);

/** By keyboard, in the card that holds the text: a toast may lie over the button. */
async function press(label: string, ofCard: string) {
  // Runs inside the page, so it can use nothing from this file but the two strings handed to it.
  const focus = (cards: Element[], [text, name]: [string, string]) => {
    // Takes the last card with the text; where one article lies within another, that is the inner
    // one.
    const card = cards.findLast(({ textContent }) => textContent.includes(text));
    const buttons = [...(card?.querySelectorAll<HTMLElement>('button:enabled, a') ?? [])];
    // An aria label goes before the visible text, and the whole name must agree: "Pass" does not
    // find a button called "Pass on this".
    const button = buttons.find((one) => (one.ariaLabel ?? one.textContent).trim() === name);
    button?.focus();
    // True only if the button exists and really took the focus. Otherwise the poll tries again,
    // which covers cards that are still being drawn.
    return button !== undefined && button === document.activeElement;
  };
  await eventually(() => app.page.$$eval(`${LIST} article`, focus, [ofCard, label] as [string, string])).toBe(
    true,
  );
  // Goes to the focused element whatever lies on top of it, unlike a click, which goes to a point
  // on the screen.
  await app.page.keyboard.press('Enter');
}

const startRun = async (playbookId: string) =>
  ((await callFromPage(app.page, 'mutation', 'runs.start', { playbookId, workspaceId })) as { runId: string })
    .runId;
/**
 * Reads the table afresh at each call, as polling needs. An unknown run gives undefined.
 */
const statusOf = (runId: string) =>
  getDb()
    .select()
    .from(workflowRuns)
    .all()
    .find(({ id }) => id === runId)?.status;

function addPlaybook(id: string, name: string, more: Partial<typeof playbooks.$inferInsert>) {
  const [now, defaultAgentId] = [timestamp(), '__assistant__'];
  // The extra fields are spread last, so a caller can also replace the defaults before them.
  getDb()
    .insert(playbooks)
    .values({ id, name, workspaceId, defaultAgentId, createdAt: now, lastModified: now, ...more })
    .run();
}

/** Two runs that wait for the owner. */
async function addWaitingRuns() {
  // The instructions must hold the phrase that the model's answer looks for; with other words the
  // run would end without a question.
  addPlaybook('paint', 'Paint signs', { instructions: 'Ask for the colour.', requiredTools: ['ask_user'] });
  addPlaybook('price', 'Price check', { instructions: 'Compare the prices.', approvalRequired: true });
  const [question, approval] = [await startRun('paint'), await startRun('price')];
  // Both runs must have come to a stop before Home is opened, or its heading could still count
  // fewer than two.
  await eventually(() => [statusOf(question), statusOf(approval)]).toEqual([
    'awaiting_input',
    'awaiting_approval',
  ]);
  return { question, approval };
}

/** What others have left on Home. */
function addCards() {
  const createdAt = timestamp();
  const soon = new Date(Date.now() + 30 * 3_600_000).toISOString();
  const db = getDb();
  db.insert(todos)
    .values({ id: 'van', workspaceId, title: 'Renew the van insurance', dueDate: soon, createdAt })
    .run();
  db.insert(feedItems)
    .values({
      id: 'cash',
      workspaceId,
      itemKey: 'cash',
      topic: 'Cash',
      category: 'finance',
      headline: 'Cash covers payroll',
      teaser: 'Two late invoices, $4,310 together, would move that date.',
      narrative: ['Riverton has promised to pay this week.'],
      importance: 70,
      createdAt,
    })
    .run();
  // The options become the buttons of the card; the test presses the first of them.
  db.insert(knowledgeGaps)
    .values({
      id: 'rate',
      workspaceId,
      factKey: 'hourly_rate',
      label: 'Hourly rate',
      question: 'What do you charge for an hour?',
      answerShape: 'choice',
      options: ['$85', '$110'],
      why: 'Your agents asked twice.',
      lastSeenAt: createdAt,
      createdAt,
      updatedAt: createdAt,
    })
    .run();
  // Comes after the insert, since the row alone is not yet a card: this publishes the gaps that
  // are open at this moment.
  publishOpenGaps(workspaceId);
  db.insert(rfpOpportunities)
    .values({
      id: 'library',
      workspaceId,
      dedupKey: 'library',
      title: 'Library wayfinding signs',
      responseDeadline: new Date(Date.now() + 12 * DAY_MS).toISOString(),
      groundedFit: 88,
      createdAt,
      updatedAt: createdAt,
    })
    .run();
}

/** A mail that the Inbox has reviewed. */
async function reviewMail() {
  // Received before the account is connected, so the mail is waiting when the Inbox first reads.
  const mail = gmail.mailbox.receive({
    from: 'Marco Bianchi <marco@bianchideli.example>',
    to: gmail.mailbox.account,
    subject: 'Letters are peeling',
    text: 'Two letters have begun to peel. I am not happy about it. When can you come and fix them?',
  });
  await connectOffline(app.dataDir);
  await preloadMarkdownConversion();
  installSolutionPack('email-triage', workspaceId);
  // The connection's id is given elsewhere, so it is found by its name.
  const google = getDb()
    .select()
    .from(connections)
    .all()
    .find(({ name }) => /google|gmail/i.test(name));
  await verifyEmailSource({ workspaceId, programId: 'inbox', connectionId: google?.id ?? '' });
  await openScreen(app.page, '/programs/inbox');
  // Waits for the sign that the Inbox has read its mail. Without it, Home might be opened before
  // there is a card for this one.
  await see('newest unread at', 'aside[aria-label=Wall]');
  return mail;
}

// Five minutes for the whole day, since a single test holds all of the steps.
test('a busy day, settled from Home', { timeout: 300_000 }, async () => {
  const { page } = app;
  const runs = await addWaitingRuns();
  addCards();
  const mail = await reviewMail();
  const room = addRoom();
  // Publishes the finding through the tool that agents use, not by a row in the database, so its
  // card comes about in the usual way.
  await callAsAgent(
    room,
    publishRoomResultTool,
    {
      source: { kind: 'provided', reference: 'lease', label: 'Lease', excerpt: 'The lease ends in May.' },
      workType: 'decision',
      priority: 'high',
      title: 'The lease ends in May',
      finding: 'The landlord asks whether you stay.',
    },
    { userMessage: 'The lease ends in May.' },
  );

  await openScreen(page, '/');
  // Two answers but one agent: both playbooks have the same default agent.
  await see('One agent is waiting for 2 answers from you', 'h1');
  await see('2 waiting on you', 'nav');
  await see('What do you charge for an hour?');
  // A smaller window from here on, for the accessibility check and for the presses that follow.
  await page.setViewport({ width: 900, height: 600 });
  await expectAccessible(page);

  await press('Mark done', 'Renew the van insurance');
  await isGone('Renew the van insurance');
  expect(getDb().select().from(todos).get()?.status).toBe('done');

  // The headline is itself the button that unfolds the card, so label and card text are the same.
  // The narrative can be read only afterwards.
  await press('Cash covers payroll', 'Cash covers payroll');
  await see('Riverton has promised to pay this week.');
  await press('Dismiss from Home: Cash covers payroll', 'Cash covers payroll');
  await isGone('Cash covers payroll');
  // Undo must bring the dismissed card back, so this item stays on Home for the rest of the test.
  await page.locator('[data-sonner-toast] button::-p-text(Undo)').click();
  await see('Cash covers payroll');

  await press('Pass', 'Library wayfinding signs');
  await isGone('Library wayfinding signs');
  expect(getDb().select().from(rfpOpportunities).get()).toMatchObject({ bidDecision: 'no_bid' });

  // After the bid, whose fit is weighed anew with each fact that becomes known.
  await press('$85', 'What do you charge');
  await isGone('What do you charge');
  expect(getDb().select().from(knowledgeGaps).get()).toMatchObject({ status: 'answered' });

  await press('Mark read', 'Letters are peeling');
  await isGone('Letters are peeling');
  // The press must reach the mailbox itself, not just hide the card: the label of unread mail has
  // to be gone there.
  expect(gmail.mailbox.messages.get(mail.id)?.labels).not.toContain('UNREAD');

  await press('Mark handled', 'The lease ends in May');
  await isGone('The lease ends in May');

  // Last, since what these runs find is news for Home too.
  await press('blue', 'Which colour');
  await press('Approve', 'Price check');
  await eventually(() => [statusOf(runs.question), statusOf(runs.approval)]).toEqual([
    'completed',
    'completed',
  ]);
  // Shows that the owner's choice went the whole way: from the button into the waiting run, from
  // there to the model, and back to Home as its result.
  await see('The signs will be blue.');
});
