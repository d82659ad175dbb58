import { keptUntilWrite } from '#main/lib/index.ts';
import type { SenderCardView } from '#shared/rooms/index.ts';
import { listRoomRecords } from '../cards/store/records.ts';
import { buildSenderCards } from './rules/senderCards.ts';
import { listProgramWorkSessions } from './sessionStore.ts';

/** The window asks every few seconds. */
const views = keptUntilWrite<SenderCardView>();

/** Of the named review when it is among the recent ones, else of the newest. */
export function listRoomSenderCards(
  workspaceId: string,
  programId: string,
  workSessionId?: string | null,
): SenderCardView {
  const sessions = listProgramWorkSessions(workspaceId, programId);
  const session = sessions.find(({ id }) => id === workSessionId) ?? sessions[0] ?? null;
  return views([workspaceId, programId, session?.id], () =>
    buildSenderCards({
      session,
      otherSessions: sessions.filter((other) => other !== session),
      cards: listRoomRecords(workspaceId, programId).map(({ row, result }) => ({
        id: row.id,
        createdAt: row.createdAt,
        result,
      })),
    }),
  );
}
