/*
 * Fetches an update package and hands out its path only after checking the complete file on disk
 * against the manifest. What an earlier attempt left behind decides whether the download is
 * skipped, continued or begun anew. An interrupted transfer keeps its partial file, while a
 * finished one that does not match is deleted.
 */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Manifest } from './readManifest.ts';
import { keepOnly } from './versionFolders.ts';

const DOWNLOAD_TIMEOUT_MS = 60 * 60_000;

/**
 * Downloads a package into a folder of its own and returns its path once size and digest are right. A
 * download that was cut off goes on where it stopped.
 */
export async function downloadPackage(
  { file, size, sha512 }: Manifest,
  { feedUrl, folder, signal }: { feedUrl: URL; folder: string; signal: AbortSignal },
): Promise<string> {
  // Named after the digest, so a partial file is only ever continued for the same announced
  // content.
  const path = join(folder, `${sha512.slice(0, 32)}.tar.gz`);
  await keepOnly(folder, basename(path));

  const present = await sizeOf(path);
  // With an announced size of 1000, 400 bytes present are continued from 400, 1000 go straight to
  // the digest, and 1200 are deleted and fetched from 0.
  if (present > size) await rm(path);
  if (present !== size) {
    await fetchRest(new URL(file, feedUrl), path, { from: present < size ? present : 0, size, signal });
  }
  const digest = createHash('sha512');
  await pipeline(createReadStream(path), digest, { signal });
  if ((await sizeOf(path)) !== size || digest.digest('hex') !== sha512) {
    await rm(path);
    throw new Error('The downloaded update is not the one that was announced; it was deleted');
  }
  return path;
}

/**
 * A file that is missing counts as 0 bytes.
 */
const sizeOf = async (path: string): Promise<number> => (await stat(path).catch(() => undefined))?.size ?? 0;

async function fetchRest(
  url: URL,
  path: string,
  { from, size, signal }: { from: number; size: number; signal: AbortSignal },
): Promise<void> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS)]);
  const response = await fetch(url, {
    headers: { 'accept-encoding': 'identity', ...(from > 0 && { range: `bytes=${from}-` }) },
    signal: limit,
  });
  if (!response.ok || !response.body) {
    throw new Error(`The update could not be downloaded: status ${response.status}`);
  }
  // A server may ignore the range and send everything with status 200. The file is then
  // overwritten and counted from 0, since appending would double its beginning.
  const goesOn =
    response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${from}-`);
  let length = goesOn ? from : 0;
  await pipeline(
    response.body,
    async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        length += chunk.length;
        // Checked before the chunk is passed on, so the file never grows beyond the announced
        // size.
        if (length > size) throw new Error('The update is larger than announced');
        yield chunk;
      }
    },
    createWriteStream(path, { flags: goesOn ? 'a' : 'w', mode: 0o600 }),
    { signal: limit },
  );
}
