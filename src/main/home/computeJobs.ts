import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, asc, eq, ne, notInArray, sql, type SQL } from 'drizzle-orm';
import { getDb, hooks, playbooks, repairEvents, workflowRuns as runs } from '#main/db/index.ts';
import { comesAgainSoon, rejectedAmong } from '#main/engine/index.ts';
import { keptUntilWrite, parseSchedule, prevFireAt } from '#main/lib/index.ts';
import { heldBackAmong, heldBackMark } from '#main/runtime/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isFinalRunStatus, type RunStatus } from '#shared/schemas/runStatus.ts';
import { scheduleInWords } from '#shared/workflowSchedule.ts';

/** A run may wait for its place, and a computer that wakes up needs a while to catch up. */
const OVERDUE_GRACE_MS = 30 * 60_000;
const RECENT_RUNS = 8;
/** A workspace collects tens of thousands of runs. Between two parts of them, everything else has its turn. */
const RUNS_AT_ONCE = 10_000;
const GROUP_RANK = { attention: 0, active: 1, done: 2, never: 3 };

type Hook = Pick<typeof hooks.$inferSelect, 'type' | 'config' | 'createdAt' | 'lastTriggeredAt'>;

export interface JobTrust {
  runCount: number;
  repairCount: number;
  lastCleanStreak: number;
  /** The oldest comes first. */
  recent: ('clean' | 'repaired' | 'failed')[];
}

export interface Job {
  kind: 'playbook';
  id: string;
  name: string;
  status: string;
  href: string;
  trigger: { label: string; active: boolean; nextRunAt: string | null } | null;
  latestRun: { id: string; status: RunStatus; at: string; hasHeldBack?: boolean } | null;
  trust: JobTrust;
  overdue: boolean;
  group: keyof typeof GROUP_RANK;
}

const triggerLabel: Record<Hook['type'], string> = {
  manual: 'On demand',
  schedule: 'On a schedule',
  event: 'On an event',
  chat: 'From a chat',
  'post-execution': 'After another run',
  webhook: 'By webhook',
};

function triggerOf({ type, config }: Hook, now: number): NonNullable<Job['trigger']> {
  const cron = textOf(config.cron);
  const words = cron && scheduleInWords(cron);
  const nextRun =
    type === 'schedule' && !config.heartbeatIntervalMinutes && parseSchedule(config)?.nextRun(new Date(now));
  return {
    label: words && words !== cron ? words : triggerLabel[type],
    active: true,
    nextRunAt: nextRun ? nextRun.toISOString() : null,
  };
}

/** Tavrin's own: each approved purchase has a playbook that runs once, and one reads the cards of a room. */
const recurs = notInArray(playbooks.category, ['program-room-expense-action', 'program-room-queue']);

/** The workspace's recurring work, and how far each piece of it can be trusted. */
export async function computeJobs(workspaceId: string, now = Date.now()): Promise<Job[]> {
  const histories = await readHistories(workspaceId);
  const failed = [...histories.values()].filter(({ latestRun }) => latestRun.status === 'failed');
  const rejected = rejectedAmong(failed.map(({ latestRun }) => latestRun.id));
  const held = heldBackAmong([...histories.values()].map(({ latestRun }) => latestRun));
  const chosen = chooseHooks(workspaceId);
  return getDb()
    .select({ id: playbooks.id, name: playbooks.name, status: playbooks.status })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), ne(playbooks.status, 'archived'), recurs))
    .all()
    .map((playbook): Job => {
      const hook = chosen.get(playbook.id);
      const history = histories.get(playbook.id);
      // What the owner has refused needs him no more.
      const latestRun =
        history && rejected.has(history.latestRun.id)
          ? { ...history.latestRun, status: 'cancelled' as const }
          : history
            ? { ...history.latestRun, ...(held.has(history.latestRun.id) && { hasHeldBack: true }) }
            : null;
      const overdue = hook !== undefined && isOverdue(hook, latestRun?.at, now);
      return {
        kind: 'playbook',
        ...playbook,
        href: `/jobs/${encodeURIComponent(playbook.id)}`,
        trigger: hook ? triggerOf(hook, now) : null,
        latestRun,
        trust: trustOf(history?.outcomes ?? ''),
        overdue,
        group: groupFor(latestRun, overdue),
      };
    })
    .toSorted(compareJobs);
}

interface History {
  latestRun: NonNullable<Job['latestRun']>;
  outcomes: string;
}

/** Each playbook's runs, the newest first. */
async function readHistories(workspaceId: string): Promise<Map<string, History>> {
  const histories = new Map<string, History>();
  let until: string | undefined;
  do {
    if (until !== undefined) await nextTurn();
    const { from, runs: part } = partBefore(workspaceId, until);
    for (const [playbookId, { latestRun, outcomes }] of part) {
      const newer = histories.get(playbookId);
      histories.set(playbookId, {
        latestRun: newer?.latestRun ?? latestRun,
        outcomes: (newer?.outcomes ?? '') + outcomes,
      });
    }
    until = from;
  } while (until !== undefined);
  return histories;
}

interface Part {
  /** Older runs are left; undefined when there are none. */
  from: string | undefined;
  runs: [playbookId: string, history: History][];
}

/** The window asks every few seconds. */
const parts = keptUntilWrite<Part>();

const partBefore = (workspaceId: string, until: string | undefined): Part =>
  parts([workspaceId, until], () => {
    const index = sql`${runs} INDEXED BY idx_workflow_runs_workspace`;
    const older = sql`${runs.workspaceId} = ${workspaceId}
      ${until === undefined ? sql`` : sql`AND ${runs.startTime} < ${until}`}`;
    const [first] = getDb().values<[string]>(sql`
      SELECT ${runs.startTime} FROM ${index} WHERE ${older}
      ORDER BY ${runs.startTime} DESC LIMIT 1 OFFSET ${RUNS_AT_ONCE - 1}`);
    const from = first?.[0];
    const within = from === undefined ? older : sql`${older} AND ${runs.startTime} >= ${from}`;
    return { from, runs: readPart(index, within) };
  });

/**
 * Each run is one letter: c(lean), f(ailed) or, when not finished or waiting for a yes, o(pen); a capital for a run with a repair, and R
 * for one that a repair has brought to its end. A rehearsal is no run of the job. Everything read here stands in the
 * index, so no row with its megabytes is touched.
 */
function readPart(index: SQL, within: SQL): Part['runs'] {
  const waiting = sql`SELECT ${runs.id} FROM ${runs} WHERE ${heldBackMark} = 1`;
  const letter = sql`CASE WHEN ${runs.status} = 'completed_with_errors' AND ${runs.id} IN (${waiting}) THEN 'o'
    WHEN ${runs.id} IN (SELECT ${repairEvents.runId} FROM ${repairEvents})
    THEN CASE WHEN ${runs.status} = 'completed' THEN 'R'
      WHEN ${runs.status} IN ('completed_with_errors', 'failed', 'cancelled') THEN 'F' ELSE 'O' END
    WHEN ${runs.status} = 'completed' THEN iif(${runs.error} <> '', 'f', 'c')
    WHEN ${runs.status} IN ('completed_with_errors', 'failed', 'cancelled') THEN 'f' ELSE 'o' END`;
  // Beside a single max(), SQLite takes the plain columns from the row that has it.
  const rows = getDb().values<[string, string, string, RunStatus, string | null, string]>(sql`
    SELECT ${runs.playbookId}, max(${runs.startTime}), ${runs.id}, ${runs.status}, ${runs.endTime},
      group_concat(${letter}, '' ORDER BY ${runs.startTime} DESC)
    FROM ${index}
    WHERE ${within} AND ${runs.playbookId} <> '' AND coalesce(${runs.mode}, 'normal') = 'normal'
    GROUP BY ${runs.playbookId}`);
  return rows.map(([playbookId, startTime, id, status, endTime, outcomes]) => [
    playbookId,
    { latestRun: { id, status, at: endTime ?? startTime }, outcomes },
  ]);
}

function trustOf(outcomes: string): JobTrust {
  const finished = outcomes.replaceAll(/o/gi, '');
  return {
    runCount: outcomes.length,
    repairCount: outcomes.replaceAll(/[a-z]+/g, '').length,
    lastCleanStreak: finished.search(/[^c]|$/),
    recent: Array.from(finished.slice(0, RECENT_RUNS), (letter) => {
      if (letter === 'c') return 'clean';
      return letter === 'R' ? 'repaired' : 'failed';
    }).toReversed(),
  };
}

/** A playbook's first active hook, or its first schedule. */
function chooseHooks(workspaceId: string): Map<string, Hook> {
  const { playbookId, type, config, createdAt, lastTriggeredAt } = hooks;
  const active = getDb()
    .select({ playbookId, type, config, createdAt, lastTriggeredAt })
    .from(hooks)
    .where(and(eq(hooks.workspaceId, workspaceId), eq(hooks.active, true)))
    .orderBy(asc(sql`rowid`))
    .all();
  const chosen = new Map<string, Hook>();
  for (const hook of active) {
    if (!hook.playbookId) continue;
    const kept = chosen.get(hook.playbookId);
    if (!kept || (hook.type === 'schedule' && kept.type !== 'schedule')) chosen.set(hook.playbookId, hook);
  }
  return chosen;
}

function isOverdue(hook: Hook, latestRunAt: string | undefined, now: number): boolean {
  if (hook.type !== 'schedule' || hook.config.heartbeatIntervalMinutes) return false;
  const schedule = parseSchedule(hook.config);
  const firedAt = schedule ? prevFireAt(schedule, now) : undefined;
  if (firedAt === undefined || now - firedAt <= OVERDUE_GRACE_MS || comesAgainSoon(hook.config, now)) {
    return false;
  }
  return ![latestRunAt, hook.createdAt, hook.lastTriggeredAt].some((at) => at && Date.parse(at) >= firedAt);
}

function groupFor(latestRun: Job['latestRun'], overdue: boolean): Job['group'] {
  if (!latestRun) return 'never';
  if (overdue || latestRun.status === 'failed') return 'attention';
  return isFinalRunStatus(latestRun.status) ? 'done' : 'active';
}

function compareJobs(a: Job, b: Job): number {
  const [atA, atB] = [a.latestRun?.at ?? '', b.latestRun?.at ?? ''];
  return (
    GROUP_RANK[a.group] - GROUP_RANK[b.group] ||
    Number(atA < atB) - Number(atA > atB) ||
    a.name.localeCompare(b.name)
  );
}
