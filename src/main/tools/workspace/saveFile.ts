import { mkdir, writeFile } from 'node:fs/promises';
import { extname, join, win32 } from 'node:path';
import { z } from 'zod';
import { ownersFolder } from '#main/lib/index.ts';
import { defineTool } from '../registry/defineTool.ts';

/** No system runs them, and none of them opens an address by itself. */
const DATA_ENDINGS = new Set([
  '.txt',
  '.md',
  '.csv',
  '.tsv',
  '.json',
  '.jsonl',
  '.ics',
  '.vcf',
  '.xml',
  '.yaml',
  '.yml',
  '.log',
]);

/** A browser shows such a file as a page, with its scripts. */
const SHOWS_AS_PAGE = /w3\.org\/(?:1999\/xhtml|2000\/svg)|<\?xml-stylesheet|<!ENTITY/i;

/** The last part of a path, without what no system takes in a name. */
const toFileName = (path: string): string =>
  win32
    .basename(path)
    .replace(/[<>:"|?*\p{Cc}]/gu, '_')
    .trim();

export const saveFile = defineTool({
  name: 'save_file',
  description:
    "Save a text file, such as report.csv, to the owner's Downloads folder. It replaces nothing there.",
  input: z.object({ filename: z.string(), content: z.string() }),
  sideEffects: 'internal_write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  mockResponse: { filePath: 'Downloads/sample.txt', filename: 'sample.txt' },
  async run({ filename: wanted, content }) {
    const name = toFileName(wanted);
    const extension = extname(name);
    if (extension.length < 2) {
      return { error: 'filename is required and must include a file extension (e.g. "report.csv")' };
    }
    if (!DATA_ENDINGS.has(extension.toLowerCase())) {
      const endings = [...DATA_ENDINGS].join(', ');
      return { error: `Only files that hold data are saved: ${endings}. Make a document of anything else.` };
    }
    if (extension.toLowerCase() === '.xml' && SHOWS_AS_PAGE.test(content))
      return { error: 'An XML file that is shown as a web page is not saved. Make a document of it.' };
    const stem = name.slice(0, -extension.length);
    const folder = ownersFolder('downloads');
    await mkdir(folder, { recursive: true });
    for (let copy = 0; ; copy++) {
      const filename = copy === 0 ? name : `${stem} (${copy})${extension}`;
      const filePath = join(folder, filename);
      if (await createFile(filePath, content)) return { filePath, filename };
    }
  },
});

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
