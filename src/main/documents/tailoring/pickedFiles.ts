/** Requirements and base documents from the owner's own files. */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { desktop } from '#main/contracts/desktop.ts';
import { assertImportableFile, extractText } from '#main/files/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { createArtifact } from '../record/writeArtifacts.ts';

const log = createLogger('tailoring');

const extensionOf = (path: string) => basename(path).split('.').at(-1)?.toLowerCase() ?? '';

async function pick(title: string, name: string, extensions: string[]) {
  return (await desktop.pickFiles({ title, filters: [{ name, extensions }], multiple: false }))[0];
}

async function readText(path: string, name: string, logLine: string): Promise<string> {
  const extension = extensionOf(path);
  let text: string;
  try {
    assertImportableFile(path);
    text = ['txt', 'md'].includes(extension)
      ? decodeText(await readFile(path))
      : (await extractText(path, extension)).content;
  } catch (err) {
    log.warn({ err }, logLine);
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      `Could not read ${name}. Try a PDF, Word, or text file.`,
      { cause: err },
    );
  }
  if (text.trim() === '')
    throw new ServiceError('UNPROCESSABLE_CONTENT', `No readable text found in ${name}.`);
  return text;
}

export async function extractRequirementsFile() {
  const path = await pick('Load requirements', 'Requirements', ['pdf', 'docx', 'txt', 'md']);
  if (!path) return { canceled: true as const };
  const name = basename(path);
  const text = await readText(path, name, 'extractRequirementsFile: extraction failed');
  return { canceled: false as const, name, text };
}

export async function importBaseDocument(workspaceId: string) {
  const path = await pick('Import a base document', 'Documents (Word preferred)', [
    'docx',
    'txt',
    'md',
    'pdf',
  ]);
  if (!path) return { canceled: true as const };
  const name =
    basename(path)
      .replace(/\.[^.]*$/, '')
      .trim() || 'Uploaded document';
  const content = await readText(path, name, 'importBaseDocument: extraction failed');
  const { id } = createArtifact(NewArtifactSchema.parse({ workspaceId, name, type: 'document', content }));
  const fidelity = extensionOf(path) === 'pdf' ? ('text-only' as const) : ('structured' as const);
  return { canceled: false as const, id, name, fidelity };
}
