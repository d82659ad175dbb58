import type { CardQuestion } from './cardParts.ts';

interface Answers {
  missing: readonly CardQuestion[];
  values: Readonly<Record<string, string>>;
}

/** Whole phrases in any letter case; a blank stands for any blank space. */
const anyOf = (...phrases: string[]) =>
  new RegExp(String.raw`\b(?:${phrases.join('|').replaceAll(' ', String.raw`\s+`)})\b`, 'i');

// Square brackets hold a placeholder unless they are a citation mark or the text of a link.
const PLACEHOLDER = /\{\{[^{}]+\}\}|\bTBD\b|\[(?!\d{1,3}\])[^\]\r\n]{1,300}\](?!\()/i;

const ATTACHMENT_CLAIM = anyOf(
  '(?:is|are) attached',
  'attached (?:is|are)',
  '(?:find|see) (?:the )?attached',
  "I(?:['’]?ve| have) attached",
  "I(?:['’]?m| am) attaching",
  'attaching (?:the|our|my|an?)',
);

const PROMISE = anyOf(
  "I(?:['’]m| am) (?:finalizing|available|reviewing|looking into|checking|working on)",
  'get back to you',
  'circle back',
  'let me (?:check|confirm|look into|review|find out)',
  "(?:will|I['’]ll) (?:confirm|follow up)",
  String.raw`I(?:['\u2019]ll| will)\b[^]{0,100}\b(?:by|Monday|Tuesday|Wednesday|Thursday|Friday|today|tonight|tomorrow|morning|afternoon|noon|this week|end of (?:the )?day|EOD|shortly|soon)`,
);

const ATTACHMENT_DENIAL = anyOf('attachment (?:didn.t|did not) come through');

/** Nobody means to send one, so it is looked for in the owner's own text too. */
export const hasPlaceholder = (draft: string): boolean => PLACEHOLDER.test(draft);

export const unansweredQuestions = ({ missing, values }: Answers): CardQuestion[] =>
  missing.filter(({ key }) => !Object.hasOwn(values, key) || !values[key]?.trim());

/** What keeps a card's draft from review. */
export function draftIssues(card: Answers & { workType: string; draft: string }): string[] {
  const { workType, draft } = card;
  const issues = workType === 'action' ? [] : unansweredQuestions(card).map(({ label }) => label);
  if (workType === 'draft' && !draft.trim()) issues.push('Write a draft before reviewing it.');
  if (hasPlaceholder(draft)) issues.push('Replace draft placeholders with confirmed information.');
  if (ATTACHMENT_CLAIM.test(draft)) {
    issues.push(
      'This reply has no attachments. Remove the attachment claim; attached-file sending is not supported here yet.',
    );
  }
  if (!Object.values(card.values).join('').trim() && PROMISE.test(draft)) {
    issues.push('This promises something in your name. Is that right?');
  }
  if (ATTACHMENT_DENIAL.test(draft)) {
    issues.push(
      'Missing from reviewed material does not prove the original email lacked an attachment. Correct this claim.',
    );
  }
  return issues;
}

export const questionsWithoutChoices = (questions: readonly CardQuestion[]): CardQuestion[] =>
  questions.filter(({ options, open }) => !options?.length && !open);

/** For the agent whose card would make the owner type; null when he can pick every answer. */
export function questionChoicesRefusal(questions: readonly CardQuestion[]): string | null {
  const keys = questionsWithoutChoices(questions).map(({ key }) => `"${key}"`);
  if (keys.length === 0) return null;
  return `Not saved: ${keys.join(', ')} ${keys.length === 1 ? 'has' : 'have'} no choices. The owner answers by picking, not typing. For each, give 2 to 4 options (the real accounts, vendors, dates, teammates or yes/no; look them up with your tools first when you can) and your best guess in suggested. Only when the answer cannot be one of a few things you could name (a name, an amount, an explanation in their words), set open: true. Then publish the card again.`;
}
