/*
 * Takes one owner-confirmed reply through the engine from request to sent mail, with a test
 * database and scripted answers in place of Gmail and the model. A reviewed card is prepared
 * first, the model's scripted call then starts the send tool, and the run halts for input. The
 * owner's confirmation lets it go on, and the mailbox and the room's results are checked at the
 * end.
 */
import { expect, it } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { readRun } from '#main/engine/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '../../requests/roomRuns.fixture.ts';
import { listRoomResults } from '../owner/listRoomResults.ts';
import { getRoomRecord } from '../store/records.ts';
import { addReviewedReply, bindGmail } from './replyRoom.fixture.ts';
import { sendRoomReplyTool } from './sendRoomReplyTool.ts';

useTestDatabase();
const gmail = useGmail();
const { models } = useRoomRuns();

it('asks the owner once when the room is told to send, and counts that as its work on the card', async () => {
  const room = addRoom();
  bindGmail(room);
  const mail = gmail.mailbox.receive({ from: 'dana@shop.example', subject: 'Chairs', text: 'When?' });
  const card = await addReviewedReply(room, mail.id);
  useTool(sendRoomReplyTool);
  // The card helper returns just id and revision, which is exactly the input that the tool takes.
  models.reply({ calls: [{ name: 'send_room_reply', input: card }] });
  models.reply('It is on its way.');

  const request = askRoom(room, 'Send it', { target: { kind: 'record', ...card } });
  await requestReaches(room, request, 'needs_input');
  const question = readRun(request.runId)?.pendingInput;
  expect(JSON.stringify(question)).toContain('Send this exact reply?');
  const { draftedAt } = getRoomRecord(room.workspaceId, room.programId, card.id).result;
  expect(question?.props).toMatchObject({ writtenAt: draftedAt });
  // Guards the match above, which could otherwise hold with undefined on both sides.
  expect(draftedAt).toBeDefined();
  // The tool goes on only for a boolean true in confirmed; any other answer ends as not_sent.
  executionEngine.provideInput(request.runId, String(question?.inputId), JSON.stringify({ confirmed: true }));

  await requestReaches(room, request);
  expect(gmail.mailbox.sent).toHaveLength(1);
  expect(listRoomResults(room.workspaceId, room.programId)).toMatchObject([
    { record: { status: 'completed', answerProgress: { state: 'applied' } } },
  ]);
});
