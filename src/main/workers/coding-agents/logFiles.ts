import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { LogFile } from './fileSummary.ts';

const LOG_ENDING = '.jsonl';
const CHUNK_BYTES = 1024 * 1024;
/** Longer lines are skipped: they hold whole files, and no usage. */
const MAX_LINE_BYTES = 32 * 1024 * 1024;
const MAX_DATE_DEPTH = 3;

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const logsIn = (folder: string): string[] =>
  entriesOf(folder).flatMap(({ name }) => (name.endsWith(LOG_ENDING) ? [join(folder, name)] : []));

export function findClaudeCodeLogs(projectsDir: string): LogFile[] {
  const projects = entriesOf(projectsDir).map(({ name }) => join(projectsDir, name));
  return projects.flatMap((project) => [
    ...logsIn(project).map((path) => ({ path, sessionId: basename(path, LOG_ENDING) })),
    ...entriesOf(project)
      .filter(({ name }) => !name.endsWith(LOG_ENDING))
      .flatMap(({ name: sessionId }) =>
        logsIn(join(project, sessionId, 'subagents')).map((path) => ({ path, sessionId, subagent: true })),
      ),
  ]);
}

/** Codex files its logs by year, month and day. */
export function findCodexLogs(folder: string, depth = MAX_DATE_DEPTH): LogFile[] {
  const nested = depth > 0 ? entriesOf(folder).filter(({ name }) => /^\d+$/.test(name)) : [];
  return [
    ...logsIn(folder).map((path) => ({ path, sessionId: basename(path, LOG_ENDING) })),
    ...nested.flatMap(({ name }) => findCodexLogs(join(folder, name), depth - 1)),
  ];
}

/**
 * The lines of a file of any size, one in memory at a time. Read synchronously, which is far faster: this runs on
 * a thread of its own, and whoever wants to stop it ends the thread.
 */
export function* readLines(path: string): Generator<string> {
  const file = openSync(path, 'r');
  try {
    const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
    /** The beginning of a line whose end is in a later chunk. */
    let begun: Buffer[] = [];
    let begunBytes = 0;
    for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
      let start = 0;
      for (let end = chunk.indexOf(10); end !== -1 && end < length; end = chunk.indexOf(10, start)) {
        if (begunBytes === 0) yield chunk.toString('utf8', start, end);
        else if (begunBytes > MAX_LINE_BYTES) yield '';
        else yield Buffer.concat([...begun, chunk.subarray(start, end)]).toString('utf8');
        begun = [];
        begunBytes = 0;
        start = end + 1;
      }
      begunBytes += length - start;
      if (begunBytes > MAX_LINE_BYTES) begun = [];
      else if (length > start) begun.push(Buffer.from(chunk.subarray(start, length)));
    }
    if (begunBytes > 0 && begunBytes <= MAX_LINE_BYTES) yield Buffer.concat(begun).toString('utf8');
  } finally {
    closeSync(file);
  }
}
