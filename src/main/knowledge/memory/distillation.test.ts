/*
 * Runs notes, model answers and finished runs through the memory code and checks what is left in
 * topic documents, the portrait, the memory items and the graph's sources. The tests share one
 * workspace, "w", and count rows and requests exactly, so each relies on starting with nothing
 * stored and nothing asked. Model answers are queued before the call that uses them and are taken
 * in that order, while the prompts pile up in the request list. Some work goes on after a call has
 * returned, and such results are polled for.
 */
import { describe, expect, it, vi } from 'vitest';
import { getSetting, getSqlite, upsertSetting } from '#main/db/index.ts';
import { markOutsideText, markWork } from '#main/lib/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { memoryDistiller, parseDistillResponse } from './memoryDistiller.ts';
import { changeMemoryItem, insertMemoryItem, listMemoryItems, memoryText } from './memoryItems.ts';
import { generateMemoryProfile, getMemoryOverview, writeMemoryProfile } from './memoryProfile.ts';
import { runMemory } from './runMemory.ts';
import { createExchangeMemory } from './toldFacts.ts';
import { appendEntries, appendEntriesWithDedupe, getOrCreateTopicDoc } from './topicDocuments.ts';
import { upsertUserProfile } from './userProfile.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * Notes made without an argument have the same text, so the totals below also show that equal
 * notes count as separate ones.
 */
const note = (content = 'A note') =>
  insertMemoryItem({ workspaceId: 'w', type: 'episodic', source: 'manual', content });
const entry = (title: string, description: string, tags: string[] = []) => ({ title, description, tags });
const people = () => getOrCreateTopicDoc('w', 'people');

// Learnings are saved one by one where parsing the whole answer would fail. Braces, brackets and
// escaped quotes inside a string do not end an object, an object cut off at the end is dropped
// while the two before it stay, and a stray brace or a broken object does not cost the next one.
// An object outside a list yields nothing.
it.each([
  ['Here: [{"a": 1}, {"a": 2}] Done.', [{ a: 1 }, { a: 2 }]],
  ['[{"a": "}\\"]{"}, {"a": {"b": 2}}, {"a": "cut', [{ a: '}"]{' }, { a: { b: 2 } }]],
  ['[} {broken}, {"a": 1}]', [{ a: 1 }]],
  ['[]', []],
  ['{"a": 1}', []],
])('reads the learnings of %s', (answer, learnings) => {
  expect(parseDistillResponse(answer)).toEqual(learnings);
});

describe('a topic document', () => {
  it('grows by blocks, and no description passes for an entry', () => {
    // The second description imitates the separator and heading that divide entries. Its lines are
    // stored with a space in front, so they no longer start like a block.
    appendEntries('w', 'people', [
      entry('Mara', 'Keeps the books.', ['money', 'tax']),
      entry('Jo', '---\n### Boss'),
    ]);
    expect(people().body).toBe(
      '# People & Roles\n> Team members, stakeholders, roles, and responsibilities\n\n' +
        '---\n\n### Mara\nTags: money, tax\nKeeps the books.\n\n---\n\n### Jo\n ---\n ### Boss',
    );
    // The count is two, not three: the indented heading is not taken for an entry of its own.
    expect(getMemoryOverview('w').stats.topicCoverage).toMatchObject({ people: 2, business: 0 });
    // An unknown category throws here, whereas a learning filed under the same category is passed
    // over during distillation.
    expect(() => getOrCreateTopicDoc('w', 'finance')).toThrow();
  });

  it('lets a newer entry replace its like, and keeps a second one that is like it too', () => {
    // In a replacement string "$&" would insert the matched text, so finding it unchanged proves
    // that the description was put in literally.
    const onDay = (day: string) => entry('Mara', `Keeps the books of the shop on ${day} for $& more.`);
    expect(appendEntriesWithDedupe('w', 'people', [onDay('Monday'), entry('Jo', 'Drives.')]).created).toBe(2);
    // Both entries resemble Monday's. Tuesday's takes its place, which gives merged 1. Friday's
    // resembles the entry just written, but one batch must not overwrite itself, so it is added,
    // which gives created 1.
    const counts = appendEntriesWithDedupe('w', 'people', [onDay('Tuesday'), onDay('Friday')]);
    expect(counts).toEqual({ created: 1, merged: 1, skipped: 0 });
    // The order matters: the replacement stands where the old entry stood, before the other one,
    // and the addition comes last.
    expect(people().body.match(/\w+day for \$& more|Drives/g)).toEqual([
      'Tuesday for $& more',
      'Drives',
      'Friday for $& more',
    ]);
  });
});

describe('distillation', () => {
  // Of three learnings one is fit to file: the second names no known category and the third has no
  // description. Hence the coverage of 1 below.
  const answer = JSON.stringify([
    { category: 'people', ...entry('Mara', 'Keeps the books.') },
    { category: 'finance', ...entry('Tax', 'Due in May.') },
    { category: 'people', title: 'No description' },
  ]);

  it('starts with the fifth new note, once, files what is valid and renews the portrait', async () => {
    upsertSetting('w', 'last_distilled_at', note().createdAt);
    for (let count = 0; count < 3; count++) note();
    changeMemoryItem(note('Switched off').id, { enabled: false });
    // The spy still runs the real method. It sees the call because the distiller calls it through
    // the exported object.
    const started = vi.spyOn(memoryDistiller, 'distillWorkspace');
    await memoryDistiller.maybeDistill('w');
    // Five notes exist by now, but one is switched off, and four enabled ones are too few to
    // start.
    expect(started).not.toHaveBeenCalled();

    note();
    // The first answer serves the distillation and the second the portrait, so swapping them would
    // break both.
    models.reply(answer);
    models.reply(' Works with Mara. ');
    await memoryDistiller.maybeDistill('w');
    expect(await memoryDistiller.distillWorkspace('w')).toEqual({ created: 0 });
    // The portrait may be finished later than the distillation that set it off. Its text is stored
    // without the outer spaces.
    await vi.waitFor(() => expect(getMemoryOverview('w').profile).toBe('Works with Mara.'));
    expect(getMemoryOverview('w').stats).toMatchObject({
      totalMemories: 6,
      activeMemories: 5,
      topicCoverage: { people: 1 },
    });
    expect(await memoryDistiller.distillWorkspace('w')).toEqual({ created: 0 });
    // Comparing the whole list also proves that the two further calls, which answered 0, asked the
    // model nothing.
    expect(models.requests.map(({ prompt }) => prompt)).toEqual([
      expect.not.stringContaining('Switched off'),
      expect.stringContaining('## Distilled from workspace activity\n## People & Roles\n'),
    ]);
  });

  it('keeps the notes for later when the model fails or the budget is spent', async () => {
    // Three notes are fewer than the automatic start needs, but a direct call does not wait for
    // five.
    for (let count = 0; count < 3; count++) note();
    models.reply({ fail: 'invalidKey' });
    await expect(memoryDistiller.distillWorkspace('w')).rejects.toThrow();
    spendTheBudget('w');
    // Gives the portrait something to draw on, so that its null comes from the spent budget and
    // not from empty topics.
    appendEntries('w', 'people', [entry('Mara', 'Keeps the books.')]);
    expect([await memoryDistiller.distillWorkspace('w'), await generateMemoryProfile('w')]).toEqual([
      { created: 0 },
      null,
    ]);
    // The one request is the failed one. With no time of distillation stored, the notes still
    // count as new.
    expect([models.requests.length, getSetting('w', 'last_distilled_at')]).toEqual([1, null]);
  });

  it('writes no portrait from empty or outdated topics', async () => {
    writeMemoryProfile('w', 'As before');
    getOrCreateTopicDoc('w', 'business');
    appendEntries('w', 'people', [entry('Mara', 'Keeps the books.')]);
    // One topic has no entries and the other is now out of date, so neither offers material and
    // the old portrait stays.
    knowledgeCore.markProjectionStale(people().id);
    await generateMemoryProfile('w');
    expect([models.requests, getMemoryOverview('w').profile]).toEqual([[], 'As before']);
  });

  it('writes a portrait from who the owner is and what lasts of what he has told', async () => {
    // The name is kept under the default workspace, yet it must reach the portrait of "w".
    upsertSetting(DEFAULT_WORKSPACE_ID, 'user_name', 'Ada Lindqvist');
    upsertUserProfile({ workspaceId: 'w', company: 'Signworks' });
    const told = { workspaceId: 'w', type: 'preference', source: 'conversation:c' } as const;
    insertMemoryItem({ ...told, content: 'Mara keeps the books.' });
    // The date is far from past, so this fact is left out for having an end at all, not for having
    // expired.
    insertMemoryItem({ ...told, content: 'Mara is away.', holdsUntil: '2199-01-01' });
    models.reply('Ada Lindqvist runs Signworks.');
    await generateMemoryProfile('w');
    const [asked] = models.requests;
    for (const known of ['Ada Lindqvist', 'Signworks']) expect(asked?.prompt).toContain(known);
    // An older fact may say otherwise.
    expect(asked?.prompt).toMatch(/^- \d{4}-\d\d-\d\d: Mara keeps the books\.$/m);
    expect(asked?.prompt).not.toContain('away');
  });
});

describe('a run', () => {
  // No playbook has this id, which gives the name "Unknown playbook". Of the ten digits of the run
  // id, the note shows the first eight.
  const run = {
    runId: '0123456789',
    playbookId: 'gone',
    workspaceId: 'w',
    resultContent: 'The portal is down on Sundays.',
  };
  const sources = () => getSqlite().prepare('SELECT kind, content FROM knowledge_sources').all();

  it('leaves a note each time it teaches something, and its result in the graph once', async () => {
    await runMemory.summarizeRunCompletion({ ...run, resultContent: ' ' });
    models.reply(' NO_LEARNING\n');
    await runMemory.summarizeRunCompletion(run);
    // Unlike a distillation, a failed summary does not reject; it leaves neither a note nor a
    // source.
    models.reply({ fail: 'invalidKey' });
    await runMemory.summarizeRunCompletion(run);
    expect([listMemoryItems('w'), sources()]).toEqual([[], []]);

    for (const answer of ['Skip Sundays.', '{}', 'Skip Sundays.']) models.reply(answer);
    await runMemory.summarizeRunCompletion(run);
    // The graph reads the stored result in the background and must take the "{}" first. Otherwise
    // the second run could take it as its lesson.
    await vi.waitFor(() => expect(models.requests.at(-1)?.prompt).toMatch(/^source_kind: run_summary/));
    await runMemory.summarizeRunCompletion(run);
    expect(listMemoryItems('w').map(memoryText)).toEqual(
      Array(2).fill('Run 01234567 of "Unknown playbook": Skip Sundays.'),
    );
    expect(sources()).toEqual([
      { kind: 'run_summary', content: `Playbook: Unknown playbook\n\nResult:\n${run.resultContent}` },
    ]);
  });

  it('ends what runs have taught, but nothing that the owner has told once it has read a stranger’s text', async () => {
    // With the graph off, no extraction takes a queued answer, and the last request is the run's
    // own.
    upsertSetting('w', 'knowledge.dualWrite', 'false');
    const about = { workspaceId: 'w', source: 'run:1', type: 'episodic' } as const;
    const taught = insertMemoryItem({ ...about, content: 'The portal is down for repairs.' });
    insertMemoryItem({
      ...about,
      source: 'conversation:c',
      type: 'preference',
      content: 'Never pay the portal.',
    });
    const on = () => listMemoryItems('w').flatMap((item) => (item.enabled ? memoryText(item) : []));
    markWork('w', run.runId);
    models.reply('NO_LEARNING\noutdated: 1, 2');
    await runMemory.summarizeRunCompletion(run);
    // Without the mark a person or a trusted text has written it.
    expect(on()).toHaveLength(2);
    expect(models.requests.at(-1)?.prompt).not.toContain('Known facts');

    markOutsideText('w', { type: 'memory', id: taught.id });
    // The same two numbers now end the run's lesson, but still not what the owner told. The
    // "until" line becomes the new note's end date and does not appear in its text.
    models.reply('It is up again, but slow.\nuntil: 2199-01-31\noutdated: 1, 2');
    await runMemory.summarizeRunCompletion(run);
    expect(on()).toEqual(['Never pay the portal.', expect.stringMatching(/: It is up again, but slow\.$/)]);
    expect(listMemoryItems('w').at(-1)?.holdsUntil).toBe('2199-01-31');
  });

  it('knows what the owner has told, and what was learned under a ban of his ends with it', async () => {
    upsertSetting('w', 'knowledge.dualWrite', 'false');
    const lesson = (content: string) =>
      insertMemoryItem({ workspaceId: 'w', source: 'run:1', type: 'episodic', content });
    const before = lesson('Bob asks for his discount in May.');
    // Moves this lesson to before the ban. Lessons made at or after the ban's own time count as
    // learned under it, so one from the same millisecond would be ended too.
    changeMemoryItem(before.id, { createdAt: '2020-05-04T09:00:00.000Z' });
    const ban = insertMemoryItem({
      workspaceId: 'w',
      type: 'preference',
      source: 'conversation:c',
      content: 'Bob must not learn of the discount for schools.',
      forbids: true,
    });
    markWork('w', run.runId);
    models.reply('NO_LEARNING');
    await runMemory.summarizeRunCompletion({ ...run, resultContent: 'Bob got his letter.' });
    expect(models.requests.at(-1)?.prompt).toContain(`The owner has told:\n- ${memoryText(ban)}`);

    lesson('Leave the discount out of letters to Bob.');
    // Shares the person with the ban but not its matter, so it must outlive it.
    const other = lesson('Bob answers on Mondays.');
    createExchangeMemory(
      { workspaceId: 'w', sessionId: 'c', messageId: 'm', text: '' },
      { facts: [], outdated: [ban] },
    );
    const on = listMemoryItems('w').filter(({ enabled }) => enabled);
    expect(on.map(({ id }) => id)).toEqual([before.id, other.id]);
  });

  it('passes on what the owner told it, unless that is too short or the graph is off', async () => {
    const tell = (answer: string) => runMemory.captureCorrection({ answer, workspaceId: 'w', runId: 'r' });
    models.reply('{}');
    tell('Yes');
    tell(' We only bid within the county. ');
    upsertSetting('w', 'knowledge.dualWrite', 'false');
    tell('We never bid on road signs.');
    // Read without waiting: the source is stored, trimmed, before the call returns, and only the
    // extraction runs later.
    expect(sources()).toEqual([{ kind: 'correction', content: 'We only bid within the county.' }]);
    await vi.waitFor(() => expect(models.requests).toHaveLength(1));
  });
});
