/*
 * Plays a room and its owner in an endless loop until the process is killed. Every start opens the
 * same database, finds or adds the room, checks the replies left unconfirmed and only then reports
 * ready. Each pass drafts replies to listed mails that have no card yet, sends the cards that are
 * ready and marks the others as reviewed. All progress is kept in the database, so a new process
 * goes on where the last one stopped.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { openWorkspaceDatabase } from '#main/db/index.ts';
import { addReviewedReply, bindGmail } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { checkUnconfirmedRoomReplies } from '#main/rooms/cards/replies/unconfirmed.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { roomRow } from '#main/rooms/definitions/roomBinding.ts';
import { editRoomRecord, listRoomRecords, sendRoomRecordChecked } from '#main/rooms/cards/index.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { connectGmail } from '#tests/support/standIns/gmail/connectGmail.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { FromWorker } from './protocol.ts';

const AT = ['default', 'orders'] as const;

/** Drafts a reply to every mail that the test lists, and sends whatever the window would let an owner send. */
export async function start(dbPath: string): Promise<never> {
  provideIdleAreas();
  provide(keychain, testKeychain());
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  const stored = roomRow(...AT);
  // A room that an earlier process stored is used again; one is added only where none is found.
  const room = stored ? { ...stored, agentId: stored.executorAgentId } : addRoom();
  await connectGmail();
  bindGmail(room);
  // Before the loop, so that replies a killed process left in doubt are looked into before
  // anything new is sent.
  await checkUnconfirmedRoomReplies();
  process.send?.({ kind: 'ready' } satisfies FromWorker);
  for (;;) {
    const messageIds: string[] = JSON.parse(readFileSync(`${dbPath}.mail`, 'utf8'));
    // Cards from earlier lives count as well, so a mail is not drafted twice after a restart.
    const known = new Set(listRoomRecords(...AT).map(({ result }) => result.sourceItemId));
    for (const messageId of messageIds) if (!known.has(messageId)) await addReviewedReply(room, messageId);
    // Listed again to include the new drafts. `result` is what was listed, so a card reviewed in
    // this pass is sent in a later one at the earliest.
    for (const { row, result } of listRoomRecords(...AT)) {
      if (result.status === 'ready') await sendRoomRecordChecked(...AT, row.id, result.revision);
      if (result.status === 'needs_review')
        editRoomRecord(...AT, row.id, result.revision, { ...result, reviewed: true });
    }
    await delay(20);
  }
}
