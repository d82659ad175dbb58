import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { exportConfig, listConnections } from '#main/connections/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, sourcedClaims } from '#main/db/index.ts';
import {
  createArtifact,
  deleteArtifact,
  documentTools,
  duplicateArtifact,
  previewEdit,
  requireArtifact,
} from '#main/documents/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { artifactText } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { NewArtifactSchema, parseDocumentJson } from '#shared/documents/index.ts';
import type { ComputedValuePayload, SourcedClaimSpec } from '#shared/schemas/sourcedClaim.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { chat, giveFile, importRows } from '../datasets.fixture.ts';
import { datasetService } from '../datasetService.ts';
import { importPickedFiles } from '../importPickedFiles.ts';
import {
  addPostgresConnection,
  listDatabaseConnections,
  pickSqliteConnection,
  removeDatabaseConnection,
} from '../outside/databaseConnections.ts';
import { BLOCK_TABLE_SNAPSHOT_ROW_CAP } from './computeValue.ts';
import { createSourcedClaimTool } from './createSourcedClaimTool.ts';
import { sourcedClaimService as claims } from './sourcedClaimService.ts';

useDataFolder();
useTestDatabase();

const TOTAL = 'SELECT SUM(amount) AS total FROM data';
const CELL = { containerType: 'spreadsheet', renderKind: 'spreadsheet_cell' } as const;

const spec = (
  payload?: Partial<ComputedValuePayload>,
  more: Partial<SourcedClaimSpec> = {},
): SourcedClaimSpec => ({
  containerType: 'artifact',
  containerId: 'doc',
  anchor: {},
  claimType: 'computed_value',
  renderKind: 'inline',
  textSnapshot: '',
  sourceRefs: [],
  evidence: [],
  computedValuePayload: payload && { sourceType: 'duckdb', sourceId: 'none', querySql: TOTAL, ...payload },
  ...more,
});

function pick(path: string) {
  provide(desktop, { pickFiles: async () => [path] } as never);
  return pickSqliteConnection('w');
}

async function connectBooks() {
  const path = giveFile('books.db', '');
  const run = (sql: string) => new Database(path).exec(sql).close();
  run('DROP TABLE IF EXISTS data; CREATE TABLE data (amount); INSERT INTO data VALUES (5), (7)');
  return { run, source: { sourceType: 'sqlite', sourceId: (await pick(path))!.id } };
}

test('every fault of a specification is named', async () => {
  const { datasetId: sourceId } = await importRows([{ amount: 1 }]);
  const { source } = await connectBooks();
  const cases: [SourcedClaimSpec, string[]][] = [
    [spec({ sourceId, querySql: 'SELECT SUM(AMOUNT) FROM data' }, { renderKind: 'constructor' }), []],
    [spec(undefined, { renderKind: 'spreadsheet_cell' }), ['render_container_mismatch', 'missing_payload']],
    [spec({}), ['source_not_found']],
    [spec({ sourceId, querySql: 'SELECT price FROM data' }), ['unknown_columns']],
    [spec({ sourceId, querySql: 'DELETE FROM data' }), ['sql_not_read_only']],
    [spec({ sourceId, querySql: '' }), ['missing_query']],
    [spec({ ...source, sourceType: 'postgres' }), ['source_type_mismatch']],
    [spec({ ...source, querySql: 'DROP TABLE data' }), ['sql_not_read_only']],
    [spec({ sourceType: 'postgres', querySql: undefined }), ['missing_query', 'source_not_found']],
    [spec({ sourceType: 'ledger' }), ['unsupported_source']],
  ];
  expect(cases.map(([one]) => claims.validateSpec(one).errors.map(({ code }) => code))).toEqual(
    cases.map(([, codes]) => codes),
  );
});

test('a claim goes stale with its dataset, and keeps its last value when the dataset is gone', async () => {
  const { datasetId: sourceId } = await importRows([{ amount: 10 }, { amount: 20 }]);
  const comparison = { comparison: { window: 'May' }, comparisonSql: 'SELECT MIN(amount) FROM data' };
  const { id } = await claims.commit(spec({ sourceId, ...comparison }), chat);
  await claims.commit(
    spec({ sourceId, querySql: '', queryStructured: { orderBy: 'amount' } }, { renderKind: 'block_table' }),
    chat,
  );
  await claims.commit(spec(undefined, { claimType: 'forecast', renderKind: 'text_span' }), chat);
  const statuses = () => claims.listForContainer('artifact', 'doc').map(({ status }) => status);
  expect(claims.get(id)?.computedValuePayload).toMatchObject({ lastValue: 30, priorValue: 10 });

  await importRows(
    Array.from({ length: 60 }, () => ({ amount: 2 })),
    { mode: 'replace' },
  );
  expect(statuses()).toEqual(['stale', 'stale', 'inferred']);
  const [value, table] = await claims.refreshContainer('artifact', 'doc');
  expect(statuses()).toEqual(['verified', 'verified', 'inferred']);
  expect(value?.computedValuePayload).toMatchObject({ lastValue: 120, priorValue: 2 });
  expect(table?.computedValuePayload).toMatchObject({ lastRowCount: 60, truncated: true });
  expect(table?.computedValuePayload?.lastValue).toHaveLength(BLOCK_TABLE_SNAPSHOT_ROW_CAP);

  datasetService.dropDataset(sourceId);
  expect(await claims.refresh(id)).toMatchObject({
    status: 'error',
    lastError: `Dataset not found: ${sourceId}`,
    lastVerifiedAt: value?.lastVerifiedAt,
    computedValuePayload: { lastValue: 120 },
  });
});

test('a cell follows its database, and a failing query is stored as a failure until it works', async () => {
  const { run, source } = await connectBooks();
  const failing = { comparison: {}, comparisonSql: 'SELECT nope FROM data' };
  expect(await claims.preview(spec({ ...source, ...failing }), chat)).toMatchObject({
    value: 12,
    priorValue: undefined,
  });

  run('ALTER TABLE data RENAME TO away');
  const { id, ...failed } = await claims.commit(spec(source, CELL), chat);
  expect(failed).toMatchObject({ status: 'error', lastError: expect.stringContaining('no such table') });
  run('ALTER TABLE away RENAME TO data; INSERT INTO data VALUES (8)');
  expect(await claims.refresh(id)).toMatchObject({
    status: 'verified',
    lastError: null,
    computedValuePayload: { lastValue: 20 },
  });

  const refreshing = claims.refresh(id);
  const changed = spec({ ...source, querySql: 'SELECT 1' });
  expect(claims.update(id, changed)).toMatchObject(CELL);
  expect((await refreshing).computedValuePayload).toEqual(changed.computedValuePayload);
});

test('a connection serves its own workspace only, and is stored only when it can be read', async () => {
  const { source } = await connectBooks();
  const error = `Connection not found: ${source.sourceId}`;
  expect(await claims.preview(spec(source))).toEqual({ ok: false, error });
  await expect(claims.commit(spec(source), { workspaceId: 'other' })).rejects.toThrow(
    `Cannot commit invalid sourced claim: ${error}`,
  );
  const { id } = await claims.commit(spec(source), chat);
  getDb().update(connections).set({ workspaceId: 'other' }).run();
  expect(await claims.refresh(id)).toMatchObject({ status: 'error', lastError: error });

  await expect(pick(giveFile('notes.db', 'no database at all'))).rejects.toThrow('Pick another one');
  await expect(addPostgresConnection('w', 'Shop', 'postgres://me:secret@127.0.0.1:1/shop')).rejects.toThrow(
    /^(?!.*secret).*Check the connection string/,
  );
  expect([listDatabaseConnections('w'), listConnections()]).toEqual([[], []]);
  expect(JSON.stringify(exportConfig({ format: 'tavrin' }))).not.toContain('books');
  removeDatabaseConnection(source.sourceId);
  expect(listDatabaseConnections('other')).toEqual([]);
});

test('an agent places a claim in a document, and a copy keeps its own when the first is deleted', async () => {
  await connectBooks();
  const { id: artifactId } = createArtifact(
    NewArtifactSchema.parse({
      workspaceId: 'w',
      name: 'Quote',
      type: 'document',
      content: 'We **took** in all.',
    }),
  );
  const context = { ...toolContext(), workspaceId: 'w' };
  const create = (input: object, workspaceId = 'w') =>
    createSourcedClaimTool.execute(
      { artifactId, kind: 'value', source: 'books', sql: TOTAL, ...input },
      { ...context, workspaceId },
    );
  expect(await create({}, 'other')).toEqual({ error: `Artifact not found: ${artifactId}` });
  expect(await create({ source: 'ledger' })).toEqual({ error: expect.stringContaining('(books, sqlite)') });
  expect(await create({ sql: 'SELECT nope FROM data' })).toEqual({ error: expect.stringContaining('nope') });

  const { place } = (await create({})) as { place: { text: string } };
  const operations = [{ op: 'replace', find: 'in all', content: `${place.text} in all` }];
  const edit = documentTools.find(({ name }) => name === 'edit')!;
  const patch = { artifactId, operations };
  expect(previewEdit({ target: 'document', patch }).changes).toMatchObject([{ after: 'We took 12 in all.' }]);
  await edit.execute({ target: 'document', patch }, context);
  expect(artifactText(requireArtifact(artifactId))).toBe('We took 12 in all.');
  const copy = await duplicateArtifact(artifactId);
  deleteArtifact(artifactId);

  const left = getDb().select().from(sourcedClaims).all();
  expect(left).toMatchObject([{ containerId: copy.id, computedValuePayload: { lastValue: 12 } }]);
  expect(parseDocumentJson(requireArtifact(copy.id).content).blocks[0]?.content).toMatchObject([
    { text: 'We ' },
    { text: 'took', styles: { bold: true } },
    { text: ' ' },
    { type: 'sourcedClaimInline', props: { id: left[0]?.id } },
    { text: ' in all.' },
  ]);
});

test('figures follow a list that the owner imports again, and keep their data from expiring', async () => {
  const importList = async (content: string) => {
    const picked = giveFile('Orders 2026.csv', content);
    provide(desktop, { pickFiles: async () => [picked] } as never);
    return importPickedFiles('w');
  };
  await importList('amount,day\n1,a\n5,b\n9,c\n');
  const [{ id: sourceId } = { id: '' }] = datasetService.listAllInWorkspace('w');
  const { id } = await claims.commit(spec({ sourceId }), chat);
  expect(claims.get(id)).toMatchObject({ status: 'verified', computedValuePayload: { lastValue: 15 } });

  // Neither the count nor the least and the greatest amount tell that one has changed.
  await importList('amount,day\n1,a\n6,b\n9,c\n');
  expect(claims.get(id)).toMatchObject({ status: 'stale' });
  expect(await claims.refresh(id)).toMatchObject({
    status: 'verified',
    computedValuePayload: { lastValue: 16 },
  });
  expect(await importList('price\n1\n')).toMatchObject({
    imported: [],
    failures: [{ reason: expect.stringContaining('lacks its columns amount, day') }],
  });
  expect(datasetService.listAllInWorkspace('w')).toHaveLength(1);

  const { datasetId: cited } = await importRows([{ amount: 3 }]);
  const { datasetId: passing } = await importRows([{ amount: 4 }]);
  await claims.commit(spec({ sourceId: cited }), chat);
  expect([...datasetService.listExpiries('w').keys()]).toEqual([passing]);
  expect(datasetService.gc(0)).toBe(1);
  expect(datasetService.getMetadata(cited)).not.toBeNull();
});
