/*
 * Starts the finance server with its tools and a maker of Finnhub clients, whose address the
 * environment can replace.
 */
import { runToolServer } from '../common/runToolServer.ts';
import { financeTools } from './financeTools.ts';
import { createFinnhub } from './finnhub.ts';

await runToolServer({
  name: 'finance-apis',
  title: 'Finance Data',
  tools: financeTools,
  contextFor: createFinnhub(process.env.FINNHUB_API_URL),
  errorText: (error) => (error instanceof Error ? error.message : String(error)),
});
