import { expect, it } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { connections, getDb, programSourceBindings } from '#main/db/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { GMAIL_CONNECTION as connectionId } from '#tests/support/standIns/gmail/connectGmail.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getProgramRoomSetupReadiness } from '../setup/readiness.ts';
import { addSetup, planOf, sourceOf } from '../setup/setup.fixture.ts';
import { listProgramSourceBindings } from '../setup/sources.ts';
import { verifyEmailSource, verifyOnlyInbox } from './emailSource.ts';
import { addRoom, WORKSPACE as workspaceId } from './room.fixture.ts';

useTestDatabase();
useGmail();

/**
 * There is no where clause, so this alters every stored connection; call it before a test adds a
 * second one.
 */
const change = (fields: Partial<typeof connections.$inferInsert>) =>
  getDb().update(connections).set(fields).run();
const scope = (name: string) => `https://www.googleapis.com/auth/${name}`;

// The columns are the fields, sendReady and markReadReady. Sending needs both a scope and its
// tool: in the third row gmail.modify would allow it, but the reply tool is disabled. The second
// row shows that a scope counts without its URL prefix too.
it.each([
  [{ oauthScopes: [scope('gmail.send')] }, true, false],
  [{ oauthScopes: ['gmail.modify'] }, true, true],
  [{ oauthScopes: [scope('gmail.modify')], disabledTools: ['gmail_reply_checked'] }, false, true],
  [{ oauthScopes: [scope('gmail.readonly')] }, false, false],
])('says what an account with %o may do', async (fields, sendReady, markReadReady) => {
  change(fields);
  expect(await verifyEmailSource({ workspaceId, connectionId })).toMatchObject({
    readReady: true,
    sendReady,
    markReadReady,
  });
});

it.each([
  [{ revoked: 1 }, 'Connect or reconnect Gmail before checking access.'],
  [{ disabledTools: ['gmail_read_thread'] }, 'Enable Gmail search, read, thread, and label access'],
])('binds no account with %o', async (fields, message) => {
  change(fields);
  await expect(verifyEmailSource({ workspaceId, connectionId, programId: 'inbox' })).rejects.toThrow(message);
  // The check runs before anything is written, so a refusal leaves the room without a source.
  expect(listProgramSourceBindings(workspaceId, 'inbox')).toEqual([]);
});

it("makes the account the room's source, and gives it to the setup that waited for Gmail", async () => {
  change({ oauthScopes: [scope('gmail.modify')] });
  const { programId } = addRoom();
  // The setup requires the same service that the check covers, so it stays unready until the
  // account is handed to it.
  const setup = addSetup(planOf({ sourceRequirements: [sourceOf('google-workspace')] }), programId);
  expect(getProgramRoomSetupReadiness(setup).ready).toBe(false);
  await verifyEmailSource({ workspaceId, connectionId, programId });
  expect(getProgramRoomSetupReadiness(setup).ready).toBe(true);
  expect(listProgramSourceBindings(workspaceId, programId)).toMatchObject([
    { sourceKey: 'primary-inbox', connectionId, verifiedAt: expect.any(String), config: { sendReady: true } },
  ]);
});

it('keeps an account that is signed out, also beside one that works', async () => {
  const { programId } = addRoom({ programId: INBOX_PROGRAM_ID });
  await verifyOnlyInbox(workspaceId, programId);
  const source = () => listProgramSourceBindings(workspaceId, programId)[0]?.connectionId;
  expect(source()).toBe(connectionId);
  const config = { transport: 'builtin', integrationId: 'google-workspace' } as const;
  addConnection('office', config, { status: 'needs_reauth' });
  // Points the room at the signed-out account while the working one stays available, so the next
  // call has a candidate that it must decline.
  getDb().update(programSourceBindings).set({ connectionId: 'office' }).run();
  await verifyOnlyInbox(workspaceId, programId);
  expect(source()).toBe('office');
});
