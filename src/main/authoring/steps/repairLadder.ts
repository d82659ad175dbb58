/*
 * Posts a system message into the session's chat when a step has failed at least twice, choosing
 * stronger advice as the count grows. Before it writes, it checks that the session is open, that
 * the step exists, that no newer rethink of the plan has overtaken the failure and that the same
 * text was not said recently. Errors on the way are logged and swallowed, so the caller's handling
 * of the failure goes on.
 */
import { eq, sql } from 'drizzle-orm';
import { authoringSessions, chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { readNewestEvents } from '../events/eventLog.ts';
import { findStepRow } from './stepRows.ts';

const log = createLogger('repair-suggestion-narrator');

const NARRATOR_LOOKBACK = 8;
const EVENT_LOOKBACK = 50;
const MAX_NAME_CHARS = 60;

/** From the second failure in a row on. */
const RUNGS = [
  {
    marker: '[Tip]',
    advice:
      ' has failed twice. Want to try a different approach? Open the step and pick **Try a different approach** to see alternative tools or queries.',
  },
  {
    marker: '[Suggestion]',
    advice:
      " failed a third time. The same tool isn't working. Consider replacing it — the **Try a different approach** panel will suggest concrete alternatives.",
  },
  {
    marker: '[Rethink?]',
    advice:
      ' has failed four or more times. The shape of the plan may be wrong. Reply "rethink" and I\'ll redraft from the goal.',
  },
];

function renderRungMessage({ marker, advice }: (typeof RUNGS)[number], stepName: string): string {
  // Array.from splits by code point, so the cut cannot halve a surrogate pair. A name of 61
  // characters becomes its first 60 and an ellipsis.
  const characters = Array.from(stepName);
  const name = characters.slice(0, MAX_NAME_CHARS).join('') + (characters.length > MAX_NAME_CHARS ? '…' : '');
  return `${marker} "${name}"${advice}`;
}

function rethinkOutpacedFailure(sessionId: string, stepId: string): boolean {
  // Of the events that touch this step, the first that is either a rethink or a failure decides,
  // which relies on the newest coming first. If neither is within the lookback, the advice goes
  // out.
  const newest = readNewestEvents(sessionId, 'step_state_changed', EVENT_LOOKBACK)
    .map(({ payload }) => payload)
    .filter((change) => change.stepId === stepId || change.affectedStepIds.includes(stepId))
    .find(({ cascadeReason, nextState }) => cascadeReason === 'rethink_plan' || nextState === 'failed');
  return newest?.cascadeReason === 'rethink_plan';
}

/** Tells the owner what to try next with a step that keeps failing, more insistently each time. Never throws. */
export function maybeSuggestRepairAfterFailure(sessionId: string, stepId: string, failures: number): void {
  // Two failures give index 0, three give 1, and four or more stay at 2. Below two the index is
  // negative, so there is no rung and nothing is said.
  const rung = RUNGS[Math.min(failures - 2, RUNGS.length - 1)];
  if (!rung) return;
  try {
    const { id, state, chatSessionId } = authoringSessions;
    const session = getDb()
      .select({ state, chatSessionId })
      .from(authoringSessions)
      .where(eq(id, sessionId))
      .get();
    const row = findStepRow(getDb(), sessionId, stepId);
    if (!session || !OPEN_STATES.includes(session.state) || !row || rethinkOutpacedFailure(sessionId, stepId))
      return;
    const content = renderRungMessage(rung, row.physicalStepSnapshotJson?.goal.trim() || stepId);
    // The ten newest messages are read and user messages dropped, so at most eight are compared.
    // The match is on the full text: a higher rung or a renamed step counts as new, while a fifth
    // failure repeats the fourth's words and stays silent as long as those are in reach.
    const wasSaid = getDb()
      .select({ role: chatMessages.role, content: chatMessages.content })
      .from(chatMessages)
      .where(eq(chatMessages.sessionId, session.chatSessionId))
      .orderBy(sql`rowid DESC`)
      .limit(NARRATOR_LOOKBACK + 2)
      .all()
      .filter(({ role }) => role !== 'user')
      .slice(0, NARRATOR_LOOKBACK)
      .some((message) => message.content === content);
    if (wasSaid) return;
    getDb()
      .insert(chatMessages)
      .values({
        id: generateId(),
        sessionId: session.chatSessionId,
        role: 'system',
        content,
        createdAt: timestamp(),
      })
      .run();
    log.debug({ sessionId, stepId }, 'repair-suggestion narrator inserted message');
  } catch (err) {
    log.warn({ err, sessionId, stepId }, 'repair-suggestion narrator failed (non-fatal)');
  }
}
