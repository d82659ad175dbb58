/** Ends the engine's process when Tavrin is gone or it grows too large. A thread, since a statement can block the main one. */
import { read } from 'node:fs';
import { MAX_PROCESS_BYTES } from '../limits.ts';

const LOOK_EVERY_MS = 50;
const STANDARD_INPUT = 0;

// An orderly exit would wait for the statement.
const end = () => process.kill(process.pid, 'SIGKILL');

read(STANDARD_INPUT, Buffer.alloc(1), 0, 1, null, end);
setInterval(() => {
  if (process.memoryUsage.rss() > MAX_PROCESS_BYTES) end();
}, LOOK_EVERY_MS);
