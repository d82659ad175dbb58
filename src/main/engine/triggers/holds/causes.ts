import { and, desc, eq, ne } from 'drizzle-orm';
import { serviceCause } from '#main/connections/index.ts';
import type { PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import type { NewHold } from '#main/lib/index.ts';
import {
  explainModelFailure,
  isTooLong,
  modelFailureIn,
  vendorNameOf,
  withinBudget,
} from '#main/models/index.ts';
import { ensureSeedCompiled } from '#main/plans/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { allAwayAmong, awayAmong, lostConnection } from '../../checks/awayServices.ts';
import { isOwedBy } from '../../checks/runShortfall.ts';
import { servicesIn, type Services } from '../../checks/servicesIn.ts';
import { unreadIn } from '../../checks/unreadSources.ts';
import { readPreparedPlaybook, toolsNamedBy } from '../../loop/preparedPlaybook.ts';
import { readStepEvents } from '../../loop/stepRow.ts';
import type { PlaybookCopy } from '../../preparation/request.ts';
import { validatePlaybook } from '../../preparation/validation/validatePlaybook.ts';
import type { RunRow } from '../../runs.ts';
import { readHook, type HookRow } from '../hooks/hookRows.ts';

// What keeps a workflow from doing its work although nothing is wrong with the workflow itself.

export const budgetCause = (workspaceId: string): NewHold | undefined =>
  withinBudget(workspaceId)
    ? undefined
    : {
        cause: 'budget',
        // One for all work, whoever holds it.
        causeId: '',
        reason: 'Agents pause until the monthly budget is raised or a new month begins.',
      };

/** What a workflow would miss if it started now. Of one that is gone, its start says so. */
export function causeAgainst(workspaceId: string, playbookId: string): NewHold | undefined {
  const budget = budgetCause(workspaceId);
  const { id, workspaceId: ofWorkspace } = playbooks;
  const playbook = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(id, playbookId), eq(ofWorkspace, workspaceId)))
    .get();
  if (budget || !playbook) return budget;
  ensureSeedCompiled(playbook, workspaceId);
  return causeInReport(validatePlaybook({ workspaceId, playbookId }, playbook));
}

const RUNS_READ = 3;

interface PastRun extends Services {
  isDone: boolean;
  /** What it could not read, though it has read the rest. */
  unread: string[];
}

interface Job {
  /** Left out for a run that was started by hand. */
  hookId?: string | undefined;
  playbookId: string | null;
  besides?: string;
}

/**
 * The last runs of work in plain words, unless the owner has told it something else since. Work that names its services
 * is looked at by their names.
 */
function lastRuns({ hookId, playbookId, besides = '' }: Job): PastRun[] {
  if (!hookId && !playbookId) return [];
  const told = getDb()
    .select({ instructions: playbooks.instructions })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId ?? ''))
    .get();
  const {
    id,
    status,
    triggeredBy,
    playbookId: ofPlaybook,
    startTime,
    playbookSnapshot,
    inputs,
  } = workflowRuns;
  return getDb()
    .select({ id, status, playbookSnapshot, inputs })
    .from(workflowRuns)
    .where(and(hookId ? eq(triggeredBy, hookId) : eq(ofPlaybook, playbookId ?? ''), ne(id, besides)))
    .orderBy(desc(startTime))
    .limit(RUNS_READ)
    .all()
    .filter((run) => {
      const done = readPreparedPlaybook(run);
      return (done.instructions ?? null) === (told?.instructions ?? null) && toolsNamedBy(done).length === 0;
    })
    .map((run) => ({
      isDone: run.status === 'completed',
      unread: Object.keys(unreadIn(run)),
      ...servicesIn(readStepEvents(run.id)),
    }));
}

/** What one of the runs has called in vain and ended well without, the next one can do without as well. */
const neededAmong = (ids: readonly string[], runs: readonly PastRun[]): string[] =>
  ids.filter(
    (id) => !runs.some((run) => run.isDone && run.called.includes(id) && !run.answered.includes(id)),
  );

/**
 * What a hook's last runs have worked with, its next one needs too. What they have only ever called in vain beside
 * sources that answered holds none: each run says that it is missing.
 */
export function causeInLastRuns({ id: hookId, playbookId }: HookRow): NewHold | undefined {
  const runs = lastRuns({ hookId, playbookId });
  const { called = [] } = runs.find((run) => run.called.length > 0) ?? {};
  const isUsual = (id: string) =>
    runs.some((run) => run.answered.includes(id)) || !runs.some((run) => run.unread.includes(id));
  return awayAmong(neededAmong(called, runs).filter(isUsual));
}

/**
 * What a run has called in vain and should have read. Its agent may say "no new mail" all the same. Work in plain words
 * should read what earlier runs have worked with or missed. Before one has ended well, nobody can tell what it can do
 * without.
 */
export function missedSources(run: RunRow, events: readonly AgentEvent[]): NewHold[] {
  const { id: besides, triggeredBy: hookId, playbookId, roomId } = run;
  const { called, answered } = servicesIn(events);
  const missed = called.filter((service) => !answered.includes(service));
  // A request in a room is answered to the owner himself.
  const isJob = Boolean(hookId) || !roomId;
  if (missed.length === 0 || !isJob) return [];
  const playbook = readPreparedPlaybook(run);
  if (toolsNamedBy(playbook).length > 0)
    return allAwayAmong(missed.filter((service) => isOwedBy(service, playbook, events)));
  const runs = lastRuns({ hookId: hookId ?? undefined, playbookId, besides });
  const known = new Set(runs.flatMap((each) => [...each.answered, ...each.unread]));
  const hasEndedWell = runs.some(({ isDone }) => isDone);
  return allAwayAmong(missed.filter((service) => !hasEndedWell || known.has(service)));
}

export function causeInReport(report: PlaybookReport): NewHold | undefined {
  const { errors, warnings, toolAudit } = report;
  const nameOf = (connectionId: string) =>
    report.connectionHealth.connections.find(({ id }) => id === connectionId)?.name ?? 'A service';
  for (const { code, target } of errors) {
    if (target?.type !== 'connection' || code === 'credential-missing') continue;
    return lostConnection(target.id, nameOf(target.id), code === 'connection-needs-reauth');
  }
  const [error] = errors;
  if (error) return { cause: 'missing', reason: error.message };
  // Somebody who starts the workflow by hand is told and decides. Nobody is there to be told now.
  const removed = warnings.find(({ code }) => code === 'tool-connection-missing');
  const target = removed?.target;
  const tool =
    target?.type === 'tool' ? toolAudit.resolved.find(({ name }) => name === target.name) : undefined;
  if (removed) return { cause: 'connection', causeId: tool?.connectionId, reason: removed.message };
  const [away] = toolAudit.resolved.flatMap(
    ({ connectionId: id }) => (id && serviceCause(id, nameOf(id))) || [],
  );
  return away;
}

/** Undefined when a run was not refused for something that is missing. */
export function causeOfRefusal(error: unknown): NewHold | undefined {
  const cause = error instanceof Error ? error.cause : undefined;
  return isRecord(cause) && isRecord(cause.report)
    ? causeInReport(cause.report as unknown as PlaybookReport)
    : undefined;
}

/** What made a run fail, where that was not the run itself. `error`: what it failed with. */
export function causeOfFailure(run: RunRow, error?: unknown): NewHold | undefined {
  const failure = modelFailureIn(error);
  const vendor = vendorNameOf(failure?.model ?? '');
  if (failure && vendor && !isTooLong(failure.error)) {
    const reason = explainModelFailure(failure.error, 'run');
    if (reason || failure.error.name === 'ModelUnavailableError') {
      return { cause: 'model', causeId: vendor, reason: reason ?? failure.error.message };
    }
  }
  const { workspaceId, playbookId, playbookSnapshot } = run;
  const budget = budgetCause(workspaceId);
  if (budget || !playbookId || !playbookSnapshot) return budget;
  const cause = causeInReport(
    validatePlaybook({ workspaceId, playbookId }, playbookSnapshot as unknown as PlaybookCopy),
  );
  // It had all the rest when it started.
  if (cause?.cause === 'connection' || cause?.cause === 'service') return cause;
  const { called, answered } = servicesIn(readStepEvents(run.id));
  const hook = run.triggeredBy ? readHook(run.triggeredBy) : undefined;
  const missed = called.filter((service) => !answered.includes(service));
  const before = hook ? lastRuns({ hookId: hook.id, playbookId: hook.playbookId, besides: run.id }) : [];
  return awayAmong(neededAmong(missed, before));
}
