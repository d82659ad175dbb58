import type { QuestionChoice } from '#shared/rooms/cardParts.ts';

/**
 * Lower-case words with single blanks between them. What stands inside a word or a number stays, so that
 * "don't" holds no "t" and "12.50" no "50".
 */
function plainWords(text: string): string {
  const plain = text.normalize('NFKC').toLowerCase().replaceAll('’', "'");
  return (plain.match(/[\p{L}\p{M}\p{N}]+(?:(?:'|(?<=\p{N})[.,](?=\p{N}))[\p{L}\p{M}\p{N}]+)*/gu) ?? []).join(
    ' ',
  );
}

const choicePhrases = ({ label, value }: QuestionChoice): string[] => [label, value].map(plainWords);

const namedIn = (words: string, phrase: string): boolean =>
  phrase !== '' && ` ${words} `.includes(` ${phrase} `);

/** Whether the owner's message gives this answer: in so many words, or by naming its choice and no other. */
export function answerStatedIn(
  turn: string,
  value: string,
  choices: readonly QuestionChoice[] = [],
): boolean {
  const words = plainWords(turn);
  const answer = plainWords(value);
  if (!answer) return false;
  if (namedIn(words, answer)) return true;
  const meant = choices.find((choice) => choice.value === value || choicePhrases(choice).includes(answer));
  const named = choices.filter((choice) => choicePhrases(choice).some((phrase) => namedIn(words, phrase)));
  return named.length === 1 && named[0] === meant;
}
