/*
 * Follows one standing approval through the tool list: granted, hidden behind a switched-off tool,
 * then revoked. The steps share one grant row and one connection, so each expectation rests on the
 * state the step before it left. The list is read again after every change.
 */
import { expect, it, onTestFinished } from 'vitest';
import { getDb, programRoomActionGrants, timestamp } from '#main/db/index.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { bindGmail, changeGmailConnection } from '../cards/replies/replyRoom.fixture.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { provideRooms } from '../startRooms.ts';
import { listRoomTools, revokeRoomToolGrant } from './listRoomTools.ts';

useTestDatabase();
useGmail();

it('shows a standing approval on its tool, elsewhere while the tool is off, and not once it is revoked', () => {
  onTestFinished(provideRooms());
  const room = addRoom();
  const { workspaceId, programId, roomId } = room;
  bindGmail(room);
  const tools = () => listRoomTools(workspaceId, programId).accounts.flatMap((account) => account.tools);
  // Starts from a tool that asks, since a grant visibly changes its answer to `always`.
  const { name, qualifiedName } = tools().find(({ permission }) => permission === 'ask')!;
  const shown = () => tools().find((tool) => tool.name === name);
  const action = {
    toolName: qualifiedName,
    connectionKey: GMAIL_CONNECTION,
    sideEffect: 'external_write',
  } as const;
  // The list pairs a grant with a tool by both `toolName` and `connectionKey`, so both must match
  // the bound account.
  getDb()
    .insert(programRoomActionGrants)
    .values({
      id: 'grant',
      workspaceId,
      roomId,
      ...action,
      status: 'active',
      grantedByKind: 'local_user',
      grantedAt: timestamp(),
    })
    .run();
  expect(shown()).toMatchObject({ permission: 'always', grantId: 'grant' });
  expect(listRoomTools(workspaceId, programId).otherGrants).toEqual([]);

  changeGmailConnection({ disabledTools: [name] });
  // Being off outranks the grant, which is still active and therefore moves to `otherGrants`.
  expect(shown()).toMatchObject({ permission: 'off', grantId: null });
  expect(listRoomTools(workspaceId, programId).otherGrants).toMatchObject([{ grantId: 'grant' }]);

  // The tool is switched on again so that the last expectation can show `ask` and not `off`.
  // Another room's Program cannot revoke this grant, even with its correct id.
  changeGmailConnection({ disabledTools: [] });
  expect(revokeRoomToolGrant(workspaceId, addRoom({ programId: 'bills' }).programId, 'grant').revoked).toBe(
    false,
  );
  revokeRoomToolGrant(workspaceId, programId, 'grant');
  expect(shown()?.permission).toBe('ask');
});
