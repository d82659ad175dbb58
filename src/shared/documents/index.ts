export { isBlockNoteDocumentJson, parseDocumentJson } from './json.ts';
export {
  convertMarkdown,
  documentToMarkdownLossy,
  type MarkdownParser,
  tableContentToMarkdown,
} from './markdown.ts';
export { inlineContentToMarkdown } from './inlineMarkdown.ts';
export {
  blockSelfText,
  documentToAddressableOutline,
  documentToPlainText,
  headingLevel,
  inlineItemText,
  shownTexts,
} from './plainText.ts';
export {
  type Block,
  type BlockDocument,
  BlockSchema,
  type ContentFormat,
  ContentFormatSchema,
  DocumentSchema,
  type InlineItem,
  InlineItemSchema,
  MEMORY_FORMAT_BLOCKNOTE,
  MEMORY_FORMAT_MACHINE,
  type TableContent,
  TableContentSchema,
  type TextItem,
  TextItemSchema,
} from './schema.ts';
export {
  expandInlinePlaceholders,
  rehydrateShortcodes,
  type ShortcodeRef,
  splitOnPlaceholders,
  tokenizeShortcodes,
} from './shortcodes.ts';
export { markdownOf, numberedTextOf, plainTextOf, projectStoredContent } from './storedText.ts';
export { isEffectivelyEmpty } from './emptiness.ts';
export { canonicalJson } from './canonicalJson.ts';
export {
  type ArtifactUpdate,
  ArtifactUpdateSchema,
  type NewArtifact,
  NewArtifactSchema,
  type DocxMode,
  DocxModeSchema,
  type StagedWordFile,
  type UploadResult,
} from './procedureInputs.ts';
export type { ArtifactPreview, PreviewLine } from './preview.ts';
export { hangingText, separatedMarkdown } from './markdown.ts';
export { expandInlineShortcodes } from './shortcodes.ts';
export {
  EXPORT_FORMAT_NAMES,
  type ExportFormat,
  ExportFormatSchema,
  exportFormatsOf,
} from './exportFormats.ts';
export { setPicturesAside } from './setPicturesAside.ts';
