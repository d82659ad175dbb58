/** Which of a model's answers are taken. Each mail that was sent ends with an answer or with the reason for none. */
import { z } from 'zod';
import { clipLine } from '#main/rooms/reviews/index.ts';
import { describeIssues } from '#shared/editResult.ts';
import {
  INBOX_NOTE_TO_SELF_CATEGORIES,
  INBOX_TRIAGE_CATEGORIES,
  INBOX_TRIAGE_SUMMARY_CHARS,
  INBOX_TRIAGE_TITLE_CHARS,
  inboxTopicsFrom,
  inboxTriageAnswerSchema,
  type InboxTriageAnswer,
} from '#shared/inbox/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { INBOX_NEXT_STEP_RULES, inboxNextStepFor, isSuspicious, type NextStepContext } from './nextSteps.ts';
import { inboxSuggestedActions } from './ownerActions.ts';

/**
 * Checks the list alone. The rows are judged one by one, so a bad one does not cost the others
 * their answers.
 */
const inboxTriageResponseSchema = z.object({ rows: z.array(z.unknown()) });

/** Models cannot count characters, and a few too many are not worth a second call. */
const line = (max: number) => z.string().transform((text) => clipLine(text, max));

/**
 * Clipping comes before the length check, so a long title passes and an empty one fails. The
 * summary may be empty. Topics, actions and the next step are not checked here, so a fault in them
 * does not make the row invalid.
 */
const answerSchema = inboxTriageAnswerSchema
  .pick({ category: true, signals: true, confidence: true })
  .extend({
    title: line(INBOX_TRIAGE_TITLE_CHARS).pipe(z.string().min(1)),
    summary: line(INBOX_TRIAGE_SUMMARY_CHARS),
  });

interface JudgeInput {
  aliases: readonly string[];
  /** The aliases of the owner's notes to self. */
  notes?: ReadonlySet<string>;
  vocabulary?: readonly string[];
  nextContext?: ReadonlyMap<string, NextStepContext>;
  now: Date;
}

interface Judgement {
  answers: Map<string, InboxTriageAnswer>;
  /**
   * Why a mail has no answer. An alias that was asked about is either here or in `answers`, not in
   * both.
   */
  misses: Map<string, string>;
  unknownAliases: string[];
  /**
   * Why a suggested step was left out, for mails whose answer was taken all the same.
   */
  nextDropped: Map<string, string>;
}

/**
 * Describes the shape of the reply and at most three of its keys, not its content. A bare list
 * does not get here, because the caller wraps it first.
 */
function unreadable(raw: unknown): string {
  if (raw === null || raw === undefined) return 'no JSON in the reply';
  if (typeof raw === 'string') return 'text, not JSON';
  if (!isRecord(raw)) return `${typeof raw}, not rows`;
  if ('rows' in raw) return 'rows that are not a list';
  const keys = Object.keys(raw).slice(0, 3);
  return keys.length > 0 ? `an object with ${keys.join(', ')}, not rows` : 'an empty object';
}

/** The answer, or why the row is none. */
function judgeRow(row: Record<string, unknown>, alias: string, input: JudgeInput) {
  const { data, error } = answerSchema.safeParse(row);
  if (!data) {
    const given = row.category;
    const isUnknown = typeof given === 'string' && !INBOX_TRIAGE_CATEGORIES.some((known) => known === given);
    return isUnknown
      ? `Unknown category "${given.slice(0, 40)}".`
      : `Invalid answer: ${describeIssues(error.issues)}`;
  }
  const { category, signals, title, summary, confidence } = data;
  if (input.notes?.has(alias) && !INBOX_NOTE_TO_SELF_CATEGORIES.includes(category)) {
    return `A note to self cannot be ${category}.`;
  }
  const topics = inboxTopicsFrom(row.topics, input.vocabulary ?? []);
  // When `asked` is false the answer gets no `next` at all, so `answerLacks('next')` still finds
  // it. The same goes for topics when none are left.
  const next = inboxNextStepFor(row.next, data, input.nextContext?.get(alias), input.now);
  const answer: InboxTriageAnswer = {
    category,
    signals,
    title,
    summary,
    confidence,
    // What a suspicious mail suggests is what its sender wants.
    actions: isSuspicious(data) ? [] : inboxSuggestedActions(row.actions, input.now),
    ...(topics.length > 0 && { topics }),
    ...(next.asked && { next: next.step, nextRules: INBOX_NEXT_STEP_RULES }),
  };
  return { answer, dropped: next.dropped };
}

/**
 * For r1 and r2, a reply with r1 twice and r3 gives this: the first valid r1 is taken, r3 is
 * listed as unknown, and r2 keeps "No answer for this email."
 */
export function judgeInboxTriage(raw: unknown, input: JudgeInput): Judgement {
  const rows = inboxTriageResponseSchema.safeParse(Array.isArray(raw) ? { rows: raw } : raw).data?.rows;
  const why = rows ? 'No answer for this email.' : `The answer could not be read (${unreadable(raw)}).`;
  const judgement: Judgement = {
    answers: new Map(),
    misses: new Map(input.aliases.map((alias) => [alias, why])),
    unknownAliases: [],
    nextDropped: new Map(),
  };
  for (const row of rows ?? []) {
    if (!isRecord(row) || typeof row.alias !== 'string') {
      judgement.unknownAliases.push('(none)');
      continue;
    }
    const { alias } = row;
    if (!input.aliases.includes(alias)) judgement.unknownAliases.push(alias);
    // An alias leaves `misses` once it is answered, so a repeated row cannot replace a good
    // answer. After an invalid row, a later valid one is still taken.
    if (!judgement.misses.has(alias)) continue;
    const judged = judgeRow(row, alias, input);
    if (typeof judged === 'string') {
      judgement.misses.set(alias, judged);
      continue;
    }
    judgement.misses.delete(alias);
    judgement.answers.set(alias, judged.answer);
    if (judged.dropped) judgement.nextDropped.set(alias, judged.dropped);
  }
  return judgement;
}
