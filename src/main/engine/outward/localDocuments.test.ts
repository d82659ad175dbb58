/*
 * Calls the Local Files connection through dispatchMcpToolCall, the way an agent's call travels,
 * against real files in a temporary folder. Each expectation stands for one way out of callTool:
 * text extracted from a document, a long table turned into a dataset, a refusal, or the server's
 * own answer. The calls share one folder, one connection and one list of questions put to the
 * owner, and the write is tried last.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { mcpBridge, storeConnectionCredential } from '#main/connections/index.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { keychain } from '#main/contracts/desktop.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { datasetService } from '#main/datasets/index.ts';
import { WIDE_PNG, wordFile } from '#main/files/office/office.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { dispatchMcpToolCall } from './dispatchMcpToolCall.ts';

useTestDatabase();

test('Word and Excel files in the owner’s folder are read as what they say, and never overwritten with text', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-folder-'));
  // Vitest runs these hooks in reverse order: the bridge is disconnected and the folder removed
  // while the test keychain is still in place.
  onTestFinished(provide(keychain, testKeychain()));
  onTestFinished(async () => {
    await mcpBridge.disconnectAll();
    rmSync(folder, { recursive: true, force: true });
  });
  const prices = wordFile(
    '<w:p><w:r><w:t>Plaque: $64</w:t></w:r></w:p><w:p><w:r><w:t>Banner: $9</w:t></w:r></w:p>',
  );
  writeFileSync(join(folder, 'Price list.DOCX'), prices);
  writeFileSync(join(folder, 'old.xls'), Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0, 0]));
  writeFileSync(join(folder, 'damaged.xlsx'), 'no workbook');
  // About 26 characters a line make some 77,000 in all, far above the 12,000 from which
  // tellLongTable imports a table.
  const sales = Array.from({ length: 3000 }, (_, day) => `2026-01-01;Banner ${day};10`);
  writeFileSync(join(folder, 'sales.csv'), ['Date;Item;Amount', ...sales].join('\n'));
  writeFileSync(join(folder, 'logo.png'), Buffer.from(WIDE_PNG, 'base64'));
  // UTF-16 text has a NUL beside each of these letters, which would pass for a binary file but for
  // the exception in isText.
  writeFileSync(join(folder, 'from excel.txt'), Buffer.from('\uFEFFPlaque\t64', 'utf16le'));
  const config = { transport: 'builtin' as const, integrationId: 'filesystem' };
  addConnection('files', config, { status: 'connected' });
  storeConnectionCredential('files', 'path', folder);
  await mcpBridge.connect('files', config);

  const asked: unknown[] = [];
  const inputGate: Partial<InputGates> = { openDurableChatGate: (gate) => void asked.push(gate) };
  // Gives a string either way, so one kind of matcher serves for results and refusals.
  const call = async (tool: string, input: Record<string, unknown>) => {
    const answer = await dispatchMcpToolCall('files', tool, input, {
      workspaceId: 'default',
      emit: () => {},
      trace: [],
      inputGate: inputGate as InputGates,
    });
    return answer.ok ? JSON.stringify(answer.result) : answer.error;
  };
  const read = (path: string, more = {}) => call('read_text_file', { path, ...more });
  expect(await read('Price list.DOCX')).toMatch(/Plaque: \$64.*Banner: \$9/);
  // Each paragraph is a line of the extracted text, so head 1 ends before the second one.
  expect(await read(join(folder, 'Price list.DOCX'), { head: 1 })).not.toContain('Banner');
  expect(await read('old.xls')).toContain('save it as .xlsx');
  expect(await read('damaged.xlsx')).toContain('damaged');
  expect(await read('logo.png')).toContain('Unsupported file type');
  // Only a single letter is looked for, because NULs stand between the letters of the word.
  expect(await read('from excel.txt')).toContain('P');
  // Whoever read its beginning alone would add that up.
  const told = await read('sales.csv');
  expect(told.length).toBeLessThan(4000);
  // The header is not counted as a row. Without a match the id is empty and the query below cannot
  // find the sum.
  const [, datasetId = ''] = /- ([\da-f-]{36}): sales \(3,000 rows\)/.exec(told) ?? [];
  const sum = { datasetId, sql: 'SELECT SUM(Amount) AS total FROM data' };
  // 3,000 rows of 10 each: the dataset holds the whole table, not just the lines shown.
  expect(JSON.stringify(await datasetService.query({ workspaceId: 'default' }, sum))).toContain('30000');
  // A call with head or tail is no whole read, so no dataset is made and the last lines come back,
  // 2998 and 2999.
  expect(await read('sales.csv', { tail: 2 })).toContain('Banner 2998');
  // For a document the server is asked first with head 1, and its error is returned before any
  // text is extracted.
  expect(await read('missing.pdf')).toContain('ENOENT');
  expect(await read('../elsewhere.pdf')).toContain('Access denied');

  expect(await call('write_file', { path: 'Price list.DOCX', content: 'Plaque: $70' })).toContain(
    'was not written',
  );
  // The write was refused without bothering the owner.
  expect(asked).toEqual([]);
  expect(readFileSync(join(folder, 'Price list.DOCX'))).toEqual(prices);
});
