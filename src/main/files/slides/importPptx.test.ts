/*
 * Tests the import of PowerPoint decks from small archives built in memory. The helpers below
 * write just enough slide XML for a case, and read packs the parts and runs the importer with a
 * stand-alone image writer. The cases cover tables, slide order, skipped content, placeholders and
 * inherited looks. The last one has LibreOffice write a real deck and takes it through to the
 * editor's content.
 */
import { expect, test } from 'vitest';
import { getDefaultTheme, readSlideContent } from '#shared/slides/index.ts';
import { convertWithLibreOffice, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { WIDE_PNG, zipOf } from '../office/office.fixture.ts';
import { doImport, extractPptx } from './importPptx.ts';

/**
 * Also used for layouts and notes, and for masters without text styles, since the importer looks
 * for the same shape tree in them.
 */
const page = (shapes: string) => `<p:sld><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>`;
/**
 * Takes points and writes EMUs; the height is fixed at one point, so at(5) is read back as x 5, y
 * 0, w 100, h 1.
 */
const at = (x: number, w = 100) =>
  `<a:xfrm><a:off x="${x * 12_700}" y="0"/><a:ext cx="${w * 12_700}" cy="12700"/></a:xfrm>`;
const run = (text: string, properties = '') => `<a:r>${properties}<a:t>${text}</a:t></a:r>`;
/**
 * Without a place the frame has no xfrm, and must get its position from a layout or master or be
 * skipped. The placeholder text goes in as raw attributes, such as idx="1".
 */
const frame = (paragraph: string, place = '', placeholder = '') =>
  `<p:sp><p:nvSpPr><p:nvPr>${placeholder && `<p:ph ${placeholder}/>`}</p:nvPr></p:nvSpPr><p:spPr>${place}</p:spPr><p:txBody><a:p>${paragraph}</a:p></p:txBody></p:sp>`;
const shape = (preset: string) => `<p:sp><p:spPr>${at(1)}<a:prstGeom prst="${preset}"/></p:spPr></p:sp>`;
const picture = (id: string) =>
  `<p:pic><p:blipFill><a:blip r:embed="${id}"/></p:blipFill><p:spPr>${at(0, 900)}</p:spPr></p:pic>`;
/**
 * Each key serves both as the Id, by which pictures are found, and as the end of the Type, by
 * which layouts, masters and notes are.
 */
const related = (targets: Record<string, string>) =>
  `<Relationships>${Object.entries(targets)
    .map(([kind, target]) => `<Relationship Id="${kind}" Type="x/${kind}" Target="${target}"/>`)
    .join('')}</Relationships>`;

const read = (parts: Record<string, string>) =>
  doImport(zipOf(parts), {
    // Stands in for storing an image: the result tells the type and byte count, so "abc" as a JPG
    // gives "image/jpeg 3". Null makes the importer report that the deck would grow too large.
    write: (name, bytes, type) => (name === 'huge.png' ? null : `${type} ${bytes.length}`),
  });

test('keeps the words of a table, a line for each row, and says so', () => {
  const cell = (...texts: string[]) =>
    `<a:tc><a:txBody>${texts.map((text) => `<a:p>${run(text)}</a:p>`).join('')}</a:txBody></a:tc>`;
  // A graphic frame holds its position in p:xfrm, where shapes use a:xfrm.
  const place = at(5).replaceAll('a:xfrm', 'p:xfrm');
  const table = `<p:graphicFrame>${place}<a:graphic><a:graphicData><a:tbl>
    <a:tr>${cell('Sales')}${cell('2026')}</a:tr><a:tr>${cell('Signs', 'and posts')}${cell('$4,000')}</a:tr>
    </a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
  const { plaintext, warnings } = read({ 'ppt/slides/slide1.xml': page(table) });
  // Paragraphs within one cell are joined by a space, so that a line still stands for one row; in
  // the plain text the lines are joined by spaces as well.
  expect(plaintext).toBe('Sales | 2026 Signs and posts | $4,000');
  expect(warnings).toEqual(['Slide 1: table kept as text']);
});

// There is no presentation part to give an order, so the numbers in the file names decide. Slide
// 10 must come after slide 2, which sorting by text would reverse.
test('reads slides in the order of their numbers, and says what it skips', () => {
  // Sizes are in hundredths of a point, so 1850 is 18.5. The i="0" must leave no italic mark on
  // the run.
  const styled =
    '<a:rPr b="1" i="0" u="sng" sz="1850"><a:solidFill><a:srgbClr val="ff0000"/></a:solidFill><a:latin typeface="Arial"/></a:rPr>';
  // The broken slide has unclosed XML and must not stop the others. Of the five pictures just "a"
  // can be kept: "b" points out of the archive, "c" has no relationship, "d" is refused by the
  // writer and the last has no id.
  const { presentation, plaintext, warnings } = read({
    'ppt/slides/slide10.xml': '<p:sld><p:cSld>',
    'ppt/slides/slide2.xml': page(
      `<p:grpSp>${shape('roundRect')}</p:grpSp>${['a', 'b', 'c', 'd', ''].map(picture).join('')}${shape('cloud')}${frame(run('Lost'))}`,
    ),
    'ppt/slides/_rels/slide2.xml.rels': related({
      a: '../media/a.JPG',
      b: '../../../../etc/passwd',
      d: '/ppt/media/huge.png',
      notesSlide: '../notes/n.xml',
    }),
    'ppt/media/a.JPG': 'abc',
    'ppt/media/huge.png': 'abc',
    'ppt/notes/n.xml': page(frame(run('Speak')) + frame(run('slowly'))),
    'ppt/slides/slide1.xml': page(
      frame(
        `<a:pPr algn="ctr" lvl="2"><a:buAutoNum/></a:pPr>${run('R&amp;D', styled)}${run('')}${run('007')}`,
        at(5),
      ),
    ),
  });
  // With no theme part in the archive, the default theme is used under the importer's own id.
  expect(presentation.theme).toEqual({ ...getDefaultTheme(), id: 'imported-theme' });
  // The broken slide keeps its position as a blank one. On the second, the rounded rectangle from
  // the group becomes a plain rect.
  expect(presentation.slides).toMatchObject([
    { layout: 'title-slide', elements: [{ rect: { x: 5, y: 0, w: 100, h: 1 } }] },
    {
      layout: 'image-full',
      elements: [{ content: { shape: 'rect' } }, { content: { src: 'image/jpeg 3', originalName: 'a.JPG' } }],
    },
    { layout: 'blank', elements: [] },
  ]);
  // The empty run is gone, the entity is decoded, and "007" keeps its zeros because it stays text.
  const runs = [
    { text: 'R&D', bold: true, underline: true, fontSize: 18.5, fontFamily: 'Arial', color: '#FF0000' },
    { text: '007' },
  ];
  expect(presentation.slides[0]!.elements[0]!.content).toEqual({
    kind: 'text',
    paragraphs: [{ runs, align: 'center', level: 2, bullet: 'number' }],
  });
  // Slides are parted by a blank line. The second adds only its notes: the skipped frame's "Lost"
  // must not turn up, nor an empty entry for the broken slide.
  expect(plaintext).toBe('R&D 007\n\nSpeak slowly');
  // The group is reported first, then the shapes in the order they stand on the slide. Numbers
  // follow the position in the deck, so slide10.xml is Slide 3.
  expect(warnings).toEqual([
    'Slide 2: grouped shapes flattened',
    'Slide 2: image "etc/passwd" not in archive — skipped',
    'Slide 2: picture rel "c" not found — skipped',
    'Slide 2: image "ppt/media/huge.png" would make the deck too large — skipped',
    'Slide 2: picture without embed id — skipped',
    'Slide 2: shape "cloud" not supported — skipped',
    'Slide 2: text frame without xfrm — skipped',
    expect.stringMatching(/^Slide 3: parse error — ./),
  ]);
  expect(presentation.warnings).toEqual(warnings);
});

test('a placeholder stands where its layout, or the master of that, puts it', () => {
  // All frames carry the same text, so position alone tells them apart.
  const text = run('Text');
  const { presentation, warnings } = read({
    'ppt/slides/slide1.xml': page(
      ['type="ctrTitle"', 'idx="2"', 'idx="1"', 'type="ftr" idx="9"']
        .map((mark) => frame(text, '', mark))
        .join('') + frame(text, at(40), 'type="title"'),
    ),
    'ppt/slides/_rels/slide1.xml.rels': related({ slideLayout: '../layouts/l.xml' }),
    'ppt/layouts/l.xml': page(
      frame('', '', 'type="ctrTitle"') + frame('', at(20), 'idx="1"') + frame('', at(30), 'idx="2"'),
    ),
    'ppt/layouts/_rels/l.xml.rels': related({ slideMaster: '../masters/m.xml' }),
    'ppt/masters/m.xml': page(frame('', at(99), 'type="body" idx="1"') + frame('', at(10), 'type="title"')),
  });
  // The centred title has no place in its layout and takes the master's title at 10. Indexes 2 and
  // 1 are matched by number, not order, and the layout's 20 wins over the master's 99. The last
  // frame's own 40 wins over both.
  expect(presentation.slides[0]!.elements.map(({ rect }) => rect.x)).toEqual([10, 30, 20, 40]);
  // The footer with index 9 is in neither the layout nor the master.
  expect(warnings).toEqual(['Slide 1: text frame without xfrm — skipped']);
});

// The slide list names slide2.xml first, so here the presentation's order must win over the file
// numbers.
test('a slide looks as its layout, its master and its theme say', () => {
  const level = (at: number, more: string, inner: string) =>
    `<a:lvl${at}pPr ${more}>${inner}</a:lvl${at}pPr>`;
  // A tint of 75% on black leaves 0.25 as light, which is about 0.537 as a channel, or 137 of 255:
  // the #898989 expected below.
  const grey = '<a:solidFill><a:schemeClr val="tx1"><a:tint val="75000"/></a:schemeClr></a:solidFill>';
  // The master has no colour map, so bg1 falls back to the theme's lt1, which is white.
  const white = '<a:fontRef idx="minor"><a:schemeClr val="bg1"/></a:fontRef>';
  // An ordinary shape on the master, not a placeholder, so it is drawn on the slides that use that
  // master.
  const logo =
    '<p:sp><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="12700" cy="12700"/></a:xfrm><a:prstGeom prst="ellipse"/><a:solidFill><a:srgbClr val="00AA00"/></a:solidFill></p:spPr></p:sp>';
  const { presentation, plaintext } = read({
    'ppt/presentation.xml':
      '<p:presentation><p:sldIdLst><p:sldId r:id="b"/><p:sldId r:id="a"/></p:sldIdLst></p:presentation>',
    'ppt/_rels/presentation.xml.rels': related({ a: 'slides/slide1.xml', b: 'slides/slide2.xml' }),
    'ppt/theme/theme1.xml':
      '<a:theme><a:themeElements><a:clrScheme><a:dk1><a:srgbClr val="000000"/></a:dk1><a:lt1><a:srgbClr val="FFFFFF"/></a:lt1><a:accent1><a:srgbClr val="4F81BD"/></a:accent1></a:clrScheme></a:themeElements></a:theme>',
    'ppt/slides/slide1.xml': page(frame(run('Last'), at(1))),
    'ppt/slides/slide2.xml': page(
      frame(run('Signs') + '<a:br/>' + run('2026'), '', 'type="title"') +
        frame(run('Oak'), '', 'idx="1"') +
        `<p:sp><p:spPr>${at(3)}<a:prstGeom prst="rect"/></p:spPr><p:style><a:fillRef idx="1"><a:schemeClr val="accent1"/></a:fillRef>${white}</p:style><p:txBody><a:p>${run('Order now')}</a:p></p:txBody></p:sp>`,
    ),
    'ppt/slides/_rels/slide2.xml.rels': related({ slideLayout: '../layouts/l.xml' }),
    'ppt/layouts/l.xml': page(
      `<p:sp><p:nvSpPr><p:nvPr><p:ph idx="1"/></p:nvPr></p:nvSpPr><p:spPr>${at(20)}</p:spPr><p:txBody><a:lstStyle>${level(1, '', `<a:defRPr sz="2000">${grey}</a:defRPr>`)}</a:lstStyle></p:txBody></p:sp>`,
    ),
    'ppt/layouts/_rels/l.xml.rels': related({ slideMaster: '../masters/m.xml' }),
    'ppt/masters/m.xml': `<p:sldMaster><p:cSld><p:spTree>${frame('', at(10), 'type="title"')}${logo}</p:spTree></p:cSld><p:txStyles>
      <p:titleStyle>${level(1, 'algn="ctr"', '<a:buNone/><a:defRPr sz="4400" b="1"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill></a:defRPr>')}</p:titleStyle>
      <p:bodyStyle>${level(1, 'algn="l"', '<a:buChar char="•"/><a:defRPr sz="3200"/>')}</p:bodyStyle></p:txStyles></p:sldMaster>`,
  });
  // The line break is a run of its own, and so gets a space on either side.
  expect(plaintext).toBe('Signs \n 2026 Oak Order now\n\nLast');
  const title = { bold: true, fontSize: 44, color: '#000000' };
  // The decoration comes first, beneath the slide's own shapes. "Oak" shows the levels combined:
  // the disc comes from the master's body style, while the layout's size of 20 and grey replace
  // the master's 32.
  expect(presentation.slides[0]!.elements).toMatchObject([
    { role: 'decoration', style: { fill: '#00AA00' }, content: { shape: 'ellipse' } },
    {
      role: 'title',
      content: {
        paragraphs: [{ align: 'center', runs: ['Signs', '\n', '2026'].map((text) => ({ text, ...title })) }],
      },
    },
    {
      content: { paragraphs: [{ bullet: 'disc', runs: [{ text: 'Oak', fontSize: 20, color: '#898989' }] }] },
    },
    {
      style: { fill: '#4F81BD' },
      content: { paragraphs: [{ runs: [{ text: 'Order now', color: '#FFFFFF' }] }] },
    },
  ]);
});

const namespaces = Object.entries({
  office: 'office',
  draw: 'drawing',
  text: 'text',
  presentation: 'presentation',
  svg: 'svg-compatible',
})
  .map(([prefix, name]) => `xmlns:${prefix}="urn:oasis:names:tc:opendocument:xmlns:${name}:1.0"`)
  .join(' ');
/**
 * At 72 points to the inch this is x 72, y 144 and width 288, as checked below.
 */
const PLACE = 'svg:x="1in" svg:y="2in" svg:width="4in" svg:height="1in"';
/**
 * A flat OpenDocument deck: one XML text with the picture inside it as base64, so no archive has
 * to be built.
 */
const DECK = `<?xml version="1.0" encoding="UTF-8"?>
<office:document ${namespaces} office:version="1.3" office:mimetype="application/vnd.oasis.opendocument.presentation">
<office:body><office:presentation><draw:page>
  <draw:frame presentation:class="title" ${PLACE}><draw:text-box><text:p>Größe &amp; Preis</text:p></draw:text-box></draw:frame>
  <draw:frame ${PLACE}><draw:image><office:binary-data>${WIDE_PNG}</office:binary-data></draw:image></draw:frame>
  <presentation:notes><draw:frame presentation:class="notes" ${PLACE}><draw:text-box><text:p>Smile</text:p></draw:text-box></draw:frame></presentation:notes>
</draw:page></office:presentation></office:body></office:document>`;

testWithLibreOffice(
  'reads the deck that LibreOffice writes into content that the editor takes as it is',
  async () => {
    const [pptx] = await convertWithLibreOffice({ 'deck.fodp': DECK }, 'pptx');
    const { content, indexText } = extractPptx(pptx!);
    const { presentation, convertedFromMarp } = readSlideContent(content);
    // The content must be read back as a presentation without a conversion from Marp, and the
    // index text must hold the title and the notes.
    expect([convertedFromMarp, indexText]).toEqual([false, 'Größe & Preis Smile']);
    expect(presentation.theme).toMatchObject({
      palette: { text: '#000000', background: '#FFFFFF' },
      fontBody: 'Arial',
    });
    // A precision of 0 digits allows for less than half a point of rounding on the way through
    // LibreOffice.
    const rect = { x: expect.closeTo(72, 0), y: expect.closeTo(144, 0), w: expect.closeTo(288, 0) };
    expect(presentation.slides[0]!.elements).toMatchObject([
      { type: 'textbox', rect },
      { type: 'image', rect, content: { src: expect.stringMatching(/^data:image\/png;base64,iVBOR/) } },
    ]);
  },
);
