import { and, eq } from 'drizzle-orm';
import { connections, getDb, isDbAvailable, mcpToolObservedShape, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { descriptionHashFor } from './extractInferredSchema.ts';

const log = createLogger('schema-journal');

/** So many outputs in a row with the same keys make a shape to count on. */
export const PROMOTION_THRESHOLD = 3;

/** Notes the shape of one output of a connection's tool. Never fails. */
export function recordObservedShapeForConnection(
  connectionId: string,
  toolName: string,
  description: string | undefined,
  output: unknown,
): void {
  if (!isDbAvailable()) return;
  try {
    const row = getDb()
      .select({ workspaceId: connections.workspaceId })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    if (!row) return;
    const descriptionHash = descriptionHashFor(description);
    recordObservedShape(row.workspaceId, connectionId, toolName, descriptionHash, output);
  } catch (err) {
    log.warn({ err }, 'schema-journal: recordObservedShapeForConnection failed (non-fatal)');
  }
}

/** As above, once the workspace and the description's hash are known. */
export function recordObservedShape(
  workspaceId: string,
  connectionId: string,
  toolName: string,
  descriptionHash: string,
  output: unknown,
): void {
  const keys = extractTopLevelKeys(output).sort();
  if (keys.length === 0 || !isDbAvailable()) return;
  const shapes = mcpToolObservedShape;
  const isShape = and(
    eq(shapes.workspaceId, workspaceId),
    eq(shapes.connectionId, connectionId),
    eq(shapes.toolName, toolName),
    eq(shapes.descriptionHash, descriptionHash),
  );
  try {
    const known = getDb().select().from(shapes).where(isShape).get();
    const isSame = JSON.stringify(known?.lastKeysJson.toSorted()) === JSON.stringify(keys);
    const consecutiveCount = known && isSame ? known.consecutiveCount + 1 : 1;
    const seen = {
      lastKeysJson: keys,
      consecutiveCount,
      lastSeenAt: timestamp(),
      promotedToInferred: consecutiveCount >= PROMOTION_THRESHOLD,
    };
    if (known) getDb().update(shapes).set(seen).where(isShape).run();
    else {
      getDb()
        .insert(shapes)
        .values({ workspaceId, connectionId, toolName, descriptionHash, ...seen })
        .run();
    }
  } catch (err) {
    log.warn({ err }, 'schema-journal: recordObservedShape failed (non-fatal)');
  }
}

/** The names of a tool output's fields, or of those of its first record. Texts may hold JSON. */
export function extractTopLevelKeys(output: unknown): string[] {
  if (isRecord(output)) return Object.keys(output);
  if (!Array.isArray(output)) return [];
  const first: unknown = output[0];
  if (!isRecord(first)) return [];
  const isTextBlock = 'type' in first && typeof first.text === 'string';
  return isTextBlock ? extractTopLevelKeys(parse(first.text)) : Object.keys(first);
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
}
