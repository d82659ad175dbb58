import { expect, test } from 'vitest';
import { ask, importRows } from '#main/datasets/datasets.fixture.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createArtifact, getArtifactForEditor, writeArtifactContent } from '../index.ts';

useDataFolder();
useTestDatabase();

test('an offer names the price list that was replaced after it was written, until it is written anew', async () => {
  const prices = await importRows([{ price: 48 }], { name: 'Price list' });
  await importRows([{ hours: 8 }], { name: 'Hours' });
  await ask(prices.datasetId);
  const offer = { workspaceId: 'w', name: 'Offer', type: 'document', content: '$48' };
  const { id } = createArtifact(NewArtifactSchema.parse(offer));
  getDb().update(artifacts).set({ createdBySessionId: 'chat' }).run();
  const changed = () => getArtifactForEditor(id)?.changedSources;
  expect(changed()).toBeUndefined();

  await importRows([{ price: 54 }], { name: 'Price list', mode: 'replace' });
  await importRows([{ hours: 9 }], { name: 'Hours', mode: 'replace' });
  expect(changed()).toEqual(['Price list']);
  writeArtifactContent(getDb(), id, { content: '$54' });
  expect(changed()).toBeUndefined();
});
