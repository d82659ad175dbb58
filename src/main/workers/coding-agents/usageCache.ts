import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { pricingFingerprint } from './codingAgentPrices.ts';
import { recordOf, type FileSummary } from './fileSummary.ts';
import type { GitLocation } from './gitLocation.ts';

const CACHE_VERSION = 1;

export interface CachedFile {
  size: number;
  mtimeMs: number;
  summary: FileSummary;
}

export interface UsageCache {
  /** By the path of the log. */
  files: Map<string, CachedFile>;
  /** By the folder that was worked in. */
  remotes: Map<string, GitLocation & { checkedAt: number }>;
}

/** What earlier scans found; summaries only as long as no price has changed. */
export function loadCache(path: string): UsageCache {
  const empty: UsageCache = { files: new Map(), remotes: new Map() };
  try {
    const stored = recordOf(JSON.parse(readFileSync(path, 'utf8')));
    const files = recordOf(stored?.files);
    const remotes = recordOf(stored?.remotes);
    if (stored?.version !== CACHE_VERSION || !files || !remotes) return empty;
    const isPricedAlike = stored.prices === pricingFingerprint();
    return {
      files: new Map(isPricedAlike ? (Object.entries(files) as [string, CachedFile][]) : []),
      remotes: new Map(Object.entries(remotes) as [string, GitLocation & { checkedAt: number }][]),
    };
  } catch {
    return empty;
  }
}

/** For this user's eyes only: it names their folders. */
export function saveCache(path: string, { files, remotes }: UsageCache): void {
  const cache = {
    version: CACHE_VERSION,
    prices: pricingFingerprint(),
    files: Object.fromEntries(files),
    remotes: Object.fromEntries(remotes),
  };
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const draft = `${path}.new`;
  writeFileSync(draft, JSON.stringify(cache), { mode: 0o600 });
  renameSync(draft, path);
}
