/*
 * Turns each stored unfinished answer into a stopped assistant message, and notes in its ending
 * which of the owner's messages were left unread.
 */
import { and, eq, gte } from 'drizzle-orm';
import { chatMessages, getDb, unfinishedAnswers } from '#main/db/index.ts';
import { type AnswerEnding, withNote } from '#shared/schemas/answerEnding.ts';
import { QUIT_NOTE } from '../turn/runTurn.ts';
import { saveAnswerOrKeep } from './unsavedAnswers.ts';

/** Writes into their chats what a crash has cut off, as closing Tavrin would have done. */
export function saveCutOffAnswers(): void {
  for (const { unreadIds, ...answer } of getDb().select().from(unfinishedAnswers).all()) {
    const { sessionId, createdAt } = answer;
    // Messages stamped at the same moment as the answer count too, since the comparison includes
    // equality.
    const writtenSince = getDb()
      .select({ id: chatMessages.id })
      .from(chatMessages)
      .where(
        and(
          eq(chatMessages.sessionId, sessionId),
          eq(chatMessages.role, 'user'),
          gte(chatMessages.createdAt, createdAt),
        ),
      )
      .all();
    // An id may be in both lists, and the set keeps it once: a, b stored and b, c found give a, b,
    // c.
    const unread = [...new Set([...unreadIds, ...writtenSince.map(({ id }) => id)])];
    const ending: AnswerEnding = {
      kind: 'stopped',
      note: QUIT_NOTE,
      ...(unread.length > 0 && { unreadIds: unread }),
    };
    saveAnswerOrKeep({
      ...answer,
      role: 'assistant',
      content: withNote('', ending),
      mode: 'action',
      tokenUsage: null,
      ending,
      roomSource: null,
    });
  }
}
