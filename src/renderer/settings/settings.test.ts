/*
 * Table tests for the plain functions behind the settings screens: the search, the credential rows
 * and their filter, the wording of a last check, the grouping by date and the preview of a text.
 */
import { expect, it } from 'vitest';
import {
  buildCredentialRows,
  filterRows,
  formatLastChecked,
  type SourceEntry,
} from './credentials/credentialRows.ts';
import { groupByDate, truncate2 } from './memory/memoryTexts.ts';
import { searchSettings } from './searchSettings.ts';

// Upper case and outer spaces do not keep a query from matching, and a query of spaces alone finds
// nothing. The order of the targets is part of the expectation.
it.each([
  ['approval', ['default-approval', 'allowed-tools']],
  [' KEY api ', ['credentials']],
  ['usage', ['budget', 'usage', 'org-reporting', 'org-coding-agents', 'analytics']],
  ['  ', []],
])('finds the settings for %j', (query, targets) => {
  expect(searchSettings(query).map(({ target }) => target)).toEqual(targets);
});

const source: SourceEntry = {
  mcpId: 'finance',
  mcpName: 'Finance',
  sourceTypeId: 'quotes',
  label: 'Quotes',
  description: undefined,
  homepageUrl: undefined,
  credentialFields: [],
  storedFields: [],
  managed: false,
  playbooks: [{ id: 'p', name: 'Morning Brief' }],
  lastSuccess: null,
  lastError: null,
};
const spent = 'Daily allowance reached';

// Each case lays a partial state over `source`. The same allowance error reads differently by key:
// without a stored field the note advises adding one, with a stored `apiKey` the note is the error
// itself. A managed source that merely timed out still reads as managed and needs no attention.
it.each<[Partial<SourceEntry>, string, string | null, number]>([
  [{ lastError: 'No key' }, 'off', null, 1],
  [{ managed: true, lastError: 'Timed out' }, 'managed', null, 0],
  [
    { managed: true, lastError: spent },
    'failed',
    'Daily allowance used up — add your own key to keep running',
    1,
  ],
  [{ managed: true, lastError: spent, storedFields: ['apiKey'] }, 'failed', spent, 1],
  [{ storedFields: ['apiKey'] }, 'ok', null, 0],
])('reads a source with %j as %s', (state, status, note, needingAttention) => {
  const rows = buildCredentialRows({ providers: [], sources: [{ ...source, ...state }], custom: [] });
  expect(rows).toMatchObject([{ status, note }]);
  // Only the playbook's name holds "morning", so a hit also shows that playbooks are searched and
  // that the query is trimmed.
  expect(filterRows(rows, 'attention', ' morning ')).toHaveLength(needingAttention);
});

// The check is set at the epoch and "now" is given in milliseconds: 60 minutes make 3,600,000,
// which reads as an hour. The negative case is a check that lies in the future.
it.each([
  [-5, 'Just now'],
  [60, '1 hour ago'],
  [36 * 60, 'Yesterday'],
  [29 * 1440, '29 days ago'],
])('words a check %i minutes old', (minutes, text) => {
  expect(formatLastChecked(new Date(0).toISOString(), minutes * 60_000)).toBe(text);
});

// Months count from 0, so these are 16 March and 1 May. On the Sunday, the Friday before already
// falls outside the week; on 1 May, a Thursday, 29 April is still in the week although the month
// has changed.
it.each([
  ['a Sunday', new Date(2025, 2, 16, 9), ['Today', 'Yesterday', 'This Month']],
  ['the first of a month', new Date(2025, 4, 1, 9), ['Today', 'Yesterday', 'This Week']],
])('groups the last three days on %s', (_day, now, labels) => {
  // Deliberately out of order, so the order of the labels has to come from `groupByDate`.
  const items = [2, 0, 1].map((days) => ({
    createdAt: new Date(now.getTime() - days * 86_400_000).toISOString(),
  }));
  expect(groupByDate(items, now).map(({ label }) => label)).toEqual(labels);
});

// Headings, comments and the bullet are passed over, and "Pays after" is exactly the 10 characters
// allowed. A text of headings alone falls back to its first line, mark included.
it.each([
  ['# Title\n<!-- note -->\n• Pays after thirty days', 'Pays after…'],
  ['# Only\n## Heads', '# Only'],
])('previews %j', (content, preview) => {
  expect(truncate2(content, 10)).toBe(preview);
});
