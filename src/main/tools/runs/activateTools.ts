import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { listRoomOffers } from '#main/rooms/directory/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { findTools } from './findTools.ts';

export const activateTools = defineTool({
  name: 'activate_tools',
  description:
    'Get tools that are not in your list: of connected services and of Tavrin itself. Say what you want to do, or name them. They can be called from your next answer on. For something that is to be looked after from now on, such as mail, bids or prices, it also names the rooms that do that.',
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
    // Taking up nothing new tells what is there already.
    const asked = [...names.filter((name) => !isBuiltIn(name)), ...resolved.tools.map(({ name }) => name)];
    const there = context.takeUp(asked, []).map(({ name }) => name);
    const ready = context.takeUp(names, resolved.tools);
    const activated = ready.filter(({ name }) => !there.includes(name));
    const fresh = activated.map(({ name }) => bareToolName(name));
    if (fresh.length > 0) emitTraced(context, { type: 'tools_activated', tools: fresh });
    const withheld = tools.filter(
      (name) => !ready.some((tool) => bareToolName(tool.name) === bareToolName(name)),
    );
    const rooms = found && !context.task.roomScope ? listRoomOffers(context.workspaceId) : [];
    return {
      activated: activated.map(({ name, description }) => ({ name, description })),
      ...(there.length > 0 && { in_your_list_already: there }),
      ...(withheld.length > 0 && { not_available: withheld }),
      ...(found && found.couldBeConnected.length > 0 && { could_be_connected: found.couldBeConnected }),
      ...(rooms.length > 0 && {
        rooms,
        rooms_note:
          'Each looks after its matter for good. If one fits what the owner wants, they open it under Rooms; for anything else they describe a room of their own there, with "New room".',
      }),
      note: noteFor(activated.length, there.length, found?.couldBeConnected.length ?? 0),
    };
  },
});

function noteFor(activated: number, there: number, connectable: number): string {
  if (activated > 0) return 'These tools are in your list now. Call them directly.';
  if (connectable > 0) {
    return `${there > 0 ? 'If none of the tools that you have already does this, nothing' : 'Nothing'} that is connected does. The owner can connect one of these services under Settings > Connections.`;
  }
  return there > 0
    ? 'You have these tools already. Call them directly.'
    : 'There is no such tool here. Do it with what you have, or say what is missing.';
}
