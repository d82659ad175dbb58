/** A reply may put an entry into the books, so only one that says nothing else counts as an approval. */

/** A longer phrase stands before those that it contains. */
const APPROVAL_WORDS = ['post it', 'post', 'log it', 'i approve', 'approved', 'approve'];
const POLITE_WORDS = [
  'thank you very much',
  'thank you',
  'many thanks',
  'thanks',
  'thx',
  'please',
  'cheers',
  'looks good',
  'sounds good',
  'go ahead',
  'great',
  'perfect',
  'okay',
  'ok',
  'yes',
];

const CODE = /(?<!\d)\d{6}(?!\d)/;
/** With the skin tone or the form of drawing that may follow it. */
const APPROVING_EMOJI = /[\u{1F44D}\u{1F44C}\u2705\u2714](?:\uFE0F|\p{Emoji_Modifier})*/gu;
/** Letters of every script and all other symbols stay, and so does a question mark: they may turn the meaning. */
const SEPARATORS = /(?:(?![?¿？؟])[\p{P}\p{Z}\p{Cc}\p{Cf}])+/gu;

export type ApprovalIntent = { kind: 'approve'; code: string | null } | { kind: 'unclear' };

export function approvalIntent(text: string): ApprovalIntent | null {
  const lower = text.toLowerCase();
  const withoutEmoji = lower.replace(APPROVING_EMOJI, ' ');
  const words = withoutEmoji.replace(CODE, ' ').replace(SEPARATORS, ' ');
  const approval = stripPhrases(words.split(' ').filter(Boolean), APPROVAL_WORDS);
  const polite = stripPhrases(approval.rest, POLITE_WORDS);
  if (polite.rest.length > 0) return null;
  if (approval.isFound) return { kind: 'approve', code: CODE.exec(lower)?.[0] ?? null };
  return polite.isFound || withoutEmoji !== lower ? { kind: 'unclear' } : null;
}

function stripPhrases(words: string[], phrases: string[]): { isFound: boolean; rest: string[] } {
  const anyPhrase = new RegExp(`(?<=^| )(?:${phrases.join('|')})(?= |$)`, 'g');
  const rest = words.join(' ').replace(anyPhrase, '').split(' ').filter(Boolean);
  return { isFound: rest.length < words.length, rest };
}
