/*
 * Writes 5,000 generated log files of coding agents into a temporary folder and times how long
 * `scanCodingLogs` takes to read them. The first scan finds no cache and parses it all; the second
 * gets the same options, so it can use what the first left at `cachePath`. Between the two, the
 * memory of the process is read. The folder is removed at the end, even when a scan throws.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { scanCodingLogs } from '#main/workers/coding-agents/scanCodingLogs.ts';
import type { Figure } from './measuring.ts';

const FILES = 5000;
/** In bytes. What is measured on it is told for `WHOLE`. */
const SAMPLE = 400 * 1024 ** 2;
const WHOLE = 5 * 1024 ** 3;
const REPLIES_EACH = 8;

/** How long the logs of coding agents take to read, the first time and when nothing has changed. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    writeLogs(join(folder, 'claude/project'));
    const options = {
      claudeProjectsDir: join(folder, 'claude'),
      codexDirs: [],
      cachePath: join(folder, 'cache.json'),
      now: Date.now(),
      locate: async () => ({ url: null, root: null }),
    };
    const scan = async () => {
      const start = performance.now();
      const { summaries } = await scanCodingLogs(options);
      // A scan that skipped files would look fast, so a wrong count ends the benchmark instead of
      // giving a figure.
      if (summaries.length !== FILES) throw new Error(`Only ${summaries.length} logs were read`);
      return (performance.now() - start) / 1000;
    };
    const cold = await scan();
    const memory = process.memoryUsage().rss / 1024 ** 2;
    // The cold time is scaled from 400 MB to 5 GB, a factor of 12.8, so the limit of 180 s leaves
    // about 14 s for the sample. The second scan runs while this array is built, after the cold
    // one has finished.
    return [
      {
        name: 'logs of coding agents: 5 GB for the first time',
        value: (cold * WHOLE) / SAMPLE,
        unit: 's',
        limit: 180,
      },
      { name: 'logs of coding agents: memory while reading', value: memory, unit: 'MB', limit: 300 },
      { name: 'logs of coding agents: 5,000 unchanged', value: await scan(), unit: 's', limit: 2 },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Most of a log is what tools read, which nothing here needs. */
function writeLogs(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const timestamp = new Date().toISOString();
  // The line has 46 characters but takes 49 in JSON, where two quotes and the line break are
  // escaped, hence the division by 50. The count comes to 209.7, which `repeat` cuts to 209, so a
  // reply holds about 10 KB.
  const content = 'const price = "12.50"; // a line of a program\n'.repeat(
    SAMPLE / FILES / REPLIES_EACH / 50,
  );
  for (let file = 0; file < FILES; file++) {
    const lines = Array.from({ length: REPLIES_EACH }, (_, id) => {
      const usage = { input_tokens: 1000, output_tokens: 100 };
      const message = {
        id: `${id}`,
        model: 'claude-sonnet-5',
        usage,
        content: [{ type: 'text', text: content }],
      };
      return JSON.stringify({ type: 'assistant', timestamp, cwd: `/projects/${file % 20}`, message });
    });
    writeFileSync(join(folder, `${file}.jsonl`), lines.join('\n'));
  }
}
