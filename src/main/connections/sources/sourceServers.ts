import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { connections, getDb } from '#main/db/index.ts';
import { RFP_APIS_MCP_ID, rfpSourceCredentialFieldKeys, type CredentialField } from '#shared/rfpSources.ts';
import { errorText } from '../bridge/errors/errorFacts.ts';
import { mcpBridge } from '../bridge/theBridge.ts';

/** How services describe the sources that they read. */
const CatalogEntrySchema = z.object({
  id: z.string(),
  label: z.string().optional(),
  description: z.string().optional(),
  homepageUrl: z.string().optional(),
  credentialFields: z.array(z.looseObject({ key: z.string(), label: z.string().optional() })).default([]),
});
export type SourceCatalogEntry = z.infer<typeof CatalogEntrySchema>;
const CatalogSchema = z.object({ sources: z.array(CatalogEntrySchema).default([]) });

/** What searches answer: results and failures, each with the source that they come from. */
export const SearchAnswerSchema = z.object({
  results: z.array(z.looseObject({ sourceId: z.string().optional() })).default([]),
  errors: z.array(z.object({ source: z.string().optional(), error: z.string().optional() })).default([]),
});

const PING_DAYS = 30;
const PING_TIMEOUT_MS = 8000;
const DAY_MS = 24 * 60 * 60_000;

/** The connection that runs a service of the catalog; the first one of all workspaces. */
export function findConnectionForMcp(mcpId: string): { id: string } | null {
  const { id, config } = connections;
  const row = getDb()
    .select({ id, config })
    .from(connections)
    .all()
    .find(
      (connection) => connection.config.transport === 'builtin' && connection.config.integrationId === mcpId,
    );
  return row ? { id: row.id } : null;
}

/** Connects a connection that is not up, without ever sending the owner to a browser. */
export async function ensureMcpConnected(connectionId: string): Promise<void> {
  if (mcpBridge.isConnected(connectionId)) return;
  const { config } = connections;
  const row = getDb().select({ config }).from(connections).where(eq(connections.id, connectionId)).get();
  if (row) await mcpBridge.connect(connectionId, row.config, { interactive: false });
}

export async function fetchSourceCatalog(connectionId: string): Promise<SourceCatalogEntry[]> {
  await ensureMcpConnected(connectionId);
  const catalog = readJsonText(await mcpBridge.callTool(connectionId, 'list_available_sources', {}));
  const parsed = CatalogSchema.safeParse(catalog);
  return parsed.success ? parsed.data.sources : [];
}

export async function fetchSourceCatalogEntry(
  connectionId: string,
  sourceTypeId: string,
): Promise<Pick<SourceCatalogEntry, 'credentialFields'> | null> {
  return (await fetchSourceCatalog(connectionId)).find(({ id }) => id === sourceTypeId) ?? null;
}

/** The fields of the keys that a source takes. */
export async function resolveSourceCredentialFieldKeys(
  connectionId: string,
  mcpId: string,
  sourceTypeId: string,
): Promise<readonly CredentialField[]> {
  if (mcpId === RFP_APIS_MCP_ID) return rfpSourceCredentialFieldKeys(mcpId, sourceTypeId);
  return (await fetchSourceCatalogEntry(connectionId, sourceTypeId))?.credentialFields ?? [];
}

export type SourcePing = { ok: true; resultCount: number } | { ok: false; error: string };

/** Whether one source answers a small search with these keys. Never fails. */
export async function pingSearchRfps(
  connection: { id: string },
  sourceTypeId: string,
  credentials: Record<string, string>,
  recipeId?: string | null,
  configJson?: Record<string, unknown> | null,
): Promise<SourcePing> {
  try {
    await ensureMcpConnected(connection.id);
    const content = await mcpBridge.callTool(connection.id, 'search_rfps', {
      postedSince: new Date(Date.now() - PING_DAYS * DAY_MS).toISOString().slice(0, 10),
      requestTimeoutMs: PING_TIMEOUT_MS,
      requestRetries: 0,
      limit: 1,
      sources: [
        { id: sourceTypeId, credentials, ...(recipeId && { recipeId }), ...(configJson && { configJson }) },
      ],
    });
    const text = firstText(content);
    if (text === undefined) return { ok: false, error: 'MCP returned empty payload' };
    const { results, errors } = SearchAnswerSchema.parse(JSON.parse(text));
    if (errors.length > 0 && results.length === 0) return { ok: false, error: errors[0]?.error ?? 'unknown' };
    return { ok: true, resultCount: results.length };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

const firstText = (content: readonly ContentBlock[]): string | undefined =>
  content.find((block) => block.type === 'text')?.text;

/** The value that the first text of an answer holds as JSON; undefined when it holds none. */
export function readJsonText(content: readonly ContentBlock[]): unknown {
  try {
    return JSON.parse(firstText(content) ?? '');
  } catch {
    return undefined;
  }
}
