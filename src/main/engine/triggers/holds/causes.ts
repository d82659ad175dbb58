import { and, desc, eq, inArray, ne } from 'drizzle-orm';
import { serviceCause } from '#main/connections/index.ts';
import type { PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { connections, getDb, playbooks, workflowRuns } from '#main/db/index.ts';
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
import { connectionIdOfTool } from '#shared/toolNames.ts';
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

const lostConnection = (causeId: string, name: string, isSignedOut: boolean): NewHold => ({
  cause: 'connection',
  causeId,
  reason: `${name} ${isSignedOut ? 'is signed out' : 'does not answer'}.`,
});

interface Services {
  called: string[];
  /** Those that have answered at least once. */
  answered: string[];
}

/** The services that work has called: where it goes on in plain words, nothing else names them. */
function servicesIn(events: readonly AgentEvent[]): Services {
  const results = events.filter((event) => event.type === 'tool_result');
  const idsOf = (calls: typeof results) => calls.flatMap(({ tool }) => connectionIdOfTool(tool) ?? []);
  return { called: idsOf(results), answered: idsOf(results.filter(({ outcome }) => outcome !== 'error')) };
}

function awayAmong(ids: readonly string[]): NewHold | undefined {
  if (ids.length === 0) return undefined;
  const { id, name, status } = connections;
  const called = getDb().select({ id, name, status }).from(connections).where(inArray(id, ids)).all();
  const lost = called.find((each) => each.status !== 'connected');
  return lost
    ? lostConnection(lost.id, lost.name, lost.status === 'needs_reauth')
    : called.map((each) => serviceCause(each.id, each.name)).find(Boolean);
}

const RUNS_READ = 3;

interface PastRun extends Services {
  isDone: boolean;
}

/**
 * The last runs of work in plain words, unless the owner has told it something else since. Work that names its services
 * is looked at by their names.
 */
function lastRuns({ id: hookId, playbookId }: HookRow, besides = ''): PastRun[] {
  const told = getDb()
    .select({ instructions: playbooks.instructions })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId ?? ''))
    .get();
  const { id, status, triggeredBy, startTime, playbookSnapshot } = workflowRuns;
  return getDb()
    .select({ id, status, playbookSnapshot })
    .from(workflowRuns)
    .where(and(eq(triggeredBy, hookId), ne(id, besides)))
    .orderBy(desc(startTime))
    .limit(RUNS_READ)
    .all()
    .filter((run) => {
      const done = readPreparedPlaybook(run);
      return (done.instructions ?? null) === (told?.instructions ?? null) && toolsNamedBy(done).length === 0;
    })
    .map((run) => ({ isDone: run.status === 'completed', ...servicesIn(readStepEvents(run.id)) }));
}

/** What one of the runs has called in vain and ended well without, the next one can do without as well. */
const neededAmong = (ids: readonly string[], runs: readonly PastRun[]): string[] =>
  ids.filter(
    (id) => !runs.some((run) => run.isDone && run.called.includes(id) && !run.answered.includes(id)),
  );

/** What a hook's last runs have worked with, its next one needs too. */
export function causeInLastRuns(hook: HookRow): NewHold | undefined {
  const runs = lastRuns(hook);
  const { called = [] } = runs.find((run) => run.called.length > 0) ?? {};
  return awayAmong(neededAmong(called, runs));
}

/** What a run has missed that earlier ones have worked with. Its agent may say "no new mail" all the same. */
export function causeInRun({ id, triggeredBy }: RunRow, events: readonly AgentEvent[]): NewHold | undefined {
  const { called, answered } = servicesIn(events);
  const missed = called.filter((service) => !answered.includes(service));
  const hook = missed.length > 0 && triggeredBy ? readHook(triggeredBy) : undefined;
  const before = hook ? lastRuns(hook, id).flatMap((run) => run.answered) : [];
  return awayAmong(missed.filter((service) => before.includes(service)));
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
  return awayAmong(hook ? neededAmong(missed, lastRuns(hook, run.id)) : missed);
}
