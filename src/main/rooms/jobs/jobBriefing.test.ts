/*
 * Takes two jobs of one room through four runs against scripted model replies and checks what one
 * run hands to the next. Replies are queued before the run that uses them, so their order is the
 * script of the test. The first job runs three times: it publishes a price list, revises it, then
 * finds nothing new; the second job runs once and is quiet. The checks read the last request sent
 * to the model, the stored document and the room's conversation.
 */
import { expect, it, vi } from 'vitest';
import { getDb, programRoomResponsibilityRuns as claims } from '#main/db/index.ts';
import { getArtifact } from '#main/documents/index.ts';
import { startRun } from '#main/engine/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { ROOM_BACKGROUND_QUIET } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { publishRoomArtifactTool } from '../artifacts/publishRoomArtifactTool.ts';
import { listRoomArtifacts } from '../artifacts/roomArtifacts.ts';
import { listRoomConversation } from '../requests/conversation.ts';
import { useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { activateProgramRoomResponsibilities } from './activateJobs.ts';
import { addRoomWithJobs, HEALTH_CHECK } from './jobs.fixture.ts';

useTestDatabase();
const { models } = useRoomRuns();

const listWith = (price: string) => ({
  title: 'Supplier prices',
  publicationKey: 'prices',
  body: `| Supplier | Item | Price |\n| --- | --- | --- |\n| Apex Vinyl | Cast vinyl | ${price} |`,
});
const saves = (input: object) => ({ calls: [{ name: 'publish_room_artifact', input }] });

it('keeps one document through the runs of a job, and tells in the room what each has found', async () => {
  useTool(publishRoomArtifactTool);
  const { workspaceId, programId } = addRoomWithJobs({}, HEALTH_CHECK);
  const [job, health] = activateProgramRoomResponsibilities(workspaceId, programId);
  const run = async ({ playbookId } = job!) => {
    // Counts the claims of both jobs before the start, so the wait ends when one more is
    // completed. This relies on the runs going one after another, with none left unfinished
    // before.
    const done = getDb().select().from(claims).all().length + 1;
    await startRun({ workspaceId, playbookId });
    await vi.waitFor(
      () =>
        expect(
          getDb()
            .select()
            .from(claims)
            .all()
            .filter(({ status }) => status === 'completed'),
        ).toHaveLength(done),
      15_000,
    );
  };
  const asked = () => JSON.stringify(models.requests.at(-1)?.body);
  const documents = () => listRoomArtifacts({ workspaceId, programId }).artifacts;

  // A run that saves takes two replies: the tool call, then the final answer that the room shows.
  models.reply(saves(listWith('$4.00')));
  models.reply('I have listed what your suppliers charge.');
  await run();
  expect(asked()).not.toContain('This job so far');
  const [list] = documents();

  // The id and revision come from the document as read after the first run; with them the second
  // save changes that document, and the count below stays at one.
  models.reply(saves({ ...listWith('$4.40'), artifactId: list!.id, expectedRevision: list!.revision }));
  models.reply('Cast vinyl is up 10 percent.');
  await run();
  expect(asked()).toContain('$4.00');
  expect(documents()).toHaveLength(1);
  expect(JSON.stringify(getArtifact(list!.id)?.content)).toContain('$4.40');

  models.reply(ROOM_BACKGROUND_QUIET);
  await run();
  // Once, and not again with what the earlier runs have called and found.
  expect(asked().split('$4.40')).toHaveLength(2);
  // The briefing quotes the document as it stands now, so the replaced price is gone.
  expect(asked()).not.toContain('$4.00');
  models.reply(ROOM_BACKGROUND_QUIET);
  await run(health);

  const { entries } = listRoomConversation({ workspaceId, programId, limit: 10 });
  // The array must match in length too, so this also proves that the two quiet runs left no entry.
  expect(entries).toMatchObject([
    { role: 'assistant', content: 'I have listed what your suppliers charge.' },
    { role: 'assistant', content: 'Cast vinyl is up 10 percent.', request: { artifact: { id: list!.id } } },
  ]);
});
