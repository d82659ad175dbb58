/*
 * Turns the log files on disk into usage summaries for a window of days that ends today in UTC.
 * Each log's size and modification time are held against the cache, and only new or changed logs
 * are read line by line and summarized. The cache is both input and result: reading fills it, old
 * entries are then dropped from it, and the summaries returned are taken from what remains. Only
 * after that are the working folders resolved to repositories, and the cache is saved last, so
 * that it holds those answers as well.
 */
import { statSync, type Stats } from 'node:fs';
import {
  addDays,
  CODING_AGENTS_LIMITS,
  utcDay,
  type CodingTool,
} from '#shared/schemas/codingAgentsSection.ts';
import type { FileSummary, LogFile } from './fileSummary.ts';
import { gitLocation, type GitLocation } from './gitLocation.ts';
import { findClaudeCodeLogs, findCodexLogs, readLines } from './logFiles.ts';
import { summarizeClaudeCodeLog, summarizeCodexLog } from './summarizeLogs.ts';
import { loadCache, saveCache, type UsageCache } from './usageCache.ts';

const REMOTE_TTL_MS = 24 * 60 * 60_000;

/** Where coding agents keep their logs, and what was read of them before. */
export interface CodingLogPaths {
  claudeProjectsDir: string;
  codexDirs: string[];
  cachePath: string;
}

export interface ScanOptions extends CodingLogPaths {
  /** In milliseconds since the epoch. */
  now: number;
  locate?: (folder: string) => Promise<GitLocation>;
}

export interface CodingScan {
  windowStart: string;
  windowEnd: string;
  summaries: FileSummary[];
  files: Record<CodingTool, { read: number; unrecognized: number }>;
  /** By the folder that was worked in. */
  locations: Map<string, GitLocation>;
}

/** Reads the logs that changed since the last scan. Nothing in a log can stop it. */
export async function scanCodingLogs(options: ScanOptions): Promise<CodingScan> {
  const { now, claudeProjectsDir, codexDirs, cachePath } = options;
  const windowEnd = utcDay(now);
  // Both ends belong to the window: one of 30 days starts 29 days before its end.
  const windowStart = addDays(windowEnd, 1 - CODING_AGENTS_LIMITS.windowDays);
  const cache = loadCache(cachePath);
  const files = { claude_code: { read: 0, unrecognized: 0 }, codex: { read: 0, unrecognized: 0 } };
  const met = new Set<string>();

  const read = (tool: CodingTool, logs: LogFile[], summarize: typeof summarizeCodexLog) => {
    for (const log of logs) {
      const stats = examine(log.path);
      // A log last written before the window began is passed over unread, since it can hardly hold
      // a day within it.
      if (!stats?.isFile() || stats.mtimeMs < Date.parse(`${windowStart}T00:00:00.000Z`)) continue;
      met.add(log.path);
      files[tool].read++;
      const summary = summaryOf(log, stats, cache, summarize);
      // An empty log is not unrecognized: it may just have been created. One that failed to be
      // read is, as is one with content but no known record.
      if (!summary || (stats.size > 0 && !summary.recognized)) files[tool].unrecognized++;
    }
  };
  read('claude_code', findClaudeCodeLogs(claudeProjectsDir), summarizeClaudeCodeLog);
  for (const folder of codexDirs) read('codex', findCodexLogs(folder), summarizeCodexLog);

  // Takes the last of the days as the latest, so they must be in ascending order. A summary
  // without days is outside the window.
  const isInWindow = ({ days }: FileSummary) => (days.at(-1) ?? '') >= windowStart;
  for (const [path, { summary }] of cache.files) {
    // A log met in this scan keeps its entry even when its days are too old; otherwise it would be
    // read again each time.
    if (!met.has(path) && !isInWindow(summary)) cache.files.delete(path);
  }
  // A log that was deleted counts until it has left the window.
  const summaries = [...cache.files.values()].map(({ summary }) => summary).filter(isInWindow);
  const locations = await locateFolders(summaries, cache, options);
  saveCache(cachePath, cache);
  return { windowStart, windowEnd, summaries, files, locations };
}

function examine(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** Null for a log that could not be read. */
function summaryOf(
  log: LogFile,
  { size, mtimeMs }: { size: number; mtimeMs: number },
  cache: UsageCache,
  summarize: typeof summarizeCodexLog,
): FileSummary | null {
  const known = cache.files.get(log.path);
  if (known?.size === size && known.mtimeMs === mtimeMs) return known.summary;
  try {
    const summary = summarize(readLines(log.path), log);
    // Stored only once the whole log was summarized. After a failure an earlier entry stays with
    // its old size and time, so its summary still counts and the next scan tries again.
    cache.files.set(log.path, { size, mtimeMs, summary });
    return summary;
  } catch {
    return null;
  }
}

async function locateFolders(
  summaries: FileSummary[],
  { remotes }: UsageCache,
  { now, locate = gitLocation }: ScanOptions,
): Promise<Map<string, GitLocation>> {
  const locations = new Map<string, GitLocation>();
  // The set has each folder looked up once, however many sessions worked in it; summaries without
  // a folder drop out.
  for (const folder of new Set(summaries.flatMap(({ cwd }) => cwd ?? []))) {
    const known = remotes.get(folder);
    if (known && now - known.checkedAt < REMOTE_TTL_MS) {
      locations.set(folder, known);
      continue;
    }
    const { url, root } = await locate(folder);
    // A repository that was moved or deleted since still belongs to whom it belonged to.
    const location = { url: url ?? known?.url ?? null, root };
    remotes.set(folder, { ...location, checkedAt: now });
    locations.set(folder, location);
  }
  return locations;
}
