import { UUID } from '#shared/ids.ts';
import { textsIn } from '#shared/textsIn.ts';

/** With them a text can hold a query, a program or a template, which puts its answer together. */
const BUILDS = /[()[\]{}|+\\`$%&^~]|["']\s*["']|(?<!\d)\/|\/(?!\d)/;
/** A word, a number or a time. Anything longer may be a text in other letters. */
const WORD = /^(?:\p{L}{0,30}|\d{1,12}(?:T\d\d)?Z?)$/u;
const ID = /^[^\s"'()[\]{}|\\`]+$/;

/**
 * Whether a call only asks for what is there. Some tools work out an answer from what they are told, and then it is the
 * agent's own text. `known`: what was given or found before, where ids come from.
 */
export const isPlainRequest = (input: unknown, known: readonly string[]): boolean =>
  textsIn(input).every(
    (text) =>
      UUID.test(text) ||
      (!BUILDS.test(text) && text.split(/[^\p{L}\p{N}]+/u).every((word) => WORD.test(word))) ||
      (ID.test(text) && known.some((passage) => passage.includes(text))),
  );
