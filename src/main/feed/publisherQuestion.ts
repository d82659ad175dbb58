/*
 * Defines the question that turns a finished run into cards: the prompt, the answer's token limit,
 * the log lines, and a schema with a cleaning step in front. The model's parsed JSON passes
 * through cleanEnvelope, which hands each item to cleanItem, and only then reaches
 * PublisherOutputSchema. Cleaning just removes things, so what remains still has to satisfy the
 * schema.
 */
import { z } from 'zod';
import { FEED_CATEGORIES, PublisherOutputSchema, type PublisherOutput } from '#shared/feed/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { OUTPUTS_ARE_DATA, type RunQuestion } from './askAboutRun.ts';

/** They say where a card leads and whom it answers, which no model decides. */
const TRUSTED_FIELDS = new Set(['sourceRef', 'previews', 'recordScope']);
/**
 * The set holds unknown so that has() accepts an action's type before anything has checked that it
 * is a string.
 */
const RETIRED_ACTIONS = new Set<unknown>(['investigate', 'draft_doc']);

/**
 * An item that is no object goes on unchanged, which leaves the verdict to the schema. Only the
 * item's own fields are filtered for null; a null deeper down, say inside a key fact, stays.
 */
function cleanItem(item: unknown): unknown {
  if (!isRecord(item)) return item;
  // Models write null for what they leave out.
  const kept = Object.fromEntries(
    Object.entries(item).filter(([field, value]) => value !== null && !TRUSTED_FIELDS.has(field)),
  );
  // Of the actions investigate and ask_followup, only ask_followup is left. An entry that is no
  // object is kept for the schema to judge.
  if (Array.isArray(kept.actions)) {
    kept.actions = kept.actions.filter((action) => !(isRecord(action) && RETIRED_ACTIONS.has(action.type)));
  }
  return kept;
}

/**
 * A value without an items array passes untouched, so the schema sees a malformed answer as it
 * came. Otherwise the other fields, such as silent, are copied and only items is replaced.
 */
const cleanEnvelope = (value: unknown): unknown =>
  isRecord(value) && Array.isArray(value.items) ? { ...value, items: value.items.map(cleanItem) } : value;

export const publisherQuestion: RunQuestion<PublisherOutput> = {
  task: 'feed_rank',
  maxTokens: 1200,
  systemPrompt: `You turn a finished run into cards for Home, the page on which the owner of a small business sees what matters today.

${OUTPUTS_ARE_DATA}

Write one card. Write more, at most 5, only for findings that the owner would act on separately, and then keep each to headline and teaser: the whole answer must stay under 600 words. Lead with the finding, not with how the run worked. Use only what the outputs say. Copy numbers and dates exactly as they are written there; never count, add up or round, since any other number is removed. Write plain text in the language of the outputs.

Answer with one JSON object and nothing else: {"silent": false, "items": [ … ]}, or {"silent": true, "items": []} when nothing is worth a card. Work that failed is worth one.

Every item has (limits are in characters, and an answer that breaks one is thrown away):
- "itemKey": a short slug for the finding, such as "overdue-invoices"
- "topic": its subject, at most 40
- "category": one of ${FEED_CATEGORIES.join(', ')}
- "headline": at most 100
- "teaser": one or two sentences, at most 180
- "importance": a whole number: 75 to 100 needs the owner, 50 to 74 is worth knowing, 25 to 49 is context, less is noise

Only where they add something:
- "lede": the opening of the detail view, at most 500; "narrative": up to 4 paragraphs of at most 240
- "highlights": up to 5 bullets of at most 120
- "keyFacts": up to 4 of {"label": "Overdue", "value": "$1,200"}, both texts
- "recommendation": what to do, at most 200; "whyReason": why the owner sees this card, at most 160
- "kind": "insight" for a risk or an anomaly, with a "severity" of "info", "warning" or "critical"
- "sources": up to 5 places that the outputs name, at most 200 each
- "actions": up to 3 of {"type", "label"}. Types: "ask_followup"; "run_query", with the question to run as "query"; "draft_reply" and "open_source", for a card about one mail or chat thread`,
  schema: z.preprocess(cleanEnvelope, PublisherOutputSchema),
  lines: {
    overBudget: 'publishFeed over budget — skipping LLM narration',
    callFailed: 'publishFeed LLM call failed',
    noJson: 'publishFeed JSON parse failed',
    invalid: 'publishFeed schema validation failed',
  },
};
