import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import { discoverAndBuildTools } from './discoverAndBuildTools.ts';

const log = createLogger('tool-schemas');

export const ARG_VALIDATION_REFRESH_THRESHOLD = 3;
export const SCHEMA_REFRESH_COOLDOWN_MS = 5 * 60 * 1000;

/**
 * Asks a live connection's server for its tools again. Whoever took the old list keeps it. Never fails:
 * false means that the list is as it was.
 */
export async function refreshToolCache(state: BridgeState, connectionId: string): Promise<boolean> {
  const client = state.clients.get(connectionId);
  if (!client) return false;
  try {
    // Without the configuration, tools that the catalog excludes would come back: no list is better.
    const row = getDb()
      .select({ config: connections.config })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    const tools = await discoverAndBuildTools(connectionId, client, row?.config);
    // Disconnected or replaced meanwhile: the new state of things holds.
    if (state.clients.get(connectionId) !== client) return false;
    const toolCount = tools.cached.length;
    state.toolCache.set(connectionId, tools.cached);
    getDb().update(connections).set({ toolCount }).where(eq(connections.id, connectionId)).run();
    for (const observer of state.toolObservers) observer.toolsDiscovered?.(state, connectionId, tools);
    log.info({ connectionId, toolCount }, 'Listed the tools of a connection again');
    return true;
  } catch (err) {
    log.warn({ err, connectionId }, 'MCP tools could not be listed again — keeping the list');
    return false;
  }
}

/** Counts a call that failed because of its arguments. After several, the schemas are likely outdated. */
export function maybeRefreshSchemaOnArgErrors(
  state: BridgeState,
  connectionId: string,
  now = Date.now(),
): void {
  const failures = (state.argValidationFailures.get(connectionId) ?? 0) + 1;
  state.argValidationFailures.set(connectionId, failures);
  if (failures < ARG_VALIDATION_REFRESH_THRESHOLD) return;
  const lastRefresh = state.lastSchemaRefresh.get(connectionId) ?? -Infinity;
  if (now - lastRefresh < SCHEMA_REFRESH_COOLDOWN_MS) return;
  state.lastSchemaRefresh.set(connectionId, now);
  state.argValidationFailures.set(connectionId, 0);
  log.info({ connectionId, failures }, 'Repeated MCP arg-validation errors — refreshing tool schema cache');
  void refreshToolCache(state, connectionId);
}

const REFUSED_ARGUMENTS = new RegExp(
  [
    '-32602|invalid params|invalid arguments?|additionalproperties',
    'does not match schema|schema validation|failed validation',
    String.raw`\bunknown (?:field|argument|parameter|property|key)\b`,
    String.raw`\bunexpected (?:argument|property|key|field)\b`,
    String.raw`\brequired (?:property|parameter|field|argument)\b`,
    String.raw`\bmissing required\b`,
  ].join('|'),
  'i',
);

/** Whether a server's error is about the arguments of the call. */
export const looksLikeArgValidationError = (text: string): boolean => REFUSED_ARGUMENTS.test(text);
