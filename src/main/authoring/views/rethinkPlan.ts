/*
 * Clears a session's draft plan so that planning can begin again. In one transaction it demotes
 * the live steps, drops the draft, records one step event, leaves a message in the chat and raises
 * the revision. Listeners on the chat channel are told only after that write has returned, so that
 * a reader who reacts finds the new state.
 */
import { chatMessages, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { writeAndPublish, type Tx } from '../events/eventLog.ts';
import { getById, updateSessionRow } from '../sessions/sessionRows.ts';
import {
  assertRevision,
  NO_TEST,
  NOT_STALE,
  raiseRevision,
  readStepRows,
  recordStepEvent,
  updateStepRow,
} from '../steps/stepRows.ts';

const log = createLogger('rethink-plan');

const AFTER_FAILURES = {
  cause: 'three consecutive failures — replanning',
  note: "I've cleared the plan after three failed test attempts. Tell me what changed since we started — different inputs? a different goal? — and I'll redraft from scratch.",
};
const ON_REQUEST = {
  cause: 'user requested replan',
  note: "Plan cleared. What would you like to change about the goal or approach? I'll redraft from there.",
};

/**
 * The cause goes into the step event and the note into the chat. Any reason but the exact
 * "three_failures", including none, gets the wording of a user's request.
 */
const wordsFor = (reason: string | undefined) => (reason === 'three_failures' ? AFTER_FAILURES : ON_REQUEST);

/**
 * Catches its own errors, since the message is an extra: a failed insert must not undo the cleared
 * plan. It writes through the caller's transaction, so the message does not outlive a rollback.
 */
function insertNarratorMessage(tx: Tx, chatSessionId: string, reason: string | undefined): void {
  try {
    const content = wordsFor(reason).note;
    tx.insert(chatMessages)
      .values({ id: generateId(), sessionId: chatSessionId, role: 'system', content, createdAt: timestamp() })
      .run();
  } catch (err) {
    log.warn({ err, chatSessionId }, 'failed to insert rethink narrator message (non-fatal)');
  }
}

/** Takes every step out of the draft, so that the planner can start again from the goal. */
export function rethinkPlan({
  authoringSessionId: sessionId,
  expectedRevision,
  reason,
}: {
  authoringSessionId: string;
  expectedRevision: number;
  reason?: string | undefined;
}): { affected: number; newRevision: number } {
  const { state, chatSessionId } = getById(sessionId);
  if (!OPEN_STATES.includes(state)) {
    throw new ServiceError('PRECONDITION_FAILED', `session is ${state}; rethink plan requires drafting`);
  }
  const result = writeAndPublish((tx, queue) => {
    // Inside the transaction and ahead of the first write, so a caller with an outdated revision
    // changes nothing.
    assertRevision(tx, sessionId, expectedRevision);
    // Steps demoted earlier are neither touched nor counted: four rows with one already demoted
    // give an affected count of 3.
    const live = readStepRows(tx, sessionId).filter((row) => row.state !== 'demoted');
    for (const row of live) {
      // From any state: the result of a test that is still under way finds no row waiting for it.
      updateStepRow(tx, row, {
        state: 'demoted',
        ...NO_TEST,
        ...NOT_STALE,
        blockingErrorIdsJson: [],
        consecutiveFailureCount: 0,
        lastTestCostUsd: 0,
        mockOutputJson: null,
      });
    }
    updateSessionRow(tx, sessionId, { draftPlanJson: null });
    // One event stands for the whole batch. It hangs on the first live row and names all the
    // affected steps. Without live rows there is no event, yet the draft is still cleared and the
    // revision still rises.
    if (live[0]) {
      recordStepEvent(tx, queue, live[0], {
        nextState: 'demoted',
        cascadeReason: 'rethink_plan',
        affectedStepIds: live.map(({ stepId }) => stepId),
        reason: wordsFor(reason).cause,
      });
    }
    insertNarratorMessage(tx, chatSessionId, reason);
    return { affected: live.length, newRevision: raiseRevision(tx, sessionId) };
  });
  agentRuntime.emit(chatChannel(chatSessionId), { type: 'chat_message_appended', sessionId: chatSessionId });
  log.info({ sessionId, affected: result.affected, reason }, 'rethink-plan executed');
  return result;
}
