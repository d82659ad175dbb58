/*
 * Says yes for a program with an enabled expense intake channel, or with a QuickBooks source
 * binding while the single-call resolver flag is on.
 */
import { and, eq } from 'drizzle-orm';
import { emailChannels, getDb, programSourceBindings, type QueryBuilder } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';

/** Whether a new vendor is created together with the expense that the owner approves, and not beforehand. */
export function roomAddsVendorsOnApproval(
  workspaceId: string,
  programId: string,
  db: Pick<QueryBuilder, 'select'> = getDb(),
): boolean {
  // A caller inside a transaction passes it as db, as saveRoomAnswers does, so that both queries
  // read within it.
  const channel = db
    .select({ id: emailChannels.id })
    .from(emailChannels)
    .where(
      and(
        eq(emailChannels.workspaceId, workspaceId),
        eq(emailChannels.programId, programId),
        eq(emailChannels.purpose, 'expense_intake'),
        eq(emailChannels.enabled, true),
      ),
    )
    .get();
  if (channel) return true;
  // Without a channel the flag decides first: a QuickBooks binding alone gives false.
  if (!getProgramFlag(workspaceId, 'programs.expenseSingleCallResolver')) return false;
  const binding = db
    .select({ id: programSourceBindings.id })
    .from(programSourceBindings)
    .where(
      and(
        eq(programSourceBindings.workspaceId, workspaceId),
        eq(programSourceBindings.programId, programId),
        eq(programSourceBindings.integrationId, 'quickbooks'),
      ),
    )
    .get();
  return binding !== undefined;
}
