/*
 * Turns one named entry of an `mcpServers` object into a connection config. The entry's `url` or
 * `command` picks the transport, then the matching schema checks the rest and drops keys it does
 * not know.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';

/** People write ports and switches without quotes. */
const TextSchema = z.union([z.string(), z.number(), z.boolean()]).transform(String);
const TextsSchema = z.record(z.string(), TextSchema).default({});

const RemoteSchema = z.object({ url: z.string(), headers: TextsSchema });
const LocalSchema = z.object({
  command: z.string(),
  args: z.array(TextSchema).default([]),
  env: TextsSchema,
});

export class ImportError extends Error {
  override readonly name = 'ImportError';
}

/** A server as other MCP clients write it down; null for an entry that names none. */
export function readCommonEntry(name: string, entry: unknown): ConnectionConfig | null {
  if (!isRecord(entry)) return null;
  // Throws rather than returning null, so a recognised but malformed entry is not mistaken for one
  // to skip.
  const read = <Config>(schema: z.ZodType<Config>): Config => {
    const config = schema.safeParse(entry);
    if (config.success) return config.data;
    throw new ImportError(`The settings of "${name}" could not be read, so nothing was imported.`);
  };
  // An entry with both `url` and `command` becomes an http one.
  if (typeof entry.url === 'string') return { transport: 'http', ...read(RemoteSchema) };
  if (typeof entry.command === 'string') return { transport: 'stdio', ...read(LocalSchema) };
  return null;
}
