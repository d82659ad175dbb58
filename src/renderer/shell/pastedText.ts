/** A name, an address or a number is no text yet that could tell an agent what to do. */
const TELLING_WORDS = 7;
const MOST_PASTES = 20;

/** Every run of so many words, however they are set apart. */
function* runsIn(text: string): Generator<string> {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  for (let start = 0; start + TELLING_WORDS <= words.length; start++)
    yield words.slice(start, start + TELLING_WORDS).join(' ');
}

const pastes: string[] = [];

/** Notes what comes into a field in one piece, without being typed there. Returns what ends it. */
export function followPastes(): () => void {
  const note = (text: string | null | undefined) => {
    if (!text || runsIn(text).next().done) return;
    pastes.push(text);
    if (pastes.length > MOST_PASTES) pastes.shift();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener('paste', (event) => note(event.clipboardData?.getData('text/plain')), options);
  document.addEventListener('drop', (event) => note(event.dataTransfer?.getData('text/plain')), options);
  // So Tavrin's own menu pastes.
  document.addEventListener('input', (event) => event instanceof InputEvent && note(event.data), options);
  return () => listening.abort();
}

/** Whether a passage of the message was pasted: then somebody else may have written it. */
export function holdsPastedText(message: string): boolean {
  const runs = new Set(runsIn(message));
  return pastes.some((text) => runsIn(text).some((run) => runs.has(run)));
}
