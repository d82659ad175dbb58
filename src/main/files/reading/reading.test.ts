/*
 * Checks the reading of HTML, Word, PDF and Excel files, with inputs from two sources. Some are
 * written by LibreOffice, in tests that use its own helper; the others are put together by hand
 * here, so that they can hold exactly the odd structure that a test is about. Most go to
 * extractText through a file on disk, while a few call one format's extractor directly. The last
 * cases feed in broken, locked, oversized or unsafe files and expect the matching refusal.
 */
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { getCellDisplayValue, parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { convertWithLibreOffice, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { extractText } from '../extractText.ts';
import { MAX_UNPACKED_BYTES } from '../limits.ts';
import { WIDE_PNG, wordFile, zipOf } from '../office/office.fixture.ts';
import { REFUSALS } from '../refusals.ts';
import { extractDocx } from './extractDocx.ts';
import { extractHtml } from './extractHtml.ts';
import { extractXlsx } from './extractXlsx.ts';

useDataFolder();

let files = 0;
/**
 * Takes the whole route from a file on disk. The counter is never reset, so each call writes to a
 * path of its own and no test reads another's file.
 */
function extract(bytes: Uint8Array, format: string) {
  const path = join(getAppConfig().userDataDir, `${files++}.${format}`);
  writeFileSync(path, bytes);
  return extractText(path, format);
}

// The first case shows the order of the steps: tags go before entities are decoded, so an escaped
// b tag stays as text, and decoding happens once, so an escaped ampersand followed by lt; does not
// become a bracket. In the last case a bracket before a space opens no tag, and styled-box is not
// mistaken for a style element.
test.each([
  [
    '<p>a&nbsp;&amp;lt; &lt;b&gt;\n &quot;c&quot; &copy; Ann&#39;s&#160;shop</p>',
    'a &lt; <b> "c" © Ann\'s shop',
  ],
  ['a<SCRIPT>if (x<y) "</p>"</Script >b<style media="x">p{}</style>c<script>never closed', 'a b c'],
  ['1 < 2 and 3 > 2<!-- <b>old</b> --><styled-box>kept</styled-box>', '1 < 2 and 3 > 2 kept'],
])('reads the text of %s', (html, content) => {
  expect(extractHtml(Buffer.from(html))).toEqual({ content });
});

/**
 * One document with everything that has to survive the conversion: a heading with umlauts, bold
 * text, a list, a bar inside a cell, and cells merged both down and across. The picture must leave
 * no trace.
 */
const OFFER = `<meta charset="utf-8"><h1>Größe</h1><p>A <b>firm</b> offer <img src="data:image/png;base64,${WIDE_PNG}"></p>
  <ul><li>Oak</li><li>Ash</li></ul>
  <table><tr><td>Item</td><td>Net</td><td>Tax</td></tr>
  <tr><td rowspan="2">A|B</td><td colspan="2"><p>one</p><p>two</p></td></tr><tr><td>10</td><td>2</td></tr></table>`;

testWithLibreOffice('reads the Word file and the PDF that LibreOffice writes', async () => {
  const [docx] = await convertWithLibreOffice({ 'offer.html': OFFER }, 'docx:MS Word 2007 XML');
  const { content } = await extract(docx!, 'docx');
  // List markers and blank lines are evened out first, so only the content counts. In the last two
  // rows, the empty place at the end comes from the colspan of 2, the one at the start from the
  // rowspan of 2.
  expect(content.replace(/^- +/gm, '- ').split(/\s*\n\s*/)).toEqual([
    '# Größe',
    'A **firm** offer',
    '- Oak',
    '- Ash',
    '| Item | Net | Tax |',
    '| --- | --- | --- |',
    '| A\\|B | one two |  |',
    '|  | 10 | 2 |',
  ]);

  const [pdf] = await convertWithLibreOffice({ 'offer.docx': docx! }, 'pdf');
  expect((await extract(pdf!, 'pdf')).content).toMatch(/^Größe\nA firm offer\n/);
  // A PDF ends with its cross-reference table and trailer, so the first half has neither.
  await expect(extract(pdf!.subarray(0, pdf!.length / 2), 'pdf')).rejects.toThrow(REFUSALS.damaged);
});

/**
 * Objects are numbered from 1 in the order of the list, so "2 0 R" means its second entry, and the
 * catalog has to come first because Root points to object 1. There is no cross-reference table:
 * pdf.js finds the objects by searching the file.
 */
function pdfOf(objects: string[]): Buffer {
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.7\n${body}trailer << /Root 1 0 R /Size ${objects.length + 1} >>\n%%EOF`);
}

test('the answers in a form that was filled in are read with its text', async () => {
  const field = (name: string, more: string) =>
    `<< /Type /Annot /Subtype /Widget /T (${name}) /Rect [0 0 9 9] ${more} >>`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R 6 0 R] >> >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Annots [4 0 R 5 0 R 6 0 R] >>',
    field('Bidder', '/FT /Tx /V (Ann Hale Signs)'),
    field('Insured', '/FT /Btn /V /Yes /AS /Yes'),
    field('Bonded', '/FT /Btn /V /Off /AS /Off'),
  ];
  // The page itself has no text, and as no other page has any, no note about an empty page is
  // added: the answers stand alone. Bonded is missing because its state is Off.
  expect((await extract(pdfOf(objects), 'pdf')).content).toBe('Bidder: Ann Hale Signs\nInsured: yes');
});

test('a scanned page between typed ones is named', async () => {
  const typed = 'BT /F 9 Tf 9 9 Td (Prices) Tj ET';
  // Without an argument this is a page with no content stream, which is how the second page comes
  // to have no text.
  const page = (more = '') => `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] ${more} >>`;
  const pdf = pdfOf([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>',
    page('/Contents 5 0 R /Resources << /Font << /F 6 0 R >> >>'),
    page(),
    `<< /Length ${typed.length} >>\nstream\n${typed}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]);
  expect((await extract(pdf, 'pdf')).content).toMatch(/^Prices\n\n\(Page 2 has no text/);
});

test('text in the fields of a mail merge and text that runs the other way are read', async () => {
  // The attribute keeps the spaces at the ends of "Dear " and ", ", which the expected sentence
  // needs.
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const field = `<w:fldSimple w:instr=" MERGEFIELD Name ">${run('Ann Hale')}</w:fldSimple>`;
  const bytes = wordFile(
    `<w:p>${run('Dear ')}${field}${run(', ')}<w:dir w:val="rtl">${run('שלום')}</w:dir></w:p>`,
  );
  // The name and the Hebrew word sit in runs inside other elements. Reading the paragraph's direct
  // runs alone would leave just "Dear ,".
  expect((await extractDocx(bytes)).content).toBe('Dear Ann Hale, שלום');
});

test('a long Word text comes whole, though it is converted in pieces', async () => {
  // As HTML the 3000 short paragraphs come to some 47,000 characters, so they are cut more than
  // once at the limit of 20,000. The table after them is a single element and has to stay in one
  // piece.
  const lines = Array.from({ length: 3000 }, (_, i) => `Line ${i}`);
  const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const table = `<w:tbl>${lines.map((line) => `<w:tr><w:tc>${paragraph(line)}</w:tc></w:tr>`).join('')}</w:tbl>`;
  const { content } = await extractDocx(wordFile(lines.map(paragraph).join('') + table));
  // The table's first line serves as its header, so the separator goes in at position 1.
  const rows = lines.toSpliced(1, 0, '---').map((line) => `| ${line} |`);
  expect(content).toBe([...lines, rows.join('\n')].join('\n\n'));
});

testWithLibreOffice('reads the workbook that LibreOffice writes, and computes what it computed', async () => {
  const csv = [
    'Item,,Due,2026',
    'Oak,4,2024-03-01,=B2*$B$3',
    'Ash,2.5,=C2+30,=SUM(B2:B3)+D2',
    ',,,',
    '=UPPER(A1),TRUE,=1/0,"=VLOOKUP(""Ash"";A:B;2;0)"',
  ].join('\n');
  const [xlsx] = await convertWithLibreOffice({ 'Orders.csv': csv }, 'xlsx');
  const { content, indexText } = await extract(xlsx!, 'xlsx');
  const { name, columns, rows } = parseSpreadsheetContent(content).sheets[0]!;
  // The second heading is empty and falls back to its column letter; the number 2026 becomes a
  // text.
  expect([name, ...columns.map(({ headerName }) => headerName)]).toEqual([
    'Orders',
    'Item',
    'B',
    'Due',
    '2026',
  ]);
  // The first row turned into headings, so every row moved up by one: B2*$B$3 is now B1*$B$2,
  // still 4 * 2.5 = 10.
  expect(rows[0]!.D).toEqual({ formula: '=B1*$B$2', value: 10 });
  // The 16.5 is 4 + 2.5 from column B plus the 10 above it, and 30 days after the first of March
  // is the 31st. The blank line stays as an empty row.
  expect(rows.map((row) => Object.values(row).map(getCellDisplayValue))).toEqual([
    ['Oak', 4, '2024-03-01T00:00:00.000Z', 10],
    ['Ash', 2.5, '2024-03-31T00:00:00.000Z', 16.5],
    [],
    ['ITEM', expect.toBeOneOf([true, 'TRUE']), '#DIV/0!', 2.5],
  ]);
  expect(indexText).toMatch(/^Sheet: Orders\nItem\tB\tDue\t2026\nOak\t4\t/);
});

/**
 * Builds a small workbook from the row XML of its sheets, which are named S1, S2 and so on. Cells
 * choose a style by its place: s="1" is a date, s="2" an elapsed time. Each sheet declares the
 * largest possible range, so a reader that believed it would refuse every one of these files.
 * Entries in parts are added last and replace those of the same name.
 */
function workbook(sheets: string[], settings = '', parts: Record<string, string> = {}): Buffer {
  const each = (xml: (n: number) => string) => sheets.map((_, i) => xml(i + 1)).join('');
  const schemas = 'http://schemas.openxmlformats.org';
  return zipOf({
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types"><Override PartName="/xl/workbook.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml"/></Types>`,
    'xl/workbook.xml': `<workbook xmlns="${schemas}/spreadsheetml/2006/main">${settings}<sheets>${each((n) => `<sheet name="S${n}" sheetId="${n}" r:id="r${n}"/>`)}</sheets></workbook>`,
    'xl/styles.xml':
      '<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="46"/></cellXfs></styleSheet>',
    ...Object.fromEntries(
      sheets.map((rows, i) => [
        `xl/worksheets/sheet${i + 1}.xml`,
        `<worksheet><dimension ref="A1:XFD1048576"/><sheetData>${rows}</sheetData></worksheet>`,
      ]),
    ),
    ...parts,
  });
}

test('reads names, shared formulas, formulas without a result, and the dates of an old Mac', () => {
  const file = workbook(
    [
      `<row r="2"><c r="A2"><v>2</v></c><c r="B2"><f t="shared" ref="B2:B3" si="0">A2*Rate</f></c><c r="C2" s="1"><v>1</v></c></row>
       <row r="3"><c r="A3"><v>3</v></c><c r="B3"><f t="shared" si="0"/></c><c r="C3" s="2"><v>1.5</v></c><c r="D3" t="e"><v>#N/A</v></c></row>
       <row r="900"><c r="Z900" s="1"/></row>`,
      '<row r="2"><c r="A2"><v>10</v></c></row>',
      '',
    ],
    '<workbookPr date1904="1"/><definedNames><definedName name="Rate">S2!$A$2</definedName></definedNames>',
  );
  const [first, , empty] = parseSpreadsheetContent(extractXlsx(file).content).sheets;
  // Rate is the 10 in S2, so the shared formula gives 2 * 10 and, one row down, 3 * 10. Day 1
  // counted from 1904 is the second of January, while 1.5 is an elapsed time and stays a number.
  // Three rows are expected: the cell in row 900 has a style but no value, and adds none.
  expect(first!.rows).toMatchObject([
    {},
    { B: { value: 20 }, C: '1904-01-02T00:00:00.000Z' },
    { B: { value: 30 }, C: 1.5, D: '#N/A' },
  ]);
  expect(empty).toEqual({ name: 'S3', columns: [], rows: [] });
});

test('tables, runs of sheets and a first row that calculates go on following their numbers', () => {
  const sheetXml = (rows: (string | number)[][]) =>
    rows
      .map((row, down) => {
        const cells = row.map((value, across) => {
          const at = `r="${String.fromCharCode(65 + across)}${down + 1}"`;
          if (typeof value === 'number') return `<c ${at}><v>${value}</v></c>`;
          // The stored result is wrong on purpose: no formula here gives -1, so the expected
          // numbers can only come from calculating.
          if (value.startsWith('=')) return `<c ${at}><f>${value.slice(1)}</f><v>-1</v></c>`;
          return value && `<c ${at} t="str"><v>${value}</v></c>`;
        });
        return `<row r="${down + 1}">${cells.join('')}</row>`;
      })
      .join('');
  const relations = (type: string, targets: Record<string, string>) =>
    `<Relationships>${Object.entries(targets)
      .map(
        ([id, target]) =>
          `<Relationship Id="${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`,
      )
      .join('')}</Relationships>`;
  const file = workbook(
    [
      sheetXml([
        ['=SUM(Costs[Net amount])', '=ROWS(Costs[])', '=Total*2'],
        ["=SUM('S2:S3'!B2)", "=SUM('S2:S3'!B1:B2,1)", '=ROW(S2!A2)+ROW()'],
      ]),
      sheetXml([
        ['Item', 'Net amount', 'Tax'],
        ['Oak', 10, '=Costs[[#This Row],[Net amount]]/5'],
        ['Ash', 30, '=Costs[[#This Row],[Net amount]]/5'],
      ]),
      sheetXml([[], ['Elm', 5]]),
    ],
    '<definedNames><definedName name="Total">SUM(Costs[Tax])</definedName></definedNames>',
    {
      'xl/_rels/workbook.xml.rels': relations('worksheet', {
        r1: 'worksheets/sheet1.xml',
        r2: 'worksheets/sheet2.xml',
        r3: 'worksheets/sheet3.xml',
      }),
      'xl/worksheets/_rels/sheet2.xml.rels': relations('table', { t1: '../tables/table1.xml' }),
      'xl/tables/table1.xml':
        '<table name="Costs" displayName="Costs" ref="A1:C3"><tableColumns><tableColumn name="Item"/><tableColumn name="Net amount"/><tableColumn name="Tax"/></tableColumns></table>',
    },
  );
  const content = parseSpreadsheetContent(extractXlsx(file).content);
  const answers = () =>
    content.sheets[0]!.rows.map((row) => Object.values(row).map((cell) => getCellDisplayValue(cell)));
  // Net amounts are 10 + 30 = 40. The taxes are 2 and 6, so Total is 8 and its double 16. Across
  // both sheets B2 holds 10 and 5, which makes 15, and 16 with the extra 1. The last 4 is 2 + 2:
  // rows count as in the workbook, although the heading of S2 is no longer a row.
  expect(answers()).toEqual([
    [40, 2, 16],
    [15, 16, 4],
  ]);
  // A new line below a table belongs to it.
  content.sheets[1]!.rows[0]!.B = 20;
  content.sheets[1]!.rows.push({ A: 'Fir', B: 100 });
  // Changed cells do not recalculate by themselves. The net amounts are now 20 + 30 + 100 = 150;
  // the taxes are 4 and 6, as the new line has none, and twice their sum is 20.
  new TavrinFormulaEngine(content).evaluateAll();
  expect(answers()).toEqual([
    [150, 2, 20],
    [25, 26, 4],
  ]);
});

// So much that does not compress could truly unpack to what a bomb claims.
const sound = wordFile(`<w:p><w:r><w:t>${randomBytes(500_000).toString('hex')}</w:t></w:r></w:p>`);

/** The same archive, claiming another unpacked size for its first part. */
function claiming(size: number): Buffer {
  // A copy, since other cases use the intact archive.
  const file = Buffer.from(sound);
  // In a zip's central directory, the four bytes at offset 24 of an entry hold its unpacked size,
  // lowest byte first. The data itself stays as it was.
  file.writeUInt32LE(size, file.lastIndexOf('PK\x01\x02') + 24);
  return file;
}

/**
 * The trailer's Encrypt entry alone makes this a locked file. The two keys have the right length
 * of 32 bytes but fit no password, so opening it without one fails.
 */
const LOCKED_PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj
3 0 obj<</Filter/Standard/V 1/R 2/P -4/O<${'ab'.repeat(32)}>/U<${'cd'.repeat(32)}>>>endobj
trailer<</Root 1 0 R/Encrypt 3 0 R/ID[<00><00>]>>`;
/**
 * Declares an entity that stands for a file on the machine; expanding it would bring that file's
 * text into the result.
 */
const ENTITY = '<!DOCTYPE a [<!ENTITY e SYSTEM "file:///etc/passwd">]><a>&e;</a>';

// The cut takes 30 bytes, and with them the record that ends a zip and leads to its directory. Of
// the two altered sizes, the large claim is refused as too large, the small one because the data
// does not match it. The lone far cell spans 16,384 columns by 99,999 rows, over 1.6 billion
// places.
test.each([
  ['an Office file with a password', 'xlsx', 'locked', Buffer.from('d0cf11e0a1b11ae10000', 'hex')],
  ['a PDF with a password', 'pdf', 'locked', Buffer.from(LOCKED_PDF)],
  ['a cut file', 'docx', 'damaged', sound.subarray(0, -30)],
  ['a text under the name of a workbook', 'xlsx', 'damaged', Buffer.from('a,b\n1,2')],
  ['a Word file under the name of a deck', 'pptx', 'damaged', sound],
  ['a zip bomb', 'docx', 'too_large', claiming(MAX_UNPACKED_BYTES + 1)],
  ['a zip bomb that lies about its size', 'docx', 'damaged', claiming(200)],
  [
    'a sheet with a cell in its far corner',
    'xlsx',
    'too_large',
    workbook(['<row r="99999"><c r="XFD99999"><v>1</v></c></row>']),
  ],
  [
    'millions of equal texts',
    'xlsx',
    'unsafe',
    zipOf({ 'xl/sharedStrings.xml': '<si><t>a</t></si>'.repeat(2_000_000) }),
  ],
  ['entities', 'docx', 'unsafe', wordFile('', { 'word/styles.xml': ENTITY })],
  ['a climbing name', 'pptx', 'unsafe', zipOf({ 'ppt/media/../../../evil.png': 'x' })],
] as const)('answers %s with one sentence', async (_, format, reason, bytes) => {
  // Reason and message are both compared, so an error from a library that slips through unchanged
  // fails the test.
  await expect(extract(bytes, format)).rejects.toMatchObject({ reason, message: REFUSALS[reason] });
});
