import { z } from 'zod';

export const FeedItemKindSchema = z.enum(['brief', 'insight']);
export const SeveritySchema = z.enum(['info', 'warning', 'critical']);

/** What a run found, in a few lines. Headline and teaser may be empty. */
export const RunSummarySchema = z.object({
  headline: z.string().max(80),
  teaser: z.string().max(280),
  highlights: z.array(z.string().max(120)).max(5),
  /** Nothing is new or has changed. */
  silent: z.boolean(),
  /** There was nothing to report, so no planned message or document was due. The owner may want to hear that. */
  nothingFound: z.boolean().optional(),
  kind: FeedItemKindSchema.default('brief'),
  severity: SeveritySchema.optional(),
  sources: z.array(z.string().max(200)).max(5).optional(),
});
export type RunSummary = z.infer<typeof RunSummarySchema>;

export const SILENT_RUN_HEADLINE = 'Nothing new';
export const SILENT_RUN_TEASER = 'This run found nothing new or changed.';

/** In an agent's answer: what it has written for Home's card. */
export const SUMMARY_BLOCK = /```[ \t]*runSummary\b([^]*?)```/gi;

/** The words around it, also while it is still being written. */
export const besideSummary = (text: string): string =>
  text.replaceAll(SUMMARY_BLOCK, '').replace(/```[ \t]*runSummary\b[^]*$/i, '');
