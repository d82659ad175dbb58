/*
 * Turns waiting decisions, open tasks, new documents, knowledge, memories and the next set-up step
 * into cards of one common shape. Each kind has a builder that reads its source for a workspace;
 * aggregateCards runs those whose types are wanted and joins the results. The cards come out
 * grouped by builder and not sorted across kinds: each carries a priority and a timestamp for
 * that.
 */
import { and, desc, eq, gte, isNotNull, ne, or } from 'drizzle-orm';
import { artifacts, getDb, knowledgeDocs, memoryItems, timestamp } from '#main/db/index.ts';
import { memoryText } from '#main/knowledge/index.ts';
import type { DecisionAction } from '#shared/feed/index.ts';
import { ALL_SET } from '#shared/homepage.ts';
import { localDate } from '#shared/localDate.ts';
import { getNextAction } from '../advice/adviceLines.ts';
import { waitingCards } from '../decisions/decisionStack.ts';
import { openTodos } from '../decisions/todoCards.ts';

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;

/**
 * Applies to documents, knowledge and memories. Decisions and tasks stay for as long as they are
 * open, however old.
 */
const NEWS_DAYS = 7;
const CARDS_OF_A_KIND = 20;
/**
 * Counted in UTF-16 units, so a cut can split an emoji in two. The toWellFormed call after each
 * slice replaces a stray half with U+FFFD.
 */
const MAX_BODY_CHARS = 300;

export interface AggregatedCard {
  id: string;
  type: 'decision_approval' | 'decision_input' | 'artifact' | 'context' | 'memory' | 'todo' | 'onboarding';
  /** The lowest comes first; 0 is for what stands still until the owner answers. */
  priority: number;
  timestamp: string;
  headline: string;
  /** Its first line can stand alone. */
  body: string;
  /**
   * Filled for decisions only; the other kinds give an empty list and rely on href.
   */
  actions: DecisionAction[];
  metadata: Record<string, unknown>;
  href: string | null;
}

type Builder = (workspaceId: string) => AggregatedCard[];

/** Names a day of the owner's calendar, given as "YYYY-MM-DD". */
export function relativeDate(day: string): string {
  // Both days parse as midnight UTC, so the difference is a whole number even when the clocks
  // change in between. On 15 June, '2026-06-20' gives 5 and thus "in 5 days".
  const days = (Date.parse(day) - Date.parse(localDate(new Date()))) / DAY_MS;
  if (days === 0) return 'today';
  if (Math.abs(days) === 1) return days > 0 ? 'tomorrow' : 'yesterday';
  if (days >= 2 && days <= 7) return `in ${days} days`;
  // More than seven days away either way, the date itself is returned. So is a text that is no
  // date: NaN fails every comparison above.
  return days <= -2 && days >= -7 ? `${-days} days ago` : day;
}

/**
 * Rounds down, so 90 minutes are "1h ago" and 50 hours "2d ago". A time in the future gives a
 * negative difference and reads "just now".
 */
export function relativeTime(iso: string): string {
  const passed = Date.now() - Date.parse(iso);
  if (passed < MINUTE_MS) return 'just now';
  if (passed < HOUR_MS) return `${Math.floor(passed / MINUTE_MS)}m ago`;
  return passed < DAY_MS ? `${Math.floor(passed / HOUR_MS)}h ago` : `${Math.floor(passed / DAY_MS)}d ago`;
}

/**
 * A function and not a constant, so the window moves along while the application keeps running.
 */
const since = () => timestamp(Date.now() - NEWS_DAYS * DAY_MS);

const decisions: Builder = (workspaceId) =>
  waitingCards(workspaceId).map((card) => {
    const { id, kind, title, meta, what, actions, ageMs, source, href, panel } = card;
    // The card tells its age, not its start, so the time is counted back from now.
    const at = timestamp(Date.now() - ageMs);
    return {
      id,
      type: kind === 'question' ? ('decision_input' as const) : ('decision_approval' as const),
      priority: 0,
      timestamp: at,
      headline: title,
      body: [meta ?? `Asked ${relativeTime(at)}`, what]
        .filter(Boolean)
        .join('\n')
        .slice(0, MAX_BODY_CHARS)
        .toWellFormed(),
      actions,
      metadata: { source, ...(panel && { panelType: panel.panelType }) },
      href,
    };
  });

const tasks: Builder = (workspaceId) => {
  const today = localDate(new Date());
  return openTodos(workspaceId).map(({ id, title, description, dueDate, priority, createdAt }) => {
    // Cut to "YYYY-MM-DD", a form in which comparing texts is comparing days.
    const due = dueDate?.slice(0, 10);
    // Overdue or due today gives priority 1; a later date or none gives 3. Without a due date and
    // description the body is an empty text.
    return {
      id: `todo:${id}`,
      type: 'todo',
      priority: due && due <= today ? 1 : 3,
      timestamp: createdAt,
      headline: title,
      body: [due && `Due ${relativeDate(due)}`, description].filter(Boolean).join('\n'),
      actions: [],
      metadata: { todoId: id, priority, dueDate },
      href: `/operations?scope=todos&selected=${encodeURIComponent(id)}`,
    };
  });
};

/** What agents wrote lately. The owner knows their own. */
const documents: Builder = (workspaceId) => {
  const { id, name, type, createdAt, createdByRunId, createdBySessionId } = artifacts;
  // Either creator column is enough to mark an agent's work. Folders are left out, and sorting
  // before the limit keeps the newest twenty.
  return getDb()
    .select({ id, name, type, createdAt })
    .from(artifacts)
    .where(
      and(
        eq(artifacts.workspaceId, workspaceId),
        ne(type, 'folder'),
        gte(createdAt, since()),
        or(isNotNull(createdByRunId), isNotNull(createdBySessionId)),
      ),
    )
    .orderBy(desc(createdAt))
    .limit(CARDS_OF_A_KIND)
    .all()
    .map((document) => ({
      id: `artifact:${document.id}`,
      type: 'artifact',
      priority: 3,
      timestamp: document.createdAt,
      headline: document.name,
      body: `Written ${relativeTime(document.createdAt)}`,
      actions: [],
      metadata: { artifactId: document.id, artifactType: document.type },
      href: `/artifacts/${encodeURIComponent(document.id)}`,
    }));
};

/**
 * Takes in whatever was added to the knowledge lately, without asking who added it, unlike the
 * documents above.
 */
const contextFiles: Builder = (workspaceId) => {
  const { id, title, folder, createdAt } = knowledgeDocs;
  return getDb()
    .select({ id, title, folder, createdAt })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), gte(createdAt, since())))
    .orderBy(desc(createdAt))
    .limit(CARDS_OF_A_KIND)
    .all()
    .map((doc) => ({
      id: `context:${doc.id}`,
      type: 'context',
      priority: 5,
      timestamp: doc.createdAt,
      headline: doc.title,
      body: `Added to ${doc.folder} ${relativeTime(doc.createdAt)}`,
      actions: [],
      metadata: { docId: doc.id },
      href: `/knowledge?doc=${encodeURIComponent(doc.id)}`,
    }));
};

/**
 * Disabled memories are skipped. `enabled` is only filtered on, so it is not among the selected
 * columns.
 */
const memories: Builder = (workspaceId) => {
  const { id, title, content, contentFormat, category, createdAt, enabled } = memoryItems;
  return getDb()
    .select({ id, title, content, contentFormat, category, createdAt })
    .from(memoryItems)
    .where(and(eq(memoryItems.workspaceId, workspaceId), eq(enabled, true), gte(createdAt, since())))
    .orderBy(desc(createdAt))
    .limit(CARDS_OF_A_KIND)
    .all()
    .map((memory) => ({
      id: `memory:${memory.id}`,
      type: 'memory',
      priority: 5,
      timestamp: memory.createdAt,
      headline: memory.title ?? 'Something new to remember',
      body: memoryText(memory).slice(0, MAX_BODY_CHARS).toWellFormed(),
      actions: [],
      metadata: { memoryId: memory.id, category: memory.category },
      href: '/knowledge',
    }));
};

/** The next step of the set-up; a blocker ranks with what is due. */
export function getOnboardingCard(workspaceId: string): AggregatedCard | undefined {
  const action = getNextAction(workspaceId);
  if (action.id === ALL_SET) return undefined;
  // Priority 2 falls between due tasks (1) and ordinary ones (3), and 4 between those and new
  // knowledge (5). The time is that of the call, so this card looks new on each build.
  return {
    id: `onboarding:next-action:${action.id}`,
    type: 'onboarding',
    priority: action.priority <= 2 ? 2 : 4,
    timestamp: timestamp(),
    headline: action.headline,
    body: action.body,
    actions: [],
    metadata: { variant: 'next-action', action },
    href: action.href,
  };
}

/**
 * The types beside a builder must name all that it can return, or its cards are skipped when only
 * the unnamed type is wanted. The last entry turns undefined into an empty list.
 */
const BUILDERS: readonly [types: AggregatedCard['type'][], build: Builder][] = [
  [['decision_approval', 'decision_input'], decisions],
  [['todo'], tasks],
  [['artifact'], documents],
  [['context'], contextFiles],
  [['memory'], memories],
  [['onboarding'], (workspaceId) => [getOnboardingCard(workspaceId) ?? []].flat()],
];

/**
 * The test picks builders, not single cards: allowing just 'decision_input' runs the decisions
 * builder, which returns approvals as well. Builders without a wanted type do not query anything.
 */
export const aggregateCards = (
  workspaceId: string,
  typeAllowed: (type: AggregatedCard['type']) => boolean,
): AggregatedCard[] =>
  BUILDERS.flatMap(([types, build]) => (types.some(typeAllowed) ? build(workspaceId) : []));
