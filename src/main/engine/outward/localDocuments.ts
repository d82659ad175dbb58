import { basename, extname } from 'node:path';
import {
  fileInOpenFolder,
  LOCAL_FILES,
  mcpBridge,
  resultText,
  type ToolCallResult,
} from '#main/connections/index.ts';
import { BINARY_FORMATS, extractText, UnreadableFileError } from '#main/files/index.ts';
import { unsupportedFile } from '#shared/documents/importFormats.ts';
import { parseSpreadsheetForEditing } from '#shared/spreadsheets/index.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { tellLongTable } from './longTables.ts';

const READS = 'read_text_file';
const WRITES = new Set(['write_file', 'edit_file']);

const extensionOf = (path: unknown): string => extname(String(path)).toLowerCase();

/** Of a PDF or an Office file, whose bytes are no text. */
function documentFormat(path: unknown) {
  const format = BINARY_FORMATS[extensionOf(path)];
  return format === 'html' ? undefined : format;
}

/** Local Files writes plain text, which would put an end to a workbook. */
export function whyNotWritten({ integrationId, toolName, input }: ConnectionCall): string | undefined {
  if (integrationId !== LOCAL_FILES || !WRITES.has(toolName) || !documentFormat(input.path)) return undefined;
  return `"${basename(String(input.path))}" was not written: this tool writes plain text, and no program could open the file any more. Save a document with output instead, which the owner can export as such a file, and say so.`;
}

/** Bytes that no text has, but for one in UTF-16. */
const isText = (text: string): boolean => !text.includes('\0') || /^\uFFFD\uFFFD(?:.\0|\0.)/s.test(text);

const said = (text: string, isError = false): ToolCallResult => ({
  content: [{ type: 'text', text }],
  isError,
});

/** Calls a connection's tool once. Local Files takes every file for text: what a document says is read here. */
export async function callTool(
  { connectionId, integrationId, toolName }: ConnectionCall,
  input: ToolArgs,
  options: DispatchOptions,
): Promise<ToolCallResult> {
  const call = (args: ToolArgs) => mcpBridge.callToolDetailed(connectionId, toolName, args, options.signal);
  if (integrationId !== LOCAL_FILES || toolName !== READS) return call(input);
  const { path, head, tail } = input;
  const format = documentFormat(path);
  // Of a document, too, the server says whether it is there and open to agents.
  const answer = await call(format ? { path, head: 1 } : input);
  if (answer.isError) return answer;
  const file = fileInOpenFolder(connectionId, String(path)) ?? '';
  const isWhole = head == null && tail == null;
  if (!format) {
    const text = resultText(answer.content);
    if (!isText(text)) return said(unsupportedFile(extensionOf(path)), true);
    const table = isWhole && (await tellLongTable(file, { text, sheets: [] }, options));
    return table ? said(table) : answer;
  }
  try {
    const { content, indexText: text = content } = await extractText(file, format);
    if (!text.trim()) return said('There is no text in this file. It may be a scanned picture.', true);
    const sheets = format === 'xlsx' ? (parseSpreadsheetForEditing(content)?.sheets ?? []) : [];
    const names = sheets.map(({ name }) => name);
    const table = isWhole && (await tellLongTable(file, { text, sheets: names }, options));
    if (table) return said(table);
    const lines = text.split('\n');
    const part = typeof head === 'number' ? lines.slice(0, head) : lines.slice(-Number(tail ?? 0));
    return said(part.join('\n'));
  } catch (error) {
    if (error instanceof UnreadableFileError) return said(error.message, true);
    throw error;
  }
}
