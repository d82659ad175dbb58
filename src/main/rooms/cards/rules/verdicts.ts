/*
 * Decides whether a card is about the work or about the application, by collecting facts from the
 * database and handing them to `classifyWorkCard`. The connections are used twice: the connected
 * ones shape the choices added to the card's questions, and the full list goes to the classifier.
 * The run leads to a job, whose kind is the third input. The log function records the outcome in a
 * reduced form.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getIntegrationId } from '#main/connections/index.ts';
import {
  agents,
  connections,
  getDb,
  programRoomResponsibilities as jobs,
  programRoomResponsibilityRuns as claims,
  workflowRuns,
} from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { WorkCardVerdict } from '#shared/rooms/cardParts.ts';
import { boundConnectionIds } from '../../definitions/accessSet.ts';
import { listProgramRoomAgentIds } from '../../definitions/roomAgents.ts';
import { withConnectChoices, withTeammateChoices, type ConnectContext, type Teammate } from './choices.ts';
import { classifyWorkCard, type ClassifiedCard, type VerdictConnection } from './classifyWorkCard.ts';

/** Gathers what the choices on a card and the verdict on it rest on. */

const log = createLogger('room-card-verdicts');

/**
 * A revoked connection is reported as disconnected whatever its stored status says. Those bound to
 * the room come first; the sort is stable, so within each group the order of the query remains.
 */
export function roomConnectionsForVerdict(workspaceId: string, programId: string): VerdictConnection[] {
  const bound = boundConnectionIds(workspaceId, programId);
  const { id, name, config, status, revoked } = connections;
  return getDb()
    .select({ id, name, config, status, revoked })
    .from(connections)
    .all()
    .map((row) => ({
      id: row.id,
      name: row.name,
      integrationId: getIntegrationId(row.config),
      status: row.revoked ? 'disconnected' : row.status,
      inRoom: bound.includes(row.id),
    }))
    .toSorted((a, b) => Number(b.inRoom) - Number(a.inRoom));
}

/**
 * Only connected accounts count here, which leaves out revoked ones as well. The workspace's set
 * includes the room's set, so an integration found only in the former is connected but not yet
 * bound to this room.
 */
export function roomChoiceContext(
  workspaceId: string,
  programId: string,
): { connectContext: ConnectContext; teammates: Teammate[] } {
  const live = roomConnectionsForVerdict(workspaceId, programId).filter(
    ({ status }) => status === 'connected',
  );
  // A connection without an integration id adds nothing, and two accounts of one integration
  // become a single entry.
  const integrationsOf = (some: VerdictConnection[]) =>
    new Set(some.flatMap((one) => one.integrationId ?? []));
  const agentIds = listProgramRoomAgentIds(workspaceId, programId);
  return {
    connectContext: {
      inRoom: integrationsOf(live.filter(({ inRoom }) => inRoom)),
      inWorkspace: integrationsOf(live),
    },
    teammates: getDb()
      .select({ id: agents.id, name: agents.name })
      .from(agents)
      .where(and(eq(agents.workspaceId, workspaceId), inArray(agents.id, agentIds)))
      .all(),
  };
}

/** Of the job that the run, or the run that started it, works for. */
export function roomJobKindForRun(
  workspaceId: string,
  runId: string | null | undefined,
): (typeof jobs.$inferSelect)['kind'] | undefined {
  // Gives a list of one or no run, so that a missing id, an unknown run and a run of another
  // workspace all look alike to the code below.
  const db = getDb();
  const readRun = (id: string | null | undefined) =>
    id
      ? db
          .select({
            id: workflowRuns.id,
            playbookId: workflowRuns.playbookId,
            parentId: workflowRuns.parentRunId,
          })
          .from(workflowRuns)
          .where(and(eq(workflowRuns.id, id), eq(workflowRuns.workspaceId, workspaceId)))
          .all()
      : [];
  const [run] = readRun(runId);
  if (!run) return undefined;
  // Looks one step up and no further: the parent of a parent is not read.
  const runs = [run, ...readRun(run.parentId)];
  const runIds = runs.map(({ id }) => id);
  const playbookIds = runs.map(({ playbookId }) => playbookId);
  // A claim that names the run or its parent decides first. Only without one is a job of the
  // workspace sought by playbook, so a helper that has no playbook can still take the job of its
  // parent's.
  const job =
    db
      .select({ kind: jobs.kind })
      .from(claims)
      .innerJoin(jobs, eq(jobs.id, claims.responsibilityId))
      .where(inArray(claims.runId, runIds))
      .get() ??
    db
      .select({ kind: jobs.kind })
      .from(jobs)
      .where(and(eq(jobs.workspaceId, workspaceId), inArray(jobs.playbookId, playbookIds)))
      .get();
  return job?.kind;
}

/** The verdict on a card as the run publishes it. */
export function workCardVerdictFor(
  workspaceId: string,
  programId: string,
  card: ClassifiedCard,
  runId?: string | null,
): WorkCardVerdict {
  // The connect choices are added before the teammate choices, which build on their result. Both
  // go into a copy that serves only the classification; the caller's card keeps its own questions.
  const { connectContext, teammates } = roomChoiceContext(workspaceId, programId);
  return classifyWorkCard({
    card: {
      ...card,
      missing: withTeammateChoices(withConnectChoices(card.missing, connectContext), teammates),
    },
    jobKind: roomJobKindForRun(workspaceId, runId) ?? null,
    connections: roomConnectionsForVerdict(workspaceId, programId),
  });
}

/** Whether what is about the application becomes a problem of the room. */
export const appCardRuleEnforced = (workspaceId: string): boolean =>
  getProgramFlag(workspaceId, 'programs.appCardRule');

/**
 * Both the publication of a card and a blocked run can be logged here, told apart by `path`.
 * `enforced` is passed in by the caller and not looked up.
 */
export function logWorkCardVerdict(entry: {
  workspaceId: string;
  programId: string;
  path: 'blocked_run' | 'publication';
  verdict: WorkCardVerdict;
  cardId: string;
  runId: string | undefined;
  enforced: boolean;
}): void {
  // The subject and the key may hold a card's title.
  const reason = entry.verdict.aboutTheApp ? entry.verdict.reason : 'work';
  // `verdict` must follow the spread: there the bare reason replaces the whole object, whereas
  // before it the full verdict would be logged.
  log.info({ ...entry, verdict: reason }, 'A card was classified');
}
