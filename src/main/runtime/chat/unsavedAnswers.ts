import { eq } from 'drizzle-orm';
import { chatMessages, getDb, unfinishedAnswers } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('chat');

const RETRY_MS = 5000;

type MessageRow = Omit<typeof chatMessages.$inferSelect, 'forgottenAt' | 'typed'>;

/** Answers that the store could not take, oldest first. The owner reads them from here until it can. */
let waiting: MessageRow[] = [];
let retry: NodeJS.Timeout | undefined;

export const unsavedAnswers = (sessionId: string): MessageRow[] =>
  waiting.filter((answer) => answer.sessionId === sessionId);

/** Stores an answer, or keeps it until there is room. Never fails. */
export function saveAnswerOrKeep(answer: MessageRow): void {
  waiting.push(answer);
  const err = saveWaitingAnswers(answer.sessionId);
  if (err) log.error({ err, sessionId: answer.sessionId }, 'Failed to save an answer — kept until it can be');
}

/** Answers why not, or nothing once all of the chat's are saved. None overtakes an earlier one. */
export function saveWaitingAnswers(sessionId: string): unknown {
  for (const answer of unsavedAnswers(sessionId)) {
    try {
      getDb().transaction((tx) => {
        tx.insert(chatMessages).values(answer).run();
        tx.delete(unfinishedAnswers).where(eq(unfinishedAnswers.id, answer.id)).run();
      });
    } catch (err) {
      // Its chat is gone: no later try would end differently.
      if (!isConstraintFailure(err)) {
        retry ??= setTimeout(saveAllWaitingAnswers, RETRY_MS).unref();
        return err;
      }
      log.warn({ err, sessionId }, 'An answer has no chat to be saved in');
    }
    waiting = waiting.filter((other) => other !== answer);
  }
  return undefined;
}

function saveAllWaitingAnswers(): void {
  clearTimeout(retry);
  retry = undefined;
  for (const sessionId of new Set(waiting.map((answer) => answer.sessionId))) saveWaitingAnswers(sessionId);
}

/** The last try, before the store closes. */
export function stopSavingAnswers(): void {
  saveAllWaitingAnswers();
  if (waiting.length > 0)
    log.error({ answers: waiting.length }, 'Closing with answers that could not be saved');
  clearTimeout(retry);
  retry = undefined;
  waiting = [];
}

const isConstraintFailure = (err: unknown): boolean =>
  err instanceof Error && 'code' in err && String(err.code).startsWith('SQLITE_CONSTRAINT');
