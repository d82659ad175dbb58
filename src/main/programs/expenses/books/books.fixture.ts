import { afterAll, beforeEach, onTestFinished, vi } from 'vitest';
import { quickbooksBroker } from '#main/connections/account/quickbooksTokenBroker.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { isProvided, provide } from '#main/contracts/service.ts';
import { standIn } from '#tests/support/standIn.ts';
import { connectQuickbooks } from '#tests/support/standIns/connectQuickbooks.ts';
import { startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { provideExpenses } from '../startExpenses.ts';

/**
 * Gives each test fresh books behind the real bridge and our real QuickBooks server, which is started once for
 * the file. Await it after `useTestDatabase()` and `useRoomRuns()`.
 */
export async function useBooks() {
  const quickbooks = await startQuickbooksStandIn();
  const atFirst = structuredClone(quickbooks.books);
  beforeEach(async () => {
    Object.assign(quickbooks.books, structuredClone(atFirst));
    for (const [name, value] of Object.entries(quickbooks.env)) vi.stubEnv(name, value);
    if (!isProvided(keychain)) onTestFinished(provide(keychain, testKeychain()));
    const unused = { url: quickbooks.url, token: 'unused' };
    onTestFinished(standIn(quickbooksBroker, { ensureQuickbooksTokenBroker: async () => unused }));
    onTestFinished(provideExpenses());
    await connectQuickbooks('default', quickbooks.signedIn());
    // Emptied in place after connecting, so that the requests made for the connection do not count
    // towards the test.
    quickbooks.requests.length = 0;
  });
  afterAll(async () => {
    await mcpBridge.disconnectAll();
    quickbooks.stop();
  });
  return quickbooks;
}
