import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from './bridgeState.ts';
import { END_SESSION_TIMEOUT_MS } from './limits.ts';

const log = createLogger('mcp-clients');

/** Keeps a client open for the length of one call, even when another one takes its place meanwhile. */
export async function whileCalling<Result>(
  state: BridgeState,
  client: Client,
  call: () => Promise<Result>,
): Promise<Result> {
  state.calls.set(client, (state.calls.get(client) ?? 0) + 1);
  try {
    return await call();
  } finally {
    const left = (state.calls.get(client) ?? 1) - 1;
    if (left > 0) {
      state.calls.set(client, left);
    } else {
      state.calls.delete(client);
      if (state.retired.delete(client)) void closeClient(client);
    }
  }
}

/** Closes a client that was replaced; one with running calls not before they have their answers. */
export async function retireClient(state: BridgeState, client: Client): Promise<void> {
  if (state.calls.has(client)) state.retired.add(client);
  else await closeClient(client);
}

/** Ends the session and the server's process with it. Never fails. */
export async function closeClient(client: Client): Promise<void> {
  try {
    await endSession(client);
    await client.close();
  } catch (err) {
    log.warn({ err }, 'MCP client close failed (non-fatal)');
  }
}

/** Remote servers would keep an ended session for as long as they please. */
async function endSession({ transport }: Client): Promise<void> {
  if (!isRemote(transport) || !transport.sessionId) return;
  const { promise: expired, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, END_SESSION_TIMEOUT_MS);
  await Promise.race([transport.terminateSession().catch(() => {}), expired]);
  clearTimeout(timer);
}

const isRemote = (transport: Client['transport']): transport is StreamableHTTPClientTransport =>
  transport !== undefined && 'terminateSession' in transport;

/** The texts of a tool's answer, one below the other. */
export const resultText = (content: readonly ContentBlock[]): string =>
  content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
