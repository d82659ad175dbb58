/*
 * Builds a working mail channel in the test database and gives tests short ways to queue mail and
 * read the tables back. `openChannel` first lays down the project, room and agents, then
 * configures and enables the channel through the real set-up functions. `queue` needs the channel
 * it returns.
 */
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { provide } from '#main/contracts/service.ts';
import {
  agents,
  emailChannelMessages,
  emailChannelOutbox,
  getDb,
  programRoomInstances,
  projects,
  timestamp,
} from '#main/db/index.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import { enqueueChannelEmail, type ChannelMailInput } from './channelMail.ts';
import type { EmailChannel } from './channels.ts';
import { configureEmailChannel, setEmailChannelEnabled } from './setUp.ts';

export const ROOM = { workspaceId: 'default', programId: 'expenses' };
export const SETTINGS = { ...ROOM, agentId: 'penny', connectionId: GMAIL_CONNECTION };
/**
 * The reply address that goes with the default tag `receipts` in `openChannel`; the two have to
 * change together.
 */
export const INTAKE = 'owner+receipts@example.com';

/** A project with two agents, in which every program but "gone" has a room. */
export function addRooms(): void {
  provide(programDirectory, { hasProgram: (_, id) => id !== 'gone', roomName: (_, id) => id });
  const now = timestamp();
  const row = { workspaceId: ROOM.workspaceId, createdAt: now, updatedAt: now, lastModified: now };
  // Rows that exist are left alone, here and below, so a test can open several channels without
  // clashing on the fixed ids.
  getDb()
    .insert(projects)
    .values({ ...row, id: ROOM.workspaceId, name: 'Bakery' })
    .onConflictDoNothing()
    .run();
  getDb()
    .insert(programRoomInstances)
    .values({ ...row, ...ROOM, id: 'room-expenses', sessionId: 'chat', executorAgentId: 'penny' })
    .onConflictDoNothing()
    .run();
  getDb()
    .insert(agents)
    .values([
      { ...row, id: 'penny', name: 'Penny', role: 'Bookkeeper' },
      { ...row, id: 'max', name: 'Max' },
    ])
    .onConflictDoNothing()
    .run();
}

export async function openChannel(programId = ROOM.programId, intakeTag = 'receipts'): Promise<EmailChannel> {
  addRooms();
  await configureEmailChannel({ ...SETTINGS, programId, intakeTag });
  // The channel as it stands after enabling is returned, because queued mail copies its
  // `grantVersion`, and mail under an older grant is cancelled instead of sent.
  return setEmailChannelEnabled(ROOM.workspaceId, programId, true);
}

/** Its subject is its key. */
export const queue = (channel: EmailChannel, key: string, more: Partial<ChannelMailInput> = {}): string =>
  enqueueChannelEmail(channel, {
    key,
    kind: 'notice',
    subject: key,
    body: 'Hi',
    htmlBody: '<p>Hi</p>',
    ...more,
  });

export const queued = () => getDb().select().from(emailChannelOutbox).all();
export const received = () => getDb().select().from(emailChannelMessages).all();
