export { claimValues, withValuesWrittenOut } from './claimValues.ts';
export { runBlocknoteContentMigration } from './contentMigration.ts';
export {
  markdownToDocument,
  normalizeKnowledgeContent,
  normalizeMemoryContent,
  preloadMarkdownConversion,
} from './markdownToDocument.ts';
