/** As much as the room's own set-up asks for. */
const PRODUCT_SENTENCE_MIN_CHARS = 15;

/** After one of these a sentence goes on. */
const DANGLING_LAST_WORDS = new Set(
  'a an the and or but nor of to for from with by in on at as into about our your their we that which who whose is are sell sells offer offers provide provides make makes'.split(
    ' ',
  ),
);

/** What is missing in the sentence by which bids are searched. */
export function productSentenceIssue(text: string): string | undefined {
  const sentence = text.trim();
  if (sentence.length < PRODUCT_SENTENCE_MIN_CHARS)
    return 'Tell Tavrin a little more: what you sell and who buys it.';
  const lastWord =
    sentence
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.at(-1) ?? '';
  return DANGLING_LAST_WORDS.has(lastWord)
    ? 'Finish the sentence: say what you sell and who buys it.'
    : undefined;
}
