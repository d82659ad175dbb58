/** What came of going through a source: by an agent's review, or by the first run of the program's module. */
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  firstRunMomentId,
  olderItemsRemain,
  programReviewNarrative,
  reviewMomentId,
  type MomentDoor,
  type ProgramWorkContract,
  type ProgramWorkSession,
  type ReviewDigestFacts,
} from '#shared/rooms/index.ts';
import { programModule } from '../definitions/programModules.ts';
import { requestAndRunOf } from '../requests/requestRows.ts';
import { isQuiet, roomRunOutputText } from '../requests/servedRequest.ts';
import { recentSessions } from '../reviews/sessionRows.ts';
import { openWorkDoor, type MomentFacts, type SpeakingRoom } from './templates.ts';

const log = createLogger('room-moments');

const MAX_NEEDS_YOU = 10;
const MAX_SENDERS = 8;

/**
 * Turns a stored session into the short lists of the digest. The contract is used only to find
 * labels for the reasons, so without one the raw keys are shown.
 */
function digestOf(session: ProgramWorkSession, contract: ProgramWorkContract | undefined): ReviewDigestFacts {
  const { readCoverage, classifications, rankedItemIds, deliverables, coverage } = session;
  const ranks = new Map(rankedItemIds.map((id, rank) => [id, rank]));
  // Items without a rank share the place after the last ranked one. The sort is stable, so they
  // keep their order among themselves.
  const rankOf = (id: string) => ranks.get(id) ?? ranks.size;
  const cleared = new Map<string, number>();
  for (const [reason, count] of Object.entries(coverage.clearedByReason)) {
    const label = contract?.dispositions.find(({ key }) => key === reason)?.label ?? reason;
    // Different reasons can carry the same label, and their counts are added: 3 and 2 become 5.
    // Writing them straight into an object would keep only the last.
    cleared.set(label, (cleared.get(label) ?? 0) + count);
  }
  return {
    readCoverage: readCoverage && { read: readCoverage.read, total: readCoverage.total },
    needsYou: classifications
      .flatMap(({ disposition, workItemId, sourceTitle, reasonKey }) =>
        disposition === 'needs_user' && workItemId
          ? { title: sourceTitle || 'Untitled', workItemId, reasonKey }
          : [],
      )
      .toSorted((one, other) => rankOf(one.workItemId) - rankOf(other.workItemId))
      .slice(0, MAX_NEEDS_YOU),
    senders: deliverables
      .flatMap(({ kind, senderGroups }) => (kind === 'action' ? [] : senderGroups))
      .toSorted((one, other) => other.count - one.count)
      .slice(0, MAX_SENDERS)
      .map(({ actor, count, summary }) => ({ actor, count, summary: summary ?? '' })),
    clearedByReason: Object.fromEntries(cleared),
    boundary: olderItemsRemain(session) ? 'Older items remain in the source.' : null,
  };
}

/** A standing job closes with words of its own, and those stand in the conversation. */
function isToldByJob(workspaceId: string, runId: string | null): boolean {
  const found = runId ? requestAndRunOf(workspaceId, runId) : undefined;
  // Only a run with a completed status has told its own story. If a job broke off, its review
  // still appears on the timeline.
  if (found?.request.requesterKind !== 'responsibility' || !found.run.status.startsWith('completed'))
    return false;
  const words = roomRunOutputText(found.run.outputs);
  // A quiet or absent answer tells the owner nothing, so the review may speak.
  return words !== null && !isQuiet(words);
}

export function reviewMoments(
  { workspaceId, program }: SpeakingRoom,
  since: string,
  limit: number,
): MomentFacts[] {
  const { workContract } = program;
  const scanContract = getProgramFlag(workspaceId, 'programs.scanContract');
  // The limit applies to the sessions read, before the conditions below, so fewer moments than the
  // limit can come back even if older sessions would qualify.
  return [...recentSessions(workspaceId, program.id, limit)].flatMap(({ id, session }): MomentFacts[] => {
    const { status, homeVisibility, completedAt, summary } = session;
    // A review is told once it has ended, has a summary, is not marked quiet and is not older than
    // the cut. The lookup of the job comes last, so it is spared for sessions that are ruled out
    // already.
    if (
      status === 'processing' ||
      homeVisibility === 'quiet' ||
      !completedAt ||
      completedAt < since ||
      !summary.trim() ||
      isToldByJob(workspaceId, session.runId)
    )
      return [];
    const { reviewed, needsUser, cleared } = session.coverage;
    const payload = {
      reviewSummary: summary,
      reviewNarrative: programReviewNarrative(
        session,
        workContract?.unit,
        !scanContract || status === 'partial',
      ),
      reviewStatus: status,
      reviewed,
      needsUser,
      cleared,
      ...(scanContract && digestOf(session, workContract)),
    };
    return [
      {
        id: reviewMomentId(id),
        type: 'review_result',
        at: completedAt,
        ...(session.runId && { reviewRunId: session.runId }),
        payload,
        doors: needsUser > 0 ? [openWorkDoor(program.route)] : [],
      },
    ];
  });
}

/**
 * A module that throws must not take the whole timeline with it: the error is logged, and the room
 * goes on without the module's moments.
 */
function toldByModule({ workspaceId, program }: SpeakingRoom) {
  try {
    const view = programModule(workspaceId, program.id)?.workView(workspaceId);
    return view && { firstRun: view.firstRun, news: view.news ?? [] };
  } catch (err) {
    log.warn({ err, programId: program.id }, 'What a room has to tell could not be read');
    return undefined;
  }
}

export function moduleMoments(room: SpeakingRoom): MomentFacts[] {
  const told = toldByModule(room);
  if (!told) return [];
  const {
    startedAt,
    startMessage,
    phase,
    finishedAt,
    message,
    canReviewMore,
    reviewMoreLabel: label,
  } = told.firstRun;
  // Gives a moment only if both time and text exist. The id depends on the step and the program
  // alone, so a room has one start and one end of its first run.
  const said = (
    what: 'start' | 'done',
    at: string | null,
    text: string | null,
    doors: MomentDoor[],
  ): MomentFacts[] =>
    at && text
      ? [
          {
            id: firstRunMomentId(what, room.program.id),
            type: 'review_result',
            at,
            text,
            payload: {},
            doors,
          },
        ]
      : [];
  const more: MomentDoor[] =
    canReviewMore && label ? [{ id: 'review-more', label, kind: 'review_more', tone: 'ghost' }] : [];
  // The closing message waits for the finished phase, even if a finish time is already set. Of the
  // news only the last entry gets a door, so a long list does not repeat the same button.
  return [
    ...said('start', startedAt, startMessage, []),
    ...said('done', phase === 'finished' ? finishedAt : null, message, [
      openWorkDoor(room.program.route),
      ...more,
    ]),
    ...told.news.map(({ at, text }, place): MomentFacts => ({
      id: `module-news:${room.program.id}:${at}`,
      type: 'review_result',
      at,
      text,
      payload: {},
      doors: place === told.news.length - 1 ? [openWorkDoor(room.program.route)] : [],
    })),
  ];
}
