/*
 * Checks two things that can follow an agent's work in a room: the next steps offered under a
 * reply, and the review of a source that a run may start. Both tests work on a test database. The
 * first feeds scripted model replies through the real request path; the second calls the tool
 * directly as an agent and makes the source ready one stage at a time.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { callAsAgent } from '../cards/replies/replyRoom.fixture.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { addAccount, GMAIL_CONTRACT } from '../setup/setup.fixture.ts';
import { upsertProgramSourceBinding } from '../setup/sources.ts';
import { suggestRoomNextSteps, watchRepliesForNextSteps } from './nextSteps.ts';
import { askRoom, requestReaches, useRoomRuns } from './roomRuns.fixture.ts';
import { startSourceReviewTool } from './startSourceReviewTool.ts';

useTestDatabase();
const { models } = useRoomRuns();

it('offers next steps under a reply, and keeps them when a later call fails', async () => {
  const room = addRoom();
  onTestFinished(watchRepliesForNextSteps());
  // The replies are scripted in the order of use: the first answers the question, the second
  // supplies the suggestions.
  models.reply('Two orders are open.');
  models.reply('{"suggestions": ["Chase both"]}');
  const request = askRoom(room, 'Which orders are open?');
  const steps = async () => (await requestReaches(room, request)).nextSteps;
  // The steps come from a second model call after the answer, so the request may be finished
  // before they are stored; hence the polling.
  await vi.waitFor(async () => expect(await steps()).toEqual(['Chase both']), 15_000);

  // A reply that can't be parsed yields an empty list, which must not overwrite the steps already
  // stored.
  models.reply('No JSON');
  expect(await suggestRoomNextSteps({ ...room, runId: request.runId, answer: 'Two.' })).toEqual([]);
  expect(await steps()).toEqual(['Chase both']);
});

it('starts one review for a run, and only of a source that is ready', async () => {
  const room = addRoom({ definition: { workContract: GMAIL_CONTRACT } });
  const start = () => callAsAgent(room, startSourceReviewTool, {}, { runId: 'run' });
  await expect(start()).rejects.toThrow('is not connected');
  const account = {
    connectionId: addAccount('gmail', 'google-workspace'),
    integrationId: 'google-workspace',
  };
  const source = { ...room, ...account, sourceKey: GMAIL_CONTRACT.sourceKey };
  upsertProgramSourceBinding(source);
  await expect(start()).rejects.toThrow('has not been verified');
  upsertProgramSourceBinding({ ...source, verifiedAt: timestamp() });

  const { requestId } = await start();
  // The same run asks again and gets the request it already has, not a second review.
  expect(await start()).toMatchObject({ requestId });
  // Even a run that has started its review is refused once the connection is revoked.
  getDb().update(connections).set({ revoked: 1 }).run();
  await expect(start()).rejects.toThrow('is revoked');
});
