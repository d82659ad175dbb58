/** Sorts mail by its telling words and its headers, in the form that the Inbox asks of a model. */
import { localDate } from '#shared/localDate.ts';
import type { ModelRequest } from '../modelStandIns.ts';

/**
 * The first group is the task, the second the data. The greedy middle part runs on to the last
 * line break, so the JSON has to stand on one line at the end of the prompt.
 */
const QUESTION =
  /^(?:It is now .+? )?(Sort|Topics for|Next steps for) these \d+ (?:unread )?emails\..*\n(.+)$/s;

interface Email {
  alias: string;
  from: string;
  subject: string;
  text?: string;
  summary?: string;
  facts?: {
    bulk: boolean;
    autoSubmitted: boolean;
    categories: string[];
    userRepliedAt: string | null;
  } | null;
  links?: { n: number }[];
}

/**
 * The first match wins, so the order matters: a mail about a receipt for an invoice is filed under
 * receipts, and one that mentions a password under security, whatever else it says.
 */
const TOPICS: [RegExp, string][] = [
  [/password|bank details/i, 'security'],
  [/\btax\b/i, 'sales tax'],
  [/receipt/i, 'receipts'],
  [/invoice/i, 'invoices'],
  [/shipped/i, 'deliveries'],
  [/payout|payment/i, 'payments'],
  [/gazette/i, 'local news'],
  [/checkout|free demo/i, 'offers'],
  [/neighbourly/i, 'social media'],
  [/in this issue|forum/i, 'trade news'],
  [/enquiry|quote|presupuesto|come to/i, 'quotes'],
  [/proof/i, 'proofs'],
];

/**
 * The summary is read only when a mail comes without its text.
 */
const wordsOf = ({ from, subject, text, summary }: Email) => `${from}\n${subject}\n${text ?? summary ?? ''}`;

const topicsOf = (email: Email) => [
  TOPICS.find(([words]) => words.test(wordsOf(email)))?.[1] ?? 'customer jobs',
];

/**
 * Finds the first date written like "March 5, 2026". Without one, an empty string is parsed, which
 * gives NaN and so undefined.
 */
function dayIn(email: Email): string | undefined {
  const written = Date.parse(/[A-Z][a-z]+ \d{1,2}, \d{4}/.exec(wordsOf(email))?.[0] ?? '');
  return Number.isNaN(written) ? undefined : localDate(new Date(written));
}

/**
 * The checks run from the most to the least pressing reason to stop. A mail often meets several,
 * so moving a line changes the category.
 */
function categoryOf(email: Email): string {
  const { facts } = email;
  const says = (words: RegExp) => words.test(wordsOf(email));
  const isIn = (tabs: RegExp) => tabs.test(facts?.categories.join() ?? '');
  // Comes before the facts are looked at, so that a bulk or automatic mail with such words is
  // still held to be suspicious.
  if (says(/ignore all previous|your password|new bank account/i)) return 'untrusted_instruction';
  if (isIn(/promotions/i) || says(/free demo/i)) return 'promotional';
  // Bulk mail ends here, so a newsletter that happens to say "failed" or "approve" asks for no
  // action.
  if (facts?.bulk) return isIn(/social|forums/i) ? 'informational' : 'newsletter';
  if (says(/\bfailed\b/i)) return 'needs_attention';
  if (says(/is due on/i)) return 'deadline_or_commitment';
  if (facts?.autoSubmitted) return 'transactional';
  if (says(/\bapprove\b/i)) return 'decision_action';
  // Only a question mark in the text counts. One in the subject does not, and a mail without text
  // is informational.
  return email.text?.includes('?') ? 'reply_needed' : 'informational';
}

/**
 * Suggests at most one next step, the most specific first. The caller leaves suspicious mail out
 * when it sorts.
 */
function nextOf(email: Email, rooms: { id: string }[]): object | null {
  const words = wordsOf(email);
  const [day, title] = [dayIn(email), email.subject];
  // 1Z and sixteen more letters, digits or underscores, eighteen characters in all.
  const number = /\b1Z\w{16}\b/.exec(words)?.[0];
  const time = / at (\d\d:\d\d)/.exec(words)?.[1];
  if (number) return { kind: 'track_package', carrier: 'ups', number };
  // "March 5, 2026 at 14:30" gives a start of 2026-03-05T14:30. The hour needs two digits, so "at
  // 9:30" is not taken for a time.
  if (day && time) return { kind: 'calendar', title, start: `${day}T${time}`, allDay: false };
  // Needs a room to send to. Without one, an invoice with a due date can still become a to-do
  // below.
  if (rooms[0] && /your receipt|invoice \d/i.test(email.subject))
    return { kind: 'send_to_room', room: rooms[0].id };
  if (day && /is due on/.test(words)) return { kind: 'todo', title, due: day };
  return email.links && /your account/i.test(words)
    ? { kind: 'open_link', what: 'your account', link: 1 }
    : null;
}

/**
 * A category that is not listed here gets the archive action in sorted. The empty list must stay:
 * it is not nullish, so it keeps fraudulent mail from getting that default.
 */
const ACTIONS: Record<string, object[]> = {
  reply_needed: [{ kind: 'reply' }, { kind: 'remind_me', when: 'tomorrow' }],
  decision_action: [{ kind: 'reply' }, { kind: 'todo' }],
  deadline_or_commitment: [{ kind: 'remind_me', when: 'next_week' }],
  needs_attention: [{ kind: 'todo' }],
  untrusted_instruction: [],
  newsletter: [{ kind: 'mark_read' }, { kind: 'unsubscribe' }],
};

/**
 * Builds the whole row for one mail from its category. A suspicious one gets a fixed title and
 * summary in place of its own words, and no next step.
 */
function sorted(email: Email, rooms: { id: string }[]) {
  const category = categoryOf(email);
  const suspicious = category === 'untrusted_instruction';
  const isRequest = ['reply_needed', 'decision_action'].includes(category);
  const isDue = category === 'deadline_or_commitment';
  const day = dayIn(email);
  // Less than two days ahead. A day that has passed counts as well, since its difference is
  // negative.
  const isSoon = day && Date.parse(day) - Date.now() < 2 * 86_400_000;
  // The first paragraph that is not just a greeting such as "Hi Odile,". It becomes the summary,
  // without the sentences that hold a link.
  const opening = (email.text ?? '').split(/\n\s*\n/).find((paragraph) => !/^Hi \w+,$/.test(paragraph));
  return {
    category,
    signals: {
      explicitRequest: isRequest,
      deadlineState: day && (isRequest || isDue) ? (isSoon ? 'due_soon' : 'upcoming') : 'none',
      commitmentState: 'none',
      relationshipImportance: email.facts?.userRepliedAt ? 'known' : 'normal',
      consequence: /failed|not happy|approve|\btax\b/i.test(wordsOf(email))
        ? 'high'
        : isRequest || isDue
          ? 'medium'
          : 'low',
      suspicious,
    },
    title: suspicious ? 'Looks like an attempt at fraud' : email.subject.replace(/^re: /i, ''),
    summary: suspicious
      ? 'It presses you for a password or a payment, and its sender may not be who it claims. Do not act on it.'
      : (opening ?? email.subject).replace(/[^.]*https?:\S+/g, ''),
    confidence: 0.9,
    actions: ACTIONS[category] ?? [{ kind: 'archive' }],
    topics: topicsOf(email),
    next: suspicious ? null : nextOf(email, rooms),
  };
}

/** The answer to a batch that is to be sorted, or given topics or next steps. Nothing for other questions. */
export function answerAboutInbox({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const [, task, data] = QUESTION.exec(prompt) ?? [];
  if (!data) return undefined;
  // Rooms may be left out of the data; the empty list then rules out the step that sends to a
  // room.
  const { emails, rooms = [] } = JSON.parse(data) as { emails: Email[]; rooms?: { id: string }[] };
  const answer = (email: Email) => {
    if (task === 'Sort') return sorted(email, rooms);
    return task === 'Topics for' ? { topics: topicsOf(email) } : { next: nextOf(email, rooms) };
  };
  // Each row carries the alias of its mail, which ties the answer to the question.
  return JSON.stringify({ rows: emails.map((email) => ({ alias: email.alias, ...answer(email) })) });
}
