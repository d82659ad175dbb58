/*
 * Runs the life of a review: it is begun or resumed, listed, and closed when its run stops or goes
 * quiet. Reads that go through `readRow` or the listing may also write, because a review whose
 * cards no longer fit the room's flags or its own status is projected again and stored. Changes
 * are made on a copy and handed to `writeSession`, since the parsed sessions are shared. Run and
 * turn ids decide who may go on with an open review.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, timestamp } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import {
  DEFAULT_EMAIL_SOURCE_KEY,
  isFinalized,
  programWorkSessionSchema,
  type ProgramWorkSession,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import { requireProgram } from '../definitions/programs.ts';
import { projectSession } from './deliverables.ts';
import { clipLine } from './rules/texts.ts';
import {
  getProgramWorkSession,
  processingSessionsOfRun,
  PROGRAM_WORK_SESSION,
  recentSessions,
  writeSession,
} from './sessionRows.ts';

/** Well beyond the longest model call and its retries. */
export const PROGRAM_WORK_INACTIVITY_MS = 30 * 60_000;
/**
 * Counts the room's rows of any status, not only open ones. An open review behind 20 newer ones is
 * not found, and a new one is begun.
 */
const ACTIVE_LOOKBACK = 20;
const STOPPED_EARLY = 'Review stopped before results were ready. Run the review again.';

export const ALREADY_FINALIZED = 'This review is already finalized';
export const OF_ANOTHER_ROOM = 'Work session belongs to another Room';
export const OF_ANOTHER_RUN =
  'This review belongs to another run. Only the run that began or resumed it can checkpoint or finish it.';

type ReviewOwner = Partial<Record<'runId' | 'parentRunId' | 'turnId', string | null | undefined>>;

/**
 * A run started by another counts as its parent, so both work on the same review.
 */
export const owningRunId = (task: ReviewOwner): string | null => task.parentRunId ?? task.runId ?? null;

/**
 * A recorded run decides alone, even when the turn matches. The turn counts only for a review
 * without a run, and a review with neither belongs to whoever asks.
 */
export function ownsProgramWorkSession({ runId, turnId }: ProgramWorkSession, task: ReviewOwner): boolean {
  if (runId) return runId === owningRunId(task);
  return !turnId || turnId === task.turnId;
}

function isOutOfDate(
  { deliverables, status, rankingProvisional }: ProgramWorkSession,
  trustLine: boolean,
): boolean {
  // The ranking must be provisional exactly while the review is processing, so a review that has
  // just ended is projected once more.
  if (deliverables.length === 0 || rankingProvisional !== (status === 'processing')) return true;
  const digests = deliverables.filter(({ kind }) => kind !== 'action');
  const hasRows = digests.some(({ kind, clearanceRows }) => kind === 'briefing' && clearanceRows.length > 0);
  // With the trust line on, digests must include a briefing with clearance rows and no separate
  // clearance card. With it off, no briefing may have such rows. A review with action cards alone
  // passes either way.
  if (
    trustLine ? digests.length > 0 && (!hasRows || digests.some(({ kind }) => kind === 'clearance')) : hasRows
  )
    return true;
  return deliverables.some(
    ({ kind, priority, presentation }) => kind === 'action' && !(priority && presentation),
  );
}

/** Brings up to date a review that was stored under other flags, or while it was still running. */
function hydrateProgramWorkDeliverables(
  workspaceId: string,
  id: string,
  session: ProgramWorkSession,
): ProgramWorkSession {
  // Without classifications there is nothing to make cards from, and without the flag the stored
  // cards are left as they are.
  if (session.classifications.length === 0 || !getProgramFlag(workspaceId, 'programs.guidedWorkCards'))
    return session;
  if (!isOutOfDate(session, getProgramFlag(workspaceId, 'programs.clearanceTrustLine'))) return session;
  const projected = projectSession(workspaceId, session, session.status === 'processing');
  // A review whose cards are all gone yields nothing, however often it is tried.
  if (projected.deliverables.length === 0 && session.deliverables.length === 0) return session;
  return writeSession(workspaceId, id, projected);
}

/** How every operation on one review reads it. */
export const readRow = (workspaceId: string, id: string): ProgramWorkSession =>
  hydrateProgramWorkDeliverables(workspaceId, id, getProgramWorkSession(workspaceId, id));

/**
 * `||` also passes over an empty `lastActivityAt`. With the last activity at 10:00, a review is
 * idle only after 10:30. A date that cannot be parsed gives NaN, which never compares as greater,
 * so that review does not count as idle.
 */
const isIdle = ({ lastActivityAt, startedAt }: ProgramWorkSession): boolean =>
  Date.now() - Date.parse(lastActivityAt || startedAt) > PROGRAM_WORK_INACTIVITY_MS;

export function listProgramWorkSessions(workspaceId: string, programId: string): StoredWorkSession[] {
  return [...recentSessions(workspaceId, programId)].map(({ id, session }) => {
    // Nothing else here watches for abandoned reviews, so listing closes them. That comes before
    // the hydration, which then sees the final status and can replace a provisional ranking.
    const isAbandoned = session.status === 'processing' && isIdle(session);
    const current = isAbandoned ? interruptProgramWorkSession(workspaceId, id) : session;
    return { id, session: hydrateProgramWorkDeliverables(workspaceId, id, current) };
  });
}

export function interruptProgramWorkSession(
  workspaceId: string,
  id: string,
  summary = STOPPED_EARLY,
): ProgramWorkSession {
  const session = readRow(workspaceId, id);
  // Makes a second call harmless: a review that has ended keeps its status and its time of
  // completion.
  if (session.status !== 'processing') return session;
  // Anything reviewed makes the result partial, and the given summary is passed on only when
  // nothing was. `lastActivityAt` keeps its old value, because being stopped is not activity.
  return writeSession(workspaceId, id, {
    ...session,
    ...(session.coverage.reviewed > 0 ? { status: 'partial' } : { status: 'interrupted', summary }),
    lastActivityAt: session.lastActivityAt || session.startedAt,
    completedAt: timestamp(),
  });
}

/**
 * Returns the newest match, and rows behind it are not parsed. A review stored without a run
 * matches any `runId`, whereas a given `turnId` must match exactly, so callers still have to check
 * ownership.
 */
export function activeProgramWorkSession(
  workspaceId: string,
  programId: string,
  roomSessionId: string,
  runId?: string | null,
  turnId?: string | null,
): StoredWorkSession | undefined {
  return recentSessions(workspaceId, programId, ACTIVE_LOOKBACK).find(
    ({ session }) =>
      session.status === 'processing' &&
      session.roomSessionId === roomSessionId &&
      (!runId || !session.runId || session.runId === runId) &&
      (!turnId || session.turnId === turnId),
  );
}

export const processingProgramWorkSessionForRun = (workspaceId: string, runId: string): string | null =>
  processingSessionsOfRun(workspaceId, runId)[0]?.id ?? null;

/**
 * Reads the row without hydrating it, so asking writes nothing. It throws when the review does not
 * exist.
 */
export function isProcessingFor(workspaceId: string, id: string, task: AgentTask): boolean {
  const session = getProgramWorkSession(workspaceId, id);
  return session.status === 'processing' && ownsProgramWorkSession(session, task);
}

export interface BeginReview extends Pick<
  ProgramWorkSession,
  'programId' | 'roomSessionId' | 'runId' | 'turnId' | 'unattended' | 'quietRoutine'
> {
  workspaceId: string;
  sourceKey?: string | undefined;
  sourceLabel?: string | undefined;
  title?: string | undefined;
  scanMode?: ProgramWorkSession['scanMode'] | undefined;
  resumeWorkSessionId?: string | undefined;
}

/** Resumes the named review, else the one that the same run or turn has open; else begins one. */
export function beginProgramWorkSession(input: BeginReview): StoredWorkSession & { isNew: boolean } {
  // An empty `resumeWorkSessionId` counts as none given.
  const id = input.resumeWorkSessionId || ownOpenSession(input);
  return id ? { id, session: resume(id, input), isNew: false } : { ...create(input), isNew: true };
}

function ownOpenSession(input: BeginReview): string | undefined {
  const { workspaceId, programId, roomSessionId, runId, turnId } = input;
  // A run that goes on after a pause does so in a new turn.
  const active = activeProgramWorkSession(
    workspaceId,
    programId,
    roomSessionId,
    runId,
    runId ? null : turnId,
  );
  // The lookup can return a review without a run that another turn began, or, when the input has
  // no run, one that a run holds. Neither is taken over here, and a new review is begun instead.
  return active && ownsProgramWorkSession(active.session, input) ? active.id : undefined;
}

function resume(id: string, input: BeginReview): ProgramWorkSession {
  const { workspaceId, runId, turnId, unattended, quietRoutine } = input;
  const session = readRow(workspaceId, id);
  if (session.programId !== input.programId || session.roomSessionId !== input.roomSessionId)
    throw new Error(OF_ANOTHER_ROOM);
  if (isFinalized(session.status)) throw new Error(ALREADY_FINALIZED);
  // A run that stops has its reviews closed, so this one's is still at work.
  const isInUse = session.status === 'processing' && session.runId && !isIdle(session);
  // A review held by another run can be taken over once it has stopped processing or has been idle
  // for more than 30 minutes.
  if (isInUse && !ownsProgramWorkSession(session, input)) throw new Error(OF_ANOTHER_RUN);
  const resumed: ProgramWorkSession = {
    ...session,
    runId,
    turnId,
    unattended,
    quietRoutine,
    status: 'processing',
    lastActivityAt: timestamp(),
    completedAt: null,
  };
  // Written without `takesHome`, so a review that has lost its place on Home stays off it when
  // resumed.
  return writeSession(workspaceId, id, projectSession(workspaceId, resumed, true));
}

function create(input: BeginReview): StoredWorkSession {
  const { workspaceId, runId } = input;
  const contract = requireProgram(workspaceId, input.programId).workContract;
  // The key picks the account that later actions go through, so the contract's holds over the agent's.
  const sourceKey = contract?.sourceKey ?? (clipLine(input.sourceKey ?? '', 40) || DEFAULT_EMAIL_SOURCE_KEY);
  // The label falls back to the key, and the title to the label, so neither is blank when the
  // agent sends only spaces.
  const sourceLabel = contract?.sourceLabel ?? (clipLine(input.sourceLabel ?? '', 80) || sourceKey);
  const title = clipLine(input.title ?? '', 120) || `${sourceLabel} review`;
  // The fixed fields follow the spread, so the input cannot begin a review with another status or
  // with results.
  const payload = programWorkSessionSchema.parse({
    ...input,
    sourceKey,
    sourceLabel,
    title,
    status: 'processing',
    startedAt: timestamp(),
    summary: '',
    classifications: [],
    itemIds: [],
    coverage: { reviewed: 0, needsUser: 0, cleared: 0 },
    rankingProvisional: true,
  });
  // `writeSession` updates only an existing row, so the insert comes first and the update fills in
  // what Home shows. In one transaction, a failure in the second step also takes back the row.
  return getDb().transaction(() => {
    const row = upsertRecordFeedItem({
      workspaceId,
      recordType: PROGRAM_WORK_SESSION,
      title,
      payload,
      runId,
    });
    if (!row) throw new Error('The review could not be stored');
    return { id: row.id, session: writeSession(workspaceId, row.id, payload) };
  });
}
