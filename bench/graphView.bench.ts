/*
 * Times how long the knowledge graph of a workspace takes to build with 2,000 documents and some
 * 200 entities: first cold, then unchanged, then with one entity more. The three calls share a
 * process and a database, so their order is what makes the later ones warm.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { insertDocRow } from '#main/knowledge/docs/docStore.ts';
import { getGraph, knowledgeCore, toStoredKnowledgeContent } from '#main/knowledge/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const DOCUMENTS = 2000;
const DOCUMENT_CHARS = 50_000;
const ENTITIES = 200;
const PARAGRAPH = `${'The customer ordered signs for the shop and asked about the terms of delivery. '.repeat(12)}\n\n`;

function addCustomer(canonicalName: string): void {
  const entity = {
    workspaceId: 'w',
    type: 'organization',
    canonicalName,
    aliases: [`${canonicalName} Ltd`],
  } as const;
  knowledgeCore.upsertEntity(entity);
  knowledgeCore.upsertEntity(entity);
}

async function timeGraph(name: string, limit: number) {
  const start = performance.now();
  await getGraph('w');
  return { name: `graph view: ${name}`, value: performance.now() - start, unit: 'ms', limit };
}

/** The worst case: no document names an entity, so that every name is looked for in every document. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    // A paragraph has 950 characters and 50,000 / 950 is 52.6. The repeat drops the fraction, so
    // 52 paragraphs make 49,400 characters. The text is converted once and stored with each
    // document.
    const content = toStoredKnowledgeContent(PARAGRAPH.repeat(DOCUMENT_CHARS / PARAGRAPH.length));
    for (let n = 0; n < DOCUMENTS; n++)
      insertDocRow({ workspaceId: 'w', title: `Note ${n}`, content, contentFormat: 'blocknote' });
    // Counts from 1, which makes 199 customers; the newcomer below is the 200th.
    for (let n = 1; n < ENTITIES; n++) addCustomer(`Kestrel ${n}`);
    const figures = [
      await timeGraph('2,000 documents of 50 KB, first', 10_000),
      await timeGraph('the same, warm', 300),
    ];
    addCustomer('Newcomer');
    return [...figures, await timeGraph('the same, with one new entity', 300)];
  } finally {
    // The current connection is unset before it is closed, so later code does not pick up a closed
    // database.
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
