/*
 * Asks one question with three choices through ask_user, and closes with the same sentence
 * whatever was chosen, as soon as a first result is there.
 */
import type { OfflineScript } from './offlineScript.ts';

const input = {
  inputId: 'lettering',
  question: 'Which lettering should the new sign have?',
  options: ['Brass (recommended)', 'Painted steel', 'Acrylic'],
};

export const question: OfflineScript = {
  words: 'question',
  brings: 'a question with choices',
  tool: 'ask_user',
  answer: ([result]) =>
    result === undefined
      ? ['One thing before I write the quote.', { calls: [{ name: 'ask_user', input }] }]
      : ['Thank you, I will write the quote that way.'],
};
