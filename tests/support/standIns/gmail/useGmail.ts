import { afterAll, beforeAll, beforeEach, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { isProvided, provide } from '#main/contracts/service.ts';
import { testKeychain } from '../../testKeychain.ts';
import { connectGmail, GMAIL_CONNECTION } from './connectGmail.ts';
import { GmailStandIn } from './gmailStandIn.ts';

export { GMAIL_CONNECTION };
export { OWNER } from './mailbox.ts';

/**
 * Gives each test an empty mailbox behind the connection `GMAIL_CONNECTION`, through the real bridge and our
 * real Google server, which is started once for the file. Call it after whatever gives the test its database.
 */
export function useGmail(workspaceId = 'default'): GmailStandIn {
  const gmail = new GmailStandIn();
  beforeAll(async () => {
    await gmail.start();
  });
  beforeEach(async () => {
    gmail.reset();
    for (const [name, value] of Object.entries(gmail.env)) vi.stubEnv(name, value);
    if (!isProvided(keychain)) onTestFinished(provide(keychain, testKeychain()));
    await connectGmail(workspaceId);
  });
  afterAll(async () => {
    await mcpBridge.disconnectAll();
    gmail.stop();
  });
  return gmail;
}
