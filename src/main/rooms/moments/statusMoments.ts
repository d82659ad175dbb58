/** What is wrong with the room itself: its problems, and background checks that have stopped. */
import { z } from 'zod';
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { parseStored } from '#main/models/index.ts';
import { cardIsClosed, type MomentDoor, type RoomBackgroundStop } from '#shared/rooms/index.ts';
import { listRoomAppProblems, type RoomAppProblem } from '../cards/rules/appProblems.ts';
import { findRoomRecord } from '../cards/store/records.ts';
import { getRoomBackground } from '../jobs/background/view.ts';
import { openWorkDoor, type MomentFacts, type SpeakingRoom } from './templates.ts';

/**
 * A problem tied to a card lasts only while that card is blocked and not closed. A card that can't
 * be found gives false as well, so its problem goes quiet with it.
 */
function cardStillBlocked({ workspaceId, program }: SpeakingRoom, cardId: string): boolean {
  const card = findRoomRecord(workspaceId, program.id, cardId)?.result;
  return Boolean(card?.resolutionBlocker && !cardIsClosed(card.status));
}

/**
 * Puts the one door that could mend the problem first and Dismiss after it. The problemKey on
 * Dismiss names the problem to silence, so it must be the same key from which the moment's id is
 * built.
 */
function appProblemDoors({ reason, cardId, problemKey }: RoomAppProblem, route: string): MomentDoor[] {
  const sources: MomentDoor = {
    id: 'open-sources',
    label: 'Open sources',
    kind: 'open_sources',
    tone: 'primary',
  };
  // Partial on purpose: a reason without an entry, such as tool_error or blocked_run, falls
  // through to the retry door below.
  const fixes: Partial<Record<typeof reason, MomentDoor>> = {
    auth: {
      id: 'reconnect',
      label: 'Reconnect',
      kind: 'navigate',
      href: '/settings?section=connections',
      tone: 'primary',
    },
    connection: sources,
    missing_tool: sources,
    missing_teammate: {
      id: 'open-crew',
      label: 'Open crew',
      kind: 'open_panel',
      panel: 'crew',
      tone: 'primary',
    },
  };
  // Without an entry and without a card there is nothing to open, so the owner gets Dismiss alone.
  const fix = fixes[reason] ?? (cardId && openWorkDoor(route, 'Retry from Work'));
  return [
    ...(fix ? [fix] : []),
    { id: 'dismiss', label: 'Dismiss', kind: 'dismiss_status', problemKey, tone: 'ghost' },
  ];
}

/**
 * Keeps the problems last seen at or after resetAt. The times are compared as they stand, so both
 * sides need the same sortable format. A problem without a card passes on time alone; one with a
 * card must also pass cardStillBlocked.
 */
export const appProblemMoments = (room: SpeakingRoom, resetAt: string): MomentFacts[] =>
  listRoomAppProblems(room.workspaceId, room.program.id)
    .filter(({ lastAt, cardId }) => lastAt >= resetAt && (!cardId || cardStillBlocked(room, cardId)))
    .map((problem) => {
      // The moment stands at the latest occurrence, while the first one travels in the payload as
      // since. A repeat therefore moves the moment forward under the same id, since the id holds
      // only the room and the problem's key.
      const { problemKey, reason, subject, count, firstAt: since, lastAt: at, cardId } = problem;
      return {
        id: `status:${room.program.id}:${problemKey}`,
        type: 'setup_ask',
        at,
        payload: {
          step: 'app_problem',
          appProblem: { reason, subject, count, since, onCard: Boolean(cardId) },
        },
        doors: appProblemDoors(problem, room.program.route),
      };
    });

/** The problem that a card was last shown for, its place in time, and the one to which the owner said "Not now". */
const statusCardSchema = z.object({
  key: z.string(),
  at: z.string(),
  dismissedKey: z.string().optional(),
});

/**
 * Each name gets its own setting for each room, holding a single card. pin and dismiss both work
 * on that one record, so each must carry over what the other has stored there.
 */
function statusCard(name: 'backgroundCard' | 'sourcesCard') {
  const read = (workspaceId: string, programId: string) =>
    parseStored(statusCardSchema, getSetting(workspaceId, `program.${name}.${programId}`));
  const write = (workspaceId: string, programId: string, card: z.infer<typeof statusCardSchema>) =>
    upsertSetting(workspaceId, `program.${name}.${programId}`, JSON.stringify(card));

  /** The time under which the problem was first shown; null once the owner has dismissed it. */
  function pin(workspaceId: string, programId: string, key: string, since = timestamp()): string | null {
    const card = read(workspaceId, programId);
    // This test comes before the next because dismissing leaves key as it was: a dismissed card
    // usually matches both, and must stay hidden.
    if (card?.dismissedKey === key) return null;
    if (card?.key === key) return card.at;
    // Spreading the old card keeps its dismissedKey. If A was dismissed and B now appears, the
    // record becomes key B with dismissedKey A, and A stays hidden should it return.
    write(workspaceId, programId, { ...card, key, at: since });
    return since;
  }

  // The order of the spread matters: key and at are only defaults for a room with no stored card,
  // a stored card overrides them, and dismissedKey is set last. There is one dismissedKey, so
  // dismissing B after A lets A show again.
  const dismiss = (workspaceId: string, programId: string, key: string): void =>
    write(workspaceId, programId, {
      key,
      at: timestamp(),
      ...read(workspaceId, programId),
      dismissedKey: key,
    });
  return { pin, dismiss };
}

const backgroundCard = statusCard('backgroundCard');
export const dismissRoomBackgroundCard = backgroundCard.dismiss;
export const { pin: pinRoomSourcesCard, dismiss: dismissRoomSourcesCard } = statusCard('sourcesCard');

function backgroundDoors({ kind, runId }: RoomBackgroundStop): MomentDoor[] {
  const resume = (label: string): MomentDoor => ({
    id: 'background-resume',
    label,
    kind: 'resume_background',
    tone: 'primary',
  });
  if (kind === 'off') return [resume('Turn on checks')];
  // A stop that is neither off nor failed offers no resume, only the way to the settings.
  if (kind !== 'failed')
    return [
      {
        id: 'background-settings',
        label: 'Open settings',
        kind: 'open_panel',
        panel: 'direvi',
        tone: 'primary',
      },
    ];
  const activity: MomentDoor[] = runId
    ? [{ id: 'background-activity', label: 'See what happened', kind: 'open_activity', runId }]
    : [];
  return [resume('Resume checks'), ...activity];
}

/** The first sight of a stop pins its time, so that the card keeps its place while the stop lasts. */
export function backgroundStoppedMoment({ workspaceId, program }: SpeakingRoom): MomentFacts | null {
  const { stop, recentChecks, sourceSupported } = getRoomBackground(workspaceId, program.id);
  if (!stop) return null;
  const { key, kind, reason } = stop;
  // The stopping run may not be among the recent checks, or the stop may name none. The card is
  // then pinned at the present time.
  const check = recentChecks.find(({ runId }) => runId === stop.runId);
  // Building the moment can write to the database, on the first sight of a stop. The closing
  // undefined matters: pin's default time applies to undefined but not to null.
  const at = backgroundCard.pin(
    workspaceId,
    program.id,
    key,
    check?.finishedAt ?? check?.startedAt ?? undefined,
  );
  if (!at) return null;
  // False or a missing label both spread to nothing below, so the text falls back to its general
  // wording.
  const sourceLabel = sourceSupported && program.workContract?.sourceLabel;
  return {
    id: `background:${program.id}:${key}`,
    type: 'setup_ask',
    at,
    payload: {
      step: 'background_stopped',
      background: { kind, reason, ...(sourceLabel && { sourceLabel }) },
    },
    doors: [
      ...backgroundDoors(stop),
      { id: 'background-not-now', label: 'Not now', kind: 'dismiss_background', stopKey: key, tone: 'ghost' },
    ],
  };
}
