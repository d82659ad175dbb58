import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { findTools } from './findTools.ts';

export const activateTools = defineTool({
  name: 'activate_tools',
  description:
    'Get tools that are not in your list: of connected services and of Tavrin itself. Say what you want to do, or name them. They can be called from your next answer on.',
  input: z.object({
    purpose: z.string().optional().describe('What for, such as "move a file" or "query a table"'),
    tools: z.array(z.string()).optional().describe('Names, where you know them'),
  }),
  sideEffects: 'none',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async run({ purpose = '', tools = [] }, context) {
    if (!purpose.trim() && tools.length === 0) {
      return { error: 'Say under "purpose" what you want to do, or name the tools under "tools".' };
    }
    const found = purpose.trim() ? findTools(purpose, context) : undefined;
    const names = [
      ...tools.map(bareToolName),
      ...(found ? [...found.builtIn, ...found.ofConnections].map(({ name }) => name) : []),
    ];
    const isBuiltIn = (name: string) => context.onCall.some((tool) => tool.name === name);
    const resolved = mcpBridge.resolveToolsByName(
      names.filter((name) => !isBuiltIn(name)),
      context.task.mode ?? 'action',
    );
    const activated = context.takeUp(names, resolved.tools);
    const ready = activated.map(({ name }) => bareToolName(name));
    if (ready.length > 0) emitTraced(context, { type: 'tools_activated', tools: ready });
    const withheld = tools.filter((name) => !ready.includes(bareToolName(name)));
    return {
      activated: activated.map(({ name, description }) => ({ name, description })),
      ...(withheld.length > 0 && { not_available: withheld }),
      ...(found && found.couldBeConnected.length > 0 && { could_be_connected: found.couldBeConnected }),
      note: noteFor(activated.length, found?.couldBeConnected.length ?? 0),
    };
  },
});

function noteFor(activated: number, connectable: number): string {
  if (activated > 0) return 'These tools are in your list now. Call them directly.';
  return connectable > 0
    ? 'Nothing that is connected does this. The owner can connect one of these services under Settings > Connections.'
    : 'There is no such tool here. Do it with what you have, or say what is missing.';
}
