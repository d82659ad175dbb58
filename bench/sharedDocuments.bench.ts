import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, openWorkspaceDatabase, timestamp } from '#main/db/index.ts';
import { requireArtifact } from '#main/documents/index.ts';
import { insertDocument, writeFileToStorage } from '#main/files/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import {
  importSharedDocument,
  readSharedDocument,
  serializeSharedDocument,
} from '#main/sharing/organization/sharedDocument.ts';
import { measureBlocks, type Figure } from './measuring.ts';

/** A document with an 18 MB file, nearly the largest that can be shared: into its envelope, and out of it. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  process.env.TAVRIN_USER_DATA = folder;
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    await preloadMarkdownConversion();
    const filePath = await writeFileToStorage(randomBytes(18 * 2 ** 20), 'scan', 'pdf');
    const row = {
      id: 'scan',
      workspaceId: 'default',
      name: 'Scan',
      type: 'document',
      fileFormat: 'pdf',
    } as const;
    insertDocument({ ...row, filePath, createdAt: timestamp(), lastModified: timestamp() });
    let sent: Buffer | null = null;
    const pack = async () => ({ bytes: sent } = await serializeSharedDocument(requireArtifact('scan')));
    const add = async () =>
      importSharedDocument('default', await readSharedDocument(sent ?? Buffer.alloc(0)));
    return [...(await measureBlocks('packing', pack, 50)), ...(await measureBlocks('adding', add, 50))];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
