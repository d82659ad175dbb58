/*
 * Turns what earlier runs of a workspace have left in its memory into bullet lines for the
 * planner's prompt. Rows come from the database by descending usage, their JSON is checked against
 * the schema, and the valid ones are formatted until enough are found. The loader lets database
 * errors through; the function that builds the section catches them and answers with an empty
 * text, so planning goes on without hints.
 */
import { and, desc, eq, isNull, ne, or } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { PlanLearningSchema, type PlanLearning } from '#shared/schemas/planLearning.ts';
import { DEFAULT_TOP_N_HINTS } from './limits.ts';

const log = createLogger('planner-hints');

const LEARNINGS_SOURCE = 'repair_learning';
/** Kept under the same source by the repair of failed steps, in a form of its own. */
const REPAIR_STATISTICS = 'strategy_effectiveness';

export interface ReliabilityDigest {
  hints: string[];
  /** All learnings, shown or not. */
  total: number;
}

/** What earlier runs have taught about plans, the most useful first. */
export function loadWorkspaceReliabilityDigest(workspaceId: string, topN = 3): ReliabilityDigest {
  // The check for a missing category is needed: in SQL, comparing NULL with `ne` gives NULL, which
  // would drop those rows.
  const rows = getDb()
    .select({ id: memoryItems.id, content: memoryItems.content, usageCount: memoryItems.usageCount })
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        eq(memoryItems.type, 'pattern'),
        eq(memoryItems.enabled, true),
        eq(memoryItems.source, LEARNINGS_SOURCE),
        or(isNull(memoryItems.category), ne(memoryItems.category, REPAIR_STATISTICS)),
      ),
    )
    .orderBy(desc(memoryItems.usageCount))
    .all();
  const hints: string[] = [];
  for (const { id, content, usageCount } of rows) {
    // The limit is applied here and not in the query, so that a malformed row takes no place: with
    // `topN` 3 and a bad second row, the fourth is shown.
    if (hints.length >= topN) break;
    const learning = parseLearning(content);
    if (learning) hints.push(formatHint(learning, usageCount));
    else log.warn({ id }, 'loadWorkspaceReliabilityDigest: skipping malformed memory item');
  }
  // The total counts malformed rows as well.
  return { hints, total: rows.length };
}

function parseLearning(content: string): PlanLearning | undefined {
  try {
    // Text that is no JSON throws, and JSON of another form has no `data`; both end as undefined.
    return PlanLearningSchema.safeParse(JSON.parse(content)).data;
  } catch {
    return undefined;
  }
}

export function formatHint({ kind, scope, detail, evidence }: PlanLearning, usageCount: number): string {
  const tool = scope.toolName ?? '(unspecified tool)';
  const action = scope.actionType ?? '(unspecified actionType)';
  const seen = evidence.sampleSize > 1 ? `seen ${evidence.sampleSize}x` : '1 run';
  // A sample size of 4 with a usage count of 2 gives `(seen 4x, 3 prior runs)`; with a usage count
  // of 0 it is `(seen 4x)`.
  const note = usageCount > 0 ? `(${seen}, ${usageCount + 1} prior runs)` : `(${seen})`;
  switch (kind) {
    case 'tool_binding_reliable':
      return `- ${tool} is reliable for actionType=${action} ${note}`;
    case 'tool_binding_unreliable':
      return `- ${tool} is unreliable for actionType=${action} ${note} — ${detail}`;
    case 'failure_pattern':
      return `- ${action} steps have failed before ${note}: ${detail}`;
    case 'criteria_ineffective':
      return `- successCriteria for actionType=${action} have under-matched ${note}: ${detail}`;
    case 'repair_pattern':
      return `- ${action} repairs that worked ${note}: ${detail}`;
  }
}

/** The digest as a section of the planner's prompt; empty when there is nothing to tell. */
export function buildHintsSection(workspaceId: string, topN = DEFAULT_TOP_N_HINTS): string {
  try {
    const { hints } = loadWorkspaceReliabilityDigest(workspaceId, topN);
    if (hints.length === 0) return '';
    return [
      '# Reliability Hints (from prior runs in this workspace)',
      'Relevant patterns the runtime has observed before. Use these to bias step authoring; they are not blocking.',
      ...hints,
    ].join('\n');
  } catch (err) {
    log.warn({ err, workspaceId }, 'reliability digest failed (non-fatal)');
    return '';
  }
}

/**
 * Relies on the `- ` with which `formatHint` starts each hint; the heading and the introduction
 * lack it.
 */
export const countHintLines = (section: string): number =>
  section.split('\n').filter((line) => line.startsWith('- ')).length;
