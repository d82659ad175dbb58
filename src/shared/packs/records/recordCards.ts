import { isRecord, textOf } from '../../isRecord.ts';
import type { SourceLink } from '../../schemas/sourceLink.ts';
import { gmailThreadUrl } from '../../sourceLinks.ts';
import { getPackRecordType, type PackRecordTypeDescriptor, type RecordFieldFormat } from './recordTypes.ts';

type Payload = Record<string, unknown>;

/** The payload fields that a record card takes its teaser from: the first that holds text. */
export const RECORD_TEASER_KEYS = [
  'whyItMatters',
  'summary',
  'rationale',
  'snippet',
  'subject',
  'statusLabel',
  'lane',
  'consensus',
] as const;

const NEVER_A_TEASER = new Set<RecordFieldFormat>(['link', 'attachment', 'score']);
const GMAIL = 'https://mail.google.com/mail/';
const DAY_MS = 86_400_000;
const MONTH = '(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)[a-z]*\\.?';
const WRITTEN_DAY = new RegExp(
  `\\b(?:${MONTH} \\d{1,2}(?:st|nd|rd|th)?,? \\d{4}|\\d{1,2}(?:st|nd|rd|th)? ${MONTH},? \\d{4}|\\d{1,2}/\\d{1,2}/\\d{4}|\\d{4}-\\d\\d-\\d\\d)\\b`,
  'i',
);

/** `Number()`, which would throw for a payload's object with a member named "toString". */
const toNumber = (value: unknown): number =>
  typeof value === 'object' && value !== null ? Number.NaN : Number(value);

export function buildRecordCardFace(
  { scopeLabel, fields }: PackRecordTypeDescriptor,
  title: string,
  payload: Payload,
): { headline: string; teaser: string } {
  const shown = fields.filter(({ format }) => !NEVER_A_TEASER.has(format)).map(({ key }) => key);
  const teaser = [...RECORD_TEASER_KEYS, ...shown].map((key) => textOf(payload[key])).find(Boolean);
  return {
    headline: (textOf(title) ?? scopeLabel).slice(0, 100),
    teaser: (teaser ?? `${scopeLabel} update`).slice(0, 320),
  };
}

/** The Gmail thread that a record came from. */
export function deriveSourceRef(
  { sourceRefFrom, action }: PackRecordTypeDescriptor,
  payload: Payload,
): SourceLink | undefined {
  const from = sourceRefFrom ?? (action?.kind === 'draft_reply' ? action : undefined);
  const read = (key: string | undefined) => (key ? textOf(payload[key]) : undefined);
  const threadId = read(from?.threadIdField);
  if (!from || !threadId) return undefined;
  const messageId = read(from.messageIdField);
  const url = read(from.urlField);
  return {
    kind: 'gmail',
    // A model wrote the payload after reading a stranger's mail: the chip leads to Gmail and nowhere else.
    url: url?.startsWith(GMAIL) ? url : gmailThreadUrl(threadId),
    label: 'Open in Gmail',
    direction: 'inbound',
    threadRef: { kind: 'gmail', threadId, ...(messageId && { messageId }) },
  };
}

function rawImportance({ importanceFrom: rule, feedRollup }: PackRecordTypeDescriptor, payload: Payload) {
  if (!rule) return feedRollup?.importanceBase ?? 50;
  if (rule.kind === 'tiers') {
    const tier = textOf(payload[rule.field]);
    return Object.entries(rule.map).find(([name]) => name === tier)?.[1] ?? rule.default;
  }
  const value = toNumber(payload[rule.field]);
  if (!Number.isFinite(value)) return rule.default;
  const { min = 0, max = 100 } = rule;
  return max > min ? ((value - min) / (max - min)) * 100 : value;
}

/** A whole number from 0 to 100. */
export const deriveRecordImportance = (descriptor: PackRecordTypeDescriptor, payload: Payload): number =>
  Math.min(100, Math.max(0, Math.round(rawImportance(descriptor, payload))));

/** The time that a record's field names; undefined when it is no date. */
export function parseRecordDate(value: unknown): number | undefined {
  const text = textOf(value) ?? '';
  // The parser makes up what is missing: it reads "Round 2" and "December 31" as days of 2001.
  const namesYearAndDay = /\d{4}/.test(text) && /\d\D+\d/.test(text);
  if (!namesYearAndDay) return undefined;
  const [, day, month, year] = /^(\d{1,2})\.(\d{1,2})\.(\d{4})\b/.exec(text.trim()) ?? [];
  const written = year ? `${year}-${month?.padStart(2, '0')}-${day?.padStart(2, '0')}` : text;
  // "February 11, 2027 at 2:00 PM EST", "Thursday, 11 February 2027, by noon": the day stands in it.
  const time = [written, WRITTEN_DAY.exec(text)?.[0].replace(/(?<=\d)(?:st|nd|rd|th)/i, '')]
    .map((part) => Date.parse(part ?? ''))
    .find((part) => !Number.isNaN(part));
  return time;
}

/** True only for a date whose whole UTC day has ended. */
export function isConfirmedPastDeadline(value: unknown, now: Date | number = Date.now()): boolean {
  const time = parseRecordDate(value);
  return time !== undefined && (Math.floor(time / DAY_MS) + 1) * DAY_MS <= Number(now);
}

/** What keeps a record from becoming a card. */
export function validatePackRecordPayload(
  recordType: string,
  title: unknown,
  payload: unknown,
  now: Date | number = Date.now(),
): { ok: boolean; issues: string[] } {
  const descriptor = getPackRecordType(recordType);
  if (!descriptor) return { ok: false, issues: [`unknown recordType "${recordType}"`] };
  const issues = textOf(title) ? [] : ['empty title'];
  if (!isRecord(payload)) return { ok: false, issues: [...issues, 'payload is not an object'] };
  for (const { key, format } of descriptor.fields) {
    const value = payload[key];
    if ((format === 'score' || format === 'currency') && value != null && !Number.isFinite(toNumber(value))) {
      issues.push(`field "${key}" (${format}) is not numeric`);
    }
    if (format === 'days_left' && isConfirmedPastDeadline(value, now)) {
      issues.push(`field "${key}" deadline has already passed — not biddable`);
    }
  }
  return { ok: issues.length === 0, issues };
}

/** The columns of a card that follow from its record. */
export function recordCardColumns(descriptor: PackRecordTypeDescriptor, title: string, payload: Payload) {
  const importance = deriveRecordImportance(descriptor, payload);
  return {
    payload,
    topic: descriptor.scopeLabel,
    ...buildRecordCardFace(descriptor, title, payload),
    sourceRef: deriveSourceRef(descriptor, payload) ?? null,
    importance,
    rankScore: importance,
    kind: 'brief' as const,
  };
}

/** What the wizard that tailors a document is told of a record. */
export function buildTailorRequirements(
  { action, fields }: PackRecordTypeDescriptor,
  title: string,
  payload: Payload,
): string {
  const stated = action?.kind === 'start_tailor' && textOf(payload[action.requirementsField]);
  if (stated) return stated;
  const details = fields.flatMap(({ key, label, format }) => {
    const value = [payload[key] ?? []]
      .flat()
      .map((part) => (typeof part === 'string' ? part : JSON.stringify(part)))
      .join(', ');
    return value && format !== 'link' && format !== 'attachment' ? `- ${label}: ${value}` : [];
  });
  const keyDetails = details.length > 0 && ['Key details:', ...details].join('\n');
  return [title.trim(), textOf(payload.summary), keyDetails].filter(Boolean).join('\n\n');
}
