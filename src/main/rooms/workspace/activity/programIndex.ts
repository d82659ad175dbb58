/** What the list of rooms shows of each. Cards, requests and questions are counted once for all of them. */
import { and, count, eq, inArray, sql } from 'drizzle-orm';
import {
  chatInputGates,
  chatSessions,
  feedItems,
  getDb,
  programRoomInstances as rooms,
  programRoomRequests as requests,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  programOwnsRfpPipeline,
  programWorkDeliverableProgress,
  type ProgramDefinition,
  type ProgramIndexEntry,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { RunStatusSchema } from '#shared/schemas/workflowRun.ts';
import { cardField, cardsOf } from '../../cards/store/records.ts';
import { isProgramPaused, readProgramCharterRow } from '../../definitions/charterRow.ts';
import {
  programModule,
  registeredProgramModules,
  type ModuleCheck,
} from '../../definitions/programModules.ts';
import { programForRoomSession } from '../../definitions/roomBinding.ts';
import { getRoomBackground } from '../../jobs/background/view.ts';
import { listProgramRoomResponsibilities } from '../../jobs/jobStatus.ts';
import { recentSessions } from '../../reviews/sessionRows.ts';
import { hubStatusOf } from './scans.ts';

const log = createLogger('program-index');

/**
 * Cards in these states need no review any more but still count as results.
 */
const SETTLED_RESULT_STATUSES = ['completed', 'deferred'];
const PIPELINE_COUNTS = { bucketNew: 'New', bucketInProgress: 'In progress', bucketSubmitted: 'Submitted' };
const REVIEW_COUNTS = { needsUser: 'Need you', cleared: 'Cleared', reviewed: 'Reviewed' };
const CARD_COUNTS = { toReview: 'To review', results: 'Results' };

/**
 * Card and request figures of one room, where toReview is the part of results not yet settled.
 */
interface RoomTally {
  results: number;
  toReview: number;
  hasRequests: boolean;
}

/** One program whose data cannot be read must not cost the owner the whole list. */
function guarded<Value>(programId: string, read: () => Value): Value | undefined {
  try {
    return read();
  } catch (err) {
    // The failure is logged and becomes undefined, so each caller has to supply its own fallback.
    // An empty program id marks reads that belong to no single program.
    log.warn({ err, programId }, 'A part of the list of rooms could not be read');
    return undefined;
  }
}

/** By program. */
function computeNeedsInput(workspaceId: string): Map<string, number> {
  // The gates table is joined to the chat sessions for the workspace, which the sessions carry.
  // Only pending questions are counted, one row per session.
  const waiting = getDb()
    .select({ sessionId: chatInputGates.sessionId, gates: count() })
    .from(chatInputGates)
    .innerJoin(chatSessions, eq(chatSessions.id, chatInputGates.sessionId))
    .where(and(eq(chatInputGates.status, 'pending'), eq(chatSessions.workspaceId, workspaceId)))
    .groupBy(chatInputGates.sessionId)
    .all();
  const byProgram = new Map<string, number>();
  for (const { sessionId, gates } of waiting) {
    // A session that belongs to no room, or whose room cannot be read, is skipped, and the others
    // still count.
    const id = guarded('', () => programForRoomSession(workspaceId, sessionId))?.id;
    // Adds up instead of setting, as several sessions may lead to the same program.
    if (id) byProgram.set(id, (byProgram.get(id) ?? 0) + gates);
  }
  return byProgram;
}

/** By program, for those whose module counts. */
const computeHubCounts = (workspaceId: string) =>
  new Map(
    registeredProgramModules().map((module) => [
      module.programId,
      guarded(module.programId, () => module.hubCounts?.(workspaceId)),
    ]),
  );

function tallyRooms(workspaceId: string): Map<string, RoomTally> {
  // One grouped query for the whole workspace. The total function adds the 1 or 0 of the status
  // test and gives 0, not null, where no card has a status; such cards stay unsettled and so
  // remain to be reviewed.
  const cards = getDb()
    .select({
      sessionId: sql<string | null>`${cardField('sessionId')}`,
      results: count(),
      settled: sql<number>`total(${inArray(cardField('status'), SETTLED_RESULT_STATUSES)})`,
    })
    .from(feedItems)
    .where(cardsOf(workspaceId))
    .groupBy(sql`1`)
    .all();
  const bySession = new Map(cards.map((tally) => [tally.sessionId, tally]));
  // The rooms are read separately, so that one without any cards still gets a tally.
  const opened = getDb()
    .select({
      programId: rooms.programId,
      sessionId: rooms.sessionId,
      // The interview is no work.
      hasRequests:
        sql`EXISTS (SELECT 1 FROM ${requests} WHERE room_id = ${rooms}.id AND kind <> 'setup')`.mapWith(
          Boolean,
        ),
    })
    .from(rooms)
    .where(eq(rooms.workspaceId, workspaceId))
    .all();
  return new Map(
    opened.map(({ programId, sessionId, hasRequests }) => {
      // Joined on the room's current session, so cards of an earlier chat drop out. A session
      // without cards counts as zero.
      const { results = 0, settled = 0 } = bySession.get(sessionId) ?? {};
      // With 2 cards of which 1 is deferred, results is 2 and toReview is 2 - 1 = 1.
      return [programId, { results, toReview: results - settled, hasRequests }];
    }),
  );
}

/**
 * The pipeline test comes first, so a program with both a pipeline and a work contract is listed
 * as a pipeline.
 */
const programIndexKind = ({ id, workContract }: ProgramDefinition): ProgramIndexEntry['kind'] =>
  programOwnsRfpPipeline(id) ? 'pipeline' : workContract ? 'work' : 'room';

/**
 * The labels decide which counts appear and in what order. A missing value becomes 0, and values
 * without a label are left out.
 */
const labelled = <Key extends string>(
  labels: Record<Key, string>,
  values: Partial<Record<NoInfer<Key>, number>>,
) => Object.entries<string>(labels).map(([key, label]) => ({ key, label, value: values[key as Key] ?? 0 }));

/**
 * Only the most pressing kind is named: open questions before cards, cards before results. With 1
 * question and 3 results the label is "1 needs you", and the results go unmentioned.
 */
function attentionOf(gates: number, cards: number, results: number): ProgramIndexEntry['attention'] {
  if (gates > 0)
    return { kind: 'gates', count: gates, label: `${gates} ${gates === 1 ? 'needs' : 'need'} you` };
  if (cards > 0)
    return { kind: 'cards', count: cards, label: `${cards} ${cards === 1 ? 'card' : 'cards'} to review` };
  return results > 0 ? { kind: 'results', count: results, label: `${results} to review` } : null;
}

type Schedule = Pick<ProgramIndexEntry, 'lastRun' | 'nextSchedule'>;

/** The room's standing jobs beside its workflows: the newest run of either, and whatever comes first. */
function scheduleWithJobs(workspaceId: string, program: ProgramDefinition): Schedule {
  const { lastRun, nextSchedule } = hubStatusOf(workspaceId, program);
  const jobs = listProgramRoomResponsibilities(workspaceId, program.id);
  const runs = jobs.flatMap(({ latestRun, lastCheckedAt }): NonNullable<Schedule['lastRun']>[] => {
    // A job that has not run, or whose status is not a valid run status, yields undefined here and
    // is dropped from the comparison.
    const status = RunStatusSchema.safeParse(latestRun?.status).data;
    if (!latestRun || !status) return [];
    const running = ACTIVE_RUN_STATUSES.has(status);
    // A running job has no end yet, so the time of its last check must not pass for one.
    const endTime = running ? null : lastCheckedAt;
    return [{ startTime: latestRun.claimedAt, endTime, status, running }];
  });
  // A running entry beats any finished one, however recent; among equals the later start wins.
  // Starts are compared as text, which needs timestamps of one sortable format. The workflow run
  // stands first in the list and keeps that place on a tie.
  const newest = [...(lastRun ? [lastRun] : []), ...runs].toSorted(
    (one, other) =>
      Number(other.running) - Number(one.running) || other.startTime.localeCompare(one.startTime),
  )[0];
  // A disabled workflow schedule adds no time, and jobs without a next time are filtered out.
  const times = [
    nextSchedule?.enabled ? nextSchedule.nextRunEstimate : null,
    ...jobs.map(({ nextEligibleAt }) => nextEligibleAt),
  ].filter((time) => time !== null);
  // The earliest time in text order, or undefined when nothing is planned.
  const [nextRunEstimate] = times.toSorted();
  // A found time always makes the schedule enabled, even if the workflows' own is off and only a
  // job is due. Without one, the workflows' schedule passes through unchanged, so a disabled one
  // can still be told from none.
  return {
    lastRun: newest ?? null,
    nextSchedule: nextRunEstimate ? { enabled: true, nextRunEstimate } : nextSchedule,
  };
}

type Review = ProgramIndexEntry['lastReview'];

/** The newest review by an agent, or the last check of the program's own module. */
function lastReviewOf(
  { workContract }: ProgramDefinition,
  check: ModuleCheck | undefined,
  session: ProgramWorkSession | undefined,
): Review {
  // The module's own check takes precedence over any review session and is reported as completed,
  // since only its time and count are known.
  if (check) {
    const { at, reviewed } = check;
    return { at, reviewed, sourceLabel: workContract?.sourceLabel ?? '', status: 'completed' };
  }
  if (!session) return null;
  const { completedAt, startedAt, sourceLabel, status, coverage } = session;
  // A review still under way has no completion time and is dated by its start.
  return { at: completedAt ?? startedAt, sourceLabel, status, reviewed: coverage.reviewed };
}

/** Checks in the background, where the room reviews a source. */
function nextCheckOf(workspaceId: string, programId: string): Schedule['nextSchedule'] {
  const { enabled, nextCheckAt } = getRoomBackground(workspaceId, programId);
  // Null when background checks are off, which lets the caller fall back to the schedule of
  // workflows and jobs.
  return enabled ? { enabled, nextRunEstimate: nextCheckAt } : null;
}

/** The owner's own pause, or what has been held longest. */
function heldOf(workspaceId: string, programId: string): ProgramIndexEntry['held'] {
  const since = readProgramCharterRow(workspaceId, programId)?.pausedAt;
  // The owner's pause outranks every other hold, even an older one.
  if (since) return { reason: 'Paused.', since };
  const { held: checks } = getRoomBackground(workspaceId, programId);
  const jobs = listProgramRoomResponsibilities(workspaceId, programId).map(({ held }) => held);
  // Holds on the background checks and on single jobs compete on equal terms, and the earliest
  // start comes first. With nothing held, first is undefined and the result is null.
  const [first] = [checks, ...jobs]
    .filter((held) => held !== null)
    .toSorted((one, other) => one.since.localeCompare(other.since));
  return first ? { reason: first.reason, since: first.since } : null;
}

/**
 * Gathers one program's line. Reads that may fail are guarded one by one, so a broken part is left
 * blank while the rest of the entry stands.
 */
function entryFor(
  workspaceId: string,
  program: ProgramDefinition,
  hubCounts: Record<string, number>,
  gates: number,
  tally: RoomTally | undefined,
): ProgramIndexEntry {
  const { id } = program;
  const kind = programIndexKind(program);
  // On failure both values are undefined and are treated below like a program without runs or
  // schedule.
  const { lastRun, nextSchedule: ofWork } = guarded(id, () => scheduleWithJobs(workspaceId, program)) ?? {};
  const held = guarded(id, () => heldOf(workspaceId, id)) ?? null;
  // False for kinds other than work, null when checks are off, undefined when the read failed. All
  // three are falsy, so the next line then takes the ordinary schedule.
  const checks = kind === 'work' && guarded(id, () => nextCheckOf(workspaceId, id));
  const planned = checks || ofWork;
  // A paused room does nothing by itself, whatever its plan says.
  const isPaused = isProgramPaused(workspaceId, id);
  // A pause hides the plan behind a disabled schedule, but planned itself is kept for the resting
  // state below.
  const nextSchedule = isPaused ? { enabled: false, nextRunEstimate: null } : planned;
  // Only the newest session is drawn from the iterator, since the index shows no older ones.
  const review =
    kind === 'work'
      ? guarded(id, () => recentSessions(workspaceId, id).take(1).toArray()[0]?.session)
      : undefined;
  // Programs without a module, or whose module has no check, give undefined, as does a null
  // result.
  const check = guarded(id, () => programModule(workspaceId, id)?.lastCheck?.(workspaceId)) ?? undefined;
  const lastReview = lastReviewOf(program, check, review);
  // A room that reviews a source may have been given only single tasks so far.
  const room = kind === 'pipeline' || review ? undefined : tally;

  // Stays empty for a room without results and for a work program without a review or results; a
  // pipeline shows its labels even at zero.
  let counts: ProgramIndexEntry['counts'] = [];
  if (kind === 'pipeline') counts = labelled(PIPELINE_COUNTS, hubCounts);
  else if (review) counts = labelled(REVIEW_COUNTS, review.coverage);
  else if (room?.results) counts = labelled(CARD_COUNTS, room);

  const hasActivity =
    Boolean(lastRun ?? lastReview ?? room?.hasRequests) || counts.some(({ value }) => value > 0);
  // An enabled schedule means watching. Otherwise any past activity, or a plan that is enabled but
  // paused, means idle; only a program with neither is still in setup. The original plan is tested
  // here because the paused one is never enabled, and a room paused before its first run would
  // fall back to setup.
  const atRest = nextSchedule?.enabled ? 'watching' : hasActivity || planned?.enabled ? 'idle' : 'setup';
  // A running run or a review in progress overrides the resting state. Runs and schedules are
  // copied field by field, so extras such as the id on a workflow's last run stay out of the
  // entry.
  return {
    id,
    kind,
    state: lastRun?.running || review?.status === 'processing' ? 'running' : atRest,
    lastRun: lastRun
      ? {
          startTime: lastRun.startTime,
          endTime: lastRun.endTime,
          status: lastRun.status,
          running: lastRun.running,
        }
      : null,
    nextSchedule: nextSchedule
      ? { enabled: nextSchedule.enabled, nextRunEstimate: nextSchedule.nextRunEstimate }
      : null,
    checksSource: Boolean(checks) && !isPaused,
    lastReview,
    counts,
    held,
    needsInput: gates,
    attention: attentionOf(
      gates,
      review ? programWorkDeliverableProgress(review).remaining : 0,
      room?.toReview || check?.needYou || 0,
    ),
  };
}

export function computeProgramIndex(
  workspaceId: string,
  programs: readonly ProgramDefinition[],
): Record<string, ProgramIndexEntry> {
  const gates = computeNeedsInput(workspaceId);
  const hubCounts = computeHubCounts(workspaceId);
  // If the tally fails as a whole, every program is still listed, only without its card counts and
  // requests.
  const tallies = guarded('', () => tallyRooms(workspaceId));
  // Keyed by program id. Programs without hub counts, questions or a room get empty defaults, so
  // each program passed in has an entry.
  return Object.fromEntries(
    programs.map((program) => {
      const { id } = program;
      return [
        id,
        entryFor(workspaceId, program, hubCounts.get(id) ?? {}, gates.get(id) ?? 0, tallies?.get(id)),
      ];
    }),
  );
}
