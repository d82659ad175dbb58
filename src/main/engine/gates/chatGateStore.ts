import { and, asc, eq, ne } from 'drizzle-orm';
import type { ChatGate } from '#main/contracts/inputGates.ts';
import { chatInputGates, chatSessions, getDb, timestamp } from '#main/db/index.ts';

export type ChatGateRow = typeof chatInputGates.$inferSelect;

const { inputId: gateId, sessionId: gateSession, status: gateStatus } = chatInputGates;

const isPending = (inputId: string) => and(eq(gateId, inputId), eq(gateStatus, 'pending'));

/** False when the gate does not wait any more. */
function settle(inputId: string, values: Pick<ChatGateRow, 'status'> & Partial<ChatGateRow>): boolean {
  const { changes } = getDb()
    .update(chatInputGates)
    .set({ ...values, updatedAt: timestamp() })
    .where(isPending(inputId))
    .run();
  return changes > 0;
}

/** The questions of chats and their answers, which outlive a crash. */
export const chatGateStore = {
  /** Stores nothing of a chat that must leave no trace, and nothing without a chat. */
  open({ sessionId, inputId, panelType, props }: ChatGate): void {
    const db = getDb();
    const session =
      sessionId === undefined
        ? undefined
        : db
            .select({ id: chatSessions.id, incognito: chatSessions.incognito })
            .from(chatSessions)
            .where(eq(chatSessions.id, sessionId))
            .get();
    if (!session || session.incognito) return;
    const now = timestamp();
    const gate = { sessionId: session.id, panelType, props, status: 'pending' as const, updatedAt: now };
    db.insert(chatInputGates)
      .values({ ...gate, inputId, createdAt: now })
      // Asked again under the same id: an answer that has been given already still counts.
      .onConflictDoUpdate({ target: gateId, set: gate, setWhere: ne(gateStatus, 'answered') })
      .run();
  },

  getByInputId: (inputId: string): ChatGateRow | undefined =>
    getDb().select().from(chatInputGates).where(eq(gateId, inputId)).get(),

  /** What the chat waits for, oldest first. */
  getPending: (sessionId: string): ChatGateRow[] =>
    getDb()
      .select()
      .from(chatInputGates)
      .where(and(eq(gateSession, sessionId), eq(gateStatus, 'pending')))
      .orderBy(asc(chatInputGates.createdAt))
      .all(),

  recordAnswer: (inputId: string, answer: string): boolean => settle(inputId, { status: 'answered', answer }),
  markCancelled: (inputId: string): boolean => settle(inputId, { status: 'cancelled' }),

  /** For a question whose answer is stored elsewhere. */
  withdraw(inputId: string): void {
    getDb().delete(chatInputGates).where(isPending(inputId)).run();
  },

  /** Closes what the last process was asking: nobody waits for it any more, unless it is asked again. */
  closeAbandoned(): number {
    return getDb()
      .update(chatInputGates)
      .set({ status: 'expired', updatedAt: timestamp() })
      .where(eq(gateStatus, 'pending'))
      .run().changes;
  },
};
