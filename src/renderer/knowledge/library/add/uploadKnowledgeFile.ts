/*
 * Stores one picked file as a knowledge document and returns the server's row. The extension picks
 * the route: text is read here and goes through `create`, while binary formats go through
 * `uploadFile`, by path or as base64. Format and size are checked before any content is read, and
 * a refusal is thrown for the caller to show.
 */
import { blobToBase64 } from '#renderer/chat/voice/dictation/blobToBase64.ts';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/knowledgeDocs.ts';

const BINARY_EXTENSIONS = new Set(['pdf', 'docx', 'xlsx', 'pptx', 'html', 'htm']);
const TEXT_EXTENSIONS = new Set(['md', 'markdown', 'txt', 'csv', 'tsv', 'json', 'xml', 'yaml', 'yml']);

const MAX_MEGABYTES = 50;
/** The window stands still while it sends a message, so a larger file is named by its path when it has one. */
const MAX_SENT_BYTES = 1024 * 1024;

export async function uploadKnowledgeFile(
  { knowledgeDocs }: Pick<ProcedureClient, 'knowledgeDocs'>,
  workspaceId: string,
  file: File,
  folder: string = KNOWLEDGE_FOLDERS.general,
) {
  // The greedy first group splits at the last dot: `a.tar.gz` gives the title `a.tar` and the
  // format `gz`. `.env` does not match, so the whole name becomes the title.
  const [, title = file.name, extension = ''] = /^(.+)\.([^.]*)$/s.exec(file.name) ?? [];
  const format = extension.toLowerCase();
  const isBinary = BINARY_EXTENSIONS.has(format);
  if (!isBinary && !TEXT_EXTENSIONS.has(format) && !file.type.startsWith('text/')) {
    throw new Error(`Unsupported file format: .${format}`);
  }
  if (file.size > MAX_MEGABYTES * 1024 * 1024) {
    throw new Error(
      `This file is larger than ${MAX_MEGABYTES} MB. Split it, or save it without its pictures.`,
    );
  }
  if (!isBinary)
    return knowledgeDocs.create.mutate({ workspaceId, title, content: await file.text(), folder });
  // A small file yields false here, and a window without the desktop bridge yields undefined; both
  // fall through to base64.
  const sourcePath = file.size > MAX_SENT_BYTES && (await window.desktopApi?.getPathForFile(file));
  const source = sourcePath ? { sourcePath } : { fileBase64: await blobToBase64(file) };
  return knowledgeDocs.uploadFile.mutate({ workspaceId, fileName: file.name, ...source, format, folder });
}
