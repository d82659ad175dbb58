import { afterAll, beforeAll, expect, test } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { memoryDistiller, upsertUserProfile } from '#main/knowledge/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { appRouter } from '#main/router/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const FACT = 'Our supplier for vinyl is Nordfolie.';
/**
 * Does not name the supplier, so a later hit for Nordfolie comes from the stored fact and not from
 * the question.
 */
const QUESTION = 'Who is our supplier for vinyl?';
const OTHER_FACT = 'Our accountant is Mara Lind.';
/**
 * Stands under a drawn reply. sayInNewChat waits for it to vanish with the old chat and to appear
 * in the new one.
 */
const UNDER_A_REPLY = 'footer button[aria-haspopup="menu"]';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({
    // Keeps the text of an answer and drops its other parts, so each turn here is plain text.
    answer: (request) => answerFriendly(request).filter((part) => typeof part === 'string'),
  });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: models.env,
  });
  // The set is declared further down, which works because this hook runs after the whole module
  // has been evaluated.
  eventBus.on('memory.saved', ({ sessionId }) => void remembered.add(sessionId));
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const { chat, knowledge, memory, projects } = appRouter.createCaller({});
const workspace = { workspaceId: DEFAULT_WORKSPACE_ID };

/**
 * A table name cannot be a bound parameter, so it becomes part of the statement. The names come
 * from the fixed list in placesOf.
 */
const rowsOf = (table: string) =>
  getSqlite().prepare(`SELECT * FROM ${table}`).all() as Record<string, unknown>[];

/** The tables of memory and graph that hold the text. What is archived or out of date reaches nobody. */
const placesOf = (text: string): string[] =>
  [
    'memory_items',
    'workspace_settings',
    'knowledge_sources',
    'knowledge_entities',
    'knowledge_claims',
    'knowledge_projections',
  ].filter((table) =>
    rowsOf(table).some(
      (row) => row.status !== 'archived' && !row.stale && JSON.stringify(row).includes(text),
    ),
  );

/** All that the agent's model was given for its latest answer. */
const lastPrompt = () => JSON.stringify(models.requests.findLast(({ tools }) => tools.length > 0)?.body);

/**
 * Returns the first reply of the chat, so it suits chats with a single question. In a longer one
 * it would give the old reply at once.
 */
async function replyIn(sessionId: string) {
  const find = async () => (await chat.getMessages({ sessionId })).find(({ role }) => role === 'assistant');
  await expect.poll(find).toBeDefined();
  return (await find())!;
}

/**
 * Collects the events as they come, so a chat that was remembered before anyone waited for it
 * still counts.
 */
const remembered = new Set<string>();
const isRemembered = (sessionId: string) => expect.poll(() => remembered.has(sessionId)).toBe(true);

/** Types the first message of a new chat, and waits until the chat has been remembered. */
async function sayInNewChat(text: string) {
  const { page } = app;
  // The page does not tell the id of the chat it creates, so the new chat is the one that is
  // missing from this set.
  const earlier = new Set((await chat.listSessions(workspace)).map(({ id }) => id));
  const find = async () => (await chat.listSessions(workspace)).find(({ id }) => !earlier.has(id));
  // With no earlier chat the open page is already an empty one. Otherwise the old reply has to
  // leave the page first, or the wait for a reply further down would be met by the old one.
  if (earlier.size > 0) {
    await page.locator('button[aria-label="New chat"]').click();
    await page.locator('::-p-aria([name="New chat"][role="menuitem"])').click();
    await page.waitForSelector(UNDER_A_REPLY, { hidden: true });
  }
  await page.locator('textarea').fill(text);
  await page.keyboard.press('Enter');
  await expect.poll(find).toBeDefined();
  const { id } = (await find())!;
  await isRemembered(id);
  await page.waitForSelector(UNDER_A_REPLY);
  return replyIn(id);
}

/**
 * Goes past the page and does not wait for the chat to be remembered. Callers that depend on that
 * call isRemembered themselves.
 */
async function sayIn(place: { workspaceId: string; incognito?: boolean }, content: string) {
  const { id: sessionId } = await chat.createSession(place);
  await chat.sendMessage({ workspaceId: place.workspaceId, sessionId, content });
  return replyIn(sessionId);
}

test('a fact told in one chat is used in the next, and is gone from memory and graph once forgotten', async () => {
  const told = await sayInNewChat(FACT);
  // A second fact that is never forgotten, to show at the end that forgetting took only the first.
  await sayInNewChat(OTHER_FACT);
  await expect.poll(() => placesOf('Nordfolie')).toContain('knowledge_claims');

  await sayInNewChat(QUESTION);
  // The chat is new and the question lacks the name, so the fact can have reached the prompt only
  // from what was remembered.
  expect(lastPrompt()).toContain(FACT);
  await app.page.locator('[role=log] ::-p-text(Nordfolie)').wait();

  // The owner's portrait makes a copy of its own.
  upsertUserProfile({ ...workspace, profileText: 'We make signs.' });
  await knowledge.buildGraph(workspace);
  await expect
    .poll(() => placesOf('Nordfolie'))
    .toEqual(expect.arrayContaining(['memory_items', 'knowledge_entities', 'workspace_settings']));

  await callFromPage(app.page, 'mutation', 'memory.forgetByMessage', { assistantMessageId: told.id });
  // Not polled: all six tables must be clear when the call returns, the copy in the portrait
  // included.
  expect(placesOf('Nordfolie')).toEqual([]);
  expect(
    JSON.stringify([await memory.getProfile(workspace), await knowledge.getGraph(workspace)]),
  ).not.toContain('Nordfolie');
  // Marks where the requests after forgetting begin. Those for the graph and the distiller are
  // searched as well as the chats.
  const askedSince = models.requests.length;
  await sayInNewChat(QUESTION);

  // Building and distilling once more gives any copy left behind the chance to bring the fact
  // back.
  await knowledge.buildGraph(workspace);
  await memoryDistiller.distillWorkspace(DEFAULT_WORKSPACE_ID);
  await sayInNewChat(QUESTION);
  expect(placesOf('Nordfolie')).toEqual([]);
  const prompts = models.requests.slice(askedSince).map(({ body }) => JSON.stringify(body));
  // Takes up to 80 characters before each hit, so a failure shows where in the prompt the name
  // stood.
  expect(prompts.flatMap((prompt) => prompt.match(/.{0,80}Nordfolie/g) ?? [])).toEqual([]);
  expect((await sayInNewChat('Who is our accountant?')).content).toContain(OTHER_FACT);
});

// The number is the index of the reply to forget, so the fact must go whichever of its two
// tellings is taken back.
test.each([
  ['first', 0, 'Our courier for parcels is Velopak.', 'Velopak'],
  ['second', 1, 'Our landlord for storage is Brackenmoor.', 'Brackenmoor'],
])('a fact told in two chats is gone when the %s is forgotten', async (_, place, fact, name) => {
  const replies = [];
  // With place 0 the second chat says "Good morning." before the fact, so the wordings differ.
  // With place 1 both chats say exactly the same.
  for (const said of [fact, place === 0 ? `Good morning. ${fact}` : fact]) {
    const reply = await sayIn(workspace, said);
    await isRemembered(reply.sessionId);
    replies.push(reply);
  }
  await expect.poll(() => placesOf(name)).toContain('knowledge_claims');
  await memory.forgetByMessage({ assistantMessageId: replies[place]!.id });
  await knowledge.buildGraph(workspace);
  expect(placesOf(name)).toEqual([]);
});

test('an incognito chat leaves nothing, and what a workspace knows stays in it', async () => {
  await sayIn({ ...workspace, incognito: true }, 'Our lawyer is Quentin Marsh.');
  await sayIn(workspace, 'Our printer for banners is Hallgren.');
  // Waiting for the later, ordinary chat to be stored shows that remembering works, so the missing
  // Quentin is not merely a matter of looking too early.
  await expect
    .poll(() => placesOf('Hallgren'))
    .toEqual(expect.arrayContaining(['memory_items', 'knowledge_claims']));
  await memoryDistiller.distillWorkspace(DEFAULT_WORKSPACE_ID);
  await knowledge.buildGraph(workspace);
  expect(placesOf('Quentin')).toEqual([]);

  const fair = { workspaceId: (await projects.create({ name: 'Trade fair' })).id };
  await knowledge.buildGraph(fair);
  await sayIn(fair, 'Who is our printer for banners?');
  // Proves that the last prompt is the one for this question. Without it, the next line could pass
  // on an older request.
  expect(lastPrompt()).toContain('printer for banners?');
  expect(lastPrompt()).not.toContain('Hallgren');
  expect((await sayIn(workspace, 'Who is our printer for banners?')).content).toContain('Hallgren');
});
