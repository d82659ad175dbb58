import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { isBlockNoteDocumentJson, parseDocumentJson } from '#shared/documents/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { markdownToDocument, withHeadlessDom } from './markdownToDocument.ts';

const log = createLogger('documents');

/** A text column whose rows may still hold markdown, with the columns that belong to it. */
export interface MigratedText {
  table: string;
  column: 'content' | 'instructions';
  /** An SQL condition on the rows that hold such a text. */
  where?: string;
  batchSize?: number;
}

export interface TableMigration {
  considered: number;
  migrated: number;
  /** Rows that cannot be converted. They keep their markdown and are not tried again. */
  quarantined: number;
  failures: { id: string; error: string }[];
}

const DOCUMENTS = `type IN ('document', 'report', 'note', 'draft', 'email_draft')
  AND (file_format IS NULL OR file_format = 'docx' AND docx_mode = 'markdown')`;

const texts = {
  memoryItems: {
    table: 'memory_items',
    column: 'content',
    // What the program writes for itself is no prose.
    where: `content_format IS NOT 'machine' AND source NOT IN ('repair_learning', 'source_learning')`,
  },
  knowledgeDocs: {
    table: 'knowledge_docs',
    column: 'content',
    // Its updates recognise the text that they replace by comparing it, so it stays as it was shipped.
    where: `id <> '${PRODUCT_MAP_DOC_ID}'`,
  },
  skills: { table: 'skills', column: 'instructions' },
  artifacts: { table: 'artifacts', column: 'content', where: DOCUMENTS },
} as const satisfies Record<string, MigratedText>;

/** The condition of the tables' `..._unconverted` indexes, word for word: without them this reads every text. */
const isDue = (column: string) =>
  `(${column}_format IS NULL OR ${column}_format NOT IN ('blocknote', 'markdown_legacy'))`;

/**
 * Turns the texts that are still markdown into block documents. What is done is told by the format
 * columns, so a converted database costs nothing. Never throws.
 */
export function runBlocknoteContentMigration(sqlite: Database): Record<keyof typeof texts, TableMigration> {
  const result = {
    memoryItems: safeMigrate(sqlite, texts.memoryItems),
    knowledgeDocs: safeMigrate(sqlite, texts.knowledgeDocs),
    skills: safeMigrate(sqlite, texts.skills),
    artifacts: safeMigrate(sqlite, texts.artifacts),
  };
  try {
    // The Word documents of the editor hold block documents already; only their tag is old.
    sqlite.exec(
      `UPDATE artifacts SET content_format = 'blocknote'
       WHERE ${isDue('content')} AND file_format = 'docx' AND docx_mode = 'tiptap'
         AND (content_format IS NULL OR content_format = 'markdown')`,
    );
  } catch (err) {
    log.warn({ err }, 'The Word documents of the editor keep their old format tag (non-fatal)');
  }
  return result;
}

export function safeMigrate(sqlite: Database, text: MigratedText): TableMigration {
  try {
    return migrateTableToBlocknote(sqlite, text);
  } catch (err) {
    log.error({ err, table: text.table }, 'Content migration failed; the rows stay in their legacy format');
    return { considered: 0, migrated: 0, quarantined: 0, failures: [] };
  }
}

function toDocument(content: string) {
  // Some rows hold a document under the tag of markdown.
  return isBlockNoteDocumentJson(content) ? parseDocumentJson(content) : markdownToDocument(content);
}

export function migrateTableToBlocknote(
  sqlite: Database,
  { table, column, where = 'TRUE', batchSize = 100 }: MigratedText,
): TableMigration {
  const readBatch = sqlite.prepare<[number], { id: string; content: string | null }>(
    `SELECT id, ${column} AS content FROM ${table} WHERE ${isDue(column)} AND ${where} ORDER BY id LIMIT ?`,
  );
  const setDocument = sqlite.prepare(
    `UPDATE ${table} SET ${column} = ?, ${column}_format = 'blocknote', ${column}_original = ?,
       ${column}_migration_warnings = ?, ${column}_migration_error = NULL WHERE id = ?`,
  );
  const setLegacy = sqlite.prepare(
    `UPDATE ${table} SET ${column}_format = 'markdown_legacy', ${column}_original = ?,
       ${column}_migration_error = ? WHERE id = ?`,
  );
  const failures: TableMigration['failures'] = [];
  let considered = 0;

  const migrateBatch = sqlite.transaction((rows: { id: string; content: string | null }[]) => {
    for (const { id, content } of rows) {
      const original = content ?? '';
      let document;
      try {
        document = toDocument(original);
      } catch (error) {
        const message = error instanceof Error ? error.message : String(error);
        setLegacy.run(original, message, id);
        failures.push({ id, error: message });
        continue;
      }
      setDocument.run(JSON.stringify(document), original, JSON.stringify(document.warnings), id);
    }
  });

  for (;;) {
    const rows = readBatch.all(batchSize);
    if (rows.length > 0) {
      withHeadlessDom(() => {
        // An editor that does not load is no fault of the rows: it must not cost them their conversion.
        markdownToDocument('');
        migrateBatch.immediate(rows);
      });
    }
    considered += rows.length;
    if (rows.length < batchSize) break;
  }

  const quarantined = failures.length;
  const counts = { considered, migrated: considered - quarantined, quarantined };
  if (considered > 0) log.info({ table, ...counts }, 'Content migration pass complete');
  if (quarantined > 0) {
    log.warn(
      { table, quarantined, sample: failures.slice(0, 3) },
      'Some texts could not be converted and stay markdown',
    );
  }
  return { ...counts, failures };
}
