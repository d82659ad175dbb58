/** The two ways in which the graph catches up with the owner's papers: in the background, and at a click. */
import { setImmediate as breathe } from 'node:timers/promises';
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { entitiesDueAPage } from '../wiki/duePages.ts';
import { wikiGenerator } from '../wiki/wikiGenerator.ts';
import {
  forEachInParallel,
  GRAPH_WATERMARK_KEY,
  Intake,
  obstacleToModelCalls,
  type Obstacle,
} from './intake.ts';
import * as limits from './limits.ts';
import { unreadArtifacts, unreadChats, unreadDocs, type Material } from './materials.ts';
import { withdrawLostDocuments } from './withdrawal.ts';

const log = createLogger('graph-refresh');

const LAST_BUILD_KEY = 'knowledge.lastGraphBuildAt';

export interface RefreshOptions {
  now?: string;
}

export interface RefreshResult {
  /** `partial`: a text could not be read, or the budget ran out. The next run takes it up. */
  status: 'done' | 'partial' | 'skipped';
  reason?: 'already_running' | 'flag_off' | 'nothing_new' | Obstacle;
  since: string | null;
  now: string;
  sourcesHarvested: number;
  entitiesWritten: number;
  claimsWritten: number;
  wikiRegenerated: number;
  wikiSkippedOverCap: number;
  entitiesMerged: number;
}

export interface BuildResult {
  /** Counts of nothing do not say whether all was known already or nothing could be read. */
  outcome: 'built' | 'up_to_date' | 'failed' | Obstacle;
  processed: number;
  /** Texts that could not be read. */
  failed: number;
  entitiesCreated: number;
  claimsCreated: number;
  wikiPagesCreated: number;
  consolidationDropped?: number;
}

/** The refresh or build that is writing to a workspace's graph. */
const inFlight = new Map<string, Promise<unknown>>();
/** Also those that still wait for a refresh. */
const builds = new Map<string, Promise<BuildResult>>();

export const isGraphRefreshRunning = (workspaceId: string): boolean => inFlight.has(workspaceId);

export const getBuildStatus = (workspaceId: string) => ({
  building: builds.has(workspaceId),
  lastBuiltAt: getSetting(workspaceId, LAST_BUILD_KEY),
});

function keepWhileRunning<Result>(
  running: Map<string, Promise<unknown>>,
  workspaceId: string,
  work: Promise<Result>,
) {
  const kept = work.finally(() => running.delete(workspaceId));
  running.set(workspaceId, kept);
  return kept;
}

const skipped = (workspaceId: string, reason: RefreshResult['reason'], now: string): RefreshResult => ({
  status: 'skipped',
  reason,
  since: getSetting(workspaceId, GRAPH_WATERMARK_KEY),
  now,
  sourcesHarvested: 0,
  entitiesWritten: 0,
  claimsWritten: 0,
  wikiRegenerated: 0,
  wikiSkippedOverCap: 0,
  entitiesMerged: 0,
});

/** Takes in the knowledge documents that are new or changed. One run at a time for a workspace. */
export async function refreshGraphIncremental(
  workspaceId: string,
  { now = timestamp() }: RefreshOptions = {},
): Promise<RefreshResult> {
  if (inFlight.has(workspaceId)) return skipped(workspaceId, 'already_running', now);
  return keepWhileRunning(inFlight, workspaceId, runIncrementalRefresh(workspaceId, now));
}

/** What the graph tells of a version that is no more. */
const changedMaterials = (workspaceId: string): Material[] =>
  [...unreadDocs(workspaceId), ...unreadArtifacts(workspaceId)].filter(({ isKnown }) => isKnown);

async function runIncrementalRefresh(workspaceId: string, now: string): Promise<RefreshResult> {
  if (!getKnowledgeFlag(workspaceId, 'knowledge.continuousGraph'))
    return skipped(workspaceId, 'flag_off', now);
  withdrawLostDocuments(workspaceId);
  const obstacle = obstacleToModelCalls(workspaceId);
  const nothingDone = skipped(workspaceId, obstacle ?? 'nothing_new', now);
  if (obstacle) return nothingDone;

  // A wrong fact does more harm than a missing one. The new ones go oldest first, so that the watermark can follow.
  const newDocs = unreadDocs(workspaceId).filter(({ isKnown }) => !isKnown);
  const intake = new Intake(workspaceId);
  await intake.take(
    [...changedMaterials(workspaceId), ...newDocs.toReversed()],
    limits.MAX_SOURCES_PER_REFRESH,
  );
  await intake.finish(now);
  const due = entitiesDueAPage(workspaceId);
  const wikiRegenerated = await writePages(workspaceId, due.slice(0, limits.MAX_PAGES_PER_REFRESH));

  const { taken, failed, claimsWritten, merged } = intake.counts;
  const isPartial = failed > 0 || intake.obstacle !== undefined;
  if (taken + wikiRegenerated === 0 && !isPartial) return nothingDone;
  return {
    status: isPartial ? 'partial' : 'done',
    reason: intake.obstacle,
    since: nothingDone.since,
    now,
    sourcesHarvested: taken,
    entitiesWritten: intake.entityIds.size,
    claimsWritten,
    wikiRegenerated,
    wikiSkippedOverCap: Math.max(0, due.length - limits.MAX_PAGES_PER_REFRESH),
    entitiesMerged: merged,
  };
}

/** A model writes the first `inProse` pages that have a fact to tell. Answers how many were written in all. */
async function writePages(
  workspaceId: string,
  due: ReturnType<typeof entitiesDueAPage>,
  inProse = due.length,
): Promise<number> {
  const byModel = new Set(due.filter(({ hasFacts }) => hasFacts).slice(0, inProse));
  let written = 0;
  await forEachInParallel(due, async (entity) => {
    const page = byModel.has(entity)
      ? await wikiGenerator.generateWikiPageForEntity(workspaceId, entity.id)
      : wikiGenerator.generateStaticPage(workspaceId, entity.id);
    if (page) written++;
    await breathe();
  });
  return written;
}

/** Reads the newest documents and chats that the graph has not read yet. A second click joins the first. */
export const buildGraph = (workspaceId: string): Promise<BuildResult> =>
  builds.get(workspaceId) ?? keepWhileRunning(builds, workspaceId, buildInTurn(workspaceId));

async function buildInTurn(workspaceId: string): Promise<BuildResult> {
  while (inFlight.has(workspaceId)) await Promise.allSettled([inFlight.get(workspaceId)]);
  const result = await keepWhileRunning(inFlight, workspaceId, runBuild(workspaceId));
  // For the documents beyond the build's limit. What has just failed would only fail again.
  if (result.outcome === 'built') {
    refreshGraphIncremental(workspaceId).catch((err: unknown) =>
      log.warn({ err, workspaceId }, 'The graph refresh after a build failed (non-fatal)'),
    );
  }
  return result;
}

async function runBuild(workspaceId: string): Promise<BuildResult> {
  const now = timestamp();
  withdrawLostDocuments(workspaceId);
  const obstacle = obstacleToModelCalls(workspaceId);
  if (obstacle)
    return {
      outcome: obstacle,
      processed: 0,
      failed: 0,
      entitiesCreated: 0,
      claimsCreated: 0,
      wikiPagesCreated: 0,
    };

  const intake = new Intake(workspaceId);
  await intake.take(unreadDocs(workspaceId), limits.MAX_DOCS_PER_REBUILD);
  await intake.take(unreadArtifacts(workspaceId), limits.MAX_ARTIFACTS_PER_REBUILD);
  await intake.take(unreadChats(workspaceId), limits.MAX_CHATS_PER_REBUILD);
  await intake.finish(now);
  const wikiPagesCreated = await writePages(
    workspaceId,
    entitiesDueAPage(workspaceId),
    limits.MAX_PROSE_PAGES_PER_REBUILD,
  );
  upsertSetting(workspaceId, LAST_BUILD_KEY, now);

  const { taken, failed, claimsWritten, dropped, merged } = intake.counts;
  const withoutNews = failed > 0 ? 'failed' : 'up_to_date';
  return {
    outcome: intake.obstacle ?? (taken > 0 ? 'built' : withoutNews),
    processed: taken,
    failed,
    entitiesCreated: intake.entityIds.size,
    claimsCreated: claimsWritten,
    wikiPagesCreated,
    ...(dropped + merged > 0 && { consolidationDropped: dropped + merged }),
  };
}
