import { unpackBackup } from './packing.ts';

/** A program of its own: a database is opened at one go, and waits for it. */
const [packed = '', destination = ''] = process.argv.slice(2);
await unpackBackup(packed, destination);
