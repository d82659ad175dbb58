import { bareMcpToolName, mcpBridge, parseConnectionId, type CachedTool } from '#main/connections/index.ts';
import { programRooms } from '#main/contracts/rooms.ts';
import type { ToolDefinition, ToolExecutionContext } from '../registry/toolDefinition.ts';
import { programRoomCanUseTool } from '../rooms/roomRunAccess.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { textList } from '../support/inputText.ts';

const ownName = ({ name }: CachedTool): string => bareMcpToolName(name, parseConnectionId(name));

export const activateTools: ToolDefinition = {
  name: 'activate_tools',
  description:
    'Make tools of connected integrations available to you for the rest of this turn. Use the tool names from the list of integrations or from search_integration_tools.',
  inputSchema: {
    type: 'object',
    properties: {
      tools: {
        type: 'array',
        items: { type: 'string' },
        description: "The tools' own names, such as gmail_search",
      },
    },
    required: ['tools'],
  },
  sideEffects: 'none',
  sideEffectClass: 'event',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async execute(input, context) {
    const { tools, notFound } = mcpBridge.resolveToolsByName(
      textList(input.tools),
      context.task.mode ?? 'action',
    );
    const isAllowed = roomFilter(context);
    const activated = tools.filter(isAllowed);
    const withheld = tools.filter((tool) => !isAllowed(tool)).map(ownName);
    context.addTools(activated);
    emitTraced(context, { type: 'tools_activated', tools: activated.map(ownName) });
    return {
      activated: activated.map((tool) => ({ name: ownName(tool), description: tool.description })),
      ...(notFound.length > 0 && { not_found: notFound }),
      ...(withheld.length > 0 && { not_available_in_this_room: withheld }),
      note: noteFor(activated.length, withheld.length),
    };
  },
};

function roomFilter({
  workspaceId,
  task: { roomScope },
}: ToolExecutionContext): (tool: CachedTool) => boolean {
  if (!roomScope) return () => true;
  const access = programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  return ({ name }) => programRoomCanUseTool(access, name);
}

function noteFor(activated: number, withheld: number): string {
  if (withheld === 0) return 'These tools are now available. Call them directly.';
  const warning =
    'The tools under not_available_in_this_room cannot be used in this room. Do not try to activate them again.';
  return activated > 0 ? `The activated tools are now available; call them directly. ${warning}` : warning;
}
