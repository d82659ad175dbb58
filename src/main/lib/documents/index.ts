export { runBlocknoteContentMigration } from './contentMigration.ts';
export { markdownToDocument, withHeadlessDom } from './markdownToDocument.ts';
export { normalizeKnowledgeContent, normalizeMemoryContent } from './normalizeContent.ts';
