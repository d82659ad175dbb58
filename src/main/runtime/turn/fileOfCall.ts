/*
 * Before `write_file` runs, this asks the same connection for the folder that a relative path
 * belongs to and for the text now in the file, and turns both into facts for the approval.
 */
import { isAbsolute } from 'node:path';
import { mcpBridge, resultText } from '#main/connections/index.ts';
import type { KnownOfCall } from '#shared/approval/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** More than anybody compares. */
const MOST_CHARS = 20_000;

/** Where a file would be written on this computer, and what it would replace there. */
export async function fileOfCall(
  connectionId: string,
  toolName: string,
  args: Record<string, unknown>,
): Promise<Pick<KnownOfCall, 'about' | 'current'>> {
  const path = textOf(args.path);
  if (path === undefined || bareToolName(toolName) !== 'write_file') return {};
  // A call that fails becomes undefined, so the question to the owner is never lost to it.
  const ask = async (tool: string, input: Record<string, unknown>) =>
    mcpBridge.callTool(connectionId, tool, input).then(resultText, () => undefined);
  // An absolute path already tells its place, so no folder is asked for.
  const [folders, content] = await Promise.all([
    isAbsolute(path) ? undefined : ask('list_allowed_directories', {}),
    ask('read_text_file', { path }),
  ]);
  const folder = folders?.split('\n').find((line) => isAbsolute(line.trim()));
  const about = [
    ...(folder ? [{ label: 'Folder', text: folder.trim() }] : []),
    ...(content === undefined ? [{ label: 'So far', text: 'No text file of this name' }] : []),
    ...(content !== undefined && content.length > MOST_CHARS
      ? [{ label: 'So far', text: `A file of ${content.length.toLocaleString('en-US')} characters` }]
      : []),
  ];
  // Exactly 20,000 characters are still shown; one more, and only the size is told. An empty file
  // counts as content.
  const isShown = content !== undefined && content.length <= MOST_CHARS;
  return { about, ...(isShown && { current: { content } }) };
}
