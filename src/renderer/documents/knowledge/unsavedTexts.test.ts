/*
 * Checks the store of unsaved texts without any window: typing, pauses and failing writes in mixed
 * order, then how outside changes show through.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { currentText, saveTypedText, setTypedText, useTypedTexts } from './unsavedTexts.ts';

// Toasts go with the next drawing.
vi.stubGlobal('requestAnimationFrame', () => 0);
vi.stubGlobal('cancelAnimationFrame', () => {});

afterEach(() => void vi.useRealTimers());

const shown = (id: string, upstream: string) => currentText(useTypedTexts.getState()[id], upstream);

test.each([1, 2, 3, 4, 5, 6])('no key is lost among slow and failing saves (seed %i)', async (seed) => {
  vi.useFakeTimers();
  const id = `doc-${seed}`;
  // Each call moves the seed on, so a run is the same every time and a failing seed can be
  // repeated. Seed 1 first becomes 48271, which gives 3 below 4, so that run begins with a key.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  let [stored, keys, isFailing] = ['', '', true];
  const write = async (text: string) => {
    await new Promise((resolve) => setTimeout(resolve, random(2000)));
    if (isFailing && random(3) === 0) throw new Error('The disk is full.');
    // The main process spells a text in its own way.
    return { storedAs: (stored = text.toUpperCase()) };
  };

  for (let step = 0; step < 200; step++) {
    const act = random(4);
    if (act === 0) void saveTypedText(id);
    // oxlint-disable-next-line no-await-in-loop -- time passes between the keys
    else if (act === 1) await vi.advanceTimersByTimeAsync(random(2500));
    else {
      keys += `k${step}`;
      setTypedText(id, `${shown(id, stored).text}k${step}`, stored, write);
    }
    // Holds after every step, whether a save is waiting, under way or has just failed.
    expect(shown(id, stored).text).toBe(keys);
  }

  // From here on writes succeed, and the time is ample for a waiting retry, a write and one more
  // save of later keys.
  isFailing = false;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(stored).toBe(keys.toUpperCase());
  expect(shown(id, stored)).toMatchObject({ status: 'saved', isDirty: false });
});

test('what somebody else wrote is shown only while nothing is unsaved', async () => {
  setTypedText('doc', 'mine', 'before', async (storedAs) => ({ storedAs }));
  // After the save, storedAs is "mine" and differs from "theirs", so the outside text takes over.
  expect(shown('doc', 'theirs')).toMatchObject({ text: 'mine', isDirty: true });
  await saveTypedText('doc');
  expect(shown('doc', 'theirs')).toEqual({ text: 'theirs', isDirty: false, status: 'idle' });
});
