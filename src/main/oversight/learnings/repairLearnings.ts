/*
 * Turns a run's repair events into success and failure counts per tool, failure class, mode and
 * strategy, and stores them as pattern items of the workspace. Extraction groups the events under
 * an item title, then merges each group into the tally decoded from the item that already bears
 * that title. Loading decodes the same items and filters them. Each item holds a readable sentence
 * and a JSON payload behind MARKER, so writing and reading must agree on both the marker and the
 * schema.
 */
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { MEMORY_FORMAT_MACHINE } from '#shared/documents/index.ts';
import type { RepairEvent } from '#shared/schemas/repairEvent.ts';
import { FailureClassSchema, RepairModeSchema, type FailureClass } from '#shared/schemas/toolContract.ts';
import { listRepairEventsForRun } from '../repair/repairEventStore.ts';
import { decodeLearning, encodeLearning, percent, readPatterns, writePatterns } from './patternItems.ts';

const log = createLogger('memory-manager');

const MAX_LEARNINGS_PER_WORKSPACE = 100;
/**
 * Opens the hidden part of an item, which `encodeLearning` closes with `-->`. With another marker,
 * items already stored would no longer decode: loading would drop them, and the next merge would
 * start from zero.
 */
const MARKER = '<!--repair-learning:';
const KIND = {
  category: 'strategy_effectiveness',
  contentFormat: MEMORY_FORMAT_MACHINE,
  maxItems: MAX_LEARNINGS_PER_WORKSPACE,
};

/** Words that errors begin with, colon and all. */
const NON_TOOL_PREFIXES = new Set(
  `error errors timeout timedout warning warn exception failed failure fatal panic info debug trace note
  typeerror referenceerror syntaxerror rangeerror evalerror urierror http https tcp econnrefused etimedout
  enotfound econnreset eai_again auth rate_limit ratelimit data llm api logic status statuscode code reason
  message msg err stack`.split(/\s+/),
);

/**
 * A stored payload that lacks one of these numbers still decodes, with zero in its place.
 */
const count = z.number().default(0);
const RepairLearningSchema = z.object({
  toolName: z.string(),
  failureClass: FailureClassSchema,
  mode: RepairModeSchema,
  strategy: z.string(),
  successCount: count,
  failureCount: count,
  successRate: count,
  sampleCount: count,
  recentReason: z.string().default(''),
});

/** How often one strategy has fixed one tool's failures of one class. */
export type RepairLearning = z.infer<typeof RepairLearningSchema>;
/**
 * The two omitted fields follow from the counts, and can only be worked out in `merge`, once the
 * stored counts are added.
 */
type Aggregate = Omit<RepairLearning, 'successRate' | 'sampleCount'>;

/** A tool's name as a failure's reason must begin with it to be learned from. Ids of connections hold hyphens. */
export const learningName = (toolName: string): string => toolName.replace(/\W/g, '_');

/** Adds a run's repairs to what the workspace knows. Never fails. */
export async function extractRepairLearnings({
  runId,
  workspaceId,
  eventIds,
}: {
  runId: string;
  workspaceId: string;
  /** Only these: a run that is resumed or retried must not count its earlier repairs again. */
  eventIds?: ReadonlySet<string>;
}): Promise<void> {
  try {
    // Without `eventIds` the lookup gives undefined, and `?? true` keeps the event. An empty set
    // is different: it keeps none.
    const events = listRepairEventsForRun(runId).filter(({ eventId }) => eventIds?.has(eventId) ?? true);
    const aggregates = buildAggregates(events);
    if (aggregates.size === 0) return;
    persistLearnings(workspaceId, aggregates);
    log.debug({ runId, workspaceId, count: aggregates.size }, 'extractRepairLearnings: emitted patterns');
  } catch (err) {
    log.warn({ err, runId }, 'extractRepairLearnings failed (non-fatal)');
  }
}

/**
 * An item that does not decode is left out instead of failing the load. An omitted filter matches
 * everything, and `toolName` is compared exactly, letter case included.
 */
export function loadRepairLearnings({
  workspaceId,
  toolName,
  failureClass,
}: {
  workspaceId: string;
  toolName?: string;
  failureClass?: FailureClass;
}): RepairLearning[] {
  return readPatterns(workspaceId, KIND)
    .flatMap((content) => decodeLearning(content, MARKER, RepairLearningSchema) ?? [])
    .filter((learning) => toolName === undefined || learning.toolName === toolName)
    .filter((learning) => failureClass === undefined || learning.failureClass === failureClass);
}

function inferToolName(failureReason: string): string | undefined {
  // The name must open the reason and be followed directly by a colon. `send_mail: quota` gives
  // `send_mail`, while `send-mail: quota` gives nothing because of the hyphen. `TypeError: x` fits
  // the pattern too, but its lower-case form is among the excluded prefixes.
  const name = /^([a-z_]\w*):/i.exec(failureReason)?.[1];
  return name && !NON_TOOL_PREFIXES.has(name.toLowerCase()) ? name : undefined;
}

/** By the titles of their items. */
function buildAggregates(events: readonly RepairEvent[]): Map<string, Aggregate> {
  const aggregates = new Map<string, Aggregate>();
  let skipped = 0;
  for (const { failureReason, failureClass, mode, strategy, outcome } of events) {
    const toolName = inferToolName(failureReason);
    if (!toolName) {
      skipped++;
      continue;
    }
    // This title, with the item's source, is how a later run finds the tally again. Changing the
    // parts or their order would start new items beside the old ones.
    const title = ['repair', toolName, failureClass, mode, strategy].join(':');
    // The first event of a title starts from zero. Any outcome other than `fixed` counts as a
    // failure, so two fixed events and one other give 2 and 1. The reason kept is that of the last
    // event in the list.
    const { successCount = 0, failureCount = 0 } = aggregates.get(title) ?? {};
    aggregates.set(title, {
      toolName,
      failureClass,
      mode,
      strategy,
      successCount: successCount + Number(outcome === 'fixed'),
      failureCount: failureCount + Number(outcome !== 'fixed'),
      recentReason: failureReason,
    });
  }
  if (skipped > 0) {
    log.debug(
      { skipped, total: events.length },
      'repair-learning: repair events with no attributable tool were skipped (not mis-attributed)',
    );
  }
  return aggregates;
}

function persistLearnings(workspaceId: string, aggregates: Map<string, Aggregate>): void {
  const updates = Array.from(aggregates, ([title, aggregate]) => {
    const { toolName, failureClass, strategy, mode } = aggregate;
    return {
      title,
      source: 'repair_learning',
      tags: ['repair', `tool:${toolName}`, `class:${failureClass}`, `strategy:${strategy}`, `mode:${mode}`],
      // `writePattern` calls this with the item's present text, inside the transaction that also
      // stores the result, so the counts are added to what is there at that moment. A new item or
      // undecodable text gives no prior tally.
      content: (prior: string | undefined) =>
        merge(aggregate, decodeLearning(prior, MARKER, RepairLearningSchema)),
    };
  });
  writePatterns(workspaceId, KIND, updates);
}

function merge({ recentReason, ...added }: Aggregate, prior: RepairLearning | undefined): string {
  const successCount = added.successCount + (prior?.successCount ?? 0);
  const failureCount = added.failureCount + (prior?.failureCount ?? 0);
  const sampleCount = successCount + failureCount;
  // The divisor is at least 1, since an aggregate exists only once an event was counted. The rate
  // comes from the summed counts, not from averaging rates: 3 fixed and 1 failed before, plus 1
  // and 1 now, make 4 of 6, stored as about 0.667 and worded as 67%.
  const successRate = successCount / sampleCount;
  return encodeLearning(
    `When ${added.toolName} fails with ${added.failureClass}, strategy "${added.strategy}" (${added.mode}) ` +
      `succeeds ${percent(successCount, sampleCount)}% of the time over ${sampleCount} attempts.`,
    MARKER,
    { ...added, successCount, failureCount, successRate, sampleCount, recentReason },
  );
}
