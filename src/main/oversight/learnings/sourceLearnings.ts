/*
 * Keeps a running tally of how well each source served a workspace's research, and words it as
 * hints for later prompts. A report is validated, then each source in it is merged into its stored
 * item, which carries a sentence and the tally as JSON. Loading decodes those items, and the
 * renderer splits them by productive rate into sources to prefer and sources to treat with
 * caution. The number of recorded runs is the basis of the rates and of the minimum for being
 * shown.
 */
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { MEMORY_FORMAT_MACHINE } from '#shared/documents/index.ts';
import { decodeLearning, encodeLearning, percent, readPatterns, writePatterns } from './patternItems.ts';

const log = createLogger('memory-manager');

const SOURCE_QUALITY_CATEGORY = 'source_quality';
const MAX_SOURCE_LEARNINGS_PER_WORKSPACE = 60;
const MIN_RUNS_TO_SURFACE = 2;
const MAX_SOURCES_PER_LINE = 8;
const PRODUCTIVE_RATE = 0.5;
const MARKER = '<!--source-quality:';
const KIND = {
  category: SOURCE_QUALITY_CATEGORY,
  contentFormat: MEMORY_FORMAT_MACHINE,
  maxItems: MAX_SOURCE_LEARNINGS_PER_WORKSPACE,
};

const count = z.number().default(0);
const SourceQualitySchema = z.object({
  source: z.string(),
  attempts: count,
  productive: count,
  empty: count,
  blocked: count,
  failed: count,
  /** Of the latest run that gave nothing and said why. */
  lastNote: z.string().optional(),
});

/** In how many pieces of research a source gave what. */
export type SourceQuality = z.infer<typeof SourceQualitySchema>;

const ReportedSourceSchema = z.object({
  source: z.string(),
  status: z.string(),
  attempts: z.number().optional(),
  note: z.string().optional(),
});
/**
 * A null report or one without `sources` is valid and teaches nothing. One malformed entry makes
 * the whole parse throw, so no source of that report is recorded.
 */
const ReportSchema = z.object({ sources: z.array(ReportedSourceSchema).optional() }).nullish();

/**
 * `attempts` is left out because one run may try a source several times. A reported entry adds one
 * to a single outcome, or to none if its status is not one of the four.
 */
export const runsRecorded = ({ productive, empty, blocked, failed }: SourceQuality): number =>
  productive + empty + blocked + failed;

/** Adds the coverage report of a research turn to the tally of each source. Never fails. */
export async function extractSourceLearnings({
  workspaceId,
  report,
}: {
  workspaceId: string;
  report: unknown;
}): Promise<void> {
  try {
    const sources = ReportSchema.parse(report)?.sources ?? [];
    if (sources.length === 0) return;
    const updates = sources.map((reported) => ({
      title: `source-quality:${reported.source}`,
      source: 'source_learning',
      tags: [SOURCE_QUALITY_CATEGORY, `source:${reported.source}`],
      // Updates are written one after another, so a source listed twice in a report is merged
      // twice, the second time onto the result of the first.
      content: (prior: string | undefined) =>
        encode(merge(reported, decodeLearning(prior, MARKER, SourceQualitySchema))),
    }));
    writePatterns(workspaceId, KIND, updates);
    log.debug({ workspaceId, count: sources.length }, 'extractSourceLearnings: rolled up source quality');
  } catch (err) {
    log.warn({ err, workspaceId }, 'extractSourceLearnings failed (non-fatal)');
  }
}

/**
 * Parsing just the name fills the counts with zeros, which gives a source seen for the first time
 * its starting tally.
 */
function merge(
  { source, status, attempts, note }: z.infer<typeof ReportedSourceSchema>,
  prior: SourceQuality = SourceQualitySchema.parse({ source }),
): SourceQuality {
  // Missing or zero attempts count as one. The old note stays after an `ok` run or when no new
  // note is given. With 4 attempts and 1 blocked before, a blocked report of 3 attempts gives 7
  // and 2.
  return {
    source,
    attempts: prior.attempts + (attempts || 1),
    productive: prior.productive + Number(status === 'ok'),
    empty: prior.empty + Number(status === 'empty'),
    blocked: prior.blocked + Number(status === 'blocked'),
    failed: prior.failed + Number(status === 'failed'),
    lastNote: (status !== 'ok' && note) || prior.lastNote,
  };
}

function encode(quality: SourceQuality): string {
  const { source, productive, blocked, empty } = quality;
  const runs = runsRecorded(quality);
  // Parts that are false drop out before joining. One productive and two blocked runs read as 33%
  // of 3 run(s), then blocked 2×, with nothing about empty ones.
  const parts = [
    `${source}: produced results in ${percent(productive, runs)}% of ${runs} run(s)`,
    blocked > 0 && `blocked ${blocked}×`,
    empty > 0 && `empty ${empty}×`,
  ];
  return encodeLearning(`${parts.filter(Boolean).join(' · ')}.`, MARKER, quality);
}

export const loadSourceLearnings = (workspaceId: string): SourceQuality[] =>
  readPatterns(workspaceId, KIND).flatMap(
    (content) => decodeLearning(content, MARKER, SourceQualitySchema) ?? [],
  );

/** For the prompt of a research turn. Empty while too little is known. */
export function renderSourceLearningHints(learnings: readonly SourceQuality[]): string {
  // This minimum also keeps the divisions below from having zero runs as their divisor.
  const known = learnings.filter((quality) => runsRecorded(quality) >= MIN_RUNS_TO_SURFACE);
  if (known.length === 0) return '';
  // Left unrounded, so 99 of 200 stays below the threshold of one half although `percent` would
  // show 50. Exactly one half counts as productive.
  const rate = (quality: SourceQuality) => quality.productive / runsRecorded(quality);
  return [
    '## Learned source effectiveness (from prior runs)',
    hintLine(
      'Prefer (reliably productive): ',
      known.filter((quality) => rate(quality) >= PRODUCTIVE_RATE).toSorted((a, b) => rate(b) - rate(a)),
      (quality) => `${percent(quality.productive, runsRecorded(quality))}%`,
    ),
    hintLine(
      'Treat with caution: ',
      known.filter((quality) => rate(quality) < PRODUCTIVE_RATE),
      weakness,
    ),
    "Use this to order your coverage map — don't skip a caution source, but don't lead with it.",
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * Answers false when there is nothing to name, and the caller's `filter(Boolean)` then drops the
 * line. The cut keeps the first sources given, so the preferred ones must arrive already sorted by
 * rate.
 */
function hintLine(opening: string, sources: SourceQuality[], remark: (quality: SourceQuality) => string) {
  const named = sources
    .slice(0, MAX_SOURCES_PER_LINE)
    .map((quality) => `${quality.source} (${remark(quality)})`);
  // Names and notes are a service's own words, and must not begin a line of the prompt.
  return named.length > 0 && opening + named.join(', ').replace(/\s+/g, ' ');
}

function weakness({ blocked, empty, failed, lastNote }: SourceQuality): string {
  // Ties go to blocked first, then to empty: 2 blocked, 2 empty and 1 failed count as blocked.
  if (blocked > 0 && blocked >= Math.max(empty, failed)) {
    return lastNote ? `blocked — ${lastNote}` : 'often blocked';
  }
  return empty >= failed ? 'often empty' : 'often errors';
}
