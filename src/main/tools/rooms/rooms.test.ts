/*
 * Checks which tools a room's run may use, how a card's run sees its connections, how long the
 * wait for a connection lasts, and how context references are read. Before each test the room
 * directory is replaced, the bridge is spied on, and tools and connection rows are set up, so that
 * the code under test runs against known rooms and states. The live set is shared between the
 * bridge spy and the tests, which can change a connection's state by editing it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { toolRegistry } from '../registry/ToolRegistry.ts';
import { waitWhileReconnecting } from './connectionState.ts';
import { parseContextRefs } from '#main/lib/parseContextRefs.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { type ProgramRoomRequestKind } from '#shared/rooms/index.ts';
import { standIn, type StandIns } from '#tests/support/standIn.ts';
import { resolveRoomRunTools } from './resolveRoomRunTools.ts';
import { roomRunAllowsTool } from './roomRunAccess.ts';

useTestDatabase();

const registered = ['ask_user', 'scan_source', 'finish_card_action', 'fold_records', 'run_code'];
let takeBack: (() => void)[];
let live: Set<string>;

beforeEach(() => {
  // A fresh set for each test, because one of them adds 'slow' to it.
  live = new Set(['live']);
  const rooms: StandIns<typeof programRooms> = {
    // 'other' gets a row below but is not bound here, so it must stay out of the resolved list.
    boundConnectionIds: () => ['live', 'slow', 'broken'],
    roomAddsVendorsOnApproval: () => false,
    programOwnsRfpPipeline: (programId) => programId === 'rfp',
    // 'inbox_lookup' gets in only through adds, while 'fold_records' is vetoed by allows whatever
    // else would let it in.
    programModuleTools: () => ({
      adds: (name: string) => name === 'inbox_lookup',
      // Owned by the package of another program.
      allows: (name: string) => name !== 'fold_records',
    }),
  };
  takeBack = [standIn(programRooms, rooms)];
  // The set is looked up at each call, so a change in the middle of a test shows at the next poll.
  vi.spyOn(mcpBridge, 'isConnected').mockImplementation((id) => live.has(id));
  vi.spyOn(mcpBridge, 'getCachedToolsByConnectionIds').mockImplementation(([id]) => [
    { name: `mcp_${id}_find`, description: 'Finds' } as CachedTool,
  ]);
  // 'finish_card_action' is registered too, so its absence from a card's list comes from the
  // filter and not from a missing definition.
  for (const name of registered) {
    toolRegistry.register({ name, description: name, inputSchema: {}, execute: async () => null });
  }
  for (const [id, status] of [
    ['live', 'connected'],
    ['slow', 'connecting'],
    ['broken', 'needs_reauth'],
    ['other', 'connected'],
  ] as const) {
    getDb()
      .insert(connections)
      .values({
        id,
        status,
        workspaceId: 'w',
        name: id,
        type: 'mcp',
        config: {} as never,
        createdAt: timestamp(),
      })
      .run();
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  for (const undo of takeBack) undo();
  for (const name of registered) toolRegistry.unregister(name);
});

// Expected kinds stand in the order of the kinds array below, since filter keeps that order and
// toEqual compares it.
test.each<[string, ProgramRoomRequestKind[]]>([
  ['ask_user', ['conversation', 'setup', 'source_review', 'finite_preparation']],
  ['mcp_live_find', ['conversation', 'setup', 'source_review', 'finite_preparation']],
  ['inbox_lookup', ['conversation', 'setup', 'source_review', 'finite_preparation']],
  ['scan_source', ['source_review', 'finite_preparation']],
  ['start_source_review', ['conversation']],
  ['ask_setup_question', ['setup']],
  ['propose_room_settings', ['conversation', 'setup']],
  ['propose_company_facts', []],
  ['mcp_other_find', []],
  ['run_code', []],
  ['fold_records', []],
])('a room may use %s for %j', (toolName, expected) => {
  const access = { connectionIds: new Set(['live']) };
  const kinds: ProgramRoomRequestKind[] = ['conversation', 'setup', 'source_review', 'finite_preparation'];
  const allowed = kinds.filter((kind) =>
    roomRunAllowsTool(access, { workspaceId: 'w', programId: 'p', kind, cardBound: false }, toolName),
  );
  expect(allowed).toEqual(expected);
});

test('lists what a run for one card can use now', () => {
  // 'scan_source' is allowed for 'source_review' in the table above, where cardBound is false, but
  // is gone here. Connections come sorted by name, not in the bound order, and 'slow' alone makes
  // ready false.
  expect(resolveRoomRunTools('w', 'p', 'source_review')).toEqual({
    builtins: [{ name: 'ask_user', description: 'ask_user' }],
    connections: [
      { connectionId: 'broken', name: 'broken', state: 'broken', connected: false, tools: [] },
      {
        connectionId: 'live',
        name: 'live',
        state: 'live',
        connected: true,
        tools: [{ name: 'find', fullName: 'mcp_live_find', description: 'Finds' }],
      },
      { connectionId: 'slow', name: 'slow', state: 'reconnecting', connected: false, tools: [] },
    ],
    ready: false,
  });
});

test('waits for a connection that is on its way, as long as told', async () => {
  expect(await waitWhileReconnecting('slow', { timeoutMs: 20, pollMs: 5 })).toBe('reconnecting');
  // An aborted signal ends the wait after the first reading, despite the default limit of 90
  // seconds.
  expect(await waitWhileReconnecting('slow', { signal: AbortSignal.abort() })).toBe('reconnecting');
  // No row has this id, so the status is undefined, which counts as broken at once.
  expect(await waitWhileReconnecting('gone')).toBe('broken');
  // The first reading happens during this call, before 'slow' is added, so the answer 'live' can
  // only come from a later poll.
  const wait = waitWhileReconnecting('slow', { pollMs: 5 });
  live.add('slow');
  expect(await wait).toBe('live');
});

test('reads only whole references', () => {
  // Only the first entry has both a type and an id; its extra field is stripped, and the other two
  // entries are dropped.
  const contextRefs = [{ type: 'artifact', id: 'a1', more: 1 }, 'text', { type: 'artifact' }];
  expect(parseContextRefs({ contextRefs })).toEqual([{ type: 'artifact', id: 'a1' }]);
  expect(parseContextRefs(null)).toEqual([]);
});
