/*
 * Drives the editing sessions against a fake main process whose requests and answers wait in two
 * queues until a test releases them. A call changes the stored row only when its request is taken
 * off the first queue, and the window learns the result only when its answer leaves the second.
 * Timers are fake too, so draft pauses and retries pass only when a test moves the clock. One
 * randomised test searches the interleavings for lost text, and the others pin down single rules
 * of loading, saving, conflicts and draft comparison.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import {
  applyExternalUpdate,
  beginLoad,
  discardDraft,
  hydrateFromServer,
  save,
  setDraftContent,
} from './artifactSessionStore.ts';
import { cancelDraftPersistence, flushAllDrafts } from './draftPersistence.ts';
import { makeDraft } from './makeDraft.ts';
import {
  configureArtifactSessionStore,
  getArtifactSession,
  useArtifactSessions,
  type SessionClient,
} from './sessions.ts';

const id = 'a';
const session = () => getArtifactSession(id)!;
/**
 * With zero it lets waiting promise callbacks run without moving the clock, so a draft's pause
 * does not end.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const refusal = (code: string) => Object.assign(new Error(code), { data: { code } });

/**
 * The texts that a save was told to keep before it replaced them.
 */
let versions: string[];

/** The main process behind a slow channel: calls arrive in order, their answers in any. */
function createMain() {
  versions = [];
  let clock = 0;
  // Each call is one millisecond later than the last. ISO strings of this form sort by time, which
  // the store's comparison of content times relies on.
  const tick = () => new Date(++clock).toISOString();
  const row = { content: 'start', contentModifiedAt: tick(), draftContent: null as string | null };
  // Changes the one row in place and, like a real content write, clears the stored draft.
  const write = (content: string) =>
    Object.assign(row, { content, contentModifiedAt: tick(), draftContent: null });
  const requests: ((fails: boolean) => void)[] = [];
  const answers: (() => void)[] = [];
  const procedure = <Input>(run: (input: Input) => unknown) => ({
    mutate: (input: Input) =>
      new Promise((resolve, reject) => {
        // Nothing runs when `mutate` is called. The input is applied on arrival, against the row
        // as it is by then, and a failing request leaves the row untouched.
        requests.push((fails) => {
          try {
            if (fails) throw refusal('INTERNAL_SERVER_ERROR');
            // The procedure may return the live row, so the copy keeps later writes out of an
            // answer that is still on its way.
            const answer = structuredClone(run(input));
            answers.push(() => resolve(answer));
          } catch (error) {
            answers.push(() => reject(error as Error));
          }
        });
      }),
  });
  const artifacts = {
    update: procedure(
      (input: { content: string; contentModifiedAtExpected: string; keepReplaced?: true }) => {
        if (input.contentModifiedAtExpected !== row.contentModifiedAt) throw refusal('CONFLICT');
        // Has to come before the write, which overwrites the text to be kept.
        if (input.keepReplaced) versions.push(row.content);
        return write(input.content);
      },
    ),
    saveDraft: procedure(({ draftContent }: { draftContent: string }) => (row.draftContent = draftContent)),
    clearDraft: procedure(() => (row.draftContent = null)),
  };
  configureArtifactSessionStore({ artifacts } as unknown as SessionClient);

  const load = () => {
    beginLoad(id);
    // Skips the queues. Plain text of type `html` is no JSON, so drafts here are compared as bare
    // text.
    hydrateFromServer(id, { ...row, type: 'html' });
  };
  return {
    row,
    requests,
    answers,
    write,
    load,
    /** The bridge reads the row now, and hears of it later. */
    announce(agentActive = false) {
      // A copy, because the row may have moved on by the time this is delivered. That is how an
      // overtaken read comes about.
      const read = { ...row };
      answers.push(() => applyExternalUpdate(id, read, { agentActive }));
    },
    // An answer can set off another call, so the queues are looked at again after each round.
    // Calls that still wait for a timer are not covered, as no time passes.
    async drain() {
      await settle();
      while (requests.length + answers.length > 0) {
        requests.shift()?.(false);
        answers.shift()?.();
        await settle();
      }
    },
    async reload() {
      flushAllDrafts();
      await this.drain();
      useArtifactSessions.setState({ sessions: {} });
      // Timers live outside the session store. One left behind would keep the next edit from
      // scheduling its own.
      cancelDraftPersistence(id);
      load();
    },
  };
}

let main: ReturnType<typeof createMain>;

function openWindow() {
  cancelDraftPersistence(id);
  useArtifactSessions.setState({ sessions: {} });
  main = createMain();
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  openWindow();
});
afterEach(() => void vi.useRealTimers());

test('no interleaving of typing, saves, agents, failures and reloads loses what the owner typed', async () => {
  for (let seed = 1; seed <= 300; seed++) {
    let state = seed * 7919;
    // A repeatable generator, so a failing seed can be run again. Seed 1 starts from 7919; its
    // first draw is 7919 × 48271 = 382258049, and modulo the 12 steps that picks index 5. The
    // products stay below 2^53 and so are exact.
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
    openWindow();
    main.load();
    /** The owner's last text. Somebody else may replace it only after it has been stored. */
    let typed = 'start';
    const replaced = new Set<string>();
    const type = (text: string) => setDraftContent(id, (typed = text));
    const shown = () => session().editorContent;

    const steps: ((step: number) => unknown)[] = [
      (step: number) => type(`${shown()} k${step}`),
      (step: number) => type(`${shown()} k${step}`),
      () => shown().includes(' k') && type(shown().replace(/ \S+$/, '')),
      () => void save(id).catch(() => {}),
      () => main.requests.shift()?.(false),
      () => main.requests.shift()?.(random(2) === 0),
      () => main.answers.shift()?.(),
      () => main.answers.splice(random(main.answers.length + 1), 1)[0]?.(),
      () => main.announce(),
      () => settle(random(700)),
      (step: number) => {
        // Noted before the write, while the row still holds the text that is about to be replaced.
        replaced.add(main.row.content);
        main.write(`${main.row.content} agent${step}`);
        main.announce(random(2) === 0);
      },
      () => random(4) === 0 && main.reload(),
    ];
    for (let step = 0; step < 60; step++) {
      await steps[random(steps.length)]!(step);
      await settle();
      // The editor may show something other than the last typed text only if that text was stored
      // when an agent wrote over it, and then it must show an agent's text.
      if (shown() !== typed) {
        expect([...replaced], `seed ${seed}, step ${step}`).toContain(typed);
        expect(shown()).toMatch(/agent\d+$/);
      }
      expect(session().draft.kind === 'pending', `seed ${seed}`).toBe(shown() !== session().cleanContent);
    }

    // Left alone, the window and the store come to agree, so that a crash loses nothing either.
    main.announce();
    await main.drain();
    // Longer than the pause of 500 ms and the retry of 3000 ms together, so a draft flush that is
    // due gets sent. The second drain delivers it.
    await settle(5000);
    await main.drain();
    expect(main.row.draftContent ?? main.row.content, `seed ${seed}`).toBe(shown());

    const last = shown();
    // Not awaited yet: the save waits for an answer that only the drain delivers.
    const saved = save(id);
    await main.drain();
    await saved;
    expect(main.row).toMatchObject({ content: last, draftContent: null });
    expect(session().status).toBe('clean');
  }
});

test('what is typed during a load becomes the draft, and an outside change waits for the load', () => {
  beginLoad(id);
  setDraftContent(id, 'early');
  // Copied before the agent writes, so the load brings in an older row than the update already
  // held. The early typing also wins over the stored `older draft`.
  const loaded = { ...main.row, type: 'html' as const, draftContent: 'older draft' };
  applyExternalUpdate(id, main.write('agent'), { agentActive: false });
  hydrateFromServer(id, loaded);
  expect(session()).toMatchObject({
    status: 'external_changed',
    editorContent: 'early',
    cleanContent: 'agent',
  });
});

test('a save is refused while an agent is at work, and no longer once it has stopped', async () => {
  main.load();
  setDraftContent(id, 'mine');
  applyExternalUpdate(id, main.write('agent'), { agentActive: true });
  await main.drain();
  expect(session().status).toBe('agent_editing');
  await expect(save(id, { agentActive: true })).rejects.toThrow('Cannot save while the agent is editing');
  expect(main.requests).toEqual([]);

  // The second save waits for the first and then sends the new content time. Sent side by side,
  // both would carry the old time and one would be refused.
  await Promise.all([save(id), save(id), main.drain()]);
  expect(main.row.content).toBe('mine');
});

test('the write that a draft hides is kept as a version, also when the first save fails', async () => {
  main.load();
  setDraftContent(id, 'mine');
  applyExternalUpdate(id, main.write('agent'), { agentActive: false });
  await main.drain();
  const failed = save(id).catch(() => {});
  // Lets the update reach the queue, so that the next line has a request to fail.
  await settle();
  main.requests.shift()?.(true);
  await Promise.all([failed, main.drain()]);
  expect(session().status).toBe('error');
  // The failed save must leave the mark that a write is hidden. The first save here then keeps
  // `agent` and clears the mark, so the second does not add `mine, more` to the versions.
  for (const text of ['mine, more', 'mine, still more']) {
    setDraftContent(id, text);
    await Promise.all([save(id), main.drain()]);
  }
  expect([main.row.content, versions]).toEqual(['mine, still more', ['agent']]);
});

test('a stale save keeps the draft until the owner gives it up', async () => {
  main.load();
  setDraftContent(id, 'mine');
  // Not announced, so the window still expects the old content time and its save is refused. This
  // write also cleared the stored draft; the flush after the refusal puts `mine` back.
  main.write('theirs');
  await Promise.all([expect(save(id)).rejects.toThrow('CONFLICT'), main.drain()]);
  expect(session()).toMatchObject({ status: 'external_changed', error: { code: 'CONFLICT' } });
  expect(main.row).toMatchObject({ content: 'theirs', draftContent: 'mine' });

  // Giving up a draft falls back to the text the window knows as stored, which would still be
  // `start` without this.
  main.announce();
  await main.drain();
  await Promise.all([discardDraft(id), main.drain()]);
  expect(session()).toMatchObject({ status: 'clean', editorContent: 'theirs' });
  expect(main.row.draftContent).toBeNull();
});

const paragraph = (text: string, props = {}) =>
  JSON.stringify({
    schemaVersion: 1,
    blocks: [{ id: 'p', type: 'paragraph', props, content: [{ type: 'text', text }] }],
  });
const sheet = (row: object) =>
  JSON.stringify({ sheets: [{ id: 's', name: 'S', columns: [{ field: 'a' }], rows: [row] }] });

// Pairs of stored text and editor text. Spelling and default properties make no draft in a note,
// but a cell that happens to be called `checked` is data, and its value counts.
test.each<[string, ArtifactType, string, string, string]>([
  ['default properties', 'note', paragraph('a'), paragraph('a', { textColor: 'default' }), 'none'],
  ['another order', 'note', paragraph('a', { x: 1, y: 2 }), paragraph('a', { y: 2, x: 1 }), 'none'],
  ['an emptied editor', 'note', paragraph('a'), paragraph(''), 'none'],
  ['an alignment', 'note', paragraph('a'), paragraph('a', { textAlignment: 'right' }), 'pending'],
  [
    'a cell named like a property',
    'spreadsheet',
    sheet({ a: 1 }),
    sheet({ a: 1, checked: false }),
    'pending',
  ],
])('the draft for %s', (_name, type, clean, input, kind) => {
  expect(makeDraft(input, clean, type).kind).toBe(kind);
});

// An edit replaces the draft only if it included exactly what the editor holds. With `min` the
// last key would be lost, so `mine` stays. In the last row the draft matches, but an earlier write
// is still undecided, so it stays as well.
test.each([
  ['all of the draft', 'mine', false, 'mine and theirs'],
  ['the draft without its last key', 'min', false, 'mine'],
  ['a draft that hides an earlier write', 'mine', true, 'mine'],
])('an edit that was built on %s', (_, includedDraft, isBehind, shown) => {
  const hear = (stored: Parameters<typeof applyExternalUpdate>[1]) =>
    applyExternalUpdate(id, stored, { agentActive: false });
  main.load();
  setDraftContent(id, 'mine');
  if (isBehind) hear({ ...main.write('earlier') });
  hear({ ...main.write(`${includedDraft} and theirs`), includedDraft });
  expect(session()).toMatchObject({
    editorContent: shown,
    status: shown === 'mine' ? 'external_changed' : 'clean',
  });
});
