import { createReadStream, createWriteStream, renameSync, rmSync, statSync } from 'node:fs';
import { Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { constants, createZstdCompress, createZstdDecompress } from 'node:zlib';
import { packedName, syncFile, unfinished } from './files.ts';

/** A year of work fills most of a gigabyte, and seven whole copies of it most of a small disk. */

/** Small pieces take several times as long. */
const PIECE = { highWaterMark: 1 << 20, chunkSize: 1 << 20 };

/** Puts a packed file in place of a backup, once it was read back whole. */
export async function packBackup(backupPath: string): Promise<void> {
  const packed = packedName(backupPath);
  const copy = unfinished(packed);
  try {
    const checked = createZstdCompress({ ...PIECE, params: { [constants.ZSTD_c_checksumFlag]: 1 } });
    await pipeline(createReadStream(backupPath, PIECE), checked, createWriteStream(copy));
    let size = 0;
    const count = new Writable({
      write(piece: Buffer, _encoding, done) {
        size += piece.length;
        done();
      },
    });
    await pipeline(createReadStream(copy, PIECE), createZstdDecompress(PIECE), count);
    if (size !== statSync(backupPath).size) throw new Error('The packed backup is not whole');
    syncFile(copy);
    renameSync(copy, packed);
    rmSync(backupPath);
  } catch (err) {
    rmSync(copy, { force: true });
    throw err;
  }
}

export const unpackBackup = (packed: string, destination: string): Promise<void> =>
  pipeline(createReadStream(packed, PIECE), createZstdDecompress(PIECE), createWriteStream(destination));
