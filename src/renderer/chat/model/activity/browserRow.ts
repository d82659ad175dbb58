/*
 * Condenses a list of browser actions into the counts and label of one row, and supplies the tag
 * for an action's basis and a readable file size. Its functions are pure and share only the
 * constant tag table.
 */
import type { BrowserAction } from './browserRuns.ts';

interface RowSummary {
  total: number;
  running: number;
  failed: number;
  refused: number;
  downloads: number;
  live: boolean;
  label: string;
}

export function summarizeRow(
  actions: BrowserAction[],
  { turnActive, downloads = 0 }: { turnActive: boolean; downloads?: number },
): RowSummary {
  // A refused action counts under refused alone, even when its status is error. Once the turn is
  // over, an action still marked running is no longer counted as running, so an interrupted turn
  // does not look busy.
  const count = (matches: (action: BrowserAction) => boolean) => actions.filter(matches).length;
  const total = actions.length;
  return {
    total,
    running: turnActive ? count(({ status }) => status === 'running') : 0,
    failed: count(({ status, basis }) => status === 'error' && basis !== 'refused'),
    refused: count(({ basis }) => basis === 'refused'),
    downloads,
    live: turnActive,
    label: `Worked in the browser · ${total} ${total === 1 ? 'action' : 'actions'}`,
  };
}

interface ActionTag {
  label: string;
  tone: 'muted' | 'destructive';
}

const TAGS = new Map<string, ActionTag>([
  ['allowed_site', { label: 'Allowed site', tone: 'muted' }],
  ['approved', { label: 'You approved', tone: 'muted' }],
  ['room_grant', { label: 'Allowed in this room', tone: 'muted' }],
  ['replayed', { label: 'Replayed', tone: 'muted' }],
  ['refused', { label: 'Refused', tone: 'destructive' }],
  ['hand_off', { label: 'Handed off to you', tone: 'muted' }],
  ['took_over', { label: 'You took over', tone: 'muted' }],
]);

/** Why an action was allowed, or that it was not; undefined where there is nothing to say. */
export const actionTag = (basis: string): ActionTag | undefined => TAGS.get(basis);

/** A file size; empty for what is none. */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return '';
  if (bytes < 1024) return `${Math.round(bytes)} B`;
  // Units step by 1024 and stop at GB. Number drops a trailing ".0", so 1536 gives "1.5 KB" and
  // 2048 gives "2 KB".
  const power = bytes < 1024 ** 2 ? 1 : bytes < 1024 ** 3 ? 2 : 3;
  return `${Number((bytes / 1024 ** power).toFixed(1))} ${['B', 'KB', 'MB', 'GB'][power]}`;
}
