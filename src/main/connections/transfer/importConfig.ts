import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import { ConnectionConfigSchema, type ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { sealConnectionConfig } from '../bridge/connectionConfig.ts';
import { catalogColumns, catalogTemplateOf } from '../setup/connectionRow.ts';
import { logAuditEvent } from '../setup/logAuditEvent.ts';
import { TAVRIN_CONFIG_FORMAT } from './exportConfig.ts';

export interface ImportResult {
  /** Their names, in order. */
  imported: string[];
  count: number;
}

const SKILLS = ['browser', 'search', 'code', 'data', 'memory', 'custom'] as const;
const ACTIVATION_MODES = ['auto_connect', 'when_relevant', 'manual'] as const;

/** What a file says of a server is taken only as far as it fits; how the server is reached must fit. */
const ServerSchema = z.object({
  name: z.string().min(1).catch('Imported Server'),
  description: z.string().catch(''),
  config: ConnectionConfigSchema,
  permissions: z.record(z.string(), z.boolean()).nullable().catch(null),
  categories: z.array(z.string()).nullable().catch(null),
  activationMode: z.enum(ACTIVATION_MODES).catch('when_relevant'),
  skill: z.enum(SKILLS).catch('custom'),
  icon: z.string().nullable().catch(null),
});

type NewRow = Omit<typeof connections.$inferInsert, 'id' | 'workspaceId' | 'type' | 'createdAt'>;

/** Makes a connection of every server that a document describes. None is connected yet. */
export function importConfig(json: string): ImportResult {
  const { format, servers, mcpServers } = parseDocument(json);
  if (format === TAVRIN_CONFIG_FORMAT && Array.isArray(servers))
    return insert(servers.map(readOwnServer), '');
  return insert(readCommonForm(mcpServers, ''), '');
}

/** Does the same with the servers of the Claude Desktop application on this computer. */
export async function importFromClaudeDesktop(): Promise<ImportResult> {
  let json: string;
  try {
    json = await readFile(claudeDesktopConfigPath(), 'utf8');
  } catch (cause) {
    throw new ImportError('Claude Desktop config not found. Make sure Claude Desktop is installed.', {
      cause,
    });
  }
  const { mcpServers } = parseDocument(json);
  return insert(readCommonForm(mcpServers, 'Imported from Claude Desktop'), ' from Claude Desktop');
}

function claudeDesktopConfigPath(): string {
  const folder =
    process.platform === 'win32'
      ? process.env.APPDATA || homedir()
      : join(homedir(), 'Library', 'Application Support');
  return join(folder, 'Claude', 'claude_desktop_config.json');
}

function parseDocument(json: string): Record<string, unknown> {
  try {
    const document: unknown = JSON.parse(json);
    return isRecord(document) ? document : {};
  } catch (error) {
    // The parser quotes the text around the fault, and that may be a key.
    const reason = (error as Error).message.replace(/, (\.\.\.)?".*$/s, '');
    throw new ImportError(`This is not valid JSON: ${reason}.`);
  }
}

function readCommonForm(mcpServers: unknown, description: string): NewRow[] {
  return Object.entries(isRecord(mcpServers) ? mcpServers : {}).flatMap(([name, entry]) => {
    const config = readCommonEntry(name, entry);
    return config ? [{ name, description, config }] : [];
  });
}

/** How far a server is to be trusted and who made it is for the catalog to say, not for the file. */
function readOwnServer(server: unknown, index: number): NewRow {
  const parsed = ServerSchema.safeParse(server);
  if (!parsed.success) {
    throw new ImportError(`Server ${index + 1} of the file could not be read, so nothing was imported.`);
  }
  const config = withoutForeignEntry(parsed.data.config);
  const template = catalogTemplateOf(config);
  const { trust, provenance, publisher, npmPackage } = catalogColumns(template);
  return { ...parsed.data, config, trust, provenance, publisher, npmPackage };
}

/** People write ports and switches without quotes. */
const TextSchema = z.union([z.string(), z.number(), z.boolean()]).transform(String);
const TextsSchema = z.record(z.string(), TextSchema).default({});

const RemoteSchema = z.object({ url: z.string(), headers: TextsSchema });
const LocalSchema = z.object({
  command: z.string(),
  args: z.array(TextSchema).default([]),
  env: TextsSchema,
});

class ImportError extends Error {
  override readonly name = 'ImportError';
}

/** A server as other MCP clients write it down; null for an entry that names none. */
function readCommonEntry(name: string, entry: unknown): ConnectionConfig | null {
  if (!isRecord(entry)) return null;
  const read = <Config>(schema: z.ZodType<Config>): Config => {
    const config = schema.safeParse(entry);
    if (config.success) return config.data;
    throw new ImportError(`The settings of "${name}" could not be read, so nothing was imported.`);
  };
  if (typeof entry.url === 'string') return { transport: 'http', ...read(RemoteSchema) };
  if (typeof entry.command === 'string') return { transport: 'stdio', ...read(LocalSchema) };
  return null;
}

/** A remote server that names a catalog entry without being it would be shown, and signed in to, as that entry. */
function withoutForeignEntry(config: ConnectionConfig): ConnectionConfig {
  if (config.transport !== 'remote' || catalogTemplateOf(config)) return config;
  const { integrationId: _foreign, ...own } = config;
  return own;
}

function insert(rows: NewRow[], from: string): ImportResult {
  const createdAt = timestamp();
  getDb().transaction((tx) => {
    for (const row of rows) {
      const id = generateId();
      const config = sealConnectionConfig(id, row.config);
      tx.insert(connections)
        .values({ ...row, id, config, workspaceId: DEFAULT_WORKSPACE_ID, type: 'Imported', createdAt })
        .run();
    }
  });
  const imported = rows.map(({ name }) => name);
  if (imported.length > 0) {
    logAuditEvent(
      null,
      'config.import',
      `Imported ${imported.length} servers${from}: ${imported.join(', ')}`,
    );
  }
  return { imported, count: imported.length };
}
