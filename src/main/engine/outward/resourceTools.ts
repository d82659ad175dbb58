import { mcpBridge } from '#main/connections/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { messageOf } from '#shared/messageOf.ts';

const DEFAULT_MAX_CHARS = 20_000;

const text = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : JSON.stringify(value);

const reads = {
  sideEffects: 'external_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
} as const;

const connectionId = { type: 'string', description: 'The id of the connection, as list_entities gives it' };

export const listResourcesTool: ToolDefinition = {
  ...reads,
  name: 'mcp_list_resources',
  description: 'List the documents, records and other resources that a connection has to read.',
  inputSchema: { type: 'object', properties: { connection_id: connectionId }, required: ['connection_id'] },
  async execute(input) {
    const id = text(input.connection_id);
    if (!id) return { error: 'connection_id is required' };
    try {
      const resources = await mcpBridge.listResources(id);
      return { connection_id: id, count: resources.length, resources };
    } catch (error) {
      return { error: `Failed to list resources: ${messageOf(error)}` };
    }
  },
};

export const readResourceTool: ToolDefinition = {
  ...reads,
  name: 'mcp_read_resource',
  description: 'Read one resource of a connection by its address, as mcp_list_resources gives it.',
  inputSchema: {
    type: 'object',
    properties: {
      connection_id: connectionId,
      uri: { type: 'string', description: 'The address of the resource' },
      max_chars: { type: 'number', description: `Longest text to return; ${DEFAULT_MAX_CHARS} by default` },
    },
    required: ['connection_id', 'uri'],
  },
  async execute(input) {
    const id = text(input.connection_id);
    const uri = text(input.uri);
    if (!id) return { error: 'connection_id is required' };
    if (!uri) return { error: 'uri is required' };
    const wanted = Number(input.max_chars);
    const maxChars = wanted > 0 ? wanted : DEFAULT_MAX_CHARS;
    try {
      const [item] = await mcpBridge.readResource(id, uri);
      if (!item) return { uri, content: '', mimeType: null };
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
};

/** Undefined for bytes that are no text. */
function decode(base64: string): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(base64, 'base64'));
  } catch {
    return undefined;
  }
}
