/*
 * Plays short dictations into a text box held in memory and checks what is left in it. The writer
 * reads the box anew at each transcript, so typing between two of them shows as a difference from
 * what it wrote last. The result of the last write also feeds splitDictationPreview, and the
 * writer is handed back for the cases that revert. The button's state is checked here too, without
 * a box.
 */
import { expect, it } from 'vitest';
import { deriveVoiceButtonState, VOICE_UNAVAILABLE_LABEL } from './deriveVoiceButtonState.ts';
import { DictationWriter, splitDictationPreview } from './DictationWriter.ts';

/** A text box, and what happens in it: a transcript comes, or the owner types. */
function dictate(draft: string, ...steps: ({ hear: string } | { type: (text: string) => string })[]) {
  const box = { text: draft };
  // The writer reads the draft while it is constructed and reverts to it later, so the box is
  // filled first.
  const writer = new DictationWriter({ getText: () => box.text, setText: (text) => void (box.text = text) });
  let preview = null;
  for (const step of steps) {
    if ('hear' in step) preview = writer.write(step.hear);
    else box.text = step.type(box.text);
  }
  return { box, writer, preview };
}

it('writes a transcript behind the text, and again as it grows and changes', () => {
  const { box, preview } = dictate(
    'Dear Ines,',
    { hear: 'I hop' },
    { hear: ' I hope the' },
    { hear: 'I hope this' },
  );
  // Each write starts again from the draft, so "the" gives way to "this".
  expect(box.text).toBe('Dear Ines, I hope this');
  expect(splitDictationPreview(box.text, preview)).toEqual({
    committed: 'Dear Ines, ',
    pending: 'I hope this',
  });
  expect(splitDictationPreview(`${box.text}!`, preview)).toBeNull();
});

it('keeps what the owner types meanwhile', () => {
  const typed = { type: (text: string) => `${text} (sic)` };
  const { box } = dictate('', { hear: 'Two signs' }, typed, { hear: 'Two signs and a post' });
  // The typing makes "Two signs" the anchor, so only "and a post" is added behind the typed text.
  expect(box.text).toBe('Two signs (sic) and a post');
  // Words were revised that the owner has worked with already.
  expect(dictate('', { hear: 'Two signs' }, typed, { hear: 'Too sighs' }).box.text).toBe('Two signs (sic)');
});

it.each([
  ['Draft  ', (text: string) => text, 'Draft  '],
  ['Draft', (text: string) => `${text}, please`, 'Draft , please'],
  ['', (text: string) => `Ask ${text} today`, 'Ask today'],
  ['Draft', () => 'Something else', 'Something else'],
])('takes the words out of %j again', (draft, type, left) => {
  // Untouched text gets its draft back, both blanks included; after typing, the words are searched
  // for, and "Something else" holds none.
  const { box, writer } = dictate(draft, { hear: 'static noise' }, { type });
  writer.revert();
  expect(box.text).toBe(left);
});

it.each([
  [{ isStarting: true, canUseVoice: false, disabled: true }, 'busy', 'Starting microphone…', true],
  [{ isPending: true }, 'busy', 'Transcribing…', true],
  [{ canUseVoice: false }, 'mic', VOICE_UNAVAILABLE_LABEL, true],
  [{ isRecording: true, disabled: true }, 'stop', 'Stop recording', true],
  [{}, 'mic', 'Voice input', false],
])('the button for %j', (given, icon, label, disabled) => {
  const idle = { isRecording: false, isStarting: false, isPending: false, canUseVoice: true };
  expect(deriveVoiceButtonState({ ...idle, ...given })).toMatchObject({ icon, label, disabled });
});
