/*
 * Checks that a file's name and first bytes together decide how it is read, and that an unreadable
 * one gives either no text or a clear error. The office files are built while the tests run, and
 * each sample in the table holds a deposit of 300, so one pattern fits them all.
 */
import { utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { isTextExtractable } from '#main/lib/index.ts';
import { readFileText } from './readableText.ts';

const letter = async () => (await exportMarkdownToDocx('The deposit is $300.', 'Offer')).buffer;
const workbook = () => {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet([['Deposit'], [300]]));
  return write(book, { type: 'buffer' }) as Buffer;
};
/**
 * Does not begin like an archive, so it is decoded as plain text although its type says Excel.
 */
const table = () => Buffer.from('Item,Price\nDeposit,300');

test.each([
  ['a letter that is sent as bytes', 'Offer.DOCX', 'application/octet-stream', letter],
  ['a letter without a name', 'attachment', 'application/octet-stream', letter],
  ['a letter named by a number', 'Offer No. 12.2026', 'application/octet-stream', letter],
  ['a workbook', 'prices.xlsx', 'application/vnd.ms-excel', workbook],
  ['a table that is called Excel', 'prices.csv', 'application/vnd.ms-excel', table],
])('reads %s by its name and its first bytes', async (_, filename, mimeType, bytes) => {
  expect(isTextExtractable({ filename, mimeType })).toBe(true);
  const text = await readFileText({ filename, mimeType }, await bytes());
  expect(text).toMatch(/deposit.*300/is);
});

test('reads nothing into a picture, and tells a file that is not what its name says', async () => {
  expect(isTextExtractable({ filename: 'scan.jpg', mimeType: 'application/octet-stream' })).toBe(false);
  // The zero byte marks this as no text, and it has no UTF-16 mark. Without a telling name that
  // gives an empty text; named .pdf, the same bytes are an error.
  const noise = Buffer.from([0xff, 0xd8, 0, 1, 2, 3]);
  expect(await readFileText({ filename: 'x', mimeType: 'application/octet-stream' }, noise)).toBe('');
  await expect(readFileText({ filename: 'x.pdf', mimeType: 'text/plain' }, noise)).rejects.toThrow('damaged');
  // Its head does say PDF, so this one gets as far as the worker, and the error is the worker's
  // refusal.
  const torn = Buffer.from('%PDF-1.4\n%%EOF');
  const bill = { filename: 'bill.pdf', mimeType: 'application/pdf' };
  await expect(readFileText(bill, torn)).rejects.toThrow(/^This file is damaged/);
});
