/*
 * Tells whether a named connection works, from its stored status and, for a connected one, from
 * what the bridge knows of its service. Answers are kept in memory for a short time per session
 * and name, so repeated checks within a run are cheap. The row's skill decides how long an answer
 * holds.
 */
import { sql } from 'drizzle-orm';
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { requiredText } from '../support/parseInput.ts';

/** How long an answer holds. A connection that changes things is asked about more often. */
const READ_TTL_MS = 60_000;
const WRITE_TTL_MS = 15_000;
const READING_SKILLS = new Set(['search', 'data', 'memory']);

interface Health {
  status: 'ok' | 'degraded' | 'down';
  reason?: string;
}

/**
 * The latency is kept with the result, so a cached answer repeats the time of the check that
 * produced it.
 */
const cache = new Map<string, { result: Health & { latencyMs: number }; expiresAt: number }>();

export const healthCheckConnection = defineTool({
  name: 'health_check_connection',
  description: 'Check whether a connection works, before work that depends on it or when its tools fail.',
  input: z.object({
    name: requiredText.describe('Of the connection'),
    refresh: z.boolean().optional().describe('Check again even if you just did'),
  }),
  sideEffects: 'internal_read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  mockResponse: { status: 'ok', latencyMs: 1, cacheHit: false },
  run({ name, refresh }, { task }) {
    // Lower case matches the lookup in the database: 'Mail' and 'mail' in session s1 share the key
    // 's1|mail'. Calls with neither a session nor a run share one scope.
    const key = `${task.sessionId ?? task.runId ?? 'no-session'}|${name.toLowerCase()}`;
    const known = cache.get(key);
    // A refresh skips this reading, but its result still replaces the stored one.
    if (known && known.expiresAt > Date.now() && !refresh) {
      return { ...known.result, cacheHit: true };
    }
    const started = performance.now();
    // The lifetime is split off so that it steers the cache without showing in the answer.
    const { ttlMs, ...health } = checkHealth(name);
    const result = { ...health, latencyMs: Math.round(performance.now() - started) };
    cache.set(key, { result, expiresAt: Date.now() + ttlMs });
    return { ...result, cacheHit: false };
  },
});

/** Connections belong to the account, whatever workspace their row names. */
function checkHealth(name: string): Health & { ttlMs: number } {
  const { id, status, skill, createdAt } = connections;
  // Where several names differ only in case or not at all, the connection created first is taken.
  const row = getDb()
    .select({ id, status, skill })
    .from(connections)
    .where(sql`lower(${connections.name}) = lower(${name})`)
    .orderBy(createdAt)
    .get();
  // A missing name is cached for 60 seconds as well; a connection added meanwhile shows earlier
  // only with refresh.
  if (!row) {
    return { status: 'down', reason: `No connection named "${name}" in this workspace.`, ttlMs: READ_TTL_MS };
  }
  // A row without a skill is treated as one that changes things, so its answer holds for 15
  // seconds.
  const ttlMs = READING_SKILLS.has(row.skill ?? '') ? READ_TTL_MS : WRITE_TTL_MS;
  return { ...healthOf(row.id, row.status), ttlMs };
}

function healthOf(connectionId: string, status: typeof connections.$inferSelect.status): Health {
  switch (status) {
    // Only this status asks the bridge; the others are answered from the row alone.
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
