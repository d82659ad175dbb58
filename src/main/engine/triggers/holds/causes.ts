import { and, desc, eq, inArray } from 'drizzle-orm';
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
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { readPreparedPlaybook, toolsNamedBy } from '../../loop/preparedPlaybook.ts';
import { readStepEvents } from '../../loop/stepRow.ts';
import type { PlaybookCopy } from '../../preparation/request.ts';
import { validatePlaybook } from '../../preparation/validation/validatePlaybook.ts';
import type { RunRow } from '../../runs.ts';
import type { HookRow } from '../hooks/hookRows.ts';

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

type Call = AgentEventOf<'tool_result'>;

/** The services that a run has called: where it works in plain words, nothing else names them. */
const servicesOf = (runId: string, isMeant: (call: Call) => boolean = () => true): string[] =>
  readStepEvents(runId).flatMap((event) =>
    event.type === 'tool_result' && isMeant(event) ? (connectionIdOfTool(event.tool) ?? []) : [],
  );

function awayAmong(ids: readonly string[]): NewHold | undefined {
  const { id, name, status } = connections;
  const called = getDb().select({ id, name, status }).from(connections).where(inArray(id, ids)).all();
  const lost = called.find((each) => each.status !== 'connected');
  return lost
    ? lostConnection(lost.id, lost.name, lost.status === 'needs_reauth')
    : called.map((each) => serviceCause(each.id, each.name)).find(Boolean);
}

const RUNS_READ = 3;

/**
 * What a hook's last runs have worked with, its next one needs too, unless the owner has told it something else since.
 * Work that names its services is looked at by their names.
 */
export function causeInLastRuns({ id: hookId, playbookId }: HookRow): NewHold | undefined {
  const told = getDb()
    .select({ instructions: playbooks.instructions })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId ?? ''))
    .get();
  const { id, triggeredBy, startTime, playbookSnapshot } = workflowRuns;
  const services = getDb()
    .select({ id, playbookSnapshot })
    .from(workflowRuns)
    .where(eq(triggeredBy, hookId))
    .orderBy(desc(startTime))
    .limit(RUNS_READ)
    .all()
    .filter((run) => {
      const done = readPreparedPlaybook(run);
      return (done.instructions ?? null) === (told?.instructions ?? null) && toolsNamedBy(done).length === 0;
    })
    .map((run) => servicesOf(run.id))
    .find((ids) => ids.length > 0);
  return services && awayAmong(services);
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
  return cause?.cause === 'connection' || cause?.cause === 'service'
    ? cause
    : awayAmong(servicesOf(run.id, ({ outcome }) => outcome === 'error'));
}
