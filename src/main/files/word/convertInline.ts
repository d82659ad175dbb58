/*
 * Turns inline tokens into runs, links and pictures for the docx library. convertInline walks the
 * tokens and hands each nested level a copy of the style with one more trait, so a trait ends with
 * its element. Text passes through textRun, which cleans it for XML and sets font and size. Links
 * and pictures are checked first, and one that is refused adds to the caller's warnings instead of
 * stopping the export.
 */
import { ExternalHyperlink, ImageRun, type IRunOptions, type ParagraphChild, TextRun } from 'docx';
import { decodeHTMLStrict } from 'entities';
import type { MarkedToken, Token } from 'marked';
import { isSafeLink } from '#shared/externalUrl.ts';
import { readPicture } from '../office/readPicture.ts';
import { sanitizeDocxText } from '../office/xmlText.ts';
import { BODY_FONT, halfPoints, MONO_FONT } from './typography.ts';

/** Pixels. A larger picture is scaled down to fit, in its own proportions. */
const MAX_WIDTH = 400;
const MAX_HEIGHT = 300;

/** What nested elements inherit. The size is in points. */
export interface InlineStyle {
  /**
   * In points; textRun turns it into the half points that Word counts in.
   */
  size: number;
  bold?: true;
  italics?: true;
  strike?: true;
  color?: string;
}

/**
 * The extra options are spread last, so they can replace the body font, as code does with its own.
 */
export const textRun = (text: string, { size, ...style }: InlineStyle, more?: IRunOptions): TextRun =>
  new TextRun({ text: sanitizeDocxText(text), font: BODY_FONT, size: halfPoints(size), ...style, ...more });

export const shaded = (fill: string) => ({ type: 'clear', color: 'auto', fill }) as const;

export function convertInline(tokens: Token[], style: InlineStyle, warnings: string[]): ParagraphChild[] {
  const { size } = style;
  // A link brings its own colour, so it inherits the other traits only.
  const { color: _, ...uncoloured } = style;
  return (tokens as MarkedToken[]).flatMap((token): ParagraphChild | ParagraphChild[] => {
    switch (token.type) {
      // In a list item a text token may hold inline tokens of its own; only one without them is
      // written directly.
      case 'text':
        return token.tokens
          ? convertInline(token.tokens, style, warnings)
          : textRun(readable(token.text), style);
      case 'strong':
        return convertInline(token.tokens, { ...style, bold: true }, warnings);
      case 'em':
        return convertInline(token.tokens, { ...style, italics: true }, warnings);
      case 'del':
        // A single tilde means "about" far more often.
        return token.raw.startsWith('~~')
          ? convertInline(token.tokens, { ...style, strike: true }, warnings)
          : textRun(token.raw, { size });
      case 'codespan':
        // Written without decoding, so an entity typed inside code stays as it was typed.
        return textRun(token.text, { size: size - 1 }, { font: MONO_FONT, shading: shaded('F0F0F0') });
      case 'link':
        return hyperlink(token.href, plainText(token.tokens), uncoloured, warnings);
      case 'image':
        // A picture that was left out gives an empty list, which flatMap drops.
        return tryCreateImageRun(token.href, token.text, warnings) ?? [];
      case 'br':
        return new TextRun({ break: 1 });
      case 'escape':
        return textRun(token.text, uncoloured);
      case 'checkbox':
        return textRun(token.checked ? '☑ ' : '☐ ', style);
      default:
        return textRun(token.raw, { size });
    }
  });
}

/** Only a picture that the text itself holds is embedded: nothing is fetched. */
function tryCreateImageRun(source: string, alt: string, warnings: string[]): ImageRun | undefined {
  if (!source) return undefined;
  if (!source.startsWith('data:')) {
    warnings.push(`Skipped non-data-URI image: ${alt || source.slice(0, 60)}`);
    return undefined;
  }
  const prefix = /^data:image\/[\w.+-]+;base64,/.exec(source)?.[0];
  if (!prefix) return undefined;
  try {
    const data = Buffer.from(source.slice(prefix.length), 'base64');
    // The kind comes from the bytes and not from the address, so a JPEG labelled image/png is
    // still stored as a JPEG.
    const { type, width, height } = readPicture(data);
    // Thrown into the catch below, before a size of 0 can reach the divisions.
    if (width <= 0 || height <= 0) throw new Error('The picture has no size.');
    // The tighter limit decides, and 1 keeps small pictures from growing: 800 by 200 gives min(1,
    // 0.5, 1.5), so 400 by 100.
    const scale = Math.min(1, MAX_WIDTH / width, MAX_HEIGHT / height);
    return new ImageRun({
      type,
      data,
      transformation: { width: width * scale, height: height * scale },
      altText: { name: 'Picture', description: sanitizeDocxText(alt) },
    });
  } catch {
    warnings.push(`Failed to embed image: ${alt || 'unknown'}`);
    return undefined;
  }
}

/** The lexer leaves "&amp;" and the ends of source lines as they were written. */
const readable = (text: string) => decodeHTMLStrict(text).replace(/ ?\n/g, ' ');

const plainText = (tokens: Token[]): string =>
  (tokens as MarkedToken[])
    .map((token) => {
      if ('tokens' in token && token.tokens) return plainText(token.tokens);
      // A token without text, such as a line break, becomes a blank, so that the words around it
      // do not run together.
      return 'text' in token ? readable(token.text) : ' ';
    })
    .join('');

function hyperlink(href: string, text: string, style: InlineStyle, warnings: string[]): ParagraphChild {
  // Cleaned before the check, so the address that is checked is the very one that is written.
  const link = sanitizeDocxText(href).trim();
  if (!isSafeLink(link)) {
    warnings.push(
      link === '' ? 'Skipped hyperlink with empty href after sanitization' : `Skipped hyperlink: ${link}`,
    );
    // The words stay in the document as ordinary text; only the link is lost.
    return textRun(text, style);
  }
  const run = textRun(text, { ...style, color: '0563C1' }, { underline: { type: 'single' } });
  return new ExternalHyperlink({ link, children: [run] });
}
