/*
 * Runs the wiki generator against a test database and queued model replies, and checks what ends
 * up stored. The cases follow an answer from parsing to pages and edges, compare the static page
 * with the model's input, and go through the ways back to the static page. The last two change the
 * graph while a reply is still awaited, so their order of calls is part of the test.
 */
import { expect, it } from 'vitest';
import { getDb, knowledgeEdges, llmUsage } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { wikiGenerator } from './wikiGenerator.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

const add = (canonicalName: string, type: 'organization' | 'tool' = 'organization') =>
  knowledgeCore.upsertEntity({ workspaceId: 'w', type, canonicalName });
const tell = (subjectEntityId: string, statement: string) =>
  knowledgeCore.writeClaim({ workspaceId: 'w', subjectEntityId, predicate: statement, statement });
const pageOf = (id: string) => knowledgeCore.findProjection('w', 'entity', id);
const block = (header: string, body: string) => `---ENTITY---\n${header}\n---\n${body}\n---END---\n`;

it('writes the well-formed pages of an answer, with one edge for each link', async () => {
  const kestrel = add('Kestrel');
  // The greeting stands before the first marker and is dropped. The blocks without a name, with an
  // empty name and with a blank body yield no page. The last has a blank after its marker and no
  // end marker, and still counts.
  models.reply(
    'Here you are:\n',
    block('Name: kestrel\ntype: tool', '[[Orchard Yard]], [[orchard yard]] and [[Kestrel]] [[ ]]'),
    block('type: person', 'No name'),
    block('name:\ntype: person', 'An empty name'),
    block('name: Blank', ' '),
    '---ENTITY--- \nname: Mara\nTYPE: Person\n---\nCut off',
  );
  const pages = await wikiGenerator.generateWikiPagesForSource('w', 'Text', 'manual');
  expect(pages).toMatchObject([{ entityId: kestrel }, { name: 'Mara' }]);
  const edges = getDb().select().from(knowledgeEdges).all();
  // Four links make one edge: the second differs from the first only in case, the third points to
  // the page itself, and the last is blank.
  expect(edges).toMatchObject([{ fromEntityId: kestrel, relation: 'related' }]);
  expect(
    [edges[0]?.toEntityId, pages[1]?.entityId].map((id) => knowledgeCore.getEntity(id ?? '')?.type),
  ).toEqual(['other', 'person']);
  // Both pages come from a single call.
  expect(getDb().select().from(llmUsage).all()).toHaveLength(1);
});

it('shows 15 facts on a static page, and gives the model all', async () => {
  const [kestrel, mara] = [add('Kestrel'), add('Mara')];
  for (let n = 1; n <= 20; n++) tell(kestrel, `Fact ${n}`);
  knowledgeCore.writeEdge({
    workspaceId: 'w',
    fromEntityId: kestrel,
    toEntityId: mara,
    relation: 'is_run_by',
  });
  // Fact 15 must be followed directly by the next section, which proves the cut.
  expect(wikiGenerator.generateStaticPage('w', kestrel)?.body).toMatch(
    /\n- Fact 15\n\n## Relationships\n- \[\[Mara\]\] — is run by\n$/,
  );
  // An entity is unknown to any workspace but its own.
  expect(wikiGenerator.generateStaticPage('other', kestrel)).toBeNull();
  models.reply(' Prose ');
  expect(await wikiGenerator.generateWikiPageForEntity('w', kestrel)).toMatchObject({ body: 'Prose' });
  expect(models.requests[0]?.prompt).toMatch(/- Fact 20\n\nKnown relationships:\n- is run by: Mara$/);
});

// Two blank replies are queued because the body makes two calls. The last case queues none.
it.each([
  ['no model', () => void (credentials.keys = {})],
  ['no budget', () => spendTheBudget('w')],
  ['an empty answer', () => [1, 2].forEach(() => models.reply(' '))],
  ['a failed call', () => {}],
])('falls back to the static page with %s', async (_case, prepare) => {
  const kestrel = add('Kestrel');
  prepare();
  // A request for enrichment answers null when no page comes of it, whereas
  // `generateWikiPageForEntity` falls back to the static page.
  expect(await wikiGenerator.generateOnRequest('w', kestrel, true)).toBeNull();
  expect(await wikiGenerator.generateWikiPageForEntity('w', kestrel)).toMatchObject({
    body: 'Kestrel is tracked in the workspace knowledge graph.\n',
  });
});

it('does not write what was forgotten while the model wrote', async () => {
  const kestrel = add('Kestrel');
  const claimId = tell(kestrel, 'A secret');
  models.reply('Prose with a secret');
  // Not awaited yet: the method runs up to its model call at once, so it has already noted the
  // claim that the next line archives.
  const writing = wikiGenerator.generateWikiPageForEntity('w', kestrel);
  knowledgeCore.archiveClaim(claimId);
  expect((await writing)?.body).not.toContain('secret');
});

it('replaces a page edited by hand only when the owner asks for that very page', async () => {
  const [kestrel, mara] = [add('Kestrel'), add('Mara'), add('Mailer', 'tool')];
  // Two of three, since a tool gets no page.
  expect(await wikiGenerator.generateAllEntityPages('w', { enrich: false })).toBe(2);
  models.reply('Prose');
  // Started before the edits, so it passes the first check for a page edited by hand and is
  // stopped by the one in `writePage`. Marking the pages stale shows that they are spared for the
  // edit, not for being fresh.
  const writing = wikiGenerator.generateWikiPageForEntity('w', kestrel);
  for (const id of [kestrel, mara]) {
    knowledgeCore.editProjection(pageOf(id)?.id ?? '', 'Mine');
    knowledgeCore.markProjectionStale(pageOf(id)?.id ?? '');
  }
  expect([await writing, await wikiGenerator.generateAllEntityPages('w', { enrich: false })]).toEqual([
    null,
    0,
  ]);

  // The answer also holds a page for Mara, but the request covers Kestrel alone.
  models.reply(block('name: Mara', 'Generated'), block('name: Kestrel', 'Enriched'));
  expect(await wikiGenerator.generateOnRequest('w', kestrel, true)).toMatchObject({ body: 'Enriched' });
  expect(pageOf(mara)?.body).toBe('Mine');
});
