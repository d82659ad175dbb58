/*
 * Keeps the progress of a workspace's company research as one JSON setting, and works out from it
 * how far the setup has come. What writeResearchRun stores is checked against the schema on each
 * read, so a change to the schema also decides whether older records can still be read.
 * getSetupState stores nothing: it combines the run, the coverage of facts, the waiting candidates
 * and the dismissal setting anew on each call.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, getSetting, timestamp, upsertSetting, workspaceSettings } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { computeContextCoverage } from './coverage.ts';
import { listStateCandidates } from './suggestions.ts';

const log = createLogger('company-research');

const RUN_KEY = 'company.researchRun';
const DISMISSED_KEY = 'company.setupDismissed';

const ResearchRunSchema = z.object({
  status: z.enum(['running', 'done', 'stopped_budget', 'error']),
  startedAt: z.string(),
  sourcesTotal: z.number(),
  sourcesRead: z.number(),
  factsProposed: z.number(),
  estSpendUsd: z.number(),
  inputTokens: z.number(),
  outputTokens: z.number(),
  /** After a stop at the cost cap: the documents that were not read to their end. */
  remainingDocIds: z.array(z.string()).optional(),
  finishedAt: z.string().optional(),
  error: z.string().optional(),
});
/** Only a workspace's latest is kept. */
export type ResearchRun = z.infer<typeof ResearchRunSchema>;

export function writeResearchRun(workspaceId: string, run: ResearchRun): void {
  upsertSetting(workspaceId, RUN_KEY, JSON.stringify(run));
}

function readResearchRun(workspaceId: string): ResearchRun | null {
  const stored = getSetting(workspaceId, RUN_KEY);
  // Broken JSON and a record that does not fit the schema both end as null, so callers see a
  // workspace without a run instead of an exception.
  try {
    return stored ? ResearchRunSchema.parse(JSON.parse(stored)) : null;
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-research: the run record is unreadable (non-fatal)');
    return null;
  }
}

/** For start-up, before any research begins: a record that still says `running` was cut short by a quit. */
export function failInterruptedResearch(): void {
  const stored = getDb().select().from(workspaceSettings).where(eq(workspaceSettings.key, RUN_KEY)).all();
  for (const { workspaceId } of stored) {
    const run = readResearchRun(workspaceId);
    // An unreadable record gives null here and is left as it is.
    if (run?.status !== 'running') continue;
    const error = 'Tavrin was closed before the research was finished. Start it again to read the rest.';
    writeResearchRun(workspaceId, { ...run, status: 'error', error, finishedAt: timestamp() });
  }
}

export interface SetupState {
  phase: 'researching' | 'active' | 'review_pending' | 'dismissed' | 'not_started';
  /**
   * Counts entities alone. A proposed value for a field is a claim and does not show up here.
   */
  candidateCount: number;
  run: ResearchRun | null;
  knownCount: number;
  total: number;
}

/** Where a workspace stands in establishing the facts of its company. */
export function getSetupState(workspaceId: string): SetupState {
  const run = readResearchRun(workspaceId);
  const { items, knownCount, total } = computeContextCoverage(workspaceId);
  const candidateCount = listStateCandidates(workspaceId).length;

  // The order of the checks is the precedence. With a finished run, no critical fact known and 3
  // candidates, the phase is review_pending even if the setup was dismissed.
  function phase(): SetupState['phase'] {
    if (run?.status === 'running') return 'researching';
    if (items.some(({ importance, status }) => importance === 'critical' && status === 'known'))
      return 'active';
    if (candidateCount > 0) return 'review_pending';
    return getSetting(workspaceId, DISMISSED_KEY) === 'true' ? 'dismissed' : 'not_started';
  }
  return { phase: phase(), candidateCount, run, knownCount, total };
}
