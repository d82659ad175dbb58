/*
 * Turns Markdown text into the bytes of a Word file. The text is lexed into tokens, the tokens
 * become blocks, and the blocks become the paragraphs and tables of a single section. One
 * conversion object goes into the block step and is read again afterwards for list definitions and
 * warnings, so the document can only be put together once convertTokens has run.
 */
import { Document, Footer, type ISectionOptions, Packer, PageNumber, Paragraph, Table, TextRun } from 'docx';
import { Lexer, walkTokens } from 'marked';
import { setPicturesAside } from '#shared/documents/index.ts';
import { type Block, type Conversion, convertTokens } from './convertBlocks.ts';
import { textRun } from './convertInline.ts';
import { NumberedLists } from './numberedLists.ts';
import { BODY_FONT, BODY_SIZE_PT, halfPoints, headingSize, LINE_SPACING } from './typography.ts';

export interface DocxExport {
  buffer: Buffer;
  /** What was left out. */
  warnings: string[];
}

export async function writeDocx(
  text: string,
  title: string,
  { proposalLayout = false, keepLineEnds = false },
): Promise<DocxExport> {
  const conversion: Conversion = { proposalLayout, warnings: [], lists: new NumberedLists() };
  const { markdown, sourceOf } = setPicturesAside(text);
  // Blank lines at the top would hide a leading heading from the check below.
  const tokens = Lexer.lex(markdown.replace(/^\s*\n/, ''), { gfm: true, breaks: keepLineEnds });
  // Has to run before convertTokens, which gets these same token objects and so sees the href that
  // sourceOf answers.
  void walkTokens(tokens, (token) => {
    if (token.type === 'image') token.href = sourceOf(token.href);
  });
  const blocks = convertTokens(tokens, conversion);
  // A text without blocks still gets one paragraph, holding a single space, so first is never
  // undefined below.
  const [first = { children: [new TextRun(' ')] }, ...others] = blocks;
  // Only the heading level counts, not its words: a first block of Heading1 keeps the title out
  // even if it says something else, while Heading2 or a table gets the title above it.
  const needsTitle = title !== '' && (first instanceof Table || first.heading !== 'Heading1');
  const children = [...(needsTitle ? [titleParagraph(title, proposalLayout)] : []), first, ...others].map(
    (block) => (block instanceof Table ? block : new Paragraph(block)),
  );

  const document = new Document({
    styles: {
      default: {
        document: {
          run: { font: BODY_FONT, size: halfPoints(BODY_SIZE_PT) },
          paragraph: { spacing: LINE_SPACING },
        },
      },
    },
    numbering: conversion.lists.definitions(),
    sections: [{ children, ...(proposalLayout && proposalPage()) }],
  });
  return { buffer: await Packer.toBuffer(document), warnings: conversion.warnings };
}

const titleParagraph = (title: string, proposalLayout: boolean): Block => ({
  heading: 'Heading1',
  keepNext: true,
  keepLines: true,
  ...(proposalLayout && { spacing: { after: 120 } }),
  children: [textRun(title, { size: headingSize(1, proposalLayout), color: '000000' })],
});

/**
 * Margins are in twentieths of a point: 720 is half an inch, 1080 three quarters, and the footer
 * sits 15 points from the edge.
 */
function proposalPage(): Omit<ISectionOptions, 'children'> {
  const pageNumber = new TextRun({
    children: ['Page ', PageNumber.CURRENT],
    font: BODY_FONT,
    size: halfPoints(9),
    color: '666666',
  });
  return {
    properties: { page: { margin: { top: 720, right: 1080, bottom: 720, left: 1080, footer: 300 } } },
    footers: {
      default: new Footer({ children: [new Paragraph({ alignment: 'right', children: [pageNumber] })] }),
    },
  };
}
