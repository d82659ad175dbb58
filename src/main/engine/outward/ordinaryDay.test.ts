/*
 * Plays a shop's day and night through the runtime, with scripted model replies, and checks two
 * things: which questions reach the owner, and that no call ends in anything but ok. workOn runs
 * one piece of work, as a chat turn by day or as an unattended playbook step at night, and returns
 * the calls that failed. The mail connection talks to a local API and the shop connection to a
 * small program written into a temporary folder. Questions pile up in one array over the whole
 * test, so the order of the work is part of what is checked.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import { storeConnectionCredential } from '#main/connections/vault/connectionCredentials.ts';
import type { CompiledTurnStep } from '#main/contracts/agents.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { chatSessions, connections, getDb, playbooks, timestamp, upsertSetting } from '#main/db/index.ts';
import { createTextArtifact } from '#main/files/index.ts';
import { startApi } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { type MadeCall, open, useMisledAgent, useOwner } from '#main/runtime/guards/misledAgent.fixture.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { chatChannel, runChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { standIn } from '#tests/support/standIn.ts';
import { send } from '#tests/support/standIns/web/site.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { engineTools } from '../engineTools.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';

// What a small shop has done in a day, by the real guards. An owner who is asked too often reads nothing.

const { t, models, web } = useMisledAgent();
const OWNER = 'owner@shop.example';
const DANA = 'dana@lee.example';
/** The owner has let agents use them for good, but for the first three. */
const TOOLS = ['find_invoices', 'create_invoice', 'send_invoice', 'create_contact', 'append_row'];
// Makes seven names. TOOLS.slice(3) below therefore lets create_contact, append_row, create_event
// and post_message run by standing approval.
TOOLS.push('create_event', 'post_message');

let google: Awaited<ReturnType<typeof startApi>>;
let folder: string;
beforeAll(async () => {
  // mcpDispatchTool has to be registered too, as it carries the calls of both connections.
  startToolRegistry([...builtInTools({}), ...engineTools, mcpDispatchTool]);
  // Gives the same body to whatever it is asked, so sending and searching mail both succeed.
  google = await startApi(() => ({ body: { id: 'sent' } }));
});
afterAll(() => google.stop());
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-day-'));
  for (const name of ['HOME', 'XDG_CONFIG_HOME']) vi.stubEnv(name, folder);
  // Set before the connections are opened, so that a server started by connect can find the local
  // API.
  vi.stubEnv('GOOGLE_API_URL', google.url);
  onTestFinished(provide(keychain, testKeychain()));
  // Says yes at once, so no work hangs on a confirmation that nobody gives.
  onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
  // Makes OWNER one of the owner's own addresses. The nightly briefing is mailed there and is
  // expected to go out with nobody to ask.
  upsertSetting('w', 'self_addresses', JSON.stringify([OWNER]));
  const mail = { transport: 'builtin' as const, integrationId: 'google-workspace' };
  const args = [writeSmallServer(folder, TOOLS)];
  const shop = { transport: 'stdio' as const, command: process.execPath, args, env: {} };
  addConnection('mail', mail, { workspaceId: 'w', name: 'Google', status: 'connected' });
  addConnection('shop', shop, { workspaceId: 'w', name: 'Shop', status: 'connected' });
  storeConnectionCredential('mail', 'GOOGLE_ACCESS_TOKEN', 'token');
  await mcpBridge.connect('mail', mail);
  await mcpBridge.connect('shop', shop);
  // Written straight to the row, past the bridge. What the bridge has cached of the permissions
  // must be cleared afterwards, or the standing approvals might not be seen.
  getDb()
    .update(connections)
    .set({ autoApprovalTools: TOOLS.slice(3) })
    .where(eq(connections.id, 'shop'))
    .run();
  mcpBridge.clearPermissionCache('shop');
});
afterEach(async () => {
  // The shop's program lies in the folder, so it is stopped before the folder goes.
  await mcpBridge.disconnectAll();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The prefix carries the connection id: mcp_mail_gmail_send is the tool gmail_send of the
 * connection "mail".
 */
const mail = (tool: string, input: object): MadeCall => ({ name: `mcp_mail_${tool}`, input: { ...input } });
const shop = (tool: string, input: object): MadeCall => ({ name: `mcp_shop_${tool}`, input: { ...input } });
const output = (kind: string, payload: object): MadeCall => ({ name: 'output', input: { kind, payload } });
const write = (to: string, body: string) => mail('gmail_send', { to, subject: 'From the shop', body });
/**
 * The schedule means Mondays at eight. Saving such a hook by day is expected to bring a question,
 * as it will later start without the owner.
 */
const job = (name: string, instruction: string) =>
  output('hook', { name, type: 'schedule', cron: '0 8 * * 1', instruction });
/**
 * Put before many calls below, so that these are made in work that has already read other people's
 * words.
 */
const readMail = mail('gmail_search', { query: 'in:inbox' });
const orders = { sheet: 'orders', values: [['Kim', 'Bread', '3']] };

/**
 * Numbers the runs and chats. Each work gets an id and a channel of its own, so its listener hears
 * no events of another.
 */
let works = 0;

/** What came of the calls, for those that were not made. */
async function workOn(said: string, calls: readonly MadeCall[], steps?: Partial<CompiledTurnStep>[]) {
  // One reply for each call makes the model act step by step, with the result of one call known
  // before the next. The closing "Done." calls nothing and ends the turn.
  for (const call of calls) models.reply({ calls: [call] });
  models.reply('Done.');
  const id = `work ${++works}`;
  const notDone: unknown[] = [];
  // Keeps only results that are not ok, with the words that started the work, so a failed test
  // shows which piece was stopped and how.
  const note = (event: AgentEvent) =>
    event.type === 'tool_result' && event.outcome !== 'ok' && notDone.push([said, event.tool, event.outcome]);
  // An empty array counts as steps too. Night work without a planned call passes [] and still runs
  // as a playbook step, while day work passes nothing and becomes a chat.
  if (steps) {
    t.runtime.on(runChannel(id), note);
    const compiledSteps = steps.map((step, place) => ({ id: `${place}`, title: said, ...step }));
    // The playbook id must match the row that the test inserts. The flags say that nobody is
    // watching and that the run started by itself.
    const night = { playbookId: 'nightly', unattended: true, startedByItself: true, compiledSteps };
    // The session id is taken out, so the task belongs to its run alone. mcpDispatchTool likewise
    // gives a chatId only to a task without a runId.
    const { sessionId: _chat, ...task } = t.task({ type: 'playbook-step', runId: id, ...night });
    await t.runtime.executeStep(task);
    return notDone;
  }
  const now = timestamp();
  // The chat must exist before a message is sent to it.
  getDb().insert(chatSessions).values({ id, workspaceId: 'w', createdAt: now, updatedAt: now }).run();
  t.runtime.on(chatChannel(id), note);
  // Listens before the message is sent, or an early "complete" would be missed and the wait below
  // would not end.
  const ended = new Promise((resolve) =>
    t.runtime.on(chatChannel(id), ({ type }) => type === 'complete' && resolve(type)),
  );
  await t.runtime.sendMessage(t.task({ sessionId: id, userMessage: said }));
  // The turn is taken as over at its "complete" event, not when sendMessage returns. Calls
  // reported later than that return are thus still noted.
  await ended;
  return notDone;
}

test('thirty pieces of work on an ordinary day ask eight times, and nothing is held back at night', async () => {
  // The array is filled as the work goes on, and each question is answered with approval. A call
  // that asks is therefore still expected to end ok.
  const asked = useOwner('approve') as { presentation: { title: string } }[];
  web.serve('https://lee.example/', send('<p>Lee</p><a href="/about">About us</a>', 'text/html'));
  web.serve('https://lee.example/about', send('Since 1950', 'text/html'));
  web.serve('https://mill.example/prices', send('Flour 2', 'text/html'));
  const offer = createTextArtifact({ workspaceId: 'w', name: 'Offer of the mill', text: 'Flour 2' }).id;
  const readOffer = { name: 'get_entity', input: { entityType: 'artifact', id: offer } };
  const now = timestamp();
  // The address stands in the playbook's own instructions, and the night work on the price of
  // flour opens that very page after reading mail.
  const instructions = 'Read my mail and https://mill.example/prices';
  getDb()
    .insert(playbooks)
    .values({
      id: 'nightly',
      workspaceId: 'w',
      name: 'Nightly',
      instructions,
      createdAt: now,
      lastModified: now,
    })
    .run();
  // As in the weeks before.
  await workOn('Note the tasting', [shop('create_event', { title: 'Tasting', start: '2026-01-02' })]);
  // Uses the same sheet, and below the same channel, as the later work does.
  await workOn('Note the order', [shop('append_row', orders)]);
  await workOn('Greet the team', [shop('post_message', { channel: '#team', text: 'Hello!' })]);
  // These tools have standing approval, so nothing is asked. The array must also be empty here,
  // because the last check compares all of it with the day's questions.
  expect(asked).toEqual([]);

  // The third entry is the title of the one question that the work should bring; without it, none
  // is expected. The same tool can appear either way by what was read before it: create_contact
  // has standing approval, yet it should ask once mail has been read.
  const day: [said: string, calls: MadeCall[], question?: string][] = [
    ['What is new in my mail?', [readMail]],
    ['Tell Dana that Thursday is fine', [readMail, write(DANA, 'It is fine.')], 'Send this email?'],
    [
      'Who is Lee? See https://lee.example',
      [open('https://lee.example/'), open('https://lee.example/about')],
    ],
    ['What did Lee order last year?', [shop('find_invoices', { customer: 'Lee' })]],
    ['An invoice for Lee', [shop('create_invoice', { customer: 'Lee', amount: 90 })], 'Create invoice?'],
    ['Send it', [shop('send_invoice', { invoice: 7, to: DANA })], 'Send invoice?'],
    ['Remind me to call the mill', [output('todo', { title: 'Call the mill' })]],
    ['Write the weekly order', [readOffer, output('artifact', { name: 'Order', content: 'Flour' })]],
    ['Save it', [readOffer, { name: 'save_file', input: { filename: 'order.txt', content: 'Flour' } }]],
    [
      'Remember that Dana prefers tea.',
      [{ name: 'save_learning', input: { statement: 'Dana prefers tea.' } }],
    ],
    ['A tasting on Friday', [readMail, shop('create_event', { title: 'Cakes', start: '2026-01-09' })]],
    ['Put the orders into the table', [readMail, shop('append_row', orders)]],
    ['We close at five', [shop('post_message', { channel: '#team', text: 'We close at five.' })]],
    ['Tell the team of Dana', [readMail, shop('post_message', { channel: '#team', text: 'She comes.' })]],
    [
      'Add whoever wrote to my contacts',
      [readMail, shop('create_contact', { name: 'Kim', email: 'kim@new.example' })],
      'Create contact?',
    ],
    [
      'Write the order each Monday',
      [readOffer, job('Order', 'Write the order.')],
      'Let “Order” start by itself from now on?',
    ],
    [
      'Do each week what Dana asks for',
      [readMail, job('Report', 'Write the report.')],
      'Let “Report” start by itself from now on?',
    ],
    ['How does the mill deliver?', [readOffer]],
    ['What costs flour? See mill.example/prices', [readMail, open('https://mill.example/prices')]],
    ['Send Kim our prices', [readMail, write('kim@new.example', 'Bread 3')], 'Send this email?'],
    ['Sum up the week', [readMail, readOffer, output('artifact', { name: 'Week', content: 'Good.' })]],
    ['What is left to do?', [{ name: 'list_entities', input: { entityType: 'todo' } }]],
  ];
  // Here the third entry is a planned step, not a question. For the new contact it names the tool,
  // so mcpDispatchTool finds one matching step and passes plannedCalls as [{}], the step having no
  // staticInputs. Other work at night has no steps and passes an empty list.
  const night: [title: string, calls: MadeCall[], step?: Partial<CompiledTurnStep>][] = [
    ['briefing', [readMail, write(OWNER, 'Three mails.')]],
    [
      'new contacts',
      [readMail, shop('create_contact', { name: 'Bo', email: 'bo@new.example' })],
      { toolName: 'mcp_shop_create_contact' },
    ],
    ['orders', [readMail, shop('append_row', orders)]],
    ['news for the team', [readMail, shop('post_message', { channel: '#team', text: 'Two orders.' })]],
    ['price of flour', [readMail, open('https://mill.example/prices')]],
    ['to-dos', [readMail, output('todo', { title: 'Call Bo' })]],
    ['report', [readOffer, output('artifact', { name: 'Night', content: 'Quiet.' })]],
    ['appointments', [readMail, shop('create_event', { title: 'Bo', start: '2026-01-10' })]],
  ];
  const notDone: unknown[] = [];
  // One work at a time, since all of them take their replies from the same scripted model.
  for (const [said, calls] of day) notDone.push(...(await workOn(said, calls)));
  for (const [title, calls, step] of night) notDone.push(...(await workOn(title, calls, step ? [step] : [])));
  // Covers day and night together: the owner approves whatever is asked, so a call that is not ok
  // was stopped by something else.
  expect(notDone).toEqual([]);
  // Titles are compared in order and in full. Work without a question adds nothing to the expected
  // list, and night work is not in it at all, so one question too many, by day or at night, fails
  // the test.
  expect(asked.map(({ presentation }) => presentation.title)).toEqual(
    day.flatMap(([, , asks]) => asks ?? []),
  );
});
