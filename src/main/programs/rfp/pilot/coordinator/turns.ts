/** Each accepted mail becomes one coordinator run, and ends in one action or in a note that says why not. */
import { desc, eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  getDb,
  llmUsage,
  rfpEmailMessages as messages,
  rfpEmailOutbox as outbox,
  runSteps,
  timestamp,
} from '#main/db/index.ts';
import { replyWords } from '#main/email/index.ts';
import { AUTH_PAUSE_REASON, prepareRun, readRun } from '#main/engine/index.ts';
import { SILENT_SUMMARY, summarizeRun } from '#main/feed/index.ts';
import { signInRequired } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { PilotDecision } from '#shared/rfp/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { adoptNamedOpportunities } from '../digests/snapshots.ts';
import { awaitingMaterials, emailSummaryLine } from '../inbound/materials.ts';
import { findPilot, isRunning, type Pilot, type ReceivedMail } from '../pilotRows.ts';
import { listMail } from '../sending/mailRows.ts';
import { applyAction } from './actions.ts';
import { buildRfpConversationContext, type ConversationTurn } from './context.ts';
import { ensureRfpConversationCoordinatorPlaybook } from './playbook.ts';
import { isRetryRequest, retryFromEmail } from './retry.ts';
import { stageResultOf, type ConversationStageResult } from './stage.ts';
import { conversationOf, findMessage, messagesWhere, moveMessage, replyTo } from './turnRows.ts';
import { turnFailedNote } from './wording.ts';

/**
 * Counts started runs, not mails looked at. With seven ordinary mails pending, five get a run and
 * two stay pending for the next call; retries, failures and mails still waiting for materials use
 * up nothing.
 */
const RFP_EMAIL_TURNS_PER_CYCLE = 5;
/**
 * The claim raises attempts before this is compared. After the first claim it is 1, so a lost run
 * sends the mail back to "pending"; after the second it is 2, and the mail fails.
 */
const MAX_ADMISSIONS = 2;
/**
 * Ten minutes. The error text in driveTurn states the number in words, so change both.
 */
const START_WITHIN_MS = 10 * 60_000;

/**
 * Holds ids and no text of the mail, so the run's stored input doesn't repeat a private message.
 * The stage looks the mail up again by these ids.
 */
const turnOf = (pilot: Pilot, message: ReceivedMail): ConversationTurn => ({
  version: 1,
  channel: 'email',
  messageId: message.id,
  pilotId: pilot.id,
  conversationId: message.conversationId,
  workspaceId: pilot.workspaceId,
  agentId: pilot.agentId,
});

/**
 * Takes pending mails, oldest first, and either retries earlier work or starts a run for each.
 * While the pilot is stopped or a sign-in is needed they simply stay pending.
 */
export async function admitRfpEmailConversationTurns(pilotId: string): Promise<void> {
  const pilot = findPilot(pilotId);
  if (!isRunning(pilot) || signInRequired()) return;
  let admitted = 0;
  for (const message of messagesWhere(pilotId, eq(messages.state, 'pending'))) {
    if (admitted === RFP_EMAIL_TURNS_PER_CYCLE) return;
    // Skips instead of stopping, so a mail with slow attachments doesn't hold up those behind it.
    if (awaitingMaterials(message)) continue;
    try {
      // With something attached, "try again" is a new request: the attachment would be lost.
      if (isRetryRequest(ownWords(pilot, message)) && !message.materialsJson) retryFromEmail(pilot, message);
      else if (await admitTurn(pilot, message)) admitted += 1;
    } catch (error) {
      // An error before the claim leaves the mail "pending", one after it "coordinating". Both
      // must be accepted here, or the mail would keep its state and its writer would hear nothing.
      failRfpEmailTurn(pilotId, message.id, messageOf(error), ['pending', 'coordinating']);
    }
  }
}

/** A signature is no part of a request. */
const ownWords = (pilot: Pilot, message: ReceivedMail): string =>
  replyWords(message.body, { address: conversationOf(pilot, message).recipient ?? pilot.config.recipient });

/** The claim comes first and names the run, so that no run is ever queued that no mail waits for. */
async function admitTurn(pilot: Pilot, message: ReceivedMail): Promise<boolean> {
  const { workspaceId, agentId } = pilot;
  // Throws when the conversation is gone or its writer was removed, before anything is claimed or
  // queued.
  const conversation = conversationOf(pilot, message);
  const playbookId = ensureRfpConversationCoordinatorPlaybook(workspaceId, agentId);
  adoptNamedOpportunities(pilot.id, conversation.id, message.body);
  // Made here and not by the engine, because the claim must name the run before it exists.
  const runId = generateId();
  const claim = { coordinatorRunId: runId, attempts: message.attempts + 1, coordinatorError: null };
  // Changes the row only if it is still in the state that was read. When another pass was quicker,
  // no run is prepared and the mail doesn't count as admitted.
  if (!moveMessage(message, { state: 'coordinating', ...claim })) return false;
  await prepareRun({
    runId,
    playbookId,
    workspaceId,
    agentId,
    mode: 'interactive',
    approvalPolicy: 'interactive',
    triggerKind: 'email',
    ownInputs: { rfpConversationTurn: turnOf(pilot, message) },
    taskTitle: 'Handle private RFP email reply',
  });
  // It is read in the mail that it leads to.
  await summarizeRun({ runId, workspaceId, playbookName: '', outputs: [], preauthored: SILENT_SUMMARY });
  // Started last: by now the claim is saved, which the stage checks first, and the silent summary
  // is in place.
  executionEngine.startRun(runId);
  return true;
}

/**
 * Moves each claimed mail on according to the state of its run. Calling it again is harmless to a
 * mail whose run is still working, as driveTurn then does nothing.
 */
export async function driveRfpEmailConversationTurns(pilotId: string, now = new Date()): Promise<void> {
  for (const message of messagesWhere(pilotId, eq(messages.state, 'coordinating'))) {
    // Read again for each mail, since the pilot may be stopped while the one before is awaited.
    const pilot = findPilot(pilotId);
    if (!isRunning(pilot)) return;
    try {
      await driveTurn(pilot, message, now);
    } catch (error) {
      // Fails only a mail that is still "coordinating". If the action had already ended the turn
      // before something threw, the mail stays "processed" and gets no failure note.
      failRfpEmailTurn(pilotId, message.id, messageOf(error));
    }
  }
}

async function driveTurn(pilot: Pilot, message: ReceivedMail, now: Date): Promise<void> {
  const { coordinatorRunId: runId } = message;
  if (!runId) return;
  const fail = (error: string) => failRfpEmailTurn(pilot.id, message.id, error);
  // Gives whether the mail was changed, as fail does, so that cancelIf can use either. The
  // condition on the run id keeps an outdated pass from undoing a newer claim.
  const admitAgainOrFail = (error: string) =>
    message.attempts >= MAX_ADMISSIONS
      ? fail(error)
      : moveMessage(
          message,
          { state: 'pending', coordinatorRunId: null },
          eq(messages.coordinatorRunId, runId),
        );
  // A run that a crash spares here finds, should it ever start, that no mail waits for it.
  const cancelIf = (isObsolete: boolean) => {
    // The mail is let go before this is reached, because the argument is evaluated first. If that
    // changed nothing, the run is left alone.
    if (isObsolete) executionEngine.cancelRun(runId);
  };

  // A missing run gives undefined here, which differs from the workspace id, so the first branch
  // takes both a lost run and one from another workspace.
  const run = readRun(runId);
  // Also what a crash between the claim and the run leaves.
  if (run?.workspaceId !== pilot.workspaceId)
    admitAgainOrFail('The linked conversation workflow no longer exists.');
  else if (run.status === 'completed') await carryOut(pilot, message, runId);
  else if (isFinalRunStatus(run.status))
    fail(run.error || 'The coordinator could not complete this private reply.');
  else if (run.status === 'interrupted') cancelIf(fail('Tavrin was closed before the reply was finished.'));
  else if (run.status === 'paused') {
    // A pause for sign-in is no failure: the mail keeps waiting and the run resumes once no
    // sign-in is needed. Any other pause fails the mail and cancels the run.
    if (run.error !== AUTH_PAUSE_REASON) cancelIf(fail(run.error || 'The reply was paused.'));
    else if (!signInRequired()) executionEngine.resumeRun(runId);
  } else if (coordinatorNeverStarted(run, now))
    cancelIf(admitAgainOrFail('The coordinator did not start within 10 minutes. Retry email reply.'));
}

/**
 * A queued run with any step row has begun and is spared. One with startTime 10:00 counts from
 * 10:10:00 on, not at 10:09:59. A time that can't be parsed gives NaN, and the comparison is then
 * false.
 */
const coordinatorNeverStarted = (run: NonNullable<ReturnType<typeof readRun>>, now: Date): boolean =>
  run.status === 'queued' &&
  now.getTime() - Date.parse(run.startTime) >= START_WITHIN_MS &&
  !getDb().select({ id: runSteps.id }).from(runSteps).where(eq(runSteps.runId, run.id)).get();

/**
 * Reads the saved choice, checks it, records the decision and applies the action. What it throws
 * ends in the failure note through driveRfpEmailConversationTurns.
 */
async function carryOut(pilot: Pilot, message: ReceivedMail, runId: string): Promise<void> {
  const result = stageResultOf(runId);
  if (!result) throw new Error('The coordinator completed without a valid response action.');
  const { action, knowledgeSnapshot, knowledgeSnapshotHash, knowledgeReceipt } = result;
  const sourceIds = knowledgeSnapshot.evidence.map(({ id }) => id);
  // The ids must agree in order as well as in content: "a, b" against "b, a" is a mismatch. This
  // comes before the decision is written, so nothing has been done when it throws.
  if (
    knowledgeSnapshot.snapshotHash !== knowledgeSnapshotHash ||
    sourceIds.join('\n') !== knowledgeReceipt.sourceIds.join('\n')
  )
    throw new Error('Coordinator knowledge receipt does not match the saved evidence');
  const decision = coordinatorDecision(runId, result, message);
  // Before the action, after which nothing comes back to this mail.
  moveMessage(message, { decisionJson: decision });
  try {
    await applyAction(buildRfpConversationContext(turnOf(pilot, message), knowledgeSnapshot), action);
  } catch (error) {
    // Takes effect only while the mail is still "coordinating"; a turn that has already ended
    // keeps the plain decision. The rejected action is kept here because the mail's actionJson is
    // filled only when a turn ends.
    moveMessage(message, {
      decisionJson: { ...decision, rejectedAction: action, rejectionReason: messageOf(error) },
    });
    throw error;
  }
}

function coordinatorDecision(
  runId: string,
  { action, prompt }: ConversationStageResult,
  { decisionJson: previous }: ReceivedMail,
): PilotDecision {
  // The newest usage row names the model, so after a repair it is the one that gave the second
  // reply. Without a row the model is null.
  const usage = getDb()
    .select({ model: llmUsage.model })
    .from(llmUsage)
    .where(eq(llmUsage.runId, runId))
    .orderBy(desc(llmUsage.createdAt))
    .get();
  // This decision replaces the earlier one on the row, so an owner's override has to be carried
  // over or it would be lost. When there was none, the spread adds no key.
  return {
    by: 'coordinator',
    decidedAt: timestamp(),
    reason: action.reason,
    model: usage?.model ?? null,
    promptVersion: prompt.version,
    promptHash: prompt.hash,
    ...((previous?.by === 'owner' || previous?.ownerOverride) && { ownerOverride: true }),
  };
}

/**
 * Marks the mail failed and tells its writer why, both or neither. False means that the mail was
 * gone or in none of the given states, and callers then leave its run alone.
 */
function failRfpEmailTurn(
  pilotId: string,
  messageId: string,
  error: string,
  from: readonly ReceivedMail['state'][] = ['coordinating'],
): boolean {
  return getDb().transaction(() => {
    // Read again inside the transaction, because the caller's copy may date from before an await.
    const message = findMessage(pilotId, messageId);
    if (!message || !from.includes(message.state)) return false;
    moveMessage(message, { state: 'failed', coordinatorError: error });
    const prefix = `turn-failed:${messageId}:`;
    // The number of earlier failure notes for this mail completes the key. The first failure of
    // mail m1 gets "turn-failed:m1:0", and if it fails again after a retry, the next gets
    // "turn-failed:m1:1", so each failure has a key of its own. Stored keys begin with the pilot's
    // id, hence the longer prefix in the filter.
    const earlier = listMail(pilotId, eq(outbox.conversationId, message.conversationId)).filter(
      ({ logicalKey }) => logicalKey.startsWith(`${pilotId}:${prefix}`),
    );
    replyTo(pilotId, message.conversationId, messageId, {
      key: `${prefix}${earlier.length}`,
      text: turnFailedNote(emailSummaryLine(message), error),
    });
    return true;
  });
}
