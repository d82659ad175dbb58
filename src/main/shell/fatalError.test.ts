/*
 * Passes different failures to `showFatalError` and checks the sentence in the error box. Slips in
 * the program and broken connections share one general text, whereas a full disk and a lost window
 * get advice of their own.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { showFatalError } from './fatalError.ts';
import { WindowLostError } from './keepWindowOpen.ts';

/**
 * Mimics a system error, whose `code` property is what identifies a full disk.
 */
const coded = (code: string) => Object.assign(new Error(`read ${code}`), { code });

test.each([
  [
    'a slip in the program',
    new TypeError("Cannot read properties of undefined (reading 'id')"),
    /^Something .*Start it again/,
  ],
  ['a connection that broke', coded('ECONNRESET'), /^Something .*Start it again/],
  ['a full disk', coded('ENOSPC'), /Make room on the disk/],
  ['a failure with a sentence of its own', new WindowLostError(), /update the browser/],
])('tells the owner what to do about %s', async (_what, error, sentence) => {
  const showErrorBox = vi.fn<Desktop['showErrorBox']>(async () => {});
  // What `provide` returns is run when the test finishes, so the replaced desktop does not outlast
  // its case.
  onTestFinished(provide<Partial<Desktop>>(desktop, { showErrorBox }));
  await showFatalError(error);
  expect(showErrorBox).toHaveBeenCalledExactlyOnceWith('Fatal Error', expect.stringMatching(sentence));
});
