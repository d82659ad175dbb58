/*
 * Supplies the markdown and HTML parsing of the block editor, with one schema shared by every
 * conversion.
 */
import { BlockNoteEditor, HTMLToBlocks, markdownToHTML } from '@blocknote/core';
import type { MarkdownParser } from '#shared/documents/index.ts';

const { pmSchema } = BlockNoteEditor.create();

export const blockEditor: MarkdownParser = {
  markdownToHtml: markdownToHTML,
  htmlToBlocks: (html) => HTMLToBlocks(html, pmSchema),
};
