import { and, eq, isNotNull, isNull, notInArray } from 'drizzle-orm';
import { programReporting } from '#main/contracts/feed.ts';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  classifyFeedCategory,
  FeedItemContentSchema,
  type FeedItemContent,
  type PublisherOutput,
  type RunSummary,
} from '#shared/feed/index.ts';
import { generateId } from '#shared/ids.ts';
import { getPackRecordType } from '#shared/packs/index.ts';
import { askAboutRun, type FinishedRun, outputsAsText } from './askAboutRun.ts';
import { SILENT_SUMMARY } from './authoredSummary.ts';
import { requestRank } from './feedStore.ts';
import { publisherQuestion } from './publisherQuestion.ts';
import { storeRunSummary, summarizeRun, summaryOfRun } from './summarizeRun.ts';

const log = createLogger('feed');

const INSIGHT_IMPORTANCE = { critical: 90, warning: 75, info: 60 };

/** A date such as 3/14, else a figure. A comma belongs to a figure only before three digits: "1,2" is a list. */
const NUMBER_TOKEN = /\b\d{1,2}\/\d{1,2}(?:\/\d{2,4})?\b|\$?\d+(?:,\d{3}(?!\d))*(?:\.\d+)?%?/g;

export interface PublicationRequest extends FinishedRun {
  workspaceId: string;
  playbookId: string | null;
  runSummary?: RunSummary | undefined;
}

/**
 * Writes the briefings of a run and returns the ids of their cards. Where the run's agent has summed it up, its words
 * are the card: a model is asked only where there is no summary, and then gives both.
 */
export async function publishFeed(request: PublicationRequest): Promise<string[]> {
  const { runId, workspaceId } = request;
  const skip = (reason: string) => {
    log.debug({ runId }, reason);
    return [];
  };
  const authored = request.runSummary ?? summaryOfRun(request);
  const reason = reasonAgainstBriefing({ ...request, runSummary: authored });
  if (reason) return skip(reason);

  const written = authored ? undefined : await askAboutRun(request, publisherQuestion);
  const summary = written
    ? storeRunSummary(runId, summaryOf(written))
    : (authored ?? (await summarizeRun(request)));
  if (!summary) return skip('publishFeed: no LLM output and no usable run_summary');
  if (summary.silent) return skip('publishFeed: silent / empty');
  const items = written?.items ?? [fromRunSummary(summary, request.playbookName)];

  let ids: string[];
  try {
    // Whoever did the work knows its figures, also those that the answer writes in words.
    ids = upsertItems(
      { ...request, outputs: authored ? [request.outputs, authored] : request.outputs },
      items,
    );
  } catch (err) {
    log.warn({ err, runId }, 'publishFeed persist failed (non-fatal)');
    return [];
  }
  log.info({ runId, count: ids.length }, 'publishFeed wrote feed_items');
  requestRank(workspaceId);
  return ids;
}

/** Why a run gets no briefing, if so. */
export function reasonAgainstBriefing({
  runId,
  workspaceId,
  playbookId,
  runSummary,
}: PublicationRequest): string | undefined {
  if (process.env.TAVRIN_DISABLE_PUBLISHER_FEED === '1') {
    return 'publishFeed skipped (TAVRIN_DISABLE_PUBLISHER_FEED=1)';
  }
  if (playbookId && programReporting.reportsThroughRecords(workspaceId, playbookId)) {
    return 'publishFeed skipped — program reports through its records';
  }
  if (recordsSayItAll(runId)) {
    return 'publishFeed: suppressing LLM narration — run emitted records (no narrative opt-in)';
  }
  return runSummary?.silent ? 'publishFeed skipped — run_summary.silent' : undefined;
}

function recordsSayItAll(runId: string): boolean {
  try {
    const types = getDb()
      .selectDistinct({ type: feedItems.recordType })
      .from(feedItems)
      .where(and(eq(feedItems.runId, runId), isNotNull(feedItems.recordType)))
      .all();
    return types.length > 0 && !types.some(({ type }) => type && getPackRecordType(type)?.narrativeAllowed);
  } catch (err) {
    log.warn({ err, runId }, 'publishFeed: record lookup failed');
    return false;
  }
}

function summaryOf({ silent, items }: PublisherOutput): RunSummary {
  const [first] = items;
  if (silent || !first) return SILENT_SUMMARY;
  const { headline, teaser, highlights, kind, severity, sources } = first;
  return { headline, teaser, highlights, silent: false, kind, severity, sources };
}

function fromRunSummary(summary: RunSummary, playbookName: string): FeedItemContent {
  const { headline, teaser, highlights, kind, severity, sources } = summary;
  return FeedItemContentSchema.parse({
    itemKey: 'summary',
    topic: kind === 'insight' ? 'Insight' : 'Briefing',
    headline: headline.trim() || playbookName.slice(0, 100),
    teaser: teaser.trim() || 'Run completed.',
    highlights,
    importance: kind === 'insight' ? INSIGHT_IMPORTANCE[severity ?? 'info'] : 50,
    kind,
    severity,
    sources,
    actions: [{ type: 'ask_followup', label: 'Ask a follow-up' }],
  });
}

/**
 * All cards or none. One that is written again comes back, also after it was dismissed. What a run has reported before,
 * such as that a message waits for its owner, gives way to the whole result that it has now.
 */
function upsertItems(request: PublicationRequest, items: FeedItemContent[]): string[] {
  const grounded = groundedNumbers(request.outputs);
  const shown = items.map((item) => clampItem(item, grounded)).filter(({ headline }) => headline.trim());
  const now = timestamp();
  return getDb().transaction(() => {
    const ids = shown.flatMap((item) => {
      const content = {
        ...item,
        workspaceId: request.workspaceId,
        runId: request.runId || null,
        playbookId: request.playbookId || null,
        category: item.category ?? classifyFeedCategory(item.topic, item.headline),
        lede: item.lede ?? null,
        recommendation: item.recommendation ?? null,
        severity: item.severity ?? null,
        whyReason: item.whyReason ?? null,
        rankScore: item.importance,
        rankedAt: now,
        state: 'active' as const,
        dismissedAt: null,
      };
      return getDb()
        .insert(feedItems)
        .values({ ...content, id: generateId(), createdAt: now })
        .onConflictDoUpdate({
          target: [feedItems.runId, feedItems.itemKey],
          set: content,
          // The model chooses the key, and may not write over a record's card with it.
          setWhere: isNull(feedItems.recordType),
        })
        .returning({ id: feedItems.id })
        .all()
        .map(({ id }) => id);
    });
    if (request.runId && ids.length > 0) {
      const { runId, recordType, id } = feedItems;
      getDb()
        .update(feedItems)
        .set({ state: 'archived' })
        .where(and(eq(runId, request.runId), isNull(recordType), notInArray(id, ids)))
        .run();
    }
    return ids;
  });
}

/** The same for "$1,200.00" and "$1200", for "03/05" and "3/5". */
const normalize = (token: string): string =>
  token
    .replaceAll(',', '')
    .replace(/(^|[$/])0+(?=\d)/g, '$1')
    .replace(/\.0+(?!\d)|(\.\d*[1-9])0+(?!\d)/, '$1');

/** Whole numbers: "$1,200" vouches for "1200", but not for "$12", and "2025" not for "5". */
function groundedNumbers(outputs: unknown): ReadonlySet<string> {
  // In JSON a line break ends in a letter, behind which no date would begin.
  const corpus = (outputsAsText(outputs ?? '') ?? String(outputs)).replace(/\\[nrt]/g, ' ');
  return new Set(
    (corpus.match(NUMBER_TOKEN) ?? []).map(normalize).flatMap((token) => {
      const parts = token.split('/');
      return [token, token.replace(/[$%]/g, ''), parts.slice(0, 2).join('/'), ...parts];
    }),
  );
}

function stripUngroundedNumbers(text: string, grounded: ReadonlySet<string>): string {
  return text
    .replace(NUMBER_TOKEN, (token) => (grounded.has(normalize(token)) ? token : ''))
    .replace(/\s{2,}/g, ' ')
    .replace(/\s([,.;:!?])/g, '$1')
    .trim();
}

/** Cuts between words, unless that would lose too much. */
function trimTo(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const cut = text.slice(0, limit);
  const space = cut.lastIndexOf(' ');
  return (space > limit * 0.6 ? cut.slice(0, space) : cut).trimEnd();
}

/** A valid item as a card shows it: shorter than the schema allows, and without numbers that the model made up. */
function clampItem(item: FeedItemContent, grounded: ReadonlySet<string>): FeedItemContent {
  const ground = (text: string) => stripUngroundedNumbers(text, grounded);
  const groundOrKeep = (text: string, length: number) => ground(text) || text.slice(0, length);
  return {
    ...item,
    itemKey: item.itemKey.replace(/\s+/g, '-').toLowerCase(),
    headline: trimTo(groundOrKeep(item.headline, 80), 100),
    teaser: trimTo(groundOrKeep(item.teaser, 280), 180),
    lede: item.lede && trimTo(groundOrKeep(item.lede, 80), 500),
    narrative: item.narrative.map((paragraph) => trimTo(paragraph, 240)),
    highlights: item.highlights.map(ground).filter(Boolean),
    keyFacts: item.keyFacts.filter(({ value }) => ground(value) === value),
  };
}
