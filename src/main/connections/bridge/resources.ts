/*
 * Lists and reads what one connection's MCP server offers as resources. Both paths take the live
 * client from the bridge state, run their requests inside whileCalling under one shared timeout,
 * and send a rejection through noteRefusal, which reports a needed sign-in and rethrows. Reading
 * also checks the uri against the connection's configuration before the request goes out.
 */
import type { ReadResourceResult, Resource } from '@modelcontextprotocol/sdk/types.js';
import { assertNoPrivatePlace } from './assertCallAllowed.ts';
import type { BridgeState } from './bridgeState.ts';
import { liveClient } from './callTool.ts';
import { whileCalling } from './clientCalls.ts';
import { readConnectionConfig } from './connectionConfig.ts';
import { callRefused } from './health/tokenRefresh.ts';
import { MAX_LIST_PAGES, RESOURCES_TIMEOUT_MS } from './limits.ts';
import { ReauthRequiredError } from './signIn/reauthRequiredError.ts';

const options = { timeout: RESOURCES_TIMEOUT_MS };

export type ConnectionResource = Pick<Resource, 'uri' | 'name' | 'description' | 'mimeType'>;

/** Everything that the connection's server has to read. */
export async function listResources(state: BridgeState, connectionId: string): Promise<ConnectionResource[]> {
  const client = liveClient(state, connectionId);
  // A server that does not declare the resources capability is not asked; its list is empty.
  if (!client.getServerCapabilities()?.resources) return [];
  return whileCalling(state, client, async () => {
    const found: ConnectionResource[] = [];
    let cursor: string | undefined;
    for (let page = 0; page < MAX_LIST_PAGES; page++) {
      const { resources, nextCursor } = await client.listResources(cursor ? { cursor } : {}, options);
      for (const { uri, name, description, mimeType } of resources) {
        found.push({ uri, name, description, mimeType });
      }
      // A cursor equal to the last one would fetch the same page again until MAX_LIST_PAGES,
      // adding duplicates.
      if (!nextCursor || nextCursor === cursor) break;
      cursor = nextCursor;
    }
    return found;
  }).catch(noteRefusal);
}

export async function readResource(
  state: BridgeState,
  connectionId: string,
  uri: string,
): Promise<ReadResourceResult['contents']> {
  const client = liveClient(state, connectionId);
  const config = readConnectionConfig(connectionId);
  if (config) assertNoPrivatePlace(connectionId, config, { uri });
  const { contents } = await whileCalling(state, client, () => client.readResource({ uri }, options)).catch(
    noteRefusal,
  );
  return contents;
}

/**
 * Returning `never` keeps the awaited type that of a successful call, since this handler always
 * throws.
 */
function noteRefusal(error: unknown): never {
  if (error instanceof ReauthRequiredError) callRefused(error);
  throw error;
}
