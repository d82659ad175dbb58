/*
 * Starts the server for the RFP tools, which get the signal itself as their context.
 */
import { runToolServer } from '../common/runToolServer.ts';
import { rfpTools } from './rfpTools.ts';

await runToolServer({
  name: 'rfp-apis',
  title: 'RFP Data Sources',
  tools: rfpTools,
  contextFor: (signal) => signal,
  errorText: (error) => (error instanceof Error ? error.message : String(error)),
});
