/** The pilot's outgoing mail as rows. Lists leave out the envelope, which may hold a document. */
import { and, eq, getTableColumns, inArray, max, sql, type SQL } from 'drizzle-orm';
import { getDb, rfpEmailOutbox as outbox } from '#main/db/index.ts';

export type PilotMail = typeof outbox.$inferSelect;
export type ListedMail = Omit<PilotMail, 'envelope'>;
type MailState = PilotMail['state'];

export const inState = (...states: MailState[]): SQL => inArray(outbox.state, states);
export const isVerification = (): SQL => eq(outbox.kind, 'verification');

/** The oldest comes first. */
export function listMail(pilotId: string, ...conditions: (SQL | undefined)[]): ListedMail[] {
  const { envelope: _, ...listed } = getTableColumns(outbox);
  return getDb()
    .select(listed)
    .from(outbox)
    .where(and(eq(outbox.pilotId, pilotId), ...conditions))
    .orderBy(outbox.createdAt, sql`rowid`)
    .all();
}

export const mailByKey = (pilotId: string, key: string): ListedMail | undefined =>
  listMail(pilotId, eq(outbox.logicalKey, `${pilotId}:${key}`))[0];

/** When it was queued. */
export const lastSentDigest = (pilotId: string): string | null =>
  getDb()
    .select({ at: max(outbox.createdAt) })
    .from(outbox)
    .where(and(eq(outbox.pilotId, pilotId), eq(outbox.kind, 'digest'), inState('sent')))
    .get()?.at ?? null;

/** Whether the row was still in the given state, and was therefore changed. */
export function moveMail(
  { id, state }: Pick<PilotMail, 'id' | 'state'>,
  fields: Partial<ListedMail>,
): boolean {
  return getDb().transaction((db) => {
    const isRow = eq(outbox.id, id);
    if (
      db
        .update(outbox)
        .set(fields)
        .where(and(isRow, inState(state)))
        .run().changes === 0
    )
      return false;
    // A verification mail holds its code in the clear, which is kept only while the mail may still have to leave.
    db.update(outbox)
      .set({ envelope: sql`json_set(${outbox.envelope}, '$.body', '', '$.htmlBody', '')` })
      .where(and(isRow, isVerification(), inState('sent', 'cancelled')))
      .run();
    return true;
  });
}

export function cancelMail(mail: Pick<PilotMail, 'id' | 'state'>, error: string): void {
  moveMail(mail, { state: 'cancelled', error });
}

/** Mail that may still leave would be cancelled for its old From address. */
export function readdressMail(pilotId: string, sender: string): void {
  getDb()
    .update(outbox)
    .set({ envelope: sql`json_set(${outbox.envelope}, '$.from', ${sender})` })
    .where(and(eq(outbox.pilotId, pilotId), inState('pending', 'paused', 'sending', 'unconfirmed')))
    .run();
}
