import { mkdirSync } from 'node:fs';
import { eq } from 'drizzle-orm';
import {
  commandExists,
  findTemplate,
  fireBuiltinConnect,
  insertCatalogConnection,
  resolveShellPath,
  storeConnectionCredential,
} from '#main/connections/index.ts';
import { connections, getAppSetting, getDb, setAppSetting } from '#main/db/index.ts';
import { ownersFolder } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';

/** Both start programs, one of which is downloaded first. */
const mayConnect = () => process.env.TAVRIN_OFFLINE !== '1' && process.env.TAVRIN_AUTO_CONNECT !== '0';

/** Never waits, so two calls make one. What comes of the handshake is told by the row. */
async function autoConnect(
  integrationId: string,
  texts: { name: string; description?: string },
  credentials: () => Record<string, string> = () => ({}),
): Promise<void> {
  if (!mayConnect()) return;
  const template = findTemplate(integrationId);
  // Once there has been one, its absence is the owner's decision.
  const madeKey = `automaticConnection:${integrationId}`;
  if (!template || getAppSetting(madeKey) !== null) return;
  const id = generateId();
  const config = getDb().transaction(() => {
    setAppSetting(madeKey, 'true');
    const existing = getDb().select({ config: connections.config }).from(connections).all();
    if (existing.some((row) => 'integrationId' in row.config && row.config.integrationId === integrationId))
      return undefined;
    for (const [field, value] of Object.entries(credentials())) storeConnectionCredential(id, field, value);
    const inserted = insertCatalogConnection(id, template);
    const activationMode = template.activationDefault ?? 'manual';
    getDb()
      .update(connections)
      .set({ ...texts, activationMode })
      .where(eq(connections.id, id))
      .run();
    return inserted;
  });
  if (config) fireBuiltinConnect(id, config, integrationId);
}

/** Nobody has asked for it yet, so it reaches no further than what an owner keeps for work. */
export function autoConnectFilesystem(): Promise<void> {
  const path = ownersFolder('documents');
  const secondPath = ownersFolder('downloads');
  const description = `Access files in ${path} and ${secondPath}`;
  return autoConnect('filesystem', { name: 'Local Files', description }, () => {
    // The server does not start without any folder.
    mkdirSync(secondPath, { recursive: true });
    return { path, secondPath };
  });
}

/** Agents read the web without it, so an owner who lacks its program is not told of a failure on the first day. */
export async function autoConnectFetch(): Promise<void> {
  if (!mayConnect()) return;
  await resolveShellPath();
  if (await commandExists('uvx')) await autoConnect('fetch', { name: 'Web Fetch' });
}
