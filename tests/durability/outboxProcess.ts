import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { emailChannelMessages as messages, getDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { addRooms, openChannel, queue, received, ROOM } from '#main/email/channel/channel.fixture.ts';
import { getEmailChannel, registerChannelPurpose, runEmailChannelCycle } from '#main/email/index.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { connectGmail } from '#tests/support/standIns/gmail/connectGmail.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { FromWorker } from './protocol.ts';

/** Runs pass after pass, for a room that answers each receipt with one mail. */
export async function runOutboxProcess(dbPath: string): Promise<never> {
  const { now } = Date;
  // The test lets time pass by this file. It is read between passes, so no send outlasts a wait.
  const setClock = () => {
    const aheadMs = Number(readFileSync(`${dbPath}.clock`, 'utf8'));
    Date.now = () => now() + aheadMs;
  };
  setClock();
  provideIdleAreas();
  provide(keychain, testKeychain());
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  addRooms();
  await connectGmail();
  const channel = getEmailChannel(ROOM.workspaceId, ROOM.programId) ?? (await openChannel());
  registerChannelPurpose('expense_intake', {
    servesRoom: () => true,
    async handle() {
      for (const { id, subject } of received().filter(({ state }) => state === 'pending')) {
        queue(channel, id, { subject: `Filed ${subject}`, intakeId: id });
        getDb().update(messages).set({ state: 'processed' }).where(eq(messages.id, id)).run();
      }
    },
  });
  process.send?.({ kind: 'ready' } satisfies FromWorker);
  for (;;) {
    await runEmailChannelCycle(channel.id);
    await delay(20);
    setClock();
  }
}
