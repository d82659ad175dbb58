import { isNull } from 'drizzle-orm';
import { application } from '#main/contracts/application.ts';
import { appWindows, desktop } from '#main/contracts/desktop.ts';
import { getDb, projects } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { waitingCards } from './decisions/decisionStack.ts';
import { heldWorkCards } from './decisions/heldWorkCards.ts';
import { dueToday } from './decisions/todoCards.ts';

const log = createLogger('home');

const EVERY_MS = 60_000;

/**
 * With the window closed nobody sees Home. What begins to wait for the owner meanwhile reaches them once, as a
 * notification of the system that opens the window. Returns what ends it.
 */
export function tellWhileAway(): () => void {
  /** What the owner knows; undefined while the window is open, which shows it. */
  let known: Set<string> | undefined;
  const look = () => {
    if (appWindows.all().some((window) => !window.isDestroyed())) {
      known = undefined;
      return;
    }
    const waiting = allWaiting();
    const before = known;
    known = new Set(waiting.map(({ decisionKey }) => decisionKey));
    const news = before ? waiting.filter(({ decisionKey }) => !before.has(decisionKey)) : [];
    const [first, ...others] = news;
    if (!first) return;
    desktop.showNotification({
      title: first.title,
      body:
        others.length > 0
          ? `And ${others.length} more. Open Tavrin to see them.`
          : (first.what ?? first.statusChip ?? ''),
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

function allWaiting(): DecisionCard[] {
  const now = Date.now();
  return getDb()
    .select({ id: projects.id })
    .from(projects)
    .where(isNull(projects.archivedAt))
    .all()
    .flatMap(({ id }) => [...waitingCards(id), ...heldWorkCards(id, now), ...dueToday(id, now)]);
}
