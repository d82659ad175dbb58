/*
 * Lets the room's agent send a card's reply, with the owner's confirmation in between. Runs that
 * cannot ask the owner are turned away first; then the card is checked, the exact mail is shown,
 * and the run waits for the answer. After a yes the account is compared again and
 * sendRoomRecordChecked repeats the card's checks, because both may have changed during the wait.
 * Finally the run is noted on the card as having dealt with it.
 */
import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import { askUserTool } from '#main/engine/index.ts';
import { defineTool, requiredText, wholeNumber } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import { canonicalRoomResultBinding } from '../answers/binding.ts';
import { changeCardAsItIsNow, type CardAddress } from '../store/changeCard.ts';
import { owningRoom } from '../store/owningRoom.ts';
import { getRoomRecord } from '../store/records.ts';
import { REPLY_TOOL, requireSendableReply, sendRoomRecordChecked } from './sendReply.ts';
import { selectedGmailConnection } from './sourceConnection.ts';

export const sendRoomReplyTool = defineTool({
  name: 'send_room_reply',
  description:
    'Send the saved Gmail reply of a card that the owner has reviewed (status "ready"), when the owner asks you to send it. The owner is shown the exact mail and must confirm it. It sends the saved draft and nothing else. The status "completed" means sent. After "unconfirmed" never try again: tell the owner to check Sent in Gmail.',
  input: z.object({
    id: requiredText.describe('The id of the card'),
    revision: wholeNumber.describe('Its current revision'),
  }),
  asksOwnerItself: true,
  sideEffects: 'external_send',
  riskLevel: 'high',
  permissionCategory: 'write_artifacts',
  reliability: 'non_idempotent',
  parallelSafe: false,
  mockResponse: { status: 'not_sent', error: 'Sending requires an attended confirmation.' },
  async run({ id, revision }, context) {
    const { workspaceId, task, signal } = context;
    const { programId } = owningRoom(context);
    getRoomRecord(workspaceId, programId, id);
    // Stops before any question is put. All four kinds of run get not_sent, but only an unattended
    // one also gets heldBack; a sub-agent in an attended run does not.
    if (task.unattended || task.isSubAgent || task.roomBackground || task.runMode === 'rehearsal')
      return {
        status: 'not_sent',
        error: 'Sending requires an attended confirmation.',
        ...(task.unattended && { heldBack: true }),
      };

    // Checked before asking, so that the owner is not asked to confirm a reply that would be
    // refused anyway.
    const { card, gmail, connectionId } = requireSendableReply({ workspaceId, programId, id }, revision);
    // Shows the draft of the revision that is later sent. An edit made while the question is open
    // changes the revision, and the send then fails with a conflict instead of mailing text the
    // owner did not see here.
    const question = [
      'Send this exact reply?',
      `From account: ${gmail.account}\nTo: ${gmail.recipient}\nSubject: ${gmail.subject}`,
      card.draft,
      'No attachments. This sends one message to Gmail.',
    ].join('\n\n');
    const panel = { panelType: 'confirmation', plainText: true, writtenAt: card.draftedAt };
    // Each question gets a fresh inputId, so an answer belongs to this question alone.
    const answer = await askUserTool.execute(
      { ...panel, question, inputId: `send-reply-${generateId()}` },
      context,
    );
    // Only the boolean true is a yes. A string "true", an answer that is no record, or a run
    // aborted meanwhile returns not_sent and leaves the card as it was.
    if (!isRecord(answer) || answer.confirmed !== true || signal?.aborted) return { status: 'not_sent' };
    if (selectedGmailConnection(workspaceId, programId, REPLY_TOOL) !== connectionId)
      throw new Error('Connection changed during review. No reply was sent.');

    const sent = await sendRoomRecordChecked(workspaceId, programId, id, revision);
    // Must follow the send: noting the run changes the card, while the send insists on the
    // revision that was confirmed.
    noteWorkOfRun({ workspaceId, programId, id }, task.runId);
    // An unsent or unconfirmed delivery comes back as a value with its error, while refusals
    // before the delivery are thrown.
    return { status: sent.status, receipt: sent.receipt, error: sent.error };
  },
});

/** A run about the card has done its job by sending. It could not publish the card any more, and would fail. */
function noteWorkOfRun(address: CardAddress, runId: string | undefined): void {
  const binding = runId ? canonicalRoomResultBinding(address.workspaceId, runId) : null;
  // A run without an id, without a binding or bound to a different card leaves this card alone.
  if (!runId || binding?.id !== address.id) return;
  const { requestId, revision: acceptedRevision } = binding;
  // acceptedRevision is the revision the run was bound to. publishedRevision counts this very
  // write: on a card at revision 7 it is noted as 8.
  changeCardAsItIsNow(address, (card) => ({
    ...card,
    lastResolution: {
      runId,
      requestId,
      acceptedRevision,
      publishedRevision: card.revision + 1,
      at: timestamp(),
    },
  }));
}
