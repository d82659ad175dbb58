import { afterAll, beforeAll, expect, test } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { checkRoomBackground } from '#main/rooms/jobs/index.ts';
import { getRoomSession, verifyEmailSource } from '#main/rooms/definitions/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const room = { workspaceId: 'default', programId: 'inbox' };
const gmail = new GmailStandIn();
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  await gmail.start();
  app = await testApp({ signedIn: true, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  await connectOffline(app.dataDir);
});

afterAll(async () => {
  await app.stop();
  await models.stop();
  gmail.stop();
});

const cards = () => listRoomRecords(room.workspaceId, room.programId).map(({ result }) => result);
const checkNow = () => checkRoomBackground({ ...room, now: true });

test('the started application checks the Inbox by its ledger: a mail gets a draft, and closes when read', async () => {
  // Looked up by name, since the id of the connection is not known here.
  const google = getDb()
    .select()
    .from(connections)
    .all()
    .find(({ name }) => /google|gmail/i.test(name));
  getRoomSession(room.workspaceId, room.programId);
  await verifyEmailSource({ ...room, connectionId: google?.id ?? '' });
  const mail = gmail.mailbox.receive({
    from: 'Ana Ruiz <ana@mill.example>',
    subject: 'Shop sign',
    text: 'Could you make one?',
  });

  await checkNow();
  // The array must match in length too, so a second card for the same mail would fail here.
  expect(cards()).toMatchObject([{ status: 'needs_review', draft: expect.stringMatching(/^Hi Ana,/) }]);
  gmail.mailbox.relabel(mail.id, { remove: ['UNREAD'] });
  await checkNow();
  expect(cards()).toMatchObject([{ status: 'completed', sourceClosed: { reason: 'read_in_gmail' } }]);
});
