import { and, eq, gte, isNull, sql } from 'drizzle-orm';
import { application } from '#main/contracts/application.ts';
import { appWindows, desktop } from '#main/contracts/desktop.ts';
import { feedItems, getDb, projects, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ALARM_MS } from '#shared/home/index.ts';
import { waitingCards } from './decisions/decisionStack.ts';
import { heldWorkCards } from './decisions/heldWorkCards.ts';
import { dueToday } from './decisions/todoCards.ts';

const log = createLogger('home');

const EVERY_MS = 60_000;

/** Something that the owner would see on Home. */
interface News {
  key: string;
  title: string;
  body: string;
}

/**
 * With the window closed nobody sees Home. What begins to wait for the owner meanwhile reaches them once, and so does
 * what a run calls critical, as a notification of the system that opens the window. Returns what ends it.
 */
export function tellWhileAway(): () => void {
  /** What the owner knows; undefined while the window is open, which shows it. */
  let known: Set<string> | undefined;
  const look = () => {
    if (appWindows.all().some((window) => !window.isDestroyed())) {
      known = undefined;
      return;
    }
    const all = allNews();
    const before = known;
    known = new Set(all.map(({ key }) => key));
    const news = before ? all.filter(({ key }) => !before.has(key)) : [];
    const [first, ...others] = news;
    if (!first) return;
    desktop.showNotification({
      title: first.title,
      body: others.length > 0 ? `And ${others.length} more. Open Tavrin to see them.` : first.body,
      onClick: () => application.showWindow(),
    });
  };
  const timer = setInterval(() => {
    try {
      look();
    } catch (err) {
      log.warn({ err }, 'Whether something waits for the owner could not be told');
    }
  }, EVERY_MS).unref();
  return () => clearInterval(timer);
}

/** Alarms first: the notification names one. */
function allNews(): News[] {
  const now = Date.now();
  const ids = getDb().select({ id: projects.id }).from(projects).where(isNull(projects.archivedAt)).all();
  const waiting = ids
    .flatMap(({ id }) => [...waitingCards(id), ...heldWorkCards(id, now), ...dueToday(id, now)])
    .map(({ decisionKey, title, what, statusChip }) => ({
      key: decisionKey,
      title,
      body: what ?? statusChip ?? '',
    }));
  return [...ids.flatMap(({ id }) => alarms(id, now)), ...waiting];
}

const alarms = (workspaceId: string, now: number): News[] =>
  getDb()
    .select({ key: feedItems.id, title: feedItems.headline, body: feedItems.teaser })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        gte(feedItems.createdAt, timestamp(now - ALARM_MS)),
        // The plus keeps SQLite on the index of the few newest.
        sql`+${feedItems.state} = 'active' AND ${feedItems.severity} = 'critical'`,
      ),
    )
    .all();
