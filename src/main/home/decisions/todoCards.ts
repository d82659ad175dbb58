/*
 * Turns the open to-dos of a workspace into decision cards. One query reads the rows, and each row
 * then yields one card or none. A to-do without a command reference becomes a manual task; one
 * with a reference becomes a card that starts the command, or a blocked card when the command is
 * not found. The reminders for today reuse these cards and pick them by the text of their chip, so
 * that wording is part of the logic.
 */
import { and, eq, inArray, or } from 'drizzle-orm';
import { getDb, todos } from '#main/db/index.ts';
import { chipForDeadline, hoursUntil, rankFor, todoDeadline, type DecisionCard } from '#shared/feed/index.ts';
import { getDecisionCommand, parseDecisionCommandRef } from '#shared/rooms/index.ts';

type Todo = ReturnType<typeof openTodos>[number];

/** What is due later than that stands among the to-dos, and comes to Home in time. */
const AHEAD_DAYS = 7;
/** Nobody wants to be reminded at midnight. */
const MORNING = 8;

/** What the owner has to do, by hand or by starting work that is prepared. */
export const todoCards = (workspaceId: string, now: number, isInWidget: boolean): DecisionCard[] =>
  openTodos(workspaceId).flatMap((todo) => cardOf(todo, now, isInWidget) ?? []);

/** What the owner wanted to be reminded of today, once the day has begun. */
export const dueToday = (workspaceId: string, now: number): DecisionCard[] =>
  new Date(now).getHours() < MORNING
    ? []
    : todoCards(workspaceId, now, false).filter(({ statusChip }) => statusChip === 'Due today');

/**
 * An unaccepted to-do stays out whatever its status. The query asks for no order; the cards carry
 * a rank for that.
 */
export function openTodos(workspaceId: string) {
  const { id, title, description, priority, dueDate, createdAt, suggestionContext, status } = todos;
  return getDb()
    .select({ id, title, description, priority, dueDate, createdAt, suggestionContext, status })
    .from(todos)
    .where(
      and(
        eq(todos.workspaceId, workspaceId),
        eq(todos.accepted, true),
        or(
          and(eq(todos.assigneeType, 'human'), inArray(status, ['pending', 'in_progress'])),
          // An agent has done its part.
          eq(status, 'awaiting_review'),
        ),
      ),
    )
    .all();
}

function cardOf(todo: Todo, now: number, isInWidget: boolean): DecisionCard | undefined {
  const { id, title, priority, dueDate } = todo;
  const description = todo.description || null;
  // A creation time ahead of `now` counts as age 0, so the rank gets no negative age.
  const ageMs = Math.max(now - Date.parse(todo.createdAt), 0);
  const deadline = todoDeadline(dueDate, now);
  const isInReview = todo.status === 'awaiting_review';
  const href = `/operations?scope=todos&selected=${encodeURIComponent(id)}`;
  const open = { id: 'open', label: 'Open', tone: 'ghost', resolves: { via: 'navigate', href } } as const;
  // The three kinds of card below spread this and override what differs. The review chip takes the
  // place of the deadline chip, so a to-do in review is not among the reminders for today, even if
  // it is due.
  const card = {
    source: { type: 'todo', id },
    title,
    statusChip: isInReview ? 'Awaiting review' : chipForDeadline(deadline, now),
    meta: description,
    what: null,
    agentName: null,
    agentAvatar: null,
    priority,
    href,
    rank: rankFor({ deadline, ageMs, priority, blocking: isInReview }, now),
    ageMs,
    teammate: null,
  };

  const reference = parseDecisionCommandRef(todo.suggestionContext);
  if (!reference) {
    // Days are rounded: 179 hours make 7 and the to-do stays, 180 hours make 7.5, rounded to 8,
    // and it goes. Without a deadline the 0 keeps it, and an overdue one is negative and stays
    // too.
    const isFarOff = !isInReview && Math.round((hoursUntil(deadline, now) ?? 0) / 24) > AHEAD_DAYS;
    // This holds for manual tasks only. To-dos with a command go on below, in the widget and
    // however far off.
    if (isInWidget || isFarOff) return undefined;
    return {
      ...card,
      id: `todo:${id}`,
      decisionKey: `todo:${id}`,
      kind: 'todo',
      lifecycle: 'manual_task',
      actions: [
        { id: 'done', label: 'Mark done', tone: 'primary', resolves: { via: 'todos.complete', todoId: id } },
        {
          id: 'run',
          label: 'Run with agent',
          tone: 'ghost',
          resolves: { via: 'todos.run', todoId: id, title, description, dueDate: dueDate || null },
        },
        open,
      ],
    };
  }

  const { commandId, decisionKey } = reference;
  const command = getDecisionCommand(commandId);
  if (!command) {
    // The rank is worked out again without deadline and priority, so the card stands by being
    // blocked and by its age alone.
    return {
      ...card,
      id: `blocked:${id}`,
      decisionKey,
      kind: 'blocked',
      lifecycle: 'blocked',
      statusChip: 'Action unavailable',
      what: 'The configured action is unavailable. Open the task to repair its command reference.',
      actions: [{ ...open, label: 'Open task', tone: 'primary' }],
      priority: null,
      rank: rankFor({ blocking: true, ageMs }, now),
    };
  }
  const { programId, cardTitle, actionLabel, openLabel, openHref } = command;
  // Title and link come from the command, while chip and rank remain those of the to-do, whose id
  // goes along as `sourceId`.
  return {
    ...card,
    id: `work-ready:${id}`,
    decisionKey,
    kind: 'work_ready',
    lifecycle: 'work_ready',
    title: cardTitle,
    actions: [
      {
        id: 'start',
        label: actionLabel,
        tone: 'primary',
        resolves: { via: 'commands.start', commandId, sourceId: id },
      },
      { id: 'open', label: openLabel, tone: 'ghost', resolves: { via: 'navigate', href: openHref } },
    ],
    href: openHref,
    programId,
  };
}
