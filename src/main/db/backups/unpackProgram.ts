import { unpackBackup } from './packing.ts';

/** A program of its own: a database is opened at one go, and waits for it. */
await unpackBackup(process.argv[2] ?? '');
