/*
 * Looks up tools for a query and lists those of connections before the built-in ones, adding the
 * services that could be connected only if there are some, and takes nothing up.
 */
import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { findTools } from './findTools.ts';

export const searchIntegrationTools = defineTool({
  name: 'search_integration_tools',
  description:
    'Find tools by what they do, such as "send email" or "list invoices", without taking them up. It also names services that the owner could connect.',
  input: z.object({ query: z.string().trim().min(1).describe('Keywords for what the tool should do') }),
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  async run({ query }, context) {
    const { builtIn, ofConnections, couldBeConnected } = findTools(query, context);
    // fits is taken off each entry, so it does not reach the model.
    const tools = [...ofConnections, ...builtIn].map(({ fits: _fits, ...tool }) => tool);
    return { tools, count: tools.length, ...(couldBeConnected.length > 0 && { couldBeConnected }) };
  },
});
