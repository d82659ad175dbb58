/*
 * Checks the capability text of a room turn and the filter that picks the tools such a turn may
 * use. Both tests replace methods of shared directory objects and pass what standIn returns to
 * onTestFinished, which tidies up when the test ends. Connection names come from the test
 * database, while workflows and access rules come from the replacements.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { programRooms, roomWorkflows, type RoomWorkflow } from '#main/rooms/directory/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { renderRoomCapabilities } from './roomCapabilities.ts';
import { roomToolFilter } from '../desk/roomToolFilter.ts';

useTestDatabase();

/**
 * The id doubles as the title, so the expected lines can be found by id. The given fields are
 * spread last and override the defaults.
 */
const workflow = (id: string, fields: Partial<RoomWorkflow>): RoomWorkflow => ({
  responsibilityId: id,
  title: id,
  kind: 'operational',
  status: 'active',
  playbookId: null,
  tools: [],
  ...fields,
});

function useWorkflows(...workflows: RoomWorkflow[]): void {
  // This has to be called inside a running test, because onTestFinished registers its callback
  // with the current one.
  onTestFinished(
    standIn(roomWorkflows, {
      listRoomWorkflows: () => workflows,
      // Scan has an open proposal here although the first test gives it both web tools; that
      // combination shows that the note is left out once access exists.
      listWebAccessProposals: () => [
        { responsibilityId: 'Digest', status: 'open' },
        { responsibilityId: 'Scan', status: 'open' },
        { responsibilityId: 'Health', status: 'declined' },
      ],
      responsibilityOfRun: () => undefined,
    }),
  );
}

const web = ['web_search', 'fetch_web'];

test('a room turn is told what it and every workflow of the room can use', () => {
  const createdAt = timestamp();
  // The id "mail" is what mcp_mail_send refers to. No row exists for "gone", so mcp_gone_read has
  // to come out as the unnamed connection.
  getDb()
    .insert(connections)
    .values({
      id: 'mail',
      workspaceId: 'w',
      name: 'Olivia’s mail',
      type: 'x',
      config: { transport: 'stdio', command: 'x', args: [], env: {} },
      createdAt,
    })
    .run();
  useWorkflows(
    workflow('Digest', { tools: ['mcp_mail_send', 'mcp_gone_read'] }),
    workflow('Scan', { tools: web }),
    workflow('Health', { kind: 'stewardship' }),
  );
  const input = { workspaceId: 'w', programId: 'p' };
  const lines = renderRoomCapabilities({
    ...input,
    turnTools: [...web, 'propose_workflow_web_access'],
  }).split('\n');
  expect(lines[2]).toMatch(/^- You, in this conversation: public web search/);
  expect(lines[3]).toMatch(
    /^- Workflow "Digest" \(active\): .*Olivia’s mail, an unnamed connection\. Web access has been requested and is waiting for the owner\.$/,
  );
  // The end anchor matters: a note about the open proposal after the full stop would fail the
  // match.
  expect(lines[4]).toMatch(
    /^- Workflow "Scan" \(active\): public web search and web pages; no connected accounts\.$/,
  );
  expect(lines[5]).toMatch(/^- Room health check "Health" .* The owner declined web access for it\.$/);
  expect(lines[7]).toContain('call propose_workflow_web_access so the owner can approve it');

  // Scan now is the current workflow, so it moves from the list to the first line. Its tools lack
  // the proposing tool, which selects the other closing sentence.
  const ofRun = renderRoomCapabilities({ ...input, currentResponsibilityId: 'Scan', turnTools: web });
  expect(ofRun).toContain('- You, in this run of the "Scan" workflow:');
  expect(ofRun).not.toContain('- Workflow "Scan"');
  expect(ofRun).toContain('say which workflow and what is missing');
});

test('a room has its own tools, and the ends of card work are for card work', () => {
  onTestFinished(
    standIn(programRooms, {
      // Only the "mail" connection is granted, so mcp_books_add must drop out in a room while
      // mcp_mail_send stays.
      getProgramRoomAccessSet: () => ({ connectionIds: new Set(['mail']), entityIds: {} }),
      programModuleTools: () => ({ adds: () => false, allows: () => true }),
      programOwnsRfpPipeline: () => false,
    }),
  );
  const names = [
    'web_search',
    'run_code',
    'mcp_mail_send',
    'mcp_books_add',
    'leave_card_unchanged',
    'record_room_answers',
    'finish_card_action',
    'end_room_setup',
  ];
  const allowed = (fields: Partial<AgentTask>) =>
    names.filter(roomToolFilter({ type: 'chat', workspaceId: 'w', agentId: 'a', ...fields }));
  const roomScope = { roomId: 'r', programId: 'p' };
  // Outside a room the filter removes just the four tools that belong to room work and does not
  // limit connections.
  expect(allowed({})).toEqual(['web_search', 'run_code', 'mcp_mail_send', 'mcp_books_add']);
  expect(allowed({ roomScope })).toEqual(['web_search', 'mcp_mail_send']);
  // arrayContaining checks that these two are present and leaves room for other allowed tools.
  expect(allowed({ roomScope, runInputs: { roomTarget: { id: 'c' } } })).toEqual(
    expect.arrayContaining(['leave_card_unchanged', 'record_room_answers']),
  );
  expect(allowed({ roomScope, runInputs: { roomCardAction: { id: 'x' } } })).toContain('finish_card_action');
  expect(allowed({ roomScope, roomRequestKind: 'setup' })).toContain('end_room_setup');
});
