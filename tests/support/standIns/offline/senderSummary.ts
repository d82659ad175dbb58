/** Sums up a sender's mails by their first paragraphs, in the form that the Inbox asks of a model. */
import { localDate } from '#shared/localDate.ts';
import type { ModelRequest } from '../modelStandIns.ts';

/**
 * After the heading comes one email a line, each as JSON.
 */
const QUESTION = /^Today is .*\n\nThese are (?:one email|\d+ emails) from .*\n([^]+)$/;
const TAKEAWAYS = 5;
const DAY = /[A-Z][a-z]+ \d{1,2}, \d{4}/;

interface Email {
  n: number;
  subject: string;
  text: string;
}

/**
 * Text and date come from the first email of a subject, while the sources name all of its emails.
 */
function takeawayOf([subject, emails]: [string, Email[]]) {
  const text = emails[0]?.text ?? '';
  // Passes over a greeting such as “Hi Ana,” that is a paragraph of its own.
  const opening = text.split(/\n\s*\n/).find((paragraph) => !/^Hi \w+,$/.test(paragraph)) ?? subject;
  const day = Date.parse(DAY.exec(text)?.[0] ?? '');
  // The order matters: an offer that also asks a question is an action, not optional.
  const kind = /\?|is due|approve|failed/i.test(text)
    ? 'action'
    : /% off|join|free/i.test(text)
      ? 'optional'
      : 'heads_up';
  return {
    kind,
    date: Number.isNaN(day) ? null : localDate(new Date(day)),
    endDate: null,
    point: subject,
    details: opening
      .replace(/[^.]*https?:\S+/g, '')
      .replace(DAY, '**$&**')
      .replace(/\$\d[\d,]*(?:\.\d\d)?/, '**$&**'),
    sources: emails.map(({ n }) => n),
  };
}

export function answerWithSenderSummary({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const lines = QUESTION.exec(prompt)?.[1]?.split('\n');
  if (!lines) return undefined;
  const emails = lines.map((line) => JSON.parse(line) as Email);
  // “Re: Quote” and “Quote” fall into one group, and the groups keep the order in which their
  // subjects first came.
  const bySubject = [...Map.groupBy(emails, ({ subject }) => subject.replace(/^re: /i, ''))];
  // Of seven subjects, five become takeaways and two are named in the last line. With five or
  // fewer, its rest is null.
  const left = bySubject.slice(TAKEAWAYS).map(([subject]) => subject);
  return [...bySubject.slice(0, TAKEAWAYS).map(takeawayOf), { rest: left.join(', ') || null }]
    .map((line) => JSON.stringify(line))
    .join('\n');
}
