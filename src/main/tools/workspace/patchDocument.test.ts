/*
 * Tests the patching of a Word document from the call down to the bytes on disk, and the thinning
 * of its kept versions. Each test imports the same small offer, then compares the file, its
 * database row and the answers. The first test also prints the file with LibreOffice, since only
 * the printed page shows whether the footer was changed and the document still opens.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { artifacts, entityVersions, getDb } from '#main/db/index.ts';
import { exportMarkdownToDocx, importFileAsArtifact } from '#main/files/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { convertWithLibreOffice, printedText, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { patchDocument } from './patchDocument.ts';
import { saveFileVersion } from './saveArtifactVersion.ts';

useDataFolder();
useTestDatabase();

/**
 * The sentence is made for the cases below: "annual fee" runs from bold into plain text, "fee"
 * occurs twice, and "Page" stands in the body as well as in the page numbering of the proposal
 * layout.
 */
async function importOffer() {
  const markdown = 'The **annual** fee is 100. Page 2 names the fee.';
  const sourcePath = join(getAppConfig().userDataDir, 'offer.docx');
  writeFileSync(sourcePath, (await exportMarkdownToDocx(markdown, '', { proposalLayout: true })).buffer);
  const { workspaceId } = toolContext();
  const { id, filePath } = await importFileAsArtifact({
    workspaceId,
    name: 'Offer',
    sourcePath,
    fileFormat: 'docx',
  });
  return {
    id,
    filePath: filePath!,
    // Read anew at each call, so a test sees the file as it is at that moment.
    file: () => readFileSync(filePath!),
    patch: (ops: object[], context = toolContext()) =>
      patchDocument.execute({ artifactId: id, ops }, context),
    // Asks only for the proposal, which changes nothing. It is undefined when the owner would not
    // be asked.
    proposal: (ops: object[], { task } = toolContext()) =>
      patchDocument.asProposal?.({ artifactId: id, ops }, task),
  };
}

const replace = (find: string, replacement: unknown, scope?: string) => ({
  op: 'replace_text',
  find,
  replacement,
  scope,
});

testWithLibreOffice('two patches at once both reach the Word file and its text', async () => {
  const { file, patch } = await importOffer();
  // Neither patch waits for the other. If both started from the same old file, the later one would
  // write away the change of the earlier.
  const answers = await Promise.all([
    patch([replace('annual fee', 'R&D rate'), replace('Page', 'Sheet', 'headers_footers')]),
    patch([replace('100', '120')]),
  ]);
  // One count for each operation, in the order they were given.
  expect(answers).toMatchObject([{ replacements: [1, 1] }, { replacements: [1] }]);
  expect(getDb().select().from(artifacts).get()).toMatchObject({
    content: 'The **R&D rate** is 120. Page 2 names the fee.',
    fileSize: file().length,
  });
  // The ampersand must come out as a plain character although the file holds XML, and "Page 2"
  // must survive in the body while the numbering now says "Sheet 1".
  const [pdf] = await convertWithLibreOffice({ 'offer.docx': file() }, 'pdf');
  expect(await printedText(pdf!)).toMatch(/^The R&D rate is 120\. Page 2 names the fee\.\s+Sheet 1\s*$/);
});

test('a patch that cannot be applied whole leaves the file as it was', async () => {
  const { file, patch, proposal } = await importOffer();
  const before = file();
  const sound = replace('100', '120');
  // The owner is asked about what may work, and about nothing else.
  expect(proposal([sound])).toMatchObject({ ops: [sound] });
  // A number is no replacement text, so the call fails its schema and no question is put to the
  // owner.
  expect(proposal([sound, replace('annual', 12)])).toBeUndefined();
  for (const [op, error] of [
    [replace('fee', 'rate'), 'ambiguous: "fee" matched 2 times'],
    [replace('annual', 'x', 'headers_footers'), 'not found: "annual"'],
    [replace('annual', 12), 'ops.1.replacement'],
    [{ op: 'delete', find: 'annual', replacement: '' }, 'ops.1.op'],
  ] as const) {
    // The sound operation comes first each time, so a file patched step by step would already have
    // changed when the second one fails. Positions in the error paths count from 0, hence ops.1.
    expect(await patch([sound, op])).toEqual({ error: expect.stringContaining(error) });
  }
  const stranger = { ...toolContext(), workspaceId: 'another' };
  expect(await patch([sound], stranger)).toEqual({ error: expect.stringContaining('Artifact not found') });
  expect(file().equals(before)).toBe(true);
});

test('of a large Word file fewer versions are kept, the first and the newest always', async () => {
  const { id, filePath } = await importOffer();
  const folder = `${filePath}.versions`;
  // Gives the version numbers that are left. On the way it checks that each remaining row still
  // has its copy, and that the copy holds the state of that very version.
  const kept = () => {
    const { entityId, version, id: versionId } = entityVersions;
    const rows = getDb().select({ versionId, version }).from(entityVersions).where(eq(entityId, id)).all();
    const copies = rows.map((row) => readFileSync(join(folder, row.versionId), 'utf8'));
    expect(copies).toEqual(rows.map((row) => `state ${row.version}`));
    return rows.map((row) => row.version);
  };
  const save = (count: number, fileSize: number) => {
    for (const _ of Array(count)) {
      // The file is given the number its version is about to get, 1 for the first, which is what
      // kept() later compares.
      writeFileSync(filePath, `state ${(kept().at(-1) ?? 0) + 1}`);
      saveFileVersion(id, { content: '', filePath, fileSize }, 'Before an edit');
    }
  };
  // At 1000 bytes the size sets no limit, so the usual 25 newest and 25 older ones apply and all
  // 12 stay.
  save(12, 1000);
  expect(kept()).toHaveLength(12);
  // Two halves of 5 copies at 50 MB fit into the 500 MiB, so the 5 newest stay, 16 to 20, and 5
  // older ones with version 1 among them.
  save(8, 50_000_000);
  expect(kept()).toHaveLength(10);
  expect(kept()).toEqual(expect.arrayContaining([1, 16, 17, 18, 19, 20]));
  // Copies go with the next version, since a save may still be undone.
  expect(readdirSync(folder).length).toBeLessThanOrEqual(11);
  // Not even one copy of this size fits. The minimum of 3 for each half holds then: 19 to 21, and
  // three older ones.
  save(1, 900_000_000);
  expect(kept()).toEqual(expect.arrayContaining([1, 19, 20, 21]));
  expect(kept()).toHaveLength(6);
});
