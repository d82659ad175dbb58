import { sql } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

/** How long an answer holds. A connection that changes things is asked about more often. */
const READ_TTL_MS = 60_000;
const WRITE_TTL_MS = 15_000;
const READING_SKILLS = new Set(['search', 'data', 'memory']);

interface Health {
  status: 'ok' | 'degraded' | 'down';
  reason?: string;
}

const cache = new Map<string, { result: Health & { latencyMs: number }; expiresAt: number }>();

export const healthCheckConnection: ToolDefinition = {
  name: 'health_check_connection',
  description:
    'Check whether a connection works now, by its name. Use it before work that depends on the connection, or when its tools fail.',
  inputSchema: {
    type: 'object',
    properties: {
      name: { type: 'string', description: 'The name of the connection' },
      refresh: { type: 'boolean', description: 'Check again even if you just did' },
    },
    required: ['name'],
  },
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  mockResponse: { status: 'ok', latencyMs: 1, cacheHit: false },
  async execute(input, { task }) {
    const name = trimmedText(input.name);
    if (!name) return { status: 'down', reason: 'name is required', latencyMs: 0, cacheHit: false };
    const key = `${task.sessionId ?? task.runId ?? 'no-session'}|${name.toLowerCase()}`;
    const known = cache.get(key);
    if (known && known.expiresAt > Date.now() && input.refresh !== true) {
      return { ...known.result, cacheHit: true };
    }
    const started = performance.now();
    const { ttlMs, ...health } = checkHealth(name);
    const result = { ...health, latencyMs: Math.round(performance.now() - started) };
    cache.set(key, { result, expiresAt: Date.now() + ttlMs });
    return { ...result, cacheHit: false };
  },
};

/** Connections belong to the account, whatever workspace their row names. */
function checkHealth(name: string): Health & { ttlMs: number } {
  const { id, status, skill, createdAt } = connections;
  const row = getDb()
    .select({ id, status, skill })
    .from(connections)
    .where(sql`lower(${connections.name}) = lower(${name})`)
    .orderBy(createdAt)
    .get();
  if (!row) {
    return { status: 'down', reason: `No connection named "${name}" in this workspace.`, ttlMs: READ_TTL_MS };
  }
  const ttlMs = READING_SKILLS.has(row.skill ?? '') ? READ_TTL_MS : WRITE_TTL_MS;
  return { ...healthOf(row.id, row.status), ttlMs };
}

function healthOf(connectionId: string, status: typeof connections.$inferSelect.status): Health {
  switch (status) {
    case 'connected':
      return mcpBridge.isServiceDegraded(connectionId)
        ? { status: 'degraded', reason: 'Backing service is currently degraded.' }
        : { status: 'ok' };
    case 'connecting':
      return {
        status: 'degraded',
        reason: 'Connection is currently connecting; try again in a few seconds.',
      };
    case 'disconnected':
      return { status: 'down', reason: 'Connection is disconnected. Reconnect from Settings → Connections.' };
    case 'error':
      return { status: 'down', reason: 'Connection is in error state. Check Settings → Connections.' };
    case 'needs_reauth':
      return {
        status: 'down',
        reason: 'Connection needs re-authentication. Sign in again in Settings → Connections.',
      };
    default:
      return { status: 'down', reason: `Unknown connection status: ${String(status)}` };
  }
}
