/** Where an export goes: to a place that the owner chooses, or to the program that prints it. */
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { EXPORT_FORMAT_NAMES, type ExportFormat, exportFormatsOf } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { requireArtifact, type StoredArtifact } from '../record/readArtifacts.ts';
import { type RenderedExport, renderExport } from './renderExport.ts';

const log = createLogger('documents');

/** File systems count bytes, at most 255, and a character takes up to four. */
const MAX_NAME_CHARS = 60;

interface ExportRequest {
  id: string;
  /** What the editor shows, when that is not saved yet. */
  content?: string | undefined;
}

/** A name that every system takes, and that leads into no other folder. */
export function plainFileName(name: string): string {
  const plain = name.replaceAll(/[\p{Cc}<>:"/\\|?*\s]+|\.{2,}/gu, ' ').replaceAll(/^[. ]+|[. ]+$/g, '');
  const short = Array.from(plain).slice(0, MAX_NAME_CHARS).join('').trim() || 'Untitled';
  return /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(short) ? `_${short}` : short;
}

/** Writes beside what is there, as "name (1).ext" and so on. Answers the path. */
export async function writeToUniquePath(
  stem: string,
  ending: string,
  data: RenderedExport['data'],
): Promise<string> {
  for (let attempt = 0; ; attempt += 1) {
    const path = `${stem}${attempt === 0 ? '' : ` (${attempt})`}.${ending}`;
    try {
      await writeFile(path, data, { flag: 'wx' });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      await rm(path, { force: true });
      throw error;
    }
  }
}

function prepare({ id, content }: ExportRequest, format: ExportFormat) {
  const document = requireArtifact(id);
  const text = content ?? document.content ?? '';
  if (!exportFormatsOf(document.type, text).includes(format)) {
    throw new ServiceError(
      'BAD_REQUEST',
      `This document cannot be exported as ${EXPORT_FORMAT_NAMES[format]}.`,
    );
  }
  return {
    fileName: `${plainFileName(document.name)}.${format}`,
    render: () => renderExport(document, text, format),
  };
}

/** A document as the file that somebody outside can open: its own, else a PDF, or a workbook of a table. */
export async function renderFile(
  document: StoredArtifact,
): Promise<{ name: string; data: RenderedExport['data'] }> {
  const formats = exportFormatsOf(document.type, document.content ?? '');
  const own = formats.find((format) => document.filePath && format === document.fileFormat);
  const format = own ?? (formats.includes('pdf') ? 'pdf' : formats[0]);
  if (!format) throw new ServiceError('BAD_REQUEST', `“${document.name}” cannot be sent as a file.`);
  const { data } = await renderExport(document, document.content ?? '', format);
  return { name: `${plainFileName(document.name)}.${format}`, data };
}

/** The path is null when the owner cancelled. */
export async function exportArtifact(
  request: ExportRequest & { format: ExportFormat },
): Promise<{ filePath: string | null; warnings: string[] }> {
  const { format } = request;
  const { fileName, render } = prepare(request, format);
  const name = EXPORT_FORMAT_NAMES[format];
  const chosen = await desktop.pickSavePath({
    title: `Export as ${name}`,
    defaultName: fileName,
    filters: [{ name, extensions: [format] }],
  });
  if (!chosen) return { filePath: null, warnings: [] };
  const written = render().then(async ({ data, warnings }) => ({
    filePath: await writeWhereChosen(chosen, format, data),
    warnings,
  }));
  underWay.add(written);
  return written.finally(() => underWay.delete(written));
}

const underWay = new Set<Promise<unknown>>();

/** For quitting: who has chosen a name and then closes Tavrin expects the file. */
export async function finishExports(): Promise<void> {
  await Promise.allSettled(underWay);
}

/** Writes to the path that the owner chose in a dialog, with the ending of its kind. Answers the whole path. */
export async function writeWhereChosen(
  chosen: string,
  ending: string,
  data: RenderedExport['data'],
): Promise<string> {
  try {
    // The dialog asked about replacing the name that was typed, not that name with an ending.
    return chosen.toLowerCase().endsWith(`.${ending}`)
      ? await replaceFile(chosen, data)
      : await writeToUniquePath(chosen, ending, data);
  } catch (cause) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `"${basename(chosen)}" could not be written. Close it in other programs, make room on the disk, or choose another folder.`,
      { cause },
    );
  }
}

/** A write that fails halfway leaves the earlier file whole. */
async function replaceFile(path: string, data: RenderedExport['data']): Promise<string> {
  const part = join(dirname(path), `.${generateId()}.part`);
  try {
    await writeFile(part, data);
    await rename(part, path);
    return path;
  } finally {
    await rm(part, { force: true });
  }
}

/** Opens the document as a PDF in the owner's viewer, so that the paper looks like the export. */
export async function printArtifact(request: ExportRequest): Promise<{ warnings: string[] }> {
  const { fileName, render } = prepare(request, 'pdf');
  const { data, warnings } = await render();
  const folder = join(getAppConfig().userDataDir, 'printing');
  await rm(folder, { recursive: true, force: true }).catch((err: unknown) => {
    log.debug({ err }, 'The last print is still open');
  });
  await mkdir(folder, { recursive: true });
  await desktop.openPath(await writeToUniquePath(join(folder, basename(fileName, '.pdf')), 'pdf', data));
  return { warnings };
}
