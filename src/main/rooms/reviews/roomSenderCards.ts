import { sql } from 'drizzle-orm';
import { getDb } from '#main/db/index.ts';
import type { SenderCardView } from '#shared/rooms/index.ts';
import { listRoomRecords } from '../cards/store/records.ts';
import { buildSenderCards } from './rules/senderCards.ts';
import { listProgramWorkSessions } from './sessionStore.ts';

/** The window asks every few seconds. Answers hold until anything is written. */
const answers = new WeakMap<object, { changes: number; views: Map<string, SenderCardView> }>();

function answersSinceLastWrite(): Map<string, SenderCardView> {
  const db = getDb();
  const { changes } = db.get<{ changes: number }>(sql`SELECT total_changes() AS changes`);
  const known = answers.get(db);
  if (known?.changes === changes) return known.views;
  const views = new Map<string, SenderCardView>();
  answers.set(db, { changes, views });
  return views;
}

/** Of the named review when it is among the recent ones, else of the newest. */
export function listRoomSenderCards(
  workspaceId: string,
  programId: string,
  workSessionId?: string | null,
): SenderCardView {
  const sessions = listProgramWorkSessions(workspaceId, programId);
  const session = sessions.find(({ id }) => id === workSessionId) ?? sessions[0] ?? null;
  const views = answersSinceLastWrite();
  const key = JSON.stringify([workspaceId, programId, session?.id]);
  const view =
    views.get(key) ??
    buildSenderCards({
      session,
      otherSessions: sessions.filter((other) => other !== session),
      cards: listRoomRecords(workspaceId, programId).map(({ row, result }) => ({
        id: row.id,
        createdAt: row.createdAt,
        result,
      })),
    });
  views.set(key, view);
  return view;
}
