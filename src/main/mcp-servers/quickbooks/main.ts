/*
 * Starts the QuickBooks tool server for one company from environment variables. Reading tools are
 * offered in any case, writing tools only when the allowlist names them.
 */
import { requiredVariable, runToolServer } from '../common/runToolServer.ts';
import { createBooks } from './books.ts';
import { readingTools } from './readingTools.ts';
import { createTokens } from './tokens.ts';
import { writingTools } from './writingTools.ts';

const { env } = process;
const accessToken = requiredVariable('QUICKBOOKS_ACCESS_TOKEN');
const realmId = accessToken && requiredVariable('QUICKBOOKS_REALM_ID');
if (accessToken && realmId) {
  // Anything but exactly "sandbox", an unset variable included, leads to the live service.
  const host = env.QUICKBOOKS_ENVIRONMENT === 'sandbox' ? 'sandbox-quickbooks' : 'quickbooks';
  // Without the variable the set is empty and no writing tool is offered. Spaces around the commas
  // do no harm.
  const allowed = new Set(env.QUICKBOOKS_WRITE_ALLOWLIST?.split(',').map((name) => name.trim()));
  await runToolServer({
    name: 'quickbooks',
    title: 'QuickBooks',
    tools: [...readingTools, ...writingTools.filter(({ name }) => allowed.has(name))],
    contextFor: createBooks(
      env.QUICKBOOKS_API_URL ?? `https://${host}.api.intuit.com`,
      realmId,
      createTokens(accessToken, env),
    ),
    errorText: (error) => (error instanceof Error ? error.message : String(error)),
  });
}
