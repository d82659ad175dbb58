/*
 * Checks how settings of a workspace and of the installation are stored, and which changes of a
 * workspace setting reach the audit trail. Each test works on the database that useTestDatabase
 * provides. Tests that look at audit events first swap the audit trail for one that collects into
 * an array; the test of a missing audit log leaves it alone and reads a counter instead.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { type AuditEvent } from '../audit/auditEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { getDb } from '../connection/current.ts';
import { workspaceSettings } from '../tables/index.ts';
import { unrecordedOperationalCount } from '../unrecordedEvents.ts';
import { getAppSetting, insertAppSettingOnce, setAppSetting } from './appSettings.ts';
import { deleteSetting, getSetting, upsertSetting } from './workspaceSettings.ts';

useTestDatabase();

/**
 * Puts a collecting audit trail in place for the running test and returns the array that it fills,
 * so it must be called before the writes whose events are expected.
 */
function recordedEvents(): AuditEvent[] {
  const events: AuditEvent[] = [];
  const auditLenient = (_workspaceId: string, event: AuditEvent) => {
    events.push(event);
    return null;
  };
  // One function stands in for both ways of auditing, so an event is caught whichever is used.
  // What replaceAuditTrail returns runs when the test ends, failed or not.
  onTestFinished(replaceAuditTrail({ auditLenient, auditStrict: auditLenient }));
  return events;
}

it('keeps one row for each workspace and key', () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) });
  onTestFinished(() => void vi.useRealTimers());
  upsertSetting('a', 'default_model', 'small');
  upsertSetting('b', 'default_model', 'other');
  // Moves the clock by 5 ms, so that the second write to a shows in updatedAt while the row of b
  // keeps its time.
  vi.advanceTimersByTime(5);
  upsertSetting('a', 'default_model', 'large');
  expect(getDb().select().from(workspaceSettings).all()).toEqual([
    { workspaceId: 'a', key: 'default_model', value: 'large', updatedAt: '2026-01-01T00:00:00.005Z' },
    { workspaceId: 'b', key: 'default_model', value: 'other', updatedAt: '2026-01-01T00:00:00.000Z' },
  ]);
  deleteSetting('a', 'default_model');
  expect([getSetting('a', 'default_model'), getSetting('b', 'default_model')]).toEqual([null, 'other']);
});

// The last two rows pin the limit of length: a value of 120 characters is recorded whole, one of
// 121 only as its length.
it.each([
  ['programs.inboxLedger', 'true', { from: null, to: 'true' }],
  ['integration.ApiTOKEN', 'abc', { from: null, to: '[redacted]' }],
  ['policy', 'x'.repeat(120), { from: null, to: 'x'.repeat(120) }],
  ['policy', 'x'.repeat(121), { from: null, to: '[121 chars]' }],
])('records what %s was set to, once', (key, value, details) => {
  const events = recordedEvents();
  upsertSetting('a', key, value);
  // The same value again must add no event, which is why one is expected after two writes.
  upsertSetting('a', key, value);
  expect(events).toEqual([
    {
      action: 'setting.change',
      outcome: 'success',
      objectType: 'setting',
      objectId: key,
      objectName: key,
      trigger: 'manual',
      details,
    },
  ]);
});

it('tells changes of retention apart and leaves out what is no matter of governance', () => {
  const events = recordedEvents();
  for (const key of ['knowledge.x', 'authoring.x', 'program.extras.x', 'user_name'])
    upsertSetting('a', key, '1');
  expect(events).toEqual([]);
  upsertSetting('a', 'audit.retentionDays', '365');
  upsertSetting('a', 'audit.retentionDays', '90');
  // Deleting must leave no third event: toMatchObject also compares the length of the array.
  deleteSetting('a', 'audit.retentionDays');
  expect(events).toMatchObject([
    { action: 'retention.change' },
    { action: 'retention.change', details: { from: '365', to: '90' } },
  ]);
});

it('stores a setting and counts the event when there is no audit log', () => {
  // Only the difference counts, since the counter may not start at 0. Of the two equal writes
  // below just the first is a change, hence one more.
  const before = unrecordedOperationalCount();
  upsertSetting('a', 'default_model', 'small');
  upsertSetting('a', 'default_model', 'small');
  expect(getSetting('a', 'default_model')).toBe('small');
  expect(unrecordedOperationalCount()).toBe(before + 1);
});

it('replaces a setting of the installation, but not one that is written once', () => {
  setAppSetting('key', 'first');
  setAppSetting('key', 'second');
  // Returns the value that stands afterwards: second, as the key was taken, not the third that was
  // offered.
  expect(insertAppSettingOnce('key', 'third')).toBe('second');
  expect(insertAppSettingOnce('marker', 'first')).toBe('first');
  expect([getAppSetting('key'), getAppSetting('marker'), getAppSetting('none')]).toEqual([
    'second',
    'first',
    null,
  ]);
});
