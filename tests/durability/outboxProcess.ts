/*
 * Runs one of two mail senders against the played Gmail until the process is killed. Setup opens
 * the workspace, connects Gmail and builds a pass for the chosen sender; after the ready message
 * that pass repeats with a short pause. What must survive a kill lies in the database, so each
 * life looks there for its channel or pilot before it creates one. Time comes from the clock file
 * that the test rewrites, and is taken over between passes.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { emailChannelMessages as messages, getDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { addRooms, openChannel, queue, received, ROOM } from '#main/email/channel/channel.fixture.ts';
import { getEmailChannel, registerChannelPurpose, runEmailChannelCycle } from '#main/email/index.ts';
import { syncPilot } from '#main/programs/rfp/pilot/inbound/syncPilot.ts';
import {
  addRunningPilot,
  queueMail,
  receivedMail,
  WORKSPACE,
} from '#main/programs/rfp/pilot/pilot.fixture.ts';
import { getPilot } from '#main/programs/rfp/pilot/pilotRows.ts';
import { flushPilotOutbox, reconcilePilotOutbox } from '#main/programs/rfp/pilot/sending/pilotOutbox.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { connectGmail } from '#tests/support/standIns/gmail/connectGmail.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { FromWorker } from './protocol.ts';

/** Runs pass after pass, for a sender that answers each mail with one of its own. */
export async function start(dbPath: string, sender: string): Promise<never> {
  // The real clock is kept from before the first replacement. If setClock called the current
  // Date.now instead, offsets would add up: 10 and then 20 would give 30 ahead.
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
  // Awaited before the ready message, so the test does not kill a process that is still creating
  // its channel or pilot.
  const pass = await (sender === 'pilot' ? pilotPass() : channelPass());
  process.send?.({ kind: 'ready' } satisfies FromWorker);
  for (;;) {
    await pass();
    await delay(20);
    setClock();
  }
}

async function channelPass() {
  // A channel opened in an earlier life is taken up again, with the mails stored for it.
  const channel = getEmailChannel(ROOM.workspaceId, ROOM.programId) ?? (await openChannel());
  registerChannelPurpose('expense_intake', {
    servesRoom: () => true,
    async handle() {
      for (const { id, subject } of received().filter(({ state }) => state === 'pending')) {
        // Queued before the mail is marked: in the other order, a kill between the two could leave
        // a mail processed that has no answer.
        queue(channel, id, { subject: `Filed ${subject}`, intakeId: id });
        getDb().update(messages).set({ state: 'processed' }).where(eq(messages.id, id)).run();
      }
    },
  });
  return () => runEmailChannelCycle(channel.id);
}

async function pilotPass() {
  const pilot = getPilot(WORKSPACE) ?? (await addRunningPilot());
  return async () => {
    // Sends left open by an earlier life are reconciled before anything new goes out. Fetching and
    // queueing come before the flush, so an answer can leave in the pass that received its mail.
    await reconcilePilotOutbox(pilot.id);
    await syncPilot(pilot.id);
    for (const { id, body } of receivedMail()) queueMail(pilot, id, { subject: `Filed ${body}` });
    await flushPilotOutbox(pilot.id);
  };
}
