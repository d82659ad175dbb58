/** "Retry" by mail takes up what failed last in its thread. No model is asked. */
import { eq } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages, timestamp } from '#main/db/index.ts';
import { emailSummaryLine, rereadMaterials } from '../inbound/materials.ts';
import { emailFirstLine } from '../mailLog.ts';
import type { Pilot, ProposalTask, ReceivedMail } from '../pilotRows.ts';
import { carriedSources } from '../tasks/taskSources.ts';
import { addRevision, latestTasks, moveTask, tasksOf } from '../tasks/taskRows.ts';
import { conversationOf, messagesWhere, moveMessage, replyTo } from './turnRows.ts';
import { NOTHING_TO_RETRY, retryExhaustedNote, retryStartedNote } from './wording.ts';

/**
 * Counts per piece of work, not per thread: the first three requests restart it, and the fourth
 * gets the note that retries are used up.
 */
const RFP_EMAIL_MAX_RETRIES = 3;
/**
 * Anchored at both ends and written for lower-case words with single spaces, which isRetryRequest
 * prepares. "OK, please try that again. Thanks!" becomes "ok please try that again thanks" and
 * matches; "retry the draft" does not.
 */
const RETRY_REQUEST =
  /^(?:(?:ok|okay|yes|please) )*(?:retry|try again|try (?:it|that) again)(?: (?:it|that))?(?: (?:please|thanks|thank you))*$/;

/** Only when it says nothing else: "retry, but shorter" needs the coordinator. */
export const isRetryRequest = (words: string): boolean =>
  RETRY_REQUEST.test(
    words
      .toLowerCase()
      .replace(/[\s.,!"“”]+/g, ' ')
      .trim(),
  );

/** A failed mail waits for its turn again. */
export const reopenTurn = ({ id, materialsJson }: ReceivedMail): boolean =>
  moveMessage(
    { id, state: 'failed' },
    {
      state: 'pending',
      coordinatorRunId: null,
      actionJson: null,
      coordinatorError: null,
      attempts: 0,
      materialsJson: rereadMaterials(materialsJson),
    },
  );

/**
 * Gives a failed mail and a failed proposal the same form, so that retryFromEmail can count,
 * describe and restart either without knowing which it has.
 */
interface Target {
  name: string;
  error: string | null;
  /**
   * Saved in the decision of the mail that asked. Later requests are counted from there.
   */
  retryOf: { taskId?: string; messageId?: string };
  /** What earlier retries of the same work have named. */
  ids: string[];
  /** Gives the reply, unless the work reports by itself. */
  restart(): string | undefined;
}

/**
 * The same row is used again, so its one id is enough to find all earlier retries. reopenTurn sets
 * the row's attempts back to 0, but this doesn't affect the retry limit, which is counted from the
 * decisions of the asking mails.
 */
function turnTarget(turn: ReceivedMail): Target {
  const name = `your email that starts "${emailFirstLine(emailSummaryLine(turn))}"`;
  return {
    name,
    error: turn.coordinatorError,
    retryOf: { messageId: turn.id },
    ids: [turn.id],
    // No reply when the mail has left "failed" in the meantime, since nothing was restarted.
    restart: () => (reopenTurn(turn) ? retryStartedNote(name) : undefined),
  };
}

function taskTarget(task: ProposalTask, inputId: string): Target {
  const {
    conversationId,
    opportunityRef,
    opportunityId,
    instruction,
    knowledgeSnapshot,
    explainWork,
    followers,
  } = task;
  // Each retry makes a new task: counted for that one alone, they would never run out.
  const attempts = tasksOf(conversationId).filter(
    (other) => other.opportunityRef === opportunityRef && other.instruction === instruction,
  );
  // If task A failed, was retried as B, and B failed too, the ids hold both A and B, so the
  // request that named A still counts against B.
  return {
    name: `the ${opportunityRef} proposal`,
    error: task.error,
    retryOf: { taskId: task.id },
    ids: attempts.map(({ id }) => id),
    restart() {
      moveTask(task, ['failed'], { state: 'superseded' });
      // The instruction must go over unchanged, because the filter above recognizes attempts at
      // the same work by it and the opportunity.
      const same = { opportunityId, instruction, knowledgeSnapshot, explainWork, followers };
      addRevision({ conversationId, opportunityRef, inputId, ...same, sourceEvidence: carriedSources(task) });
      return undefined;
    },
  };
}

/**
 * Picks the work, counts its earlier retries and then restarts it or says why not. The asking mail
 * ends as "processed" in each case, without a coordinator run.
 */
export function retryFromEmail(pilot: Pilot, message: ReceivedMail): void {
  const { id: conversationId } = conversationOf(pilot, message);
  const thread = messagesWhere(pilot.id, eq(messages.conversationId, conversationId));
  const turn = thread.findLast(({ state }) => state === 'failed');
  const task = latestTasks(conversationId).find(({ state }) => state === 'failed');
  // The later failure candidate wins, by the task's creation against the mail's arrival: a task
  // made at 10:05 beats a mail received at 10:00. When the times are equal the mail is taken.
  const target =
    task && (!turn || task.createdAt > turn.receivedAt)
      ? taskTarget(task, message.id)
      : turn && turnTarget(turn);
  // A refused request also saves its retryOf, so work that has reached the limit stays there.
  // Without a target nothing matches and the list is empty.
  const retries = thread.filter(({ decisionJson }) =>
    Object.values(decisionJson?.retryOf ?? {}).some((id) => target?.ids.includes(id)),
  );
  const reason = target
    ? `The recipient asked to retry ${target.name}.`
    : 'The recipient asked to retry, but nothing in this thread had failed.';

  // The asking mail's new state, the restart and the reply are saved together. If the restart
  // throws, the mail is still "pending" and admitRfpEmailConversationTurns marks it failed.
  getDb().transaction(() => {
    const decisionJson = {
      by: 'preflight',
      decidedAt: timestamp(),
      reason,
      ...(target && { retryOf: target.retryOf }),
    } as const;
    // Stops when the mail has already been moved on, so one request can't restart the work twice.
    if (!moveMessage(message, { state: 'processed', decisionJson })) return;
    let text: string | undefined = NOTHING_TO_RETRY;
    if (target)
      text =
        retries.length >= RFP_EMAIL_MAX_RETRIES
          ? retryExhaustedNote(target.name, target.error ?? '')
          : target.restart();
    // The same key that endTurn gives its reply, as this stands in for the coordinator's answer to
    // the mail.
    if (text) replyTo(pilot.id, conversationId, message.id, { key: `turn:${message.id}`, text });
  });
}
