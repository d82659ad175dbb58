/** Tavrin dies in the middle of its work, and starts again with what it had stored by then. */
import { onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { openDatabaseConnection } from '#main/db/connection/openDatabaseConnection.ts';
import { getSqlite } from '#main/db/index.ts';
import { checkUnconfirmedRoomReplies } from '#main/rooms/cards/replies/unconfirmed.ts';
import { recoverRooms } from '#main/rooms/index.ts';
import { recoverInboxLedger } from '../ledger/recoverInboxLedger.ts';

/**
 * Dies before the write to the database, or the call to Gmail, of that number. The work then runs out on a database
 * that is thrown away, and reaches Gmail no more.
 */
export async function dieDuring(point: number, work: () => unknown): Promise<void> {
  const sqlite = getSqlite();
  const [prepare, transaction] = [sqlite.prepare.bind(sqlite), sqlite.transaction.bind(sqlite)];
  const callTool = mcpBridge.callToolDetailed.bind(mcpBridge);
  let stored: Buffer | undefined;
  let passed = 0;
  const pass = () => {
    if (!sqlite.inTransaction && ++passed === point) stored = sqlite.serialize();
  };
  const spies = [
    vi.spyOn(sqlite, 'prepare').mockImplementation((statement) => {
      if (!/^\s*select/i.test(statement)) pass();
      return prepare(statement);
    }),
    vi.spyOn(sqlite, 'transaction').mockImplementation((writes) => {
      pass();
      return transaction(writes);
    }),
    vi.spyOn(mcpBridge, 'callToolDetailed').mockImplementation((...call) => {
      pass();
      return stored ? Promise.reject(new Error('Tavrin has died')) : callTool(...call);
    }),
  ];
  try {
    await work();
  } catch (error) {
    if (!stored) throw error;
  } finally {
    for (const spy of spies) spy.mockRestore();
  }

  const connection = openDatabaseConnection(stored ?? sqlite.serialize());
  onTestFinished(() => void connection.sqlite.close());
  setConnection(connection, true);
  recoverInboxLedger();
  recoverRooms();
  await checkUnconfirmedRoomReplies();
}
