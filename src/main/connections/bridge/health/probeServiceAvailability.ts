import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../bridgeState.ts';
import type { CachedTool } from '../cachedTool.ts';
import { resultText, whileCalling } from '../clientCalls.ts';
import { loadProtocol } from '../loadProtocol.ts';
import { MCP_SERVICE_PROBE_CALL_TIMEOUT_MS, SERVICE_PROBE_INTERVAL_MS } from '../limits.ts';
import { clearServiceDegradation, isServiceFailure } from './serviceDegradation.ts';

const log = createLogger('mcp-service-health');

/** Calls a harmless tool of each connection whose service was away, to see whether it is back. */
export async function probeServiceAvailability(state: BridgeState): Promise<void> {
  for (const connectionId of state.serviceFailureCounts.keys()) {
    const client = state.clients.get(connectionId);
    const lastProbe = state.lastServiceProbe.get(connectionId) ?? -Infinity;
    if (!client || Date.now() - lastProbe < SERVICE_PROBE_INTERVAL_MS) continue;
    state.lastServiceProbe.set(connectionId, Date.now());
    const tool = harmlessTool(state.toolCache.get(connectionId) ?? []);
    try {
      // Where no harmless call can tell, the next real one has to.
      if (tool)
        await whileCalling(state, client, () =>
          probe(client, tool.name.slice(`mcp_${connectionId}_`.length)),
        );
      clearServiceDegradation(state, connectionId);
      log.info({ connectionId }, 'The service behind a connection is asked again');
    } catch (err) {
      log.debug({ err, connectionId }, 'Service probe still failing');
    }
  }
}

/** Best one that can do without arguments: it gets far enough to ask the service. */
function harmlessTool(tools: CachedTool[]): CachedTool | undefined {
  const readOnly = tools.filter((tool) => tool.annotations?.readOnlyHint === true);
  const needsNothing = ({ inputSchema: { required } }: CachedTool) =>
    !Array.isArray(required) || required.length === 0;
  return readOnly.find(needsNothing) ?? readOnly[0];
}

async function probe(client: Client, name: string): Promise<void> {
  const { CallToolResultSchema } = await loadProtocol();
  const result = await client.request(
    { method: 'tools/call', params: { name, arguments: {} } },
    CallToolResultSchema,
    { timeout: MCP_SERVICE_PROBE_CALL_TIMEOUT_MS },
  );
  // Many servers report a service that is away in an answer of their own.
  const text = resultText(result.content);
  if (result.isError && isServiceFailure(text)) throw new Error(text);
}
