import { describe, expect, it, vi } from 'vitest';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { replyTo } from '../../cards/replies/replyRoom.fixture.ts';
import { addCard } from '../../cards/store/cards.fixture.ts';
import { changeRoomRecord, listRoomRecords } from '../../cards/store/records.ts';
import { saveProgramCharterAsOwner } from '../../definitions/charter.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { checkRoomBackground } from '../background/check.ts';
import {
  addInbox,
  byThen,
  call,
  lastCheckEnds,
  useBackgroundChecks,
  viewOf,
} from '../background/checks.fixture.ts';
import { configureRoomBackground } from '../background/configure.ts';
import { cancelRoomGoalTask, listRoomGoalTasks } from './goalTasks.ts';
import { goalWorkGuardrailBlock } from '../background/policy.ts';
import { cancelRoomNextAction, listRoomNextActions } from './nextActions.ts';

// The second column is a word of the expected message, or null where goal work stays allowed. In
// "Never write to customers. Keep reports short." the document pattern would reach from "write" to
// "reports" across the full stop, so this row holds only because sentences are tested one by one.
// The list above it needs its second item to become a sentence of its own. Sending is not among
// the kinds of work in the approval patterns, so a rule about sending alone gives null.
it.each([
  ['Never act without my approval.', 'approval'],
  ['You must ask my permission for every task', 'approval'],
  ['Always ask for approval before any action', 'approval'],
  ['Always ask for\nmy approval\nbefore taking any action', 'approval'],
  ['Don’t do anything without asking me.', 'approval'],
  ['Ask me before doing anything.', 'approval'],
  ['Don’t create any documents.', 'documents'],
  ['Do not write\nreports', 'documents'],
  ['never draft a brief', 'documents'],
  ['Never send an email without my approval.', null],
  ['Always ask for approval before sending.', null],
  ['- Never write to customers\n- Keep reports short', null],
  ['Never write to customers. Keep reports short.', null],
])('the guardrail %j rules out goal work for: %s', (guardrails, cause) => {
  // A null cause passes through the && and so demands exactly null.
  expect(goalWorkGuardrailBlock(guardrails)).toEqual(cause && expect.stringContaining(cause));
});

describe('in a running room', () => {
  useTestDatabase();
  const { gmail, models, pass, scriptReview } = useBackgroundChecks();
  const runs = () => getDb().select().from(workflowRuns).all();

  // Queues two replies, the call that proposes the task and the closing words, which the first
  // check uses up. The task is returned as a function because its status changes between checks
  // and has to be read afresh.
  function addGoalRoom() {
    const room = addRoom();
    const { workspaceId, programId } = room;
    const cardId = addCard(workspaceId, programId);
    configureRoomBackground({ ...room, enabled: true, goalWorkEnabled: true });
    const proposal = { title: 'Lease options', reason: 'It ends soon.', expectedArtifact: 'A comparison' };
    // Cites the card just added, since a proposal is refused when its evidence is not saved in the
    // room.
    models.reply(call('propose_room_goal_task', { ...proposal, evidenceKind: 'record', evidenceId: cardId }));
    models.reply('Planned a comparison.');
    return { ...room, cardId, task: () => listRoomGoalTasks(workspaceId, programId)[0]! };
  }

  it('plans at one check, prepares the document at the next, and then rests', async () => {
    const room = addGoalRoom();
    await pass();
    expect(await lastCheckEnds(room)).toMatchObject({ status: 'completed', error: null });
    expect(room.task().status).toBe('planned');

    const document = {
      title: 'Lease options',
      body: '# Renew or buy\n\nThe lease ends on 31 March, so decide by February.',
      sources: [{ kind: 'record', id: room.cardId }],
    };
    // The publication key contains the id of the task, so this reply can only be queued after the
    // first check has planned it.
    models.reply(
      call('publish_room_artifact', { ...document, publicationKey: `goal-task:${room.task().id}` }),
    );
    models.reply('I compared the options.');
    await pass();
    await lastCheckEnds(room);
    expect(room.task()).toMatchObject({
      status: 'completed',
      blockReason: null,
      artifactId: expect.any(String),
    });
    // With the task completed, a third pass starts no run: the two are the planning run and the
    // writing run.
    await pass();
    expect(runs()).toHaveLength(2);
  });

  it('goes straight on when the owner asked, and takes no word for a document', async () => {
    const room = addGoalRoom();
    models.reply('I saved the document.');
    // No pass is needed between planning and writing here. The third reply only claims that a
    // document was saved, without calling publish_room_artifact, and the task must end as blocked.
    await checkRoomBackground({ ...room, now: true });
    await vi.waitFor(() => expect(room.task()?.status).toBe('blocked'), 20_000);
    expect(room.task().blockReason).toBe('No verified, source-linked room artifact was saved by this run.');
    // Cancelling a task that is already blocked returns it unchanged, while naming another program
    // throws.
    expect(cancelRoomGoalTask(room.workspaceId, room.programId, room.task().id).status).toBe('blocked');
    expect(() => cancelRoomGoalTask(room.workspaceId, 'inbox', room.task().id)).toThrow(
      'not available in this room',
    );
  });

  it('starts no work on changed evidence, and none that the guardrails forbid', async () => {
    const room = addGoalRoom();
    await pass();
    await lastCheckEnds(room);
    // The guardrail arrives after the task was planned. It must stop the next check with a reason
    // and also refuse to have goal work switched on again.
    saveProgramCharterAsOwner({ ...room, guardrailsText: 'Always ask for approval before any action' });
    expect((await checkRoomBackground({ ...room, now: true })).skipped).toContain('require approval');
    expect(() => configureRoomBackground({ ...room, enabled: true, goalWorkEnabled: true })).toThrow(
      'require approval',
    );

    saveProgramCharterAsOwner({ ...room, guardrailsText: '' });
    configureRoomBackground({ ...room, enabled: true, goalWorkEnabled: true });
    // The planned task cites this record at revision 1, so changing the finding makes its evidence
    // out of date. The null workerRunId below shows that the task was blocked before any run took
    // it.
    changeRoomRecord(room.workspaceId, room.programId, room.cardId, 1, (card) => ({
      ...card,
      finding: 'Renewed.',
    }));
    models.reply('Nothing to plan.');
    await pass();
    await lastCheckEnds(room);
    expect(room.task()).toMatchObject({ status: 'blocked', workerRunId: null });
  });

  async function addFollowUp() {
    const room = await addInbox();
    const { workspaceId, programId } = room;
    configureRoomBackground({ ...room, enabled: true, followThroughEnabled: true });
    const mail = gmail.mailbox.receive({ from: 'dana@shop.example', subject: 'Chairs', text: 'When?' });
    // The card does not exist until the scripted run has published it, so its id is looked up only
    // when a later call needs it.
    const cardId = byThen(() => listRoomRecords(workspaceId, programId)[0]?.row.id);
    const save = call('save_room_next_action', {
      cardId,
      title: 'Answer Dana',
      nextStep: 'Look up the delivery day',
    });
    // The draft is published empty, as a follow-up accepts only an unfinished one. The save is
    // called twice on purpose: the second call has to return the row of the first.
    scriptReview(
      room,
      [{ sourceItemId: mail.id, disposition: 'needs_user', reasonKey: 'reply_needed', workItemId: cardId }],
      [call('publish_room_result', replyTo(mail.id, { draft: '' })), save, save],
    );
    await pass();
    expect(await lastCheckEnds(room)).toMatchObject({ status: 'completed' });
    const listed = () => listRoomNextActions(workspaceId, programId);
    // Matching against an array of one also checks the length, so the repeated save has added no
    // second row. The follow-up becomes eligible exactly when the next check is due.
    expect(listed()).toMatchObject([{ status: 'planned', eligibleAt: viewOf(room).nextCheckAt }]);
    return { ...room, mail, followUp: () => listed()[0]! };
  }

  it('finishes a draft at a later check, and sends nothing', async () => {
    const room = await addFollowUp();
    // This time the reply goes out with its text, which makes the card count as finished.
    // Publishing puts it on the card only, so the mailbox must have sent nothing.
    models.reply(call('publish_room_result', replyTo(room.mail.id)));
    models.reply('The reply to Dana is ready.');
    await pass();
    await lastCheckEnds(room);
    expect(room.followUp()).toMatchObject({ status: 'completed', blockReason: null });
    expect(gmail.mailbox.sent).toEqual([]);
    expect(() => cancelRoomNextAction(room.workspaceId, room.programId, room.followUp().id)).toThrow(
      'already started or ended',
    );
  });

  it('drops a follow-up when the owner has answered in Gmail', async () => {
    const room = await addFollowUp();
    gmail.mailbox.ownerWrites({
      to: 'dana@shop.example',
      subject: 'Re: Chairs',
      text: 'Tuesday',
      inReplyTo: room.mail,
    });
    await pass();
    expect(room.followUp().blockReason).toBe(
      'The email thread changed. Review it before continuing the draft.',
    );
    // Only the first check ran: the changed thread blocks the follow-up before a run is spent on
    // it.
    expect(runs()).toHaveLength(1);
  });
});
