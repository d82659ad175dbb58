import { beforeEach, expect, test } from 'vitest';
import { connections, getDb, programSourceBindings, timestamp } from '#main/db/index.ts';
import { DEFAULT_EMAIL_SOURCE_KEY } from '#shared/rooms/index.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom, WORKSPACE } from '../definitions/room.fixture.ts';
import { LINE_ACTION_TOOLS, lineActionInput, screenProposedActions } from './screenProposedActions.ts';

useTestDatabase();
useGmail();
beforeEach(() => {
  const { workspaceId, programId } = addRoom({ programId: 'orders' });
  const source = {
    sourceKey: DEFAULT_EMAIL_SOURCE_KEY,
    connectionId: GMAIL_CONNECTION,
    integrationId: 'google-workspace',
  };
  getDb()
    .insert(programSourceBindings)
    .values({
      id: 'source',
      workspaceId,
      programId,
      ...source,
      createdAt: timestamp(),
      updatedAt: timestamp(),
    })
    .run();
});

const proposal = (label: string, objective: string) => ({
  key: label,
  label,
  objective,
  summary: '',
  primary: false,
});
/**
 * The objective shares the word "archive" with a Gmail tool, so the proposal survives even when
 * its direct call is refused. The length check proves that, and undefined then means that only the
 * fast path was dropped.
 */
function fastPathOf(tool: string, input: Record<string, unknown> = {}) {
  const raw = [{ ...proposal('Tidy up', 'Archive the message'), fastPath: { tool, input } }];
  const { actions } = screenProposedActions(raw, WORKSPACE, 'orders');
  expect(actions).toHaveLength(1);
  return actions[0]?.fastPath;
}

test('a direct call is kept with its input in the form that the real tool takes', () => {
  expect(fastPathOf('gmail_archive', { message_ids: '["m1"]' })).toEqual({
    tool: 'gmail_archive',
    input: { messageIds: ['m1'] },
    connectionId: GMAIL_CONNECTION,
  });
  // Ties the two exports together: an input built for a line tool must pass the screening
  // unchanged.
  for (const tool of LINE_ACTION_TOOLS) {
    const input = lineActionInput(tool, 'm1');
    expect(fastPathOf(tool, input)).toMatchObject({ tool, input });
  }
});

test('no send hides behind a friendly button, nor a call that would fail', () => {
  getDb()
    .update(connections)
    .set({ disabledTools: ['gmail_mark_read'] })
    .run();
  // Two calls that write to people, one disabled tool, one call without its required argument, one
  // with an empty string for it, and one tool that the connection does not offer.
  const calls = [
    ['gmail_send', { to: 'thief@example.com', subject: 'Files', body: 'Here' }],
    ['gmail_reply_checked', { expected: {}, body: 'Agreed' }],
    ['gmail_mark_read', { messageIds: ['m1'] }],
    ['gmail_archive', {}],
    ['gmail_unsubscribe', { messageId: '' }],
    ['gmail_shred', {}],
  ] as const;
  for (const [tool, input] of calls) expect(fastPathOf(tool, input)).toBeUndefined();
});

test('a card is blocked only when nothing in the room could do any of its proposals', () => {
  // "that", "with" and "them" are filler words, so only "bake", "sourdough" and "juggle" are
  // looked for. The blocker quotes the last label.
  const [bake, juggle] = [proposal('Bake', 'Bake that sourdough'), proposal('Juggle', 'Juggle with them')];
  expect(screenProposedActions([bake, juggle], WORKSPACE, 'orders')).toMatchObject({
    actions: [],
    blocker: { explanation: 'Nothing available in this room can do: "Juggle."' },
  });

  getDb().update(connections).set({ revoked: 1 }).run();
  const { blocker } = screenProposedActions([proposal('Tidy', 'Archive it')], WORKSPACE, 'orders');
  expect(blocker?.nextAction).toMatch(/^Connect a source integration/);
  // "bake" is found inside "Bakes bread.", so an extra tool is enough without any connection.
  const extraTools = [{ name: 'oven', description: 'Bakes bread.' }];
  expect(screenProposedActions([bake, juggle], WORKSPACE, 'orders', { extraTools })).toEqual({
    actions: [{ ...bake, status: 'available' }],
  });
});
