/** What a task's outcome sends, to whoever asked and to those who wait for the same draft. */
import { getDb } from '#main/db/index.ts';
import { proposalDocx } from '../../proposals/stageResults.ts';
import { replyTo, type Reply } from '../coordinator/turnRows.ts';
import { followerFailedNote, taskFailedNote } from '../coordinator/wording.ts';
import { findConversation, type Conversation, type ProposalTask } from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';
import { moveTask } from './taskRows.ts';

/**
 * Measured on the document itself. Its base64 form is about a third longer.
 */
const MAX_DOCUMENT_BYTES = 10_000_000;
const ATTACHED =
  "I've attached the proposal draft for your review. Please check the evidence and every [NEEDS CONFIRMATION] item before using it. If you'd like changes, just reply with what you want adjusted.";

/**
 * Answers the mail that asked for this task. The reply is spread last, so a taskId of its own
 * would win over the task's.
 */
export const tellAsker = (pilotId: string, task: ProposalTask, reply: Reply): void =>
  replyTo(pilotId, task.conversationId, task.inputId, { taskId: task.id, ...reply });

export const taskHeading = ({
  opportunityRef,
  revision,
}: Pick<ProposalTask, 'opportunityRef' | 'revision'>): string => `${opportunityRef} — revision ${revision}`;

/**
 * Matches by reference, which fits only the conversation that the task belongs to. Followers are
 * matched by the opportunity's id.
 */
export function snapshotOfTask({ snapshots }: Conversation, task: ProposalTask) {
  const snapshot = snapshots.find(({ ref }) => ref === task.opportunityRef);
  if (!snapshot) throw new Error('Opportunity is outside this conversation');
  return snapshot;
}

/** Each with the reference that its own conversation uses. */
const followersOf = (pilotId: string, task: ProposalTask) =>
  (task.followers ?? []).map((follower) => {
    // A conversation that is gone gives an empty list, and the next line then falls back to the
    // task's reference.
    const snapshots = findConversation(pilotId, follower.conversationId)?.snapshots ?? [];
    // If the task says RFP-1 and the follower's thread lists the same opportunity as RFP-4, the
    // follower reads RFP-4 in the heading and the file name.
    const opportunityRef = snapshots.find(({ id }) => id === task.opportunityId)?.ref ?? task.opportunityRef;
    return { ...follower, opportunityRef };
  });

export async function proposalDocument(markdown: string, title: string) {
  const { buffer, warnings } = await proposalDocx({ markdown, title });
  if (buffer.length > MAX_DOCUMENT_BYTES)
    throw new Error('Proposal exceeds the 10 MB attachment limit. Shorten it before retrying.');
  return { data: Buffer.from(buffer).toString('base64'), warnings };
}

/**
 * Takes the reference apart from the task, so each follower can have their own. RFP-1 at revision
 * 2 gives RFP-1-revision-2.docx. Empty remarks are dropped and leave no blank paragraph.
 */
export function draftMail(
  named: Pick<ProposalTask, 'opportunityRef' | 'revision'>,
  data: string,
  remarks: string,
) {
  return {
    kind: 'proposal' as const,
    text: [taskHeading(named), ATTACHED, remarks].filter(Boolean).join('\n\n'),
    attachments: [{ filename: `${named.opportunityRef}-revision-${named.revision}.docx`, data }],
  };
}

/** They quote the solicitation, which is a stranger's text. */
export const listedNotes = (notes: readonly string[]): string =>
  notes.length > 0
    ? ['Before you use it:', '', ...notes.map((note) => `- ${markdownText(note)}`)].join('\n')
    : '';

export function sendDraftToFollowers(
  pilotId: string,
  task: ProposalTask,
  data: string,
  remarks: string,
): void {
  for (const { conversationId, inputId, opportunityRef } of followersOf(pilotId, task)) {
    // The conversation is part of the key, since the task's id alone would be the same for all its
    // followers.
    replyTo(pilotId, conversationId, inputId, {
      key: `workflow-package:${task.id}:${conversationId}`,
      taskId: task.id,
      ...draftMail({ opportunityRef, revision: task.revision }, data, remarks),
    });
  }
}

/** Not bound to the task, whose mail is cancelled once it has been replaced. */
export function tellFollowersOfFailure(pilotId: string, task: ProposalTask): void {
  for (const { conversationId, inputId, opportunityRef } of followersOf(pilotId, task)) {
    // The added conversation also keeps this key apart from the asker's, which ends with the
    // task's id.
    const key = `workflow-failed:${task.id}:${conversationId}`;
    replyTo(pilotId, conversationId, inputId, { key, text: followerFailedNote(opportunityRef) });
  }
}

/** A task that waits for an answer stays: that answer starts a new revision. */
export function failProposalTask(
  pilotId: string,
  task: ProposalTask,
  error: string,
  note: Reply = { key: `workflow-failed:${task.id}`, text: taskFailedNote(task.opportunityRef, error) },
): void {
  // The state and the mails are written together: if a reply throws, the task is not left as
  // failed with nobody told.
  getDb().transaction(() => {
    // A task that was replaced, finished or has failed before doesn't move, so no mail goes out
    // and a second report of the same failure stays silent.
    if (!moveTask(task, ['queued', 'preparing'], { state: 'failed', error })) return;
    tellAsker(pilotId, task, note);
    tellFollowersOfFailure(pilotId, task);
  });
}
