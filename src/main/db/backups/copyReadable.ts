import { closeSync, copyFileSync, fstatSync, openSync, readSync, writeSync } from 'node:fs';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('database-backup');

/** As large as a page of the database, and no smaller than what a disk loses at once. */
const PIECE = 4096;
/** A disk that has lost more is away, or past being read. */
const MOST_LOST = 1000;

/** Copies a file. What the disk cannot read any more is left empty: one bad spot would else cost all the rest. */
export function copyReadable(path: string, copy: string): void {
  try {
    copyFileSync(path, copy);
  } catch (err) {
    if (!isUnreadable(err)) throw err;
    const lost = copyPieces(path, copy);
    log.error({ err, path, lost }, 'The disk could not read all of a database');
  }
}

const isUnreadable = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'EIO';

/** Returns how many could not be read. */
function copyPieces(path: string, copy: string): number {
  let lost = 0;
  const from = openSync(path, 'r');
  try {
    const to = openSync(copy, 'w');
    try {
      const { size } = fstatSync(from);
      for (let position = 0; position < size; position += PIECE) {
        const piece = Buffer.alloc(Math.min(PIECE, size - position));
        try {
          readSync(from, piece, 0, piece.length, position);
        } catch (err) {
          if (!isUnreadable(err) || ++lost > MOST_LOST) throw err;
          piece.fill(0);
        }
        writeSync(to, piece);
      }
    } finally {
      closeSync(to);
    }
  } finally {
    closeSync(from);
  }
  return lost;
}
