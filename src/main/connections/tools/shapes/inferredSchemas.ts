/*
 * Derives the output fields of tools from their descriptions and keeps the result in a table with
 * one row for each connection and tool name. The writer extracts again on each run, compares with
 * the stored rows and upserts only the differences; the loader reads the same rows and passes on
 * those marked 'inferred'. Descriptions that yield nothing are stored too, so the next run finds
 * them known and writes nothing.
 */
import { eq, sql } from 'drizzle-orm';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { getDb, isDbAvailable, mcpToolInferredSchema, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { extractInferredSchema, type InferredSchema } from './extractInferredSchema.ts';

const log = createLogger('inferred-schemas');

const storedRows = (connectionId: string) =>
  getDb()
    .select()
    .from(mcpToolInferredSchema)
    .where(eq(mcpToolInferredSchema.connectionId, connectionId))
    .all();

/** What is known of the outputs of a connection's tools, by the server's own names. */
export function loadInferredSchemasForConnection(connectionId: string): Map<string, InferredSchema> {
  try {
    const rows = storedRows(connectionId).filter(({ confidence }) => confidence === 'inferred');
    // A row without a schema is dropped here, so the map holds no null.
    return new Map(
      rows.flatMap(({ toolName, inferredSchema }) => (inferredSchema ? [[toolName, inferredSchema]] : [])),
    );
  } catch (err) {
    log.warn({ err, connectionId }, 'mcpBridge: failed to load inferred schemas (continuing without)');
    return new Map();
  }
}

/** Writes down what new or changed descriptions say of the tools' outputs. Never fails. */
export function runInferenceInBackground(connectionId: string, tools: readonly Tool[]): void {
  if (!isDbAvailable()) return;
  const extractedAt = timestamp();
  try {
    const stored = new Map(storedRows(connectionId).map((row) => [row.toolName, row]));
    const changed = tools.flatMap(({ name: toolName, description, outputSchema }) => {
      // A declared output schema makes guessing needless, but an empty `{}` counts as none. A row
      // stored earlier for such a tool stays as it is.
      if (outputSchema && Object.keys(outputSchema).length > 0) return [];
      const { confidence, source, schema: inferredSchema } = extractInferredSchema(toolName, description);
      const known = stored.get(toolName);
      // Without a stored row the confidence is undefined and can't match, so the tool is written.
      // Where both sides lack a schema, both hashes are undefined and the confidence alone
      // decides.
      const isKnown =
        known?.confidence === confidence &&
        known.inferredSchema?.descriptionHash === inferredSchema?.descriptionHash;
      return isKnown ? [] : { connectionId, toolName, confidence, source, inferredSchema, extractedAt };
    });
    // Drizzle throws on an insert with no values.
    if (changed.length === 0) return;
    getDb()
      .insert(mcpToolInferredSchema)
      .values(changed)
      .onConflictDoUpdate({
        target: [mcpToolInferredSchema.connectionId, mcpToolInferredSchema.toolName],
        set: {
          confidence: sql`excluded.confidence`,
          source: sql`excluded.source`,
          inferredSchema: sql`excluded.inferred_schema`,
          extractedAt: sql`excluded.extracted_at`,
        },
      })
      .run();
  } catch (err) {
    log.warn({ err, connectionId }, 'mcpBridge: background schema inference failed (non-fatal)');
  }
}
