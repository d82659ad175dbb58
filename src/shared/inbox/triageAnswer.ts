/** What sorting found out about a mail, as it is stored on its row. */
import { z } from 'zod';
import { programWorkRankingSignalsSchema } from '../rooms/reviews/rankingSignals.ts';
import { INBOX_TRIAGE_SUMMARY_CHARS, INBOX_TRIAGE_TITLE_CHARS } from './limits.ts';

export const INBOX_TRIAGE_CATEGORIES = [
  'reply_needed',
  'decision_action',
  'deadline_or_commitment',
  'needs_attention',
  'untrusted_instruction',
  'informational',
  'transactional',
  'newsletter',
  'promotional',
] as const;
export type InboxTriageCategory = (typeof INBOX_TRIAGE_CATEGORIES)[number];

/** Nobody answers a note to themselves, or is sold something by it. */
export const INBOX_NOTE_TO_SELF_CATEGORIES: readonly InboxTriageCategory[] = [
  'decision_action',
  'deadline_or_commitment',
  'needs_attention',
  'untrusted_instruction',
  'informational',
  'transactional',
];

// In place of a model's id, on answers that no model wrote.
export const ADOPTED_TRIAGE = '(adopted)';
export const OWNER_TRIAGE = '(owner)';

export const inboxSuggestedActionSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['reply', 'mark_read', 'archive', 'unsubscribe']) }),
  z.object({ kind: z.literal('todo'), title: z.string().optional(), due: z.iso.date().optional() }),
  z.object({ kind: z.literal('remind_me'), when: z.enum(['tomorrow', 'next_week']).or(z.iso.date()) }),
]);
export type InboxSuggestedAction = z.infer<typeof inboxSuggestedActionSchema>;

export const INBOX_NEXT_STEP_KINDS = [
  'calendar',
  'todo',
  'open_link',
  'track_package',
  'send_to_room',
] as const;

const step = <Kind extends (typeof INBOX_NEXT_STEP_KINDS)[number]>(kind: Kind) =>
  z.object({ kind: z.literal(kind), label: z.string() });

export const inboxNextStepSchema = z.discriminatedUnion('kind', [
  step('calendar').extend({
    title: z.string(),
    /** A day, or a day and a time to the minute, without a zone. */
    start: z.string(),
    end: z.string().nullable(),
    allDay: z.boolean(),
  }),
  step('todo').extend({ title: z.string(), due: z.string() }),
  step('open_link').extend({ url: z.string() }),
  step('track_package').extend({ carrier: z.string(), number: z.string(), url: z.string() }),
  step('send_to_room').extend({ programId: z.string() }),
]);
export type InboxNextStep = z.infer<typeof inboxNextStepSchema>;

export const inboxTriageAnswerSchema = z.object({
  category: z.enum(INBOX_TRIAGE_CATEGORIES),
  signals: programWorkRankingSignalsSchema,
  title: z.string().max(INBOX_TRIAGE_TITLE_CHARS),
  summary: z.string().max(INBOX_TRIAGE_SUMMARY_CHARS),
  confidence: z.number().min(0).max(1),
  actions: z.array(inboxSuggestedActionSchema),
  /** Missing until some were found; empty once the search for them was given up. */
  topics: z.array(z.string()).optional(),
  /** Missing until one was asked for; null when there is none. */
  next: inboxNextStepSchema.nullable().optional(),
  /** The version of the rules that judged `next`. */
  nextRules: z.int().optional(),
  topicTries: z.int().optional(),
});
export type InboxTriageAnswer = z.infer<typeof inboxTriageAnswerSchema>;

/** Null for a row that has no answer, or none that can be read. */
export const readTriageAnswer = (stored: unknown): InboxTriageAnswer | null =>
  inboxTriageAnswerSchema.safeParse(stored).data ?? null;

const CARD_CATEGORIES = new Set<InboxTriageCategory>([
  'reply_needed',
  'decision_action',
  'deadline_or_commitment',
  'needs_attention',
  'untrusted_instruction',
]);

/** Mail that needs the owner is a card, and so is one that they must be warned of. */
export const inboxDisplayFor = (category: InboxTriageCategory): 'card' | 'line' =>
  CARD_CATEGORIES.has(category) ? 'card' : 'line';
