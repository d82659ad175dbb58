import { oneLine } from '../oneLine.ts';

const QUOTED_CHARS = 200;

export const quoted = (texts: readonly string[]): string =>
  texts.map((text) => `“${oneLine(text).slice(0, QUOTED_CHARS).toWellFormed()}”`).join(' ');

/** Beside a message that is about to go out, and may say the opposite of what is known by now. */
export const toldAfter = (facts: readonly string[]): string =>
  `Told after this was written: ${quoted(facts)} Send it only if it still fits.`;
