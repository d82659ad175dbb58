/*
 * Checks the conversion of stored markdown against a real test database: rows go in through
 * Drizzle, the migration runs on the raw SQLite handle, and the rows are read back. The format
 * column decides what is due, so the tests look at tags as well as texts and run the migration
 * twice to see that nothing is left to do. They also cover failures of a single row and of a whole
 * table, and the query plans that keep a finished database cheap.
 */
import { expect, it, vi } from 'vitest';
import {
  artifacts,
  getDb,
  getSqlite,
  knowledgeDocs,
  memoryItems,
  skills,
  timestamp,
} from '#main/db/index.ts';
import { documentToPlainText, parseDocumentJson } from '#shared/documents/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { migrateTableToBlocknote, runBlocknoteContentMigration } from './contentMigration.ts';

useTestDatabase();

const now = timestamp();
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };
const nothing = { considered: 0, migrated: 0, quarantined: 0, failures: [] };
/**
 * Looks enough like a stored document to be parsed as one, but its numeric block type fails the
 * schema. Plain bad markdown would not do, as it is simply read as text.
 */
const brokenDocument = '{"schemaVersion":1,"blocks":[{"type":5}]}';

type Artifact = typeof artifacts.$inferInsert;

function addArtifacts(given: Record<string, Partial<Artifact>>): void {
  for (const [id, values] of Object.entries(given)) {
    getDb()
      .insert(artifacts)
      .values({ ...row, id, name: id, type: 'document', content: '# Hi', ...values })
      .run();
  }
}

/**
 * Sums up each artifact as its tag and whether its text is still the default "# Hi", so a changed
 * tag and a changed text can be told apart.
 */
const formats = () =>
  Object.fromEntries(
    getDb()
      .select()
      .from(artifacts)
      .all()
      .map(({ id, contentFormat, content }) => [
        id,
        `${contentFormat} ${content === '# Hi' ? 'kept' : 'new'}`,
      ]),
  );

it('converts the texts of every table, and keeps what they were', () => {
  const memory = { ...row, type: 'pattern' as const, content: '**Likes** tea' };
  // Only the first row is due: the second is excluded by its source and the third by its format.
  getDb()
    .insert(memoryItems)
    .values([
      { ...memory, id: 'm', source: 'agent' },
      { ...memory, id: 'learned', source: 'repair_learning' },
      { ...memory, id: 'machine', source: 'agent', contentFormat: 'machine' },
    ])
    .run();
  // The null format counts as unconverted, while the product map is left out by its id although
  // its text is markdown.
  getDb()
    .insert(knowledgeDocs)
    .values([
      { ...row, id: 'k', title: 'K', content: '- one', contentFormat: null },
      { ...row, id: PRODUCT_MAP_DOC_ID, title: 'Map', content: '# Map' },
    ])
    .run();
  getDb()
    .insert(skills)
    .values({ ...row, id: 's', name: 'S', instructions: 'Do it' })
    .run();
  // Only `document` and `word` are converted. `editedWord` gets a new tag from a separate
  // statement that leaves its text alone and is not counted, hence two considered artifacts and
  // not three.
  addArtifacts({
    document: {},
    word: { fileFormat: 'docx', docxMode: 'markdown' },
    editedWord: { fileFormat: 'docx', docxMode: 'tiptap', contentFormat: null },
    pdf: { fileFormat: 'pdf' },
    sheet: { type: 'spreadsheet' },
    givenUp: { contentFormat: 'markdown_legacy' },
  });

  const one = { ...nothing, considered: 1, migrated: 1 };
  expect(runBlocknoteContentMigration(getSqlite())).toEqual({
    memoryItems: one,
    knowledgeDocs: one,
    skills: one,
    artifacts: { ...one, considered: 2, migrated: 2 },
  });
  const converted = getDb().select().from(memoryItems).all();
  expect(converted).toMatchObject([
    { id: 'm', contentFormat: 'blocknote', contentOriginal: '**Likes** tea', contentMigrationWarnings: '[]' },
    { id: 'learned', content: '**Likes** tea' },
    { id: 'machine', content: '**Likes** tea' },
  ]);
  // The bold marks are gone from the plain text, which shows that the markdown was parsed and not
  // just wrapped.
  expect(documentToPlainText(parseDocumentJson(converted[0]!.content))).toBe('Likes tea');
  expect(formats()).toEqual({
    document: 'blocknote new',
    word: 'blocknote new',
    editedWord: 'blocknote kept',
    pdf: 'markdown kept',
    sheet: 'markdown kept',
    givenUp: 'markdown_legacy kept',
  });
  expect(getDb().select().from(knowledgeDocs).all()).toMatchObject([
    { contentFormat: 'blocknote' },
    { content: '# Map', contentFormat: 'markdown' },
  ]);

  // SQLite's `total_changes()` counts each row written on this connection, so an equal number
  // rules out even updates that store the same values again.
  const changes = () => getSqlite().prepare('SELECT total_changes()').pluck().get();
  const before = changes();
  expect(runBlocknoteContentMigration(getSqlite()).artifacts).toEqual(nothing);
  expect(changes()).toBe(before);
});

it('gives up a text that cannot be converted, for good, and goes on through all batches', () => {
  const stored = '{"schemaVersion":1,"blocks":[]}';
  // With batches of two the reads give a and b, c and d, then e alone, and the short batch ends
  // the loop. Had b stayed due, it would come back at the head of the next batch.
  addArtifacts({ a: {}, b: { content: brokenDocument }, c: { content: stored }, d: {}, e: {} });
  const migrate = () =>
    migrateTableToBlocknote(getSqlite(), { table: 'artifacts', column: 'content', batchSize: 2 });
  expect(migrate()).toEqual({
    considered: 5,
    migrated: 4,
    quarantined: 1,
    failures: [{ id: 'b', error: expect.stringContaining('not a stored document') }],
  });
  const [, broken, document] = getDb().select().from(artifacts).all();
  expect(broken).toMatchObject({ content: brokenDocument, contentFormat: 'markdown_legacy' });
  // The text of c was a document under the markdown tag. It is parsed as such, so it stays empty
  // and does not become a paragraph of JSON.
  expect(parseDocumentJson(document!.content).blocks).toEqual([]);
  // The legacy tag takes b out of the search, so a second run does not even consider it.
  expect(migrate()).toEqual(nothing);
});

it('goes on with the other tables when one cannot be written', () => {
  // The trigger makes the update fail outside the handling of single rows, so the error rolls back
  // the batch and reaches `safeMigrate`, which reports zero counts for that table.
  getSqlite().exec(
    `CREATE TRIGGER full BEFORE UPDATE OF instructions ON skills BEGIN SELECT RAISE(ABORT, 'full'); END`,
  );
  getDb()
    .insert(skills)
    .values({ ...row, id: 's', name: 'S', instructions: 'Do it' })
    .run();
  addArtifacts({ a: {} });
  expect(runBlocknoteContentMigration(getSqlite())).toMatchObject({
    skills: nothing,
    artifacts: { migrated: 1 },
  });
  expect(getDb().select().from(skills).get()).toMatchObject({
    instructions: 'Do it',
    instructionsFormat: 'markdown',
  });
});

it('looks for due texts in indexes, not in the texts', () => {
  const sqlite = getSqlite();
  const prepare = vi.spyOn(sqlite, 'prepare');
  const exec = vi.spyOn(sqlite, 'exec');
  runBlocknoteContentMigration(sqlite);
  // This fragment occurs in the condition for due rows, but not in the updates by id that are
  // prepared alongside.
  const searches = [...prepare.mock.calls, ...exec.mock.calls]
    .map(([sql]) => sql)
    .filter((sql) => sql.includes('IS NULL OR'));
  // Four tables are read once each, since they are empty, and one statement retags the Word
  // documents.
  expect(searches).toHaveLength(5);
  for (const sql of searches) {
    // The four reads take their limit as a parameter; the retagging statement has none, and
    // binding one would throw.
    const parameters = sql.includes('?') ? [1] : [];
    // Expecting exactly one plan step also rules out a separate sort for `ORDER BY id`, which
    // SQLite would list as a step of its own.
    expect(sqlite.prepare(`EXPLAIN QUERY PLAN ${sql}`).all(...parameters)).toEqual([
      expect.objectContaining({
        detail: expect.stringMatching(/USING (COVERING )?INDEX idx_\w+_unconverted/),
      }),
    ]);
  }
});
