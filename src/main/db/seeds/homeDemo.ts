/*
 * Fills the default workspace with an invented company's bids, to-dos and a proposal draft, so
 * that Home has something to show. `seedHomeDemo` renames the project, records the procurement
 * pack and then inserts the rows, with deadlines counted from `startedAt`. Fixed ids and checks
 * before each write make a second run change nothing, so the deadlines stay those of the first
 * run.
 */
import { and, eq } from 'drizzle-orm';
import { isRecord } from '#shared/isRecord.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { getSetting, upsertSetting } from '../settings/workspaceSettings.ts';
import { artifacts, projects, rfpOpportunities, todos } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { DEFAULT_WORKSPACE_NAME } from '../opening/ensureDefaultWorkspace.ts';

const COMPANY = 'Harborline Fleet Services';
const PACKS_KEY = 'installedSolutionPacks';
const FEDERAL_RFP = 'federal-rfp';
/**
 * Shared by the draft and the 'fuel' opportunity, which points to it through `proposalArtifactId`.
 */
const DRAFT_ID = 'home-demo-fuel-draft';
const HOUR_MS = 3_600_000;

/**
 * The draft takes its name from the entry at index 2, so 'fuel' has to stay third.
 */
const OPPORTUNITIES = [
  {
    slug: 'va',
    title: 'Transit vehicle maintenance and repair',
    agency: 'Department of Veterans Affairs',
    estimatedValue: 1_200_000,
    hoursLeft: 9 * 24,
    score: 87,
    stage: 'discovered',
  },
  {
    slug: 'seattle',
    title: 'Fleet electrification program',
    agency: 'City of Seattle',
    estimatedValue: 640_000,
    hoursLeft: 4 * 24,
    score: 81,
    stage: 'discovered',
  },
  {
    slug: 'fuel',
    title: 'County fleet fuel program',
    agency: 'King County',
    estimatedValue: 210_000,
    hoursLeft: 20,
    score: 74,
    stage: 'drafting',
    proposalArtifactId: DRAFT_ID,
  },
] as const;

const TODOS = [
  {
    id: 'home-demo-todo-contract',
    title: 'Confirm the second comparable contract',
    priority: 'high',
    hoursLeft: 6,
  },
  {
    id: 'home-demo-todo-pricing',
    title: 'Review county fleet pricing assumptions',
    priority: 'medium',
    hoursLeft: 30,
  },
] as const;

function parse(json: string | null): unknown {
  try {
    return JSON.parse(json ?? '{}');
  } catch {
    // Unreadable JSON counts as no packs; `ensureFederalRfp` then stores a value with its own
    // record alone.
    return {};
  }
}

/** Makes the workspace count as one with the federal procurement pack, without what the pack creates. */
function ensureFederalRfp(workspaceId: string, installedAt: string): void {
  const stored = parse(getSetting(workspaceId, PACKS_KEY));
  const packs = isRecord(stored) ? stored : {};
  // An existing record stays as it is, with its own `installedAt` and created ids.
  if (Object.hasOwn(packs, FEDERAL_RFP)) return;
  const createdEntityIds = {
    agentIds: [],
    playbookIds: [],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const record = { packId: FEDERAL_RFP, installedAt, landingPlaybookId: null, createdEntityIds };
  // The spread keeps the records of other packs, since the setting holds them all in one value.
  upsertSetting(workspaceId, PACKS_KEY, JSON.stringify({ ...packs, [FEDERAL_RFP]: record }));
}

/** Fills Home for a demonstration. */
export function seedHomeDemo(db: QueryBuilder, workspaceId: string, startedAt = Date.now()): void {
  const now = timestamp(startedAt);
  const inHours = (hours: number) => timestamp(startedAt + hours * HOUR_MS);

  // Matches only while the project still has its default name, so a name that the owner chose is
  // kept.
  db.update(projects)
    .set({ name: COMPANY, updatedAt: now })
    .where(and(eq(projects.id, DEFAULT_WORKSPACE_ID), eq(projects.name, DEFAULT_WORKSPACE_NAME)))
    .run();
  ensureFederalRfp(workspaceId, now);

  // Comes before the opportunities, because one of them refers to this draft.
  db.insert(artifacts)
    .values({
      id: DRAFT_ID,
      workspaceId,
      name: `${OPPORTUNITIES[2].title} — proposal draft`,
      type: 'document',
      content: 'Draft held for review. Nothing in this document has been submitted.',
      createdAt: now,
      lastModified: now,
    })
    .onConflictDoNothing()
    .run();
  // `slug`, `hoursLeft` and `score` are taken out because they are not stored under these names;
  // the rest goes in as it is. For 'fuel', the id is 'home-demo-fuel' and the deadline 20 ×
  // 3,600,000 = 72,000,000 ms after `startedAt`.
  for (const { slug, hoursLeft, score, ...opportunity } of OPPORTUNITIES) {
    db.insert(rfpOpportunities)
      .values({
        ...opportunity,
        id: `home-demo-${slug}`,
        dedupKey: `home-demo:${slug}`,
        workspaceId,
        responseDeadline: inHours(hoursLeft),
        matchScore: score,
        groundedFit: score,
        stageUpdatedAt: now,
        createdAt: now,
        updatedAt: now,
      })
      .onConflictDoNothing()
      .run();
  }
  // `entries()` supplies the position as `sortOrder`: 0 for the contract, 1 for the pricing.
  for (const [sortOrder, { hoursLeft, ...todo }] of TODOS.entries()) {
    db.insert(todos)
      .values({ ...todo, workspaceId, kind: 'quick', dueDate: inHours(hoursLeft), sortOrder, createdAt: now })
      .onConflictDoNothing()
      .run();
  }
}
