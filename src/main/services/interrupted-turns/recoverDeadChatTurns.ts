import { chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { findDeadTurns, type DeadTurn } from './findDeadTurns.ts';
import { getAuthoringResumeWindowMs } from './getAuthoringResumeWindowMs.ts';
import { rekickDraftingTurn } from './rekickDraftingTurn.ts';

const log = createLogger('chat-recovery');

const INTERRUPTED_NOTE =
  'This reply was interrupted by an app restart before it finished. Send your message again (or ask me to continue) and I will pick it back up.';

/**
 * Answers the messages whose turns ended with the last process: a planner's recent turn starts again, every
 * other gets a note. To be called before the owner can write.
 */
export async function recoverDeadChatTurns(
  now: number = Date.now(),
): Promise<{ rekicked: number; noted: number }> {
  const turns = findDeadTurns(now);
  const resumeWindowMs = getAuthoringResumeWindowMs();
  const counts = { rekicked: 0, noted: 0 };
  for (const turn of turns) {
    const ageMs = now - Date.parse(turn.createdAt);
    if (ageMs <= resumeWindowMs && (await startAgain(turn, ageMs))) counts.rekicked++;
    else if (insertNote(turn)) counts.noted++;
  }
  if (counts.rekicked + counts.noted > 0) {
    log.info({ deadTurns: turns.length, ...counts }, 'dead chat turns recovered on boot');
  }
  return counts;
}

/** False for every turn that no planner was drafting in. */
async function startAgain(turn: DeadTurn, ageMs: number): Promise<boolean> {
  const { authoring, agentId, chatSessionId, workspaceId } = turn;
  if (authoring?.state !== 'drafting' || !agentId) return false;
  const ids = { chatSessionId, authoringSessionId: authoring.id };
  try {
    await rekickDraftingTurn({
      ...ids,
      workspaceId,
      plannerAgentId: agentId,
      pendingMessageId: turn.messageId,
      userMessage: turn.content,
    });
    log.info({ ...ids, ageMs }, 'dead drafting turn re-dispatched on boot');
    return true;
  } catch (err) {
    log.warn({ err, ...ids }, 'drafting turn re-dispatch failed — falling back to interrupted note');
    return false;
  }
}

function insertNote({ chatSessionId }: DeadTurn): boolean {
  try {
    getDb()
      .insert(chatMessages)
      .values({
        id: generateId(),
        sessionId: chatSessionId,
        role: 'assistant',
        content: INTERRUPTED_NOTE,
        model: 'system-recovery',
        mode: 'action',
        executionTrace: [],
        tokenUsage: { input: 0, output: 0 },
        createdAt: timestamp(),
      })
      .run();
    return true;
  } catch (err) {
    log.warn({ err, chatSessionId }, 'failed to insert interrupted-turn note');
    return false;
  }
}
