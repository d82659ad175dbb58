/*
 * Makes a large Word, Excel and PDF file in a temporary folder, reads the text out of each and
 * measures the blocking of the main thread meanwhile. The makers share a source of random text,
 * which hardly compresses, so the files stay large on disk. Each file is written before its
 * measurement starts, so making it does not count.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { extractText } from '#main/files/index.ts';
import { wordFile } from '#main/files/office/office.fixture.ts';
import { measureBlocks } from './measuring.ts';

const MB = 1024 * 1024;
/**
 * 48 random bytes give 96 hex digits, cut into 16 groups of six with a space after each: 112
 * characters.
 */
const sentence = () => randomBytes(48).toString('hex').replace(/.{6}/g, '$& ');
const many = <T>(length: number, make: (index: number) => T) => Array.from({ length }, (_, i) => make(i));

/** Some 500 pages of text; pictures make the rest of the size, as in real files. */
const docx = () =>
  wordFile(many(20_000, () => `<w:p><w:r><w:t>${sentence()}</w:t></w:r></w:p>`).join(''), {
    'word/media/photo.jpg': randomBytes(19 * MB),
  });

function xlsx(): Buffer {
  const rows = many(80_000, (row) => [
    sentence(),
    ...many(8, () => Math.random()),
    { t: 'n', f: `B${row + 1}*2` },
  ]);
  const workbook = utils.book_new(utils.aoa_to_sheet(rows, { dense: true }), 'Orders');
  return write(workbook, { type: 'buffer', bookType: 'xlsx', compression: true }) as Buffer;
}

function pdf(): Buffer {
  const pages = many(
    3000,
    () => `BT /F 9 Tf 12 TL 20 780 Td ${many(60, () => `(${sentence()})'`).join('')} ET`,
  );
  // An object's number is its place in this list plus one. The first three are fixed, so page i is
  // object 4 + 2i and its text 5 + 2i: page 2 is object 8 with its text in 9. Another object in
  // front would shift all these references.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${4 + 2 * i} 0 R`).join(' ')}]/MediaBox[0 0 595 842]/Resources<</Font<</F 3 0 R>>>>>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...pages.flatMap((text, i) => [
      `<</Type/Page/Parent 2 0 R/Contents ${5 + 2 * i} 0 R>>`,
      `<</Length ${text.length}>>\nstream\n${text}\nendstream`,
    ]),
  ];
  const body = objects.map((object, i) => `${i + 1} 0 obj\n${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Root 1 0 R>>`);
}

/** How long the reading of a large file holds up the main thread. */
export async function run() {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    const figures = [];
    for (const [format, make] of Object.entries({ docx, xlsx, pdf })) {
      const path = join(folder, `large.${format}`);
      writeFileSync(path, make());
      const read = async () => {
        const { content } = await extractText(path, format);
        // Without this check a reader that gave up early would pass as a fast one.
        if (content.length < 900_000) throw new Error(`The ${format} file gave ${content.length} characters`);
      };
      figures.push(
        ...(await measureBlocks(`${format} of ${Math.round(statSync(path).size / MB)} MB`, read, 200)),
      );
    }
    return figures;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
