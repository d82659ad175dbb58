/*
 * Exercises the evidence store through its shared instance: filing and deduplication, reading by
 * scope, masking of secrets, and the clean-up of chats. Tasks are plain objects whose ids decide
 * the scope, and the write helper fills in whatever a case does not vary. Since the instance keeps
 * incognito rows in memory, the first test deletes its scope at the end, besides checking the
 * table directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { getDb, runWorkbenchEvidence } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runWorkbench, type EvidenceTask, type EvidenceText } from './runWorkbench.ts';

useTestDatabase();

const write = (task: EvidenceTask, more: Partial<EvidenceText> = {}) =>
  runWorkbench.writeEvidence({ task, sourceTool: 'fetch_web', content: 'Über 50% more', ...more });

test.each([false, true])('a text is kept once, for its own scope alone (incognito: %s)', (incognito) => {
  const task = { workspaceId: 'w', sessionId: 'chat', incognito };
  const url = 'https://a.org/x';
  // The id proves deduplication: a second write of the same text returns the first row's id. Each
  // entry in others changes one thing that is compared (raw address, tool, no address, content),
  // so each gets a row of its own.
  const id = write(task, { url })!;
  expect(write(task, { url })).toBe(id);
  const others = [
    write(task, { url: `${url}?utm_source=mail` }),
    write(task, { url, sourceTool: 'verify_records' }),
    write(task),
    write(task, { content: '50 less', title: 'Prices' }),
  ];
  expect(runWorkbench.listEvidence(task).map((row) => row.id)).toEqual([id, ...others].toReversed());
  // Five rows give three addresses: the one with utm_source normalises to the plain address, and
  // the two rows without an address are dropped.
  expect(runWorkbench.listEvidenceUrls('chat', incognito)).toEqual([url, url, url]);
  expect(runWorkbench.listEvidenceContent('chat', incognito, 1)).toMatchObject([{ content: '50 less' }]);
  // Four rows hold the default content. The small ü must match the capital one, and the percent
  // sign must count as a plain character.
  expect(runWorkbench.searchEvidence(task, 'über 50%')).toHaveLength(4);
  expect(runWorkbench.searchEvidence(task, 'PRICES')).toMatchObject([{ id: others[3] }]);

  expect(runWorkbench.readEvidence(id, task)).toEqual({
    content: 'Über 50% more',
    url,
    title: null,
    bytes: 14,
  });
  // Another workspace fails although the scope id is the same; an undefined sessionId leaves no
  // scope at all.
  for (const stranger of [{ workspaceId: 'other' }, { sessionId: 'other' }, { sessionId: undefined }]) {
    expect(runWorkbench.readEvidence(id, { ...task, ...stranger })).toBeNull();
    expect(runWorkbench.listEvidence({ ...task, ...stranger })).toEqual([]);
  }
  expect(getDb().select().from(runWorkbenchEvidence).all()).toHaveLength(incognito ? 0 : 5);
  runWorkbench.deleteEvidence(['chat']);
  expect(runWorkbench.listEvidence(task)).toEqual([]);
});

test('a secret of the task is not stored, whichever tool files the page', () => {
  const task = { workspaceId: 'w', runId: 'run', secretsAccessed: new Map([['tiger-lily', '[secret]']]) };
  write(task, { url: 'https://a.org/?k=tiger-lily', title: 'tiger-lily', content: 'Key: tiger-lily' });
  const rows = getDb().select().from(runWorkbenchEvidence).all();
  // The address and title carried the secret too, so the whole row is searched, including the
  // normalised address.
  expect(rows).toMatchObject([{ content: 'Key: [secret]' }]);
  expect(JSON.stringify(rows)).not.toContain('tiger');
});

test('chats lose their old and their surplus evidence, runs none', () => {
  onTestFinished(() => void vi.useRealTimers());
  // parentScopeId wins as the scope id, so these rows lie under "build", while runId still makes
  // them a run's.
  const run = { workspaceId: 'w', runId: 'rehearsal', parentScopeId: 'build' };
  const [oldChat, longChat] = [
    { workspaceId: 'w', sessionId: 'old' },
    { workspaceId: 'w', sessionId: 'long' },
  ];
  vi.setSystemTime('2026-01-01');
  write(run);
  write(oldChat);
  for (let i = 0; i < 250; i++) {
    // One minute apart, so that no two rows of the chat share a time: the clean-up deletes only
    // what is strictly older than the 200th newest row.
    vi.setSystemTime(Date.UTC(2026, 2, 1, 0, i));
    for (const task of [run, longChat]) write(task, { content: `${i}`, title: `${i}` });
  }
  // One row of the old chat is past 30 days, and the long chat loses 250 - 200 = 50, titles 0 to
  // 49. The run keeps all 251, even its row from January.
  expect(runWorkbench.gcSessionEvidence()).toBe(51);
  expect(runWorkbench.listEvidence(longChat).at(-1)?.title).toBe('50');
  expect(runWorkbench.listEvidenceContent('build', false, 1000)).toHaveLength(251);
});
