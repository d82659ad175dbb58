/** Drafts a reply as the Inbox asks for one: it asks the owner for what only they can know. */
import type { ModelRequest } from '../modelStandIns.ts';

/**
 * The data must be the single line after the question and the last of the prompt, since the dot
 * stops at a line break.
 */
const QUESTION = /\nDraft the owner's reply to this email\..*\n(.+)$/;

/**
 * The value is the label in lower case, so a suggestion has to be written that way too, as
 * "decline politely" is below.
 */
const choice = (label: string) => ({ value: label.toLowerCase(), label });

export function answerWithDraft({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const data = QUESTION.exec(prompt)?.[1];
  if (!data) return undefined;
  const { from, subject, text } = (JSON.parse(data) as { email: Record<'from' | 'subject' | 'text', string> })
    .email;
  const name = /^(\p{L}+) [^<]*</u.exec(from)?.[1];
  const who = name ?? 'the sender';
  const ask = (question: object) => JSON.stringify({ reply: '', missing: [question] });
  // An answer in the prompt means that the question was put before. It is written into the reply
  // at once; going on to the checks below would ask again.
  const [, answer] = /"answers":\[\{"question":".*?","answer":"(.*?)"/.exec(prompt) ?? [];
  if (answer) {
    const reply = `${name ? `Hi ${name}` : 'Hello'},\n\nThe answer is: ${answer}.\n\nBest regards`;
    return JSON.stringify({ reply, missing: [] });
  }

  // Distinct weekdays in the order of the text, three at most. Without a match the Set is made
  // from null, which leaves it empty.
  const days = [...new Set(text.match(/\b(?:Mon|Tues|Wednes|Thurs|Fri|Satur)day\b/g))].slice(0, 3);
  if (/how much|price|quote|presupuesto/i.test(`${subject} ${text}`)) {
    return ask({ label: `What price do you give ${who}?`, open: true });
  }
  // A single day leaves nothing to choose, so it takes at least two to ask.
  if (days.length > 1) {
    const options = [...days.map(choice), choice('None of these')];
    return ask({ label: `Which day do you offer ${who}?`, options, suggested: options[0]?.value });
  }
  if (/sponsor|donat|interested in/i.test(text)) {
    const options = [
      choice('Yes'),
      choice('Decline politely'),
      { ...choice('Send no reply'), noReply: true },
    ];
    return ask({ label: `Do you want to take ${who} up on this?`, options, suggested: 'decline politely' });
  }
  const topic = subject.replace(/^(?:re|fwd?): /i, '');
  const reply = `${name ? `Hi ${name}` : 'Hello'},\n\nThank you for your email about "${topic}". Could you tell me a little more about what you need, and by when?\n\nBest regards`;
  return JSON.stringify({ reply, missing: [] });
}
