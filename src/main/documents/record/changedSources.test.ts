/*
 * Runs the check for changed sources through the real database, from the import of data to the
 * document as the editor gets it. The first test covers datasets that were queried before the
 * document was written. The second covers tables in a connected folder, which count either because
 * they were queried or because the text no longer agrees with them. In both, time order decides: a
 * source counts only if it changed after the content was last written.
 */
import { expect, test } from 'vitest';
import { ask, importRows } from '#main/datasets/datasets.fixture.ts';
import { eq } from 'drizzle-orm';
import { artifacts, getDb, knowledgeDocs, knowledgeVaults } from '#main/db/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createArtifact, getArtifactForEditor, writeArtifactContent } from '../index.ts';

useDataFolder();
useTestDatabase();

test('an offer names the price list that was replaced after it was written, until it is written anew', async () => {
  const prices = await importRows([{ price: 48 }], { name: 'Price list' });
  await importRows([{ hours: 8 }], { name: 'Hours' });
  // Only the price list is asked, and before the offer exists, since queries count only up to the
  // document's creation. Hours is replaced later too, yet must not be named.
  await ask(prices.datasetId);
  const offer = { workspaceId: 'w', name: 'Offer', type: 'document', content: '$48' };
  const { id } = createArtifact(NewArtifactSchema.parse(offer));
  // Without a session or run the document counts as the owner's own work, and the list would be
  // empty throughout.
  getDb().update(artifacts).set({ createdBySessionId: 'chat' }).run();
  const changed = () => getArtifactForEditor(id)?.changedSources;
  expect(changed()).toBeUndefined();

  await importRows([{ price: 54 }], { name: 'Price list', mode: 'replace' });
  await importRows([{ hours: 9 }], { name: 'Hours', mode: 'replace' });
  expect(changed()).toEqual(['Price list']);
  // Writing moves the content time past the second import, so the price list no longer counts as
  // newer.
  writeArtifactContent(getDb(), id, { content: '$54' });
  expect(changed()).toBeUndefined();
});

test('an offer names the table in a connected folder that has changed since, asked or read in the prompt', async () => {
  const before = '2026-03-01T09:00:00.000Z';
  getDb()
    .insert(knowledgeVaults)
    .values({ id: 'v', workspaceId: 'w', name: 'Shop', rootPath: '/x', createdAt: before, updatedAt: before })
    .run();
  const addTable = (id: string, rows: string) =>
    getDb()
      .insert(knowledgeDocs)
      .values({
        id,
        workspaceId: 'w',
        title: id,
        sourceVaultId: 'v',
        sourcePath: `${id}.csv`,
        content: `| Item | Each |\n| --- | --- |\n${rows}`,
        createdAt: before,
        updatedAt: before,
      })
      .run();
  addTable('Prices', '| Door sign | 48 |\n| Banner | 1200 |');
  addTable('Hours', '| Kestrel | 8 |');
  addTable('Stock', '| Banner | 1200 |');
  // The name equals the folder's name, a slash and the file's path. That is how a query of this
  // dataset is matched to the Hours table.
  const { datasetId } = await importRows([{ hours: 8 }], { name: 'Shop/Hours.csv' });
  await ask(datasetId);
  const offer = {
    workspaceId: 'w',
    name: 'Offer',
    type: 'document',
    content: 'Door sign: $48\n\nBanner: $1,200.00',
  };
  const { id } = createArtifact(NewArtifactSchema.parse(offer));
  getDb().update(artifacts).set({ createdBySessionId: 'chat' }).run();
  const changed = () => getArtifactForEditor(id)?.changedSources;
  expect(changed()).toBeUndefined();

  // Touches the three tables without changing their text. Hours is named because it was asked,
  // while Prices and Stock still agree with the offer, where `$1,200.00` matches 1200.
  getDb().update(knowledgeDocs).set({ updatedAt: '2030-01-01T00:00:00.000Z' }).run();
  expect(changed()).toEqual(['Shop/Hours.csv']);
  const content = '| Item | Each |\n| --- | --- |\n| Door sign | 54 |\n| Banner | 1200 |';
  // Now the door sign costs 54 while the offer says 48, so Prices is named without having been
  // asked. Stock still agrees and stays out.
  getDb()
    .update(knowledgeDocs)
    .set({ content, updatedAt: '2030-01-02T00:00:00.000Z' })
    .where(eq(knowledgeDocs.id, 'Prices'))
    .run();
  expect(changed()).toEqual(['Shop/Hours.csv', 'Shop/Prices.csv']);
});
