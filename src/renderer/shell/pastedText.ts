import { unsentTexts } from './unsentWork.ts';

/** A name, an address or a number is no text yet that could tell an agent what to do. */
const TELLING_WORDS = 7;
const MOST_PASTES = 20;
const WORD = /[\p{L}\p{N}]+/gu;

/** Every run of so many words, however they are set apart. */
function* runsIn(text: string): Generator<string> {
  const words = text.toLowerCase().match(WORD) ?? [];
  for (let start = 0; start + TELLING_WORDS <= words.length; start++)
    yield words.slice(start, start + TELLING_WORDS).join(' ');
}

const pastes: string[] = [];
/** What an earlier window has left unsent. Which words of it were typed went with that window. */
let left: readonly string[] = [];

/** Notes a text of which somebody else may have written a passage. */
export function notePaste(text: string | null | undefined): void {
  if (!text || runsIn(text).next().done) return;
  pastes.push(text);
  if (pastes.length > MOST_PASTES) pastes.shift();
}

/** Notes what comes into a field in one piece, without being typed there. Returns what ends it. */
export function followPastes(): () => void {
  left = unsentTexts();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener(
    'paste',
    (event) => notePaste(event.clipboardData?.getData('text/plain')),
    options,
  );
  document.addEventListener('drop', (event) => notePaste(event.dataTransfer?.getData('text/plain')), options);
  // So Tavrin's own menu pastes.
  document.addEventListener(
    'input',
    (event) => event instanceof InputEvent && notePaste(event.data),
    options,
  );
  return () => listening.abort();
}

/**
 * What the owner has typed of a message, where a passage of it was pasted: that somebody else may have written. Undefined
 * where he has typed all of it.
 */
export function typedWords(message: string): string | undefined {
  const words = [...message.matchAll(WORD)];
  const starts = Map.groupBy(
    runsIn(message).map((run, start) => ({ run, start })),
    ({ run }) => run,
  );
  const pasted = new Set<number>();
  for (const text of [...left, ...pastes]) {
    for (const run of runsIn(text)) {
      for (const { start } of starts.get(run) ?? [])
        for (let place = start; place < start + TELLING_WORDS; place++) pasted.add(place);
    }
  }
  if (pasted.size === 0) return undefined;
  let typed = '';
  let from = 0;
  for (const [place, word] of words.entries()) {
    if (!pasted.has(place)) continue;
    if (!pasted.has(place - 1)) typed += `${message.slice(from, word.index)}…`;
    from = word.index + word[0].length;
  }
  return typed + message.slice(from);
}
