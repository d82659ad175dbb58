/*
 * Keeps the latest clicks on suggestions as a JSON list in one workspace setting. Each click is
 * sorted into a category by the words of its suggestion, and readers get back those of the last 30
 * days.
 */
import { z } from 'zod';
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('suggestions');

const CLICKS_KEY = 'suggestion_clicks';
const CLICK_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;
const MAX_CLICKS = 50;

const ClickSchema = z.object({ type: z.string(), category: z.string(), timestamp: z.string() });
export type Click = z.infer<typeof ClickSchema>;

/** The first that matches decides. */
const CATEGORIES: readonly [RegExp, string][] = [
  [/debug|fix|error|fail/i, 'debug'],
  [/run\b|execute|start/i, 'run'],
  [/draft|write|report|status|summarize/i, 'writing'],
  [/plan|priorit|wrap up/i, 'planning'],
  [/github|slack|notion|integrat/i, 'integrations'],
  [/chat with|agent/i, 'agents'],
  [/create|set up|workflow|new/i, 'create'],
  [/search|find/i, 'search'],
];

/**
 * The order matters: "Fix the report" is debug, although it also matches writing. Text without a
 * match is general.
 */
export const inferCategory = (text: string): string =>
  CATEGORIES.find(([pattern]) => pattern.test(text))?.[1] ?? 'general';

/** Oldest first. A list that can't be read counts as empty, and the next click replaces it. */
export function loadRecentClicks(workspaceId: string): Click[] {
  const stored = getSetting(workspaceId, CLICKS_KEY) ?? '[]';
  const oldest = timestamp(Date.now() - CLICK_MAX_AGE_MS);
  try {
    // One malformed entry fails the whole list. Times are compared as strings, which needs a
    // format that sorts by time.
    return ClickSchema.array()
      .parse(JSON.parse(stored))
      .filter((click) => click.timestamp > oldest);
  } catch {
    return [];
  }
}

export function trackClick(
  suggestionId: string,
  type: string,
  workspaceId?: string,
  suggestionText?: string,
): void {
  log.info({ suggestionId, type }, 'Suggestion clicked');
  if (!workspaceId) return;
  const category = suggestionText ? inferCategory(suggestionText) : type;
  // Loading drops expired clicks, so each write also clears them out.
  const clicks = [...loadRecentClicks(workspaceId), { type, category, timestamp: timestamp() }];
  // The newest stand last, so the cut keeps them.
  upsertSetting(workspaceId, CLICKS_KEY, JSON.stringify(clicks.slice(-MAX_CLICKS)));
}
