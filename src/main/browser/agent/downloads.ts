/*
 * Takes the files that a browser call reports as downloaded, moves each into its holder's folder,
 * reads its text and records that text as evidence. A kept file can later be added to a room as a
 * document, which reads it again from disk. Trouble with reading or moving a single file does not
 * stop the work: it ends in a note or leaves the file in place. Adding to a room throws instead,
 * and does so before anything is inserted.
 */
import { existsSync } from 'node:fs';
import { copyFile, lstat, mkdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { timestamp } from '#main/db/index.ts';
import {
  BINARY_FORMATS,
  extractText,
  insertDocument,
  prepareArtifactContent,
  TEXT_EXTENSIONS,
} from '#main/files/index.ts';
import { formatSize, liesIn, realPathOf, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomMaterials, roomPrograms } from '#main/rooms/directory/index.ts';
import { runWorkbench, type EvidenceText } from '#main/tools/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { browserAgentDirs } from '../host/folders.ts';
import { downloadsFolder } from './browserFiles.ts';
import { parseDownloadLines } from './resultSections.ts';

const log = createLogger('browser-agent');

const MAX_READ_BYTES = 25 * 1024 * 1024;
/**
 * Counted after decoding and applied only to plain text; the text that extractText returns is not
 * cut here.
 */
const MAX_PLAIN_CHARS = 100_000;
/** Some file systems keep times in steps of two seconds. */
const FILE_TIME_SLACK_MS = 2000;
const PLAIN_TEXT = TEXT_EXTENSIONS.union(new Set(['.json', '.xml', '.log', '.ics']));
const EXTRACTED_FORMATS = BINARY_FORMATS;

/**
 * The read flag decides which other field exists: text when it is true, a note on the reason when
 * it is false.
 */
type DownloadText = { bytes: number } & ({ read: true; text: string } | { read: false; note: string });

/**
 * Answers with a note instead of throwing when the file is missing, too large, of an unknown kind,
 * empty or unreadable. The extension alone decides how it is read, not the content.
 */
export async function readDownloadText(file: string): Promise<DownloadText> {
  // A failed stat leaves undefined, which keeps a missing file apart from one with zero bytes.
  const bytes = (await stat(file).catch(() => undefined))?.size;
  const unread = (note: string): DownloadText => ({ read: false, bytes: bytes ?? 0, note });
  if (bytes === undefined) return unread('The file could not be found after it was saved.');
  if (bytes > MAX_READ_BYTES) return unread('Too large to read (over 25 MB).');
  const extension = extname(file).toLowerCase();
  try {
    if (PLAIN_TEXT.has(extension)) {
      const text = decodeText(await readFile(file))
        .slice(0, MAX_PLAIN_CHARS)
        .trim();
      // Trimmed before this test, so a file with nothing but spaces or line breaks counts as
      // empty.
      return text ? { read: true, bytes, text } : unread('The file is empty.');
    }
    const format = EXTRACTED_FORMATS[extension];
    if (!format) return unread('Tavrin cannot read this kind of file.');
    const { content, indexText = content } = await extractText(file, format);
    // Drops lines such as `-- 3 of 12 --`. Otherwise a scanned document with nothing but these
    // page markers would pass as having text.
    const text = indexText.replace(/^[ \t]*--[ \t]*\d+[ \t]*of[ \t]*\d+[ \t]*--[ \t]*$/gm, '').trim();
    if (text) return { read: true, bytes, text };
    return unread(
      format === 'pdf' ? 'No text found. It may be a scanned image.' : 'No text found in the file.',
    );
  } catch (err) {
    log.warn({ err }, 'reading a downloaded file failed');
    return unread('The file could not be read.');
  }
}

/** Answers where the file is now: where it was, when it can't be moved. */
async function keepDownload(
  outputDir: string,
  holderId: string,
  seq: number,
  saved: string,
): Promise<string> {
  const folder = downloadsFolder(holderId, outputDir);
  const extension = extname(saved).slice(0, 12);
  // The extension decides how the file is read, so it outlasts the cut.
  const stem = basename(saved, extension).slice(0, 120 - extension.length);
  // Everything but word characters, dots, spaces and hyphens becomes an underscore, so different
  // names can meet: `a#.txt` and `a_.txt` with seq 3 end up as `3-a_.txt` and `3-2-a_.txt`.
  const name = (stem + extension).replace(/[^\w. -]/g, '_') || 'download';
  try {
    await mkdir(folder, { recursive: true });
    let kept = join(folder, `${seq}-${name}`);
    // A rename or copy onto an existing name could replace that file, so a free one is looked for
    // first, counting from 2.
    for (let n = 2; existsSync(kept); n++) kept = join(folder, `${seq}-${n}-${name}`);
    // A rename fails between file systems; the file is then copied, and the original is deleted
    // only once the copy is complete.
    await rename(saved, kept).catch(() => copyFile(saved, kept).then(() => rm(saved)));
    return kept;
  } catch (err) {
    log.warn({ err }, 'a download stays where the browser saved it');
    // The caller goes on with the old path, so the file is still read and reported.
    return saved;
  }
}

export interface DownloadingCall {
  connectionId: string;
  holderId: string;
  /**
   * Starts the file name, so downloads with the same name from different calls of a holder stay
   * apart.
   */
  seq: number;
  resultText: string;
  pageUrl: string | null;
  task: EvidenceText['task'];
  /** When the holder got the browser: an older file is somebody else's. */
  since: number;
}

/** Moves what a call has downloaded to its holder and keeps the texts as evidence. The notes are for the agent. */
export async function processDownloads(
  { connectionId, holderId, seq, resultText, pageUrl, task, since }: DownloadingCall,
  outputDir = browserAgentDirs().output,
): Promise<{ events: AgentEventOf<'browser_download'>[]; notes: string[] }> {
  const events: AgentEventOf<'browser_download'>[] = [];
  const notes: string[] = [];
  for (const { name, path: reported } of parseDownloadLines(resultText)) {
    // A relative path is taken from the output folder; an absolute one stays as it is, and the
    // next check decides whether it lies directly there.
    const saved = resolve(outputDir, reported);
    // What lies deeper belongs to a holder already.
    if (realPathOf(dirname(saved)) !== realPathOf(outputDir)) continue;
    // lstat does not follow links, so a link is not a regular file here and is skipped, even when
    // it leads to one.
    const found = await lstat(saved).catch(() => undefined);
    // With since at 60,000, files changed before 58,000 are left alone. The slack keeps a fresh
    // download whose time was rounded down.
    if (!found?.isFile() || found.mtimeMs < since - FILE_TIME_SLACK_MS) continue;

    // Moved before it is read, so the path in the event is the one where the file stays.
    const path = await keepDownload(outputDir, holderId, seq, saved);
    const content = await readDownloadText(path);
    const source = { task, sourceTool: 'browser_download', url: pageUrl ?? undefined, title: name };
    // Without an id for one of two reasons: the file was not read, or writeEvidence gave none. The
    // note on the next line tells them apart.
    const evidenceId = content.read && runWorkbench.writeEvidence({ ...source, content: content.text });
    const note = content.read ? 'Saved, but there is no place to keep its text here.' : content.note;
    const { bytes } = content;
    events.push({
      type: 'browser_download',
      connectionId,
      holder: holderId,
      seq,
      name,
      path,
      bytes,
      ...(pageUrl && { pageUrl }),
      ...(evidenceId ? { read: true, evidenceId } : { read: false, note }),
    });
    const file = `${name} (${formatSize(bytes)})`;
    notes.push(
      evidenceId
        ? `Tavrin read ${file} as evidence ${evidenceId}. Use read_evidence to read it.`
        : `Tavrin saved ${file} but did not read it: ${note}`,
    );
  }
  return { events, notes };
}

/** Answers with the id of the new document. */
export async function addBrowserDownloadToRoom(
  programId: string,
  file: string,
  workspaceId: string = DEFAULT_WORKSPACE_ID,
): Promise<string> {
  // Both sides are resolved to real paths, so a link that leads out of the output folder is
  // refused, while an output folder that is itself reached by a link still matches.
  const [real, output] = [file, browserAgentDirs().output].map(realPathOf);
  if (!real || !output || !liesIn(output, real)) {
    throw new ServiceError('NOT_FOUND', 'That file is not one the browser downloaded.');
  }
  // The file is read and the room looked up before the insert, so a refusal leaves no document
  // without a room.
  const content = await readDownloadText(real);
  if (!content.read) throw new ServiceError('BAD_REQUEST', content.note);
  if (!roomPrograms.localProgramDefinition(workspaceId, programId)) {
    throw new ServiceError('NOT_FOUND', 'Room not found in this workspace');
  }
  const now = timestamp();
  // The document holds the text that was read, not the file itself, and is named after the kept
  // file with its number, for example `1-receipt.txt`.
  const { id } = insertDocument({
    isImported: true,
    ...prepareArtifactContent({ type: 'document', content: content.text }),
    id: generateId(),
    workspaceId,
    name: basename(file),
    type: 'document',
    tags: ['browser-download'],
    createdAt: now,
    lastModified: now,
  });
  // Comes after the insert because the room is given the id of a document that must already exist.
  roomMaterials.addDocument(workspaceId, programId, id);
  return id;
}
