import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  findTemplate,
  mcpBridge,
  readConnectionConfig,
  storeConnectionCredential,
} from '#main/connections/index.ts';
import { connections, getDb, getSetting, upsertSetting } from '#main/db/index.ts';
import { connectQuickbooks, signInAtStandIn } from '../connectQuickbooks.ts';
import { connectGmail, GMAIL_CONNECTION } from '../gmail/connectGmail.ts';
import { OWNER } from '../gmail/mailbox.ts';

const FOLDER_CONNECTION = 'files';

const FILES = {
  'invoice-1042.txt': 'Harbour Café, shop sign: 1,250 dollars, due on Friday.',
  'quote-riverton.txt': 'Town of Riverton, twelve street signs: 4,800 dollars.',
};

/** Connects the stood-in mailbox and books as the owner's own, and Local Files on a small folder beside the data folder. */
export async function connectOffline(dataDir: string): Promise<void> {
  // `/tmp/data` gives `/tmp/data-folder`, outside the data folder itself.
  const folder = `${dataDir}-folder`;
  const config = { transport: 'builtin', integrationId: 'filesystem' } as const;
  // Only the first run writes the samples, so later changes to them survive a restart.
  if (!readConnectionConfig(FOLDER_CONNECTION)) {
    mkdirSync(folder, { recursive: true });
    for (const [name, text] of Object.entries(FILES)) writeFileSync(join(folder, name), text);
    addConnection(FOLDER_CONNECTION, config, { name: 'Local Files', skill: 'code', status: 'connected' });
  }
  // Stored on each run, so the connection follows the data folder given this time.
  storeConnectionCredential(FOLDER_CONNECTION, 'path', folder);
  if (!getSetting('default', 'self_addresses'))
    upsertSetting('default', 'self_addresses', JSON.stringify([OWNER]));
  // Without this address the books are left out, and `Promise.all` simply passes the empty value
  // through.
  const { QUICKBOOKS_API_URL: books } = process.env;
  if (books) signInAtStandIn(books);
  await Promise.all([
    connectGmail(),
    books && connectQuickbooks(),
    mcpBridge.isConnected(FOLDER_CONNECTION) || mcpBridge.connect(FOLDER_CONNECTION, config),
  ]);
  // What a sign-in would have granted. Without it a room only reads: it neither archives nor replies.
  const oauthScopes = findTemplate('google-workspace')?.oauth?.scopes.split(' ');
  getDb().update(connections).set({ oauthScopes }).where(eq(connections.id, GMAIL_CONNECTION)).run();
}
