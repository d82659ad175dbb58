export { runBlocknoteContentMigration } from './contentMigration.ts';
export { markdownToDocument, preloadMarkdownConversion, withHeadlessDom } from './markdownToDocument.ts';
export { normalizeKnowledgeContent, normalizeMemoryContent } from './normalizeContent.ts';
