/*
 * Asks one yes-or-no question, then gives the same closing words whatever the answer was, since
 * nothing is really archived.
 */
import type { OfflineScript } from './offlineScript.ts';

const input = {
  inputId: 'archive',
  panelType: 'confirmation',
  question: 'Archive the 6 quotes that are older than a year?',
};

export const confirmation: OfflineScript = {
  words: 'confirmation',
  brings: 'a plain yes or no',
  tool: 'ask_user',
  answer: ([result]) =>
    result === undefined ? [{ calls: [{ name: 'ask_user', input }] }] : ['Noted. Nothing was changed.'],
};
