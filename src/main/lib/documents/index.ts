export { runBlocknoteContentMigration } from './contentMigration.ts';
export {
  markdownToDocument,
  normalizeKnowledgeContent,
  normalizeMemoryContent,
  preloadMarkdownConversion,
  withHeadlessDom,
} from './markdownToDocument.ts';
