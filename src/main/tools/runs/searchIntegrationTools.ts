import { mcpBridge } from '#main/connections/index.ts';
import { programRooms } from '#main/contracts/rooms.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

export const searchIntegrationTools: ToolDefinition = {
  name: 'search_integration_tools',
  description:
    'Find tools of the connected integrations by what they do, such as "send email" or "list invoices". Make one available with activate_tools.',
  inputSchema: {
    type: 'object',
    properties: { query: { type: 'string', description: 'Keywords for what the tool should do' } },
    required: ['query'],
  },
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  async execute(input, { workspaceId, task }) {
    const query = trimmedText(input.query);
    if (!query) return { error: 'query is required' };
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    const tools = mcpBridge
      .searchToolsCatalog(query, access && [...access.connectionIds])
      .map(({ name, description, connectionId }) => ({
        name,
        description,
        connection: mcpBridge.connectionDisplayName(connectionId),
      }));
    return { tools, count: tools.length };
  },
};
