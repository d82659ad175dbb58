/*
 * Reads a file whole into memory and wraps it as a window response, its content type taken from
 * the ending of its name. It does not limit which paths may be read, so a caller has to settle
 * that first.
 */
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import type { WindowResponse } from '#main/contracts/desktop.ts';

const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.md': 'text/markdown; charset=utf-8',
  '.csv': 'text/csv; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.pdf': 'application/pdf',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

/** A file as a response, or null when there is none. */
export async function fileResponse(path: string): Promise<WindowResponse | null> {
  try {
    const body = await readFile(path);
    return {
      headers: {
        'Content-Type': contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream',
        'Content-Length': String(body.byteLength),
        'X-Content-Type-Options': 'nosniff',
      },
      body,
    };
  } catch (error) {
    // A missing path, a folder and a path that leads through a plain file all count as no file,
    // which the callers turn into 404. Any other failure, such as denied access, rejects.
    const code = (error as NodeJS.ErrnoException).code;
    if (code === 'ENOENT' || code === 'EISDIR' || code === 'ENOTDIR') return null;
    throw error;
  }
}
