/*
 * Gives a model two read-only tools for a connection's resources: one lists them, the other reads
 * one by its uri. Both go through `mcpBridge` and turn a thrown error into an `error` field, so a
 * failing connection still yields a result. Text is cut to a limit, and a blob is either decoded
 * to text or replaced by a note of its size.
 */
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { count, defineTool, requiredText } from '#main/tools/index.ts';
import { messageOf } from '#shared/messageOf.ts';

const DEFAULT_MAX_CHARS = 20_000;

const reads = {
  sideEffects: 'external_read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
} as const;

const connection_id = requiredText.describe('As list_entities gives it');

export const listResourcesTool = defineTool({
  ...reads,
  name: 'mcp_list_resources',
  description: 'List the documents, records and other resources that a connection has to read.',
  input: z.object({ connection_id }),
  async run({ connection_id: id }) {
    try {
      const resources = await mcpBridge.listResources(id);
      return { connection_id: id, count: resources.length, resources };
    } catch (error) {
      return { error: `Failed to list resources: ${messageOf(error)}` };
    }
  },
});

export const readResourceTool = defineTool({
  ...reads,
  name: 'mcp_read_resource',
  description: 'Read one resource of a connection that mcp_list_resources has listed.',
  input: z.object({
    connection_id,
    uri: requiredText,
    max_chars: count.describe(`Default ${DEFAULT_MAX_CHARS}`),
  }),
  async run({ connection_id: id, uri, max_chars: maxChars = DEFAULT_MAX_CHARS }) {
    try {
      // Only the first item counts; an answer without items gives empty content, not an error.
      const [item] = await mcpBridge.readResource(id, uri);
      if (!item) return { uri, content: '', mimeType: null };
      // `||` and not `??`, so that an empty uri also falls back to the requested one.
      const found = { uri: item.uri || uri, mimeType: item.mimeType ?? null };
      const content = 'text' in item ? item.text : decode(item.blob);
      if (content === undefined) {
        const length = 'blob' in item ? item.blob.length : 0;
        return { ...found, content: `[Binary content, ${length} base64 characters]`, truncated: false };
      }
      return { ...found, content: content.slice(0, maxChars), truncated: content.length > maxChars };
    } catch (error) {
      return { error: `Failed to read resource: ${messageOf(error)}` };
    }
  },
});

/** Undefined for bytes that are no text. */
function decode(base64: string): string | undefined {
  try {
    // `fatal` makes invalid UTF-8 throw rather than become replacement characters; that throw is
    // how binary data is told from text.
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(base64, 'base64'));
  } catch {
    return undefined;
  }
}
