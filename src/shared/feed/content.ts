import { z } from 'zod';
import { SourceLinkSchema } from '../schemas/sourceLink.ts';
import { FeedItemActionSchema } from './actions.ts';
import { FEED_CATEGORIES } from './categories.ts';
import { FeedItemKindSchema, SeveritySchema } from './runSummary.ts';

export const FeedCategorySchema = z.enum(FEED_CATEGORIES);

const text = (max: number) => z.string().max(max);
const texts = (count: number, max: number) => z.array(text(max)).max(count).default([]);

export const FeedItemKeyFactSchema = z.object({ label: z.string().default(''), value: z.string() });

/** Written by Tavrin's own code alone: a reply from the card goes to this thread. */
export const FeedItemSourceRefSchema = SourceLinkSchema;

/** What a writer hands in. Not for stored rows: the key of a record card may be of any length. */
export const FeedItemContentSchema = z.object({
  /** A run has one card for each key. */
  itemKey: text(80).min(1),
  topic: text(40).min(1),
  category: FeedCategorySchema.optional(),
  headline: text(100).min(1),
  teaser: text(320).min(1),
  /** Opens the detail view; the teaser stands in for it. */
  lede: text(600).optional(),
  narrative: texts(4, 400),
  highlights: texts(5, 120),
  recommendation: text(200).optional(),
  keyFacts: z.array(FeedItemKeyFactSchema).max(4).default([]),
  importance: z.int().min(0).max(100).default(50),
  kind: FeedItemKindSchema.default('brief'),
  severity: SeveritySchema.optional(),
  sources: texts(5, 200),
  actions: z.array(FeedItemActionSchema).max(3).default([]),
  whyReason: text(160).optional(),
  /** On a card that rolls up records: their type, and the first of them. */
  recordScope: text(80).optional(),
  previews: z
    .array(z.object({ title: text(140), meta: text(160).optional(), url: text(500).optional() }))
    .max(5)
    .optional(),
  sourceRef: FeedItemSourceRefSchema.optional(),
});
export type FeedItemContent = z.infer<typeof FeedItemContentSchema>;

export const PublisherOutputSchema = z.object({
  silent: z.boolean().default(false),
  items: z.array(FeedItemContentSchema).max(5).default([]),
});
export type PublisherOutput = z.infer<typeof PublisherOutputSchema>;
