import { readFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join, win32 } from 'node:path';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

/** The last part of a path, without what no system takes in a name. */
const toFileName = (path: string): string =>
  win32
    .basename(path)
    .replace(/[<>:"|?*\p{Cc}]/gu, '_')
    .trim();

export const saveFile: ToolDefinition = {
  name: 'save_file',
  description:
    "Save a text file to the owner's Downloads folder, such as report.csv. Nothing there is ever replaced.",
  inputSchema: {
    type: 'object',
    properties: {
      filename: { type: 'string', description: 'The name with its extension' },
      content: { type: 'string', description: 'The text of the file' },
    },
    required: ['filename', 'content'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  mockResponse: { filePath: 'Downloads/sample.txt', filename: 'sample.txt' },
  async execute(input) {
    const name = toFileName(typeof input.filename === 'string' ? input.filename : '');
    const extension = extname(name);
    if (extension.length < 2) {
      return { error: 'filename is required and must include a file extension (e.g. "report.csv")' };
    }
    const content = typeof input.content === 'string' ? input.content : '';
    const stem = name.slice(0, -extension.length);
    const folder = downloadsFolder();
    await mkdir(folder, { recursive: true });
    for (let copy = 0; ; copy++) {
      const filename = copy === 0 ? name : `${stem} (${copy})${extension}`;
      const filePath = join(folder, filename);
      if (await createFile(filePath, content)) return { filePath, filename };
    }
  },
};

/** Where the owner's programs save what they download. Linux desktops name it in the owner's language. */
function downloadsFolder(): string {
  const home = homedir();
  const usual = join(home, 'Downloads');
  if (process.platform !== 'linux') return usual;
  const configDir = process.env.XDG_CONFIG_HOME || join(home, '.config');
  try {
    const folders = readFileSync(join(configDir, 'user-dirs.dirs'), 'utf8');
    const named = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(folders)?.[1];
    return named?.replace(/^\$HOME/, home) ?? usual;
  } catch {
    return usual;
  }
}

/** False when there is a file of that name. */
async function createFile(path: string, content: string): Promise<boolean> {
  try {
    await writeFile(path, content, { flag: 'wx' });
    return true;
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'EEXIST') return false;
    throw error;
  }
}
