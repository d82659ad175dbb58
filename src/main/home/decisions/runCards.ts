/** The cards of work that has stopped, failed, or ended without anything to show. */
import { and, desc, eq, gte, inArray, isNull, ne, not, or, sql, type SQL } from 'drizzle-orm';
import {
  agents,
  feedItems,
  getDb,
  heldWork,
  playbooks,
  readInstalledMap,
  rowCount,
  stagedRecords,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { foundBy, hasOnlyAsked, isRejectedByOwner, waitsForYes } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { rankFor, type DecisionAction, type DecisionCard } from '#shared/feed/index.ts';
import { remedyOf, type HoldCause } from '#shared/heldWork.ts';
import { homeDecisionCardKey } from '#shared/home/index.ts';
import { FAILURE_CAUSE_INPUT_KEY, RETRY_AT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { isOutdatedRun } from '#shared/schemas/runStatus.ts';
import { getHomeDismissedCards } from '../cards/hiddenCards.ts';
import { programForRun } from './cardRooms.ts';
import { runHref } from './gateCards.ts';
import { pausedJobs, type PausedJob } from './pausedJobs.ts';

const log = createLogger('home');

const MAX_UNFILED = 20;
const MAX_ERROR_CHARS = 400;

/** What in a run's error points at a sign-in, a key or a quota. */
const CREDENTIAL_FAILURE_HINT =
  /\b(?:401|403|auth|credential|api ?key|unauthorized|forbidden|managed_\w+_disabled|rfp_quota_exhausted)\b/i;

const { id, workspaceId: workspace, playbookId, playbookName, agentName, status, error } = runs;
const { startTime, roomId, taskTitle, runSummary } = runs;

const columns = {
  id,
  workspaceId: workspace,
  playbookId,
  playbookName,
  agentName,
  agentAvatar: agents.avatar,
  status,
  error,
  startTime,
  roomId,
  taskTitle,
  runSummary,
  cause: sql<HoldCause | null>`CASE WHEN json_valid(${runs.inputs})
    THEN ${runs.inputs} ->> ${`$.${FAILURE_CAUSE_INPUT_KEY}`} END`,
};

const isNormal = or(isNull(runs.mode), eq(runs.mode, 'normal'));
/** The parts of a search for bids: the search answers for them. */
const isPartOfScan = sql`CASE WHEN json_valid(${runs.inputs}) THEN ${runs.inputs} ->> '$.rfpScanGroupId' END`;

/**
 * Since a time, or whenever they started. The plus keeps SQLite on the index of that time, or of the few runs of a
 * status: with a long history, the other is ten times as slow.
 */
const readRuns = (workspaceId: string, since: string | null, ...conditions: (SQL | undefined)[]) =>
  getDb()
    .select(columns)
    .from(runs)
    .leftJoin(agents, eq(agents.id, runs.agentId))
    .where(
      and(
        since === null
          ? sql`+${workspace} = ${workspaceId}`
          : and(eq(workspace, workspaceId), gte(startTime, since)),
        isNormal,
        isNull(runs.dismissedAt),
        isNull(isPartOfScan),
        ...conditions,
      ),
    )
    .$dynamic();
type StoppedRun = ReturnType<ReturnType<typeof readRuns>['all']>[number];

export const runCards = (workspaceId: string, since: string, now: number): DecisionCard[] => {
  const unfiled = unfiledCards(workspaceId, since, now);
  const known = new Set(unfiled.map(({ source }) => source.id));
  const paused = pausedJobs(workspaceId);
  const isPaused = (run: StoppedRun) => paused.some((job) => job.playbookId === run.playbookId);
  return [
    ...unfiled,
    ...paused.flatMap((job) => lastRuns(workspaceId, job).map((run) => pausedCard(run, job, now))),
    ...escalationRuns(workspaceId, since)
      .filter((run) => !known.has(run.id))
      .map((run) => emptyCard(run, now)),
    ...latestPlaybookRuns(workspaceId, since)
      .filter((run) => !isPaused(run))
      .map((run) => failedCard(run, now)),
    ...setAsideRuns(workspaceId).map((run) => setAsideCard(run, now)),
  ];
};

/** What the owner has removed from Home does not come back with what its job holds back later. */
export function heldBackCards(workspaceId: string, now: number): DecisionCard[] {
  const removed = new Set(getHomeDismissedCards(workspaceId));
  const isRemoved = (run: StoppedRun) => removed.has(homeDecisionCardKey({ id: heldBackId(run) }));
  return heldBackRuns(workspaceId).flatMap((ofJob) => {
    const last = ofJob.findIndex((run, place) => place > 0 && isRemoved(run));
    return heldBackCard(last === -1 ? ofJob : ofJob.slice(0, last), now) ?? [];
  });
}

/** The card of several runs of a job has that of the newest. */
const heldBackId = (run: StoppedRun): string => `escalation:${run.id}`;

/** Unattended runs that ended well and left nothing behind, neither an answer nor a card. */
const escalationRuns = (workspaceId: string, since: string): StoppedRun[] =>
  readRuns(
    workspaceId,
    since,
    sql`+${status} = 'completed'`,
    eq(runs.approvalPolicy, 'unattended'),
    sql`NOT EXISTS (SELECT 1 FROM ${feedItems} WHERE ${feedItems.runId} = ${id})`,
    // It was told to keep silent when nothing has changed.
    sql`CASE WHEN json_valid(${runs.runSummary}) THEN ${runs.runSummary} ->> '$.silent' END IS NOT 1`,
    // A run with a quality score holds its list in "items".
    sql`coalesce(CASE WHEN json_valid(${runs.outputs}) THEN json_array_length(
      ${runs.outputs}, iif(json_type(${runs.outputs}) = 'object', '$.items', '$')) END, 0) = 0`,
  ).all();

/** The newest runs of jobs that are still kept, where they failed. */
const latestPlaybookRuns = (workspaceId: string, since: string): StoppedRun[] =>
  readRuns(
    workspaceId,
    since,
    sql`+${status} = 'failed'`,
    // What it goes on holding back has a card of its own.
    sql`(${waitsForYes()}) IS NOT 1`,
    not(isRejectedByOwner()),
    // The card of what holds its schedule says it, and the schedule makes up for it.
    sql`NOT EXISTS (SELECT 1 FROM ${heldWork} WHERE ${heldWork.kind} = 'hook' AND ${heldWork.workId} = ${runs.triggeredBy})`,
    sql`EXISTS (SELECT 1 FROM ${playbooks} WHERE ${playbooks.id} = ${playbookId} AND ${playbooks.status} <> 'archived')`,
    sql`NOT EXISTS (SELECT 1 FROM ${runs} AS later WHERE later.playbook_id = ${playbookId}
      AND later.start_time > ${startTime} AND coalesce(later.mode, 'normal') = 'normal')`,
  ).all();

/** The newest one, however long ago. */
const lastRuns = (workspaceId: string, job: PausedJob): StoppedRun[] =>
  readRuns(workspaceId, null, eq(playbookId, job.playbookId)).orderBy(desc(startTime)).limit(1).all();

/** All that waits for a yes, by job and the newest first: silence is no answer, however long it lasts. */
const heldBackRuns = (workspaceId: string): StoppedRun[][] => {
  const found = readRuns(workspaceId, null, waitsForYes()).orderBy(desc(startTime)).all();
  return [...Map.groupBy(found, (run) => run.playbookId || run.id).values()];
};

/** These go on when the owner says so; those that wait for a place or were paused by hand have no reason noted. */
const setAsideRuns = (workspaceId: string): StoppedRun[] =>
  readRuns(
    workspaceId,
    null,
    inArray(status, ['paused', 'interrupted']),
    ne(error, ''),
    // It is tried again by itself in a moment.
    sql`coalesce(CASE WHEN json_valid(${runs.inputs}) THEN ${runs.inputs} ->> ${`$.${RETRY_AT_INPUT_KEY}`} END, '') < ${timestamp()}`,
  ).all();

const nameOf = ({ taskTitle: title, playbookName: name }: StoppedRun) => title || name || 'A task';

type Told = Pick<DecisionCard, 'kind' | 'title' | 'statusChip' | 'what'> &
  Partial<Pick<DecisionCard, 'id' | 'decisionKey' | 'lifecycle' | 'meta' | 'actions'>>;

function cardOf(run: StoppedRun, now: number, told: Told): DecisionCard {
  const ageMs = Math.max(now - Date.parse(run.startTime), 0);
  const href = runHref(run);
  const programId = programForRun(run);
  return {
    id: `${told.kind}:${run.id}`,
    decisionKey: `workflow-run:${run.id}:${told.kind}`,
    source: { type: 'workflow_run', id: run.id },
    lifecycle: 'blocked',
    meta: run.agentName || null,
    agentName: run.agentName || null,
    agentAvatar: run.agentAvatar || null,
    actions: [seeRun(href)],
    priority: null,
    href,
    rank: rankFor({ blocking: true, ageMs }, now),
    ageMs,
    ...(programId && { programId }),
    teammate: null,
    ...told,
  };
}

const seeRun = (href: string, tone: DecisionAction['tone'] = 'primary'): DecisionAction => ({
  id: 'open',
  label: 'See the run',
  tone,
  resolves: { via: 'navigate', href },
});

const emptyCard = (run: StoppedRun, now: number) =>
  cardOf(run, now, {
    kind: 'escalation',
    title: `${nameOf(run)} finished with nothing to show`,
    statusChip: 'No result',
    what: 'It ran by itself and left no answer. See what it did, and whether it should do something else.',
  });

const reasonOf = ({ error: reason }: StoppedRun) => reason?.slice(0, MAX_ERROR_CHARS).toWellFormed() || null;

function failedCard(run: StoppedRun, now: number): DecisionCard {
  const remedy = run.cause && remedyOf({ cause: run.cause });
  if (remedy) {
    const end = { id: 'remedy', label: remedy.label, tone: 'primary' } as const;
    return cardOf(run, now, {
      kind: 'run_failed',
      title: `${nameOf(run)} failed`,
      statusChip: 'Failed',
      what: reasonOf(run),
      actions: [{ ...end, resolves: { via: 'navigate', href: remedy.href } }, seeRun(runHref(run), 'ghost')],
    });
  }
  const needsAccess = CREDENTIAL_FAILURE_HINT.test(run.error ?? '');
  const connections: DecisionAction = {
    id: 'connections',
    label: 'Check the connection',
    tone: 'primary',
    resolves: { via: 'navigate', href: '/settings?section=connections' },
  };
  return cardOf(run, now, {
    kind: 'run_failed',
    title: needsAccess ? `${nameOf(run)} was refused access` : `${nameOf(run)} failed`,
    statusChip: needsAccess ? 'Access refused' : 'Failed',
    what: reasonOf(run),
    ...(needsAccess && { actions: [connections, seeRun(runHref(run), 'ghost')] }),
  });
}

function pausedCard(run: StoppedRun, { failures, hookId }: PausedJob, now: number): DecisionCard {
  const reason = reasonOf(run);
  return cardOf(run, now, {
    id: `run_failed:paused:${run.playbookId}`,
    kind: 'run_failed',
    title: `${nameOf(run)} no longer runs by itself`,
    statusChip: 'Switched off',
    what: `It failed ${failures} times in a row, so it was switched off.${reason ? ` The last time: ${reason}` : ''}`,
    actions: [
      {
        id: 'start_again',
        label: 'Start it again',
        tone: 'primary',
        resolves: { via: 'hooks.turnOn', hookId },
      },
      seeRun(runHref(run), 'ghost'),
    ],
  });
}

function heldBackCard([run, ...earlier]: StoppedRun[], now: number): DecisionCard | undefined {
  if (!run) return undefined;
  const count = earlier.length + 1;
  const isQuestion = [run, ...earlier].every(({ id: runId }) => hasOnlyAsked(runId));
  const title = isQuestion
    ? `${nameOf(run)} has ${count === 1 ? 'a question' : 'questions'} for you`
    : `${nameOf(run)} held something back for your approval${count === 1 ? '' : `, ${count} times`}`;
  const told = {
    id: heldBackId(run),
    kind: 'escalation',
    lifecycle: 'awaiting_review',
    title,
    statusChip: isQuestion ? 'Question' : 'Held back',
    // What a job was to tell the owner is news also where it waits for him with the rest.
    what: [foundBy(run.runSummary), reasonOf(run)].filter(Boolean).join('\n') || null,
  } as const;
  const href = `/jobs/${encodeURIComponent(run.playbookId)}`;
  const others: DecisionAction =
    count === 1 || !run.playbookId
      ? seeRun(runHref(run), 'ghost')
      : { id: 'runs', label: 'See them all', tone: 'ghost', resolves: { via: 'navigate', href } };
  // What a room may do by itself is settled in that room.
  if (run.roomId) return cardOf(run, now, { ...told, actions: [{ ...others, tone: 'primary' }] });
  const review = goOn('Review', { via: 'runs.retryStep', runId: run.id });
  return cardOf(run, now, { ...told, actions: [review, others] });
}

const goOn = (label: string, resolves: DecisionAction['resolves']): DecisionAction => ({
  id: 'go_on',
  label,
  tone: 'primary',
  resolves,
});

function setAsideCard(run: StoppedRun, now: number): DecisionCard {
  const { id: runId } = run;
  const next =
    run.playbookId && isOutdatedRun(run, now)
      ? goOn('Run again', { via: 'runs.startAgain', runId })
      : goOn('Resume', { via: 'runs.resume', runId });
  return cardOf(run, now, {
    kind: 'run_failed',
    title: `${nameOf(run)} ${run.status === 'paused' ? 'is paused' : 'was interrupted'}`,
    statusChip: run.status === 'paused' ? 'Paused' : 'Interrupted',
    what: reasonOf(run),
    // A room goes on with its own work.
    ...(!run.roomId && { actions: [next, seeRun(runHref(run), 'ghost')] }),
  });
}

/** Runs of packs whose finds never became cards. */
function unfiledCards(workspaceId: string, since: string, now: number): DecisionCard[] {
  try {
    const ofPacks = Object.values(readInstalledMap(workspaceId)).flatMap(
      ({ createdEntityIds }) => createdEntityIds.playbookIds,
    );
    if (ofPacks.length === 0) return [];
    const finalized = and(
      eq(stagedRecords.workspaceId, workspaceId),
      eq(stagedRecords.scopeKind, 'run'),
      eq(stagedRecords.status, 'finalized'),
    );
    const countOf = (runId: string) =>
      rowCount(stagedRecords, and(eq(stagedRecords.scopeId, runId), finalized));
    return readRuns(
      workspaceId,
      since,
      sql`+${status} = 'completed'`,
      inArray(playbookId, ofPacks),
      sql`EXISTS (SELECT 1 FROM ${stagedRecords} WHERE ${stagedRecords.scopeId} = ${id} AND ${finalized})`,
      sql`NOT EXISTS (SELECT 1 FROM ${feedItems} WHERE ${feedItems.runId} = ${id} AND ${feedItems.recordType} IS NOT NULL)`,
    )
      .orderBy(desc(startTime))
      .limit(MAX_UNFILED)
      .all()
      .map((run) => {
        const found = countOf(run.id);
        return cardOf(run, now, {
          id: `escalation:unemitted:${run.id}`,
          decisionKey: `workflow-run:${run.id}:unemitted`,
          kind: 'escalation',
          title: `${run.playbookName || 'A run'} found ${found} ${found === 1 ? 'record' : 'records'} but filed none`,
          statusChip: 'Results swallowed',
          meta: run.agentName ? `Completed · ${run.agentName}` : 'Completed',
          what: 'The run finalized records that never became cards — its results are stuck inside the run instead of on your funnel.',
        });
      });
  } catch (err) {
    log.warn({ err, workspaceId }, 'The results that were never filed could not be looked for');
    return [];
  }
}
