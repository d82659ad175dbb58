/*
 * Runs an MCP server in the same process and registers it in a `BridgeState` as a connected
 * connection, so that tests can list and call tools without a child process or network. The
 * handlers read the caller's `tools` array at each request. After the two ends are joined, the
 * connection's row is written, its tools are discovered through the client, and the results are
 * put in the state.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { CallToolRequestSchema, ListToolsRequestSchema, type Tool } from '@modelcontextprotocol/sdk/types.js';
import type { connections } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { discoverAndBuildTools } from './discoverAndBuildTools.ts';
import { toolKnowledge } from './toolKnowledge.ts';

/**
 * A plain string stands for a tool with that name and an empty object schema; a spec's own
 * `inputSchema` replaces that default.
 */
type ToolSpec = Partial<Tool> & { name: string; answer?: (input: Record<string, unknown>) => unknown };

/** Some servers hand their list out in pages. */
const TOOLS_PER_PAGE = 3;

/**
 * A connection whose server offers these tools and answers calls with their arguments, unless a tool has an `answer`. Change the list to
 * change what it offers.
 */
export async function connectToolServer(
  state: BridgeState,
  connectionId: string,
  tools: (string | ToolSpec)[],
  values: Partial<typeof connections.$inferInsert> & { integrationId?: string } = {},
): Promise<Client> {
  const server = new Server({ name: connectionId, version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    // The cursor is the index of the next tool, as text. With 7 tools the pages start at 0, 3 and
    // 6, and the last has no `nextCursor` because 9 is past the end; exactly 3 tools make a single
    // page.
    const start = Number(params?.cursor ?? 0);
    const end = start + TOOLS_PER_PAGE;
    return {
      tools: tools.slice(start, end).map((tool) => ({
        inputSchema: { type: 'object' as const },
        ...(typeof tool === 'string' ? { name: tool } : { ...tool, answer: undefined }),
      })),
      ...(end < tools.length && { nextCursor: String(end) }),
    };
  });
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
    const tool = tools.find(
      (each): each is ToolSpec => typeof each !== 'string' && each.name === params.name,
    );
    // A tool given as a plain string is not found here, so its arguments are echoed.
    const said = tool?.answer ? tool.answer(params.arguments ?? {}) : params.arguments;
    return { content: [{ type: 'text', text: typeof said === 'string' ? said : JSON.stringify(said) }] };
  });
  const client = new Client({ name: 'test', version: '1' });
  const [serverSide, clientSide] = InMemoryTransport.createLinkedPair();
  // Both ends connect together because the client's `connect` waits for the server to answer its
  // handshake.
  await Promise.all([server.connect(serverSide), client.connect(clientSide)]);

  // `integrationId` belongs in the config and is no column, so it is parted from the values for
  // the row.
  const { integrationId = 'unknown', ...row } = values;
  const config: ConnectionConfig = { transport: 'builtin', integrationId };
  addConnection(connectionId, config, { status: 'connected', ...row });
  const discovered = await discoverAndBuildTools(connectionId, client, config);
  state.clients.set(connectionId, client);
  state.toolCache.set(connectionId, discovered.cached);
  toolKnowledge.toolsDiscovered?.(state, connectionId, discovered);
  return client;
}
