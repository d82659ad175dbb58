/*
 * Checks which tools layDesk puts at hand, holds on call or leaves out for different tasks, and
 * that a chat's desk stays stable from turn to turn. The tasks run against a test database holding
 * one mail connection and one program, while spies on mcpBridge supply the mail tools and two
 * services are replaced. Tests build a partial task, lay its desk and compare tool names. A few
 * change the connection, the mail tools or the registry first, and some ask toolDenier whether a
 * tool that is not at hand may still be used.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { planAuthoring, type PlanAuthoring } from '#main/contracts/planAuthoring.ts';
import { provide } from '#main/contracts/service.ts';
import { artifacts, connections, getDb, programs, timestamp } from '#main/db/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { StoredProgramDefinition } from '#shared/rooms/index.ts';
import { toolsWhere } from '#shared/tools/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { layDesk, takeUpNamedTools } from './layDesk.ts';
import { rememberTakenUp } from './takenUp.ts';
import { toolDenier } from './toolDenier.ts';

useTestDatabase();

/**
 * The name sets the side effect: an ending of `_send` gives a tool that sends, any other name one
 * that reads. `size` is the length of the description, which counts towards the room limits in
 * chooseConnectionTools.
 */
const tool = (name: string, size = 10): CachedTool =>
  ({
    name,
    description: 'x'.repeat(size),
    inputSchema: {},
    contract: { sideEffects: name.endsWith('_send') ? 'external_send' : 'external_read' },
  }) as unknown as CachedTool;
/**
 * The spies below read this variable when they are called, so a test can assign or reorder the
 * list after the setup and the next desk sees it.
 */
let ofMail: CachedTool[];

beforeAll(() => {
  // Registers every built-in name that has shared facts, so that a name absent from a desk was
  // kept off it and not merely unregistered.
  for (const name of toolsWhere(() => true)) {
    toolRegistry.register({ name, description: name, inputSchema: {}, execute: async () => null });
  }
});

beforeEach(() => {
  ofMail = ['search', 'send', 'read_thread'].map((name) => tool(`mcp_mail_gmail_${name}`));
  getDb()
    .insert(connections)
    .values({
      id: 'mail',
      workspaceId: 'w',
      name: 'Mail',
      type: 'mcp',
      status: 'connected',
      config: {} as never,
      createdAt: timestamp(),
    })
    .run();
  // Mail is neither always on nor manual, so its tools reach a desk by being named, read along
  // with a named one, fitting whole, ranked by relevance or taken up earlier.
  const partition = { alwaysIds: [], whenRelevantIds: ['mail'], manualIds: [] };
  // The first persona records the tools it was created with, the second none. The room rows below
  // pair these ids with equal and changed whitelists to show when the room's mail tools come
  // along.
  const faces = [
    { agentId: 'made here', toolsAtCreation: ['search_workspace', 'custom_1'] },
    { agentId: 'joined' },
  ];
  getDb()
    .insert(programs)
    .values({
      id: 'p',
      workspaceId: 'w',
      name: 'Orders',
      roomHandle: '#orders',
      definitionJson: { personas: faces } as unknown as StoredProgramDefinition,
      createdAt: timestamp(),
      updatedAt: timestamp(),
    })
    .run();
  vi.spyOn(mcpBridge, 'getConnectionIdsByActivationMode').mockReturnValue(partition);
  vi.spyOn(mcpBridge, 'getFullCatalog').mockReturnValue([]);
  vi.spyOn(mcpBridge, 'getCachedToolsByConnectionIds').mockImplementation((ids) =>
    ids.includes('mail') ? ofMail : [],
  );
  // `reply_checked` appears in this catalogue but not in the lookup by connection ids, like a tool
  // that serves only plans. It can reach a desk only when a task names it.
  vi.spyOn(mcpBridge, 'getCachedToolsWithConnectionId').mockImplementation(() =>
    [...ofMail, tool('mcp_mail_gmail_reply_checked')].map((one) => ({ tool: one, connectionId: 'mail' })),
  );
  // The ranking ignores the query and returns whatever stands first in ofMail, so a test picks the
  // hit by ordering that list.
  vi.spyOn(mcpBridge, 'getCachedToolsByRelevance').mockImplementation(async () =>
    ofMail.slice(0, 1).map((found) => ({ tool: found, score: 1 })),
  );
  // `provide` returns its own undo, and registering it here removes the service after each test.
  onTestFinished(
    provide(planAuthoring, {
      applyAuthoringPlannerToolExposure: (tools) => tools,
    } as Partial<PlanAuthoring> as PlanAuthoring),
  );
  onTestFinished(
    standIn(programRooms, {
      // The room has access to the mail connection, so a row that lacks mail tools shows the
      // effect of the task and not of the room's accounts.
      getProgramRoomAccessSet: () => ({ connectionIds: new Set(['mail']), entityIds: {} }),
      programModuleTools: () => ({ adds: () => false, allows: () => true }),
      programOwnsRfpPipeline: () => false,
    }),
  );
});

/**
 * The task is spread last, so a test can override the type, workspace or agent.
 */
const lay = (task: Partial<AgentTask> = {}) =>
  layDesk({ type: 'chat', workspaceId: 'w', agentId: 'a', ...task });
/**
 * Lists names in the order a turn is offered them: built-in and custom, then connections, then
 * joined. Tools on call are left out, so a name that is absent here may still be available on
 * request.
 */
const namesOf = async (task?: Partial<AgentTask>) => {
  const { tools, connectionTools, joined } = await lay(task);
  return [...tools, ...connectionTools.map((one) => one.tool), ...joined].map(({ name }) => name);
};
const roomScope = { roomId: 'r', programId: 'p' };
const inRoom = { roomScope, roomRequestKind: 'conversation' };

// `has` and `lacks` are names separated by spaces. In the row for a run with a plan, the step
// names only the mail search, yet read_thread comes too: the two reads measure 21 + 10 + 2 and 26
// + 10 + 2 characters, 71 in all and far below 3000. The send tool is no read, so it stays away.
test.each<[string, Partial<AgentTask>, has: string, lacks: string]>([
  [
    'a chat',
    {},
    'search_workspace mcp_mail_gmail_send',
    'remember_rule ask_setup_question build_step stage_record',
  ],
  ['research', { researchMode: true }, 'stage_record web_search', 'remember_rule'],
  [
    'a run with a plan',
    { type: 'playbook-step', compiledSteps: [{ id: 's', title: 's', toolName: 'mcp_mail_gmail_search' }] },
    'mcp_mail_gmail_search mcp_mail_gmail_read_thread update_plan search_workspace',
    'mcp_mail_gmail_send web_search edit run_playbook query_dataset',
  ],
  [
    'a run whose plan reads files, of which long tables come as datasets',
    { type: 'playbook-step', compiledSteps: [{ id: 's', title: 's', toolName: 'mcp_files_read_text_file' }] },
    'query_dataset',
    'web_search edit run_playbook',
  ],
  [
    'a job that has last found nothing new in the mail',
    { type: 'playbook-step', toolsOfLastLook: ['gmail_search'] },
    'mcp_mail_gmail_search mcp_mail_gmail_read_thread summarize_output activate_tools read_evidence',
    'mcp_mail_gmail_send output web_search create_plan',
  ],
  [
    'a room’s interview',
    { roomScope, roomRequestKind: 'setup' },
    'ask_setup_question propose_room_settings get_entity',
    'publish_room_result create_plan mcp_mail_gmail_send',
  ],
  [
    'the interview of an agent with tools of its own',
    { roomScope, roomRequestKind: 'setup', agentToolWhitelist: ['web_search', 'gmail_search'] },
    'ask_setup_question propose_room_settings search_workspace',
    'web_search mcp_mail_gmail_search stage_record publish_room_result request_review',
  ],
  [
    'an agent with tools of its own in its room',
    { roomScope, roomRequestKind: 'conversation', agentToolWhitelist: ['summarize_output', 'gmail_search'] },
    'publish_room_result summarize_output mcp_mail_gmail_search activate_tools',
    'mcp_mail_gmail_send stage_record web_search',
  ],
  [
    'an agent that its room has made, with the accounts of the room',
    { ...inRoom, agentId: 'made here', agentToolWhitelist: ['search_workspace', 'custom_1'] },
    'mcp_mail_gmail_search mcp_mail_gmail_send',
    'web_search',
  ],
  [
    'the same after the owner has changed its list',
    { ...inRoom, agentId: 'made here', agentToolWhitelist: ['search_workspace'] },
    'search_workspace',
    'mcp_mail_gmail_search mcp_mail_gmail_send',
  ],
  [
    'an agent that the owner keeps from his mail',
    { ...inRoom, agentId: 'joined', agentToolWhitelist: ['search_workspace', 'custom_1'] },
    'search_workspace publish_room_result',
    'mcp_mail_gmail_search mcp_mail_gmail_send',
  ],
  [
    'a conversation in a room',
    { roomScope, roomRequestKind: 'conversation' },
    'publish_room_result mcp_mail_gmail_send',
    'scan_source run_code stage_record leave_card_unchanged',
  ],
])('%s has what it works with, and no other tool', async (_, task, has, lacks) => {
  const names = await namesOf(task);
  // Filtering down to the offending names makes a failure show which tools are wrong.
  expect(has.split(' ').filter((name) => !names.includes(name))).toEqual([]);
  expect(lacks.split(' ').filter((name) => names.includes(name))).toEqual([]);
});

test('a job that looks again is told what else there is, and may take it up', async () => {
  const look: Partial<AgentTask> = { type: 'playbook-step', toolsOfLastLook: ['gmail_search'] };
  const { leftOut, onCall } = await lay(look);
  // A look has only the `look` tools and the named ones at hand. What the chat and errand desks
  // would otherwise offer moves on call and is listed in leftOut.
  expect(leftOut).toEqual(expect.arrayContaining(['output', 'web_search']));
  expect(onCall.map(({ name }) => name)).toEqual(expect.arrayContaining(leftOut));
  const whyNot = toolDenier({ type: 'chat', workspaceId: 'w', agentId: 'a', ...look });
  // Being left out is not being denied: toolDenier must give no reason for any of these names, nor
  // for the send tool.
  expect([...leftOut, 'mcp_mail_gmail_send'].map(whyNot).filter(Boolean)).toEqual([]);
  // Without a last look, the same desks decide both what is at hand and what counts as left out,
  // so no tool can be on call and in leftOut at once.
  expect((await lay({ type: 'playbook-step' })).leftOut).toEqual([]);
});

test('a list that somebody chose is the whole desk, connections included', async () => {
  // The list uses bare names, which have to match the prefixed tools of the connection. The
  // comparison is exact, so any tool beyond the list or a change of order fails.
  const allowedToolNames = ['gmail_search', 'gmail_reply_checked', 'finalize_records'];
  expect(await namesOf({ allowedToolNames, type: 'playbook-step' })).toEqual([
    'finalize_records',
    'mcp_mail_gmail_search',
    'mcp_mail_gmail_reply_checked',
  ]);
  // An agent's own list, unlike allowedToolNames, is joined by the core tools: ask_user is
  // expected although the list does not name it.
  const agent = { agentToolWhitelist: ['web_search', 'gmail_search'] };
  const names = await namesOf(agent);
  expect(names).toEqual(expect.arrayContaining(['web_search', 'ask_user', 'mcp_mail_gmail_search']));
  expect(names).not.toEqual(expect.arrayContaining(['mcp_mail_gmail_send']));
  const whyNot = toolDenier({ type: 'chat', workspaceId: 'w', agentId: 'a', ...agent });
  expect(whyNot('mcp_mail_gmail_send')).toContain('not set up to use');
  // In a room, the same list must not deny the tool that publishes the room's result.
  expect(
    toolDenier({ ...agent, type: 'chat', workspaceId: 'w', agentId: 'a', roomScope })('publish_room_result'),
  ).toBe(undefined);
});

test('an account that is signed out is told of where its tools would be', async () => {
  // The update has no condition, which is enough because mail is the only connection in the table.
  getDb().update(connections).set({ status: 'needs_reauth' }).run();
  expect((await lay()).joined).toMatchObject([
    { name: 'mcp_mail_sign_in', description: expect.stringContaining('Mail is signed out') },
  ]);
  // The sign-in tool is matched by account, not by tool: a list with mcp_mail_gmail_search lets
  // mcp_mail_sign_in through, while one with web_search alone does not.
  expect(await namesOf({ agentToolWhitelist: ['web_search'] })).not.toContain('mcp_mail_sign_in');
  expect(await namesOf({ agentToolWhitelist: ['mcp_mail_gmail_search'] })).toContain('mcp_mail_sign_in');
});

test('the next question of a chat finds the same desk, and at its end what the last one took up', async () => {
  const chat = { sessionId: 'chat 1' };
  const first = await namesOf({ ...chat, userMessage: 'Who owes me money?' });
  // Both turns share a session id. The remembered name is recalled by the next layDesk, which
  // moves the tool from on call to joined, the last part of namesOf.
  rememberTakenUp({ type: 'chat', workspaceId: 'w', agentId: 'a', ...chat }, ['get_costs']);
  const second = await namesOf({ ...chat, userMessage: 'And what did you cost?' });
  const builtIn = (names: string[]) => names.filter((name) => !name.startsWith('mcp_'));
  // An exact comparison, since a reordered desk would change the beginning of the prompt even with
  // the same tools.
  expect(builtIn(second)).toEqual([...builtIn(first), 'get_costs']);
});

test('where more is connected than fits, a chat keeps what its first message called for', async () => {
  // Together the tools measure 20,023 + 20,021 = 40,044 characters, above the 28,000 that fit, so
  // the first message is ranked and its hit, the search tool, is remembered.
  ofMail = [tool('mcp_mail_gmail_search', 20_000), tool('mcp_mail_gmail_send', 20_000)];
  expect(await namesOf({ sessionId: 'chat 2', userMessage: 'Any mail?' })).toContain('mcp_mail_gmail_search');
  // After the reversal a new ranking would return the send tool. Finding only the search tool
  // proves that the later message was not ranked again.
  ofMail.reverse();
  const later = await namesOf({ sessionId: 'chat 2', userMessage: 'Thanks' });
  expect(later.filter((name) => name.startsWith('mcp_'))).toEqual(['mcp_mail_gmail_search']);
});

test('what the prompt tells a model to use is at hand', async () => {
  // Only names in backticks are picked up, and the word "never" has no influence. remember_rule
  // stays away because it is not on call for this chat.
  const desk = takeUpNamedTools(await lay(), 'Sign in with `use_credential`, never with `remember_rule`.');
  expect(desk.tools.map(({ name }) => name)).toContain('use_credential');
  expect(desk.tools.map(({ name }) => name)).not.toContain('remember_rule');
});

test('a Word file can be changed from any chat, and at once from the one beside it', async () => {
  const name = 'patch_document';
  const before = toolRegistry.get(name)!;
  toolRegistry.register({ ...before, requiresArtifactEditing: true });
  // The registry is filled once for all tests, so the changed entry has to be put back.
  onTestFinished(() => toolRegistry.register(before));
  const placeOf = async (task?: Partial<AgentTask>) => {
    const { joined, onCall } = await lay(task);
    const isIt = (one: { name: string }) => one.name === name;
    if (joined.some(isIt)) return 'at hand';
    return onCall.some(isIt) ? 'on call' : 'nowhere';
  };
  // No Word file exists in the workspace yet, so the tool is not offered even on call.
  expect(await placeOf()).toBe('nowhere');

  const now = timestamp();
  getDb()
    .insert(artifacts)
    .values({
      id: 'letter',
      workspaceId: 'w',
      name: 'Letter',
      type: 'document',
      content: '',
      fileFormat: 'docx',
      createdAt: now,
      lastModified: now,
    })
    .run();
  expect(await placeOf()).toBe('on call');
  // Having the letter open on the page moves the tool from on call to joined.
  expect(await placeOf({ pageContext: { entityType: 'artifact', entityId: 'letter' } })).toBe('at hand');
});
