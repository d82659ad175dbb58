/** A program's workings: its faces with their workflows, its crew and its guidelines. */
import { and, desc, eq, inArray, isNull, ne, or, sql, type SQL } from 'drizzle-orm';
import { getDb, hooks, knowledgeDocs, playbooks, workflowRuns } from '#main/db/index.ts';
import { parseSchedule } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { operationalPlanOf, personaMatching, type ProgramDefinition } from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { isProgramPaused } from '../../definitions/charterRow.ts';
import { localProgramDefinition, localStoredProgram } from '../../definitions/programs.ts';
import { listProgramRoomAgentIds, resolveTeamMemberAgentId } from '../../definitions/roomAgents.ts';
import { listJobRows } from '../../jobs/jobRows.ts';
import { listAddedCrewAgentIds, readExtras } from '../extrasRecord.ts';
import { colleaguesOf, defaultColorAt, faceFinder } from './crewDirectory.ts';
import { packProvenance } from './playbookPrograms.ts';

const log = createLogger('program-machinery');

type Playbook = Pick<typeof playbooks.$inferSelect, 'id' | 'name' | 'trigger'>;
export type ProgramWorkflow = ReturnType<typeof toWorkflow>;

interface MachineryPersona {
  name: string;
  role: string;
  iconKey: string;
  colorKey: string;
  /** The first of `agentIds`. */
  agentId: string | null;
  /**
   * In the order of the room's agent list, and empty when nobody plays the face.
   */
  agentIds: string[];
  workflows: ProgramWorkflow[];
}

function newestRun(workspaceId: string, playbookId: string, condition?: SQL) {
  const { id, status, startTime, endTime, mode } = workflowRuns;
  // In SQL a null mode compared with 'rehearsal' gives null, not true, so runs without a mode need
  // their own branch or they would vanish with the rehearsals.
  const isReal = or(isNull(mode), ne(mode, 'rehearsal'));
  // The unary plus before the workspace column keeps SQLite from using an index on that column,
  // which leaves the playbook condition to choose the index. It does not change which rows match.
  const run = getDb()
    .select({ id, status, startTime, endTime })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.playbookId, playbookId),
        sql`+${workflowRuns.workspaceId} = ${workspaceId}`,
        isReal,
        condition,
      ),
    )
    .orderBy(desc(startTime))
    .limit(1)
    .get();
  // The run is picked by its start but dated by its end; one that has not ended shows its start.
  return run ? { runId: run.id, at: run.endTime ?? run.startTime, status: run.status } : null;
}

/**
 * Null has two causes: a schedule that cannot be parsed, which is logged, and one that has no
 * further run, which is not.
 */
function nextRunOf(playbookId: string, schedule: string, timezone: string | null): string | null {
  const cron = parseSchedule({ cron: schedule, timezone });
  if (!cron) log.warn({ playbookId, schedule }, 'next-run cron parse failed');
  return cron?.nextRun()?.toISOString() ?? null;
}

/** When a workflow runs by itself. */
export function scheduleOf({ id, trigger: stored }: Playbook) {
  const trigger = stored?.type
    ? {
        type: stored.type,
        enabled: Boolean(stored.enabled),
        schedule: stored.schedule ?? null,
        timezone: stored.timezone ?? null,
      }
    : null;
  // A disabled schedule still comes back in `trigger`, but it has no estimate; other trigger types
  // never have one.
  const scheduleEnabled = trigger?.type === 'schedule' && trigger.enabled;
  const nextRunEstimate =
    scheduleEnabled && trigger.schedule ? nextRunOf(id, trigger.schedule, trigger.timezone) : null;
  return { trigger, scheduleEnabled, nextRunEstimate };
}

function toWorkflow(workspaceId: string, playbook: Playbook, packId: string | null) {
  const { id, name } = playbook;
  const hook = getDb()
    .select({ at: hooks.lastTickAt, outcome: hooks.lastTickOutcome })
    .from(hooks)
    .where(and(eq(hooks.playbookId, id), eq(hooks.source, 'playbook_trigger')))
    .get();
  // A run that completed on Monday and one that failed on Tuesday give Monday's as `lastCompleted`
  // and Tuesday's as `lastAttempt`, which takes a run in any status. Rehearsals count for neither.
  return {
    playbookId: id,
    name,
    packId,
    ...scheduleOf(playbook),
    lastCompleted: newestRun(
      workspaceId,
      id,
      inArray(workflowRuns.status, ['completed', 'completed_with_errors']),
    ),
    lastAttempt: newestRun(workspaceId, id),
    lastTick: hook?.at ? { at: hook.at, outcome: hook.outcome } : null,
  };
}

function buildCrew(workspaceId: string, program: ProgramDefinition, personas: readonly MachineryPersona[]) {
  const roster = listProgramRoomAgentIds(workspaceId, program.id).filter((id) => !isSystemAgentId(id));
  // The agents that stand for a face come before the rest of the roster, so each has claimed its
  // own face before another member can take one by seat name below. With faces held by b and a,
  // and a roster of a, b, c, the order is b, a, c.
  const ordered = [...new Set([...personas.flatMap(({ agentId }) => agentId ?? []), ...roster])];
  const colleagues = colleaguesOf(workspaceId);
  const added = listAddedCrewAgentIds(workspaceId, program.id);
  const stored = localStoredProgram(workspaceId, program.id);
  const { team = [], responsibilities = [] } = operationalPlanOf(stored) ?? {};
  const seats = stored
    ? team.map((member) => ({ ...member, agentId: resolveTeamMemberAgentId(workspaceId, stored, member) }))
    : [];
  // Each face goes to one crew member at most, and whoever takes it removes it. A second agent on
  // the same face finds it gone and falls back to its seat's role or its own and a default colour,
  // unless its seat's name matches a face that is still free.
  const unclaimed = new Set(personas);
  // Once there are jobs they know better than the plan: one may have been handed over.
  const jobs = listJobRows(workspaceId, program.id);

  return ordered.flatMap((agentId, place) => {
    const agent = colleagues.get(agentId);
    if (!agent) return [];
    const own = seats.filter((seat) => seat.agentId === agentId);
    const primary = [...unclaimed].find((one) => one.agentId === agentId);
    const persona = primary ?? [...unclaimed].find(({ name }) => name === own[0]?.name);
    if (persona) unclaimed.delete(persona);
    const workflows = persona?.workflows ?? [];
    // Only in a program with packs does the agent go by its face's name, and only if it is the
    // face's first agent. A match by seat name lends role, icon and workflows, but not the name.
    return {
      agentId,
      name: program.contributingPackIds.length > 0 && primary ? primary.name : agent.name,
      agentName: agent.name,
      role: [persona?.role, own[0]?.role, agent.role].find(Boolean) ?? '',
      iconKey: persona?.iconKey ?? 'user',
      colorKey: persona?.colorKey ?? defaultColorAt(place),
      workflowIds: workflows.map(({ playbookId }) => playbookId),
      lastCompletedAt:
        workflows
          .flatMap(({ lastCompleted }) => lastCompleted?.at ?? [])
          .toSorted()
          .at(-1) ?? null,
      responsibilities: (jobs.length > 0
        ? jobs.filter(({ accountableAgentId }) => accountableAgentId === agentId)
        : responsibilities.filter(({ accountableAgentKey }) =>
            own.some(({ key }) => key === accountableAgentKey),
          )
      ).map(({ title }) => title),
      removable: added.includes(agentId),
    };
  });
}

/** Those of its packs, then its criteria, then its standing rules. */
function guidelinesOf(workspaceId: string, program: ProgramDefinition) {
  const fromPacks = packProvenance(workspaceId, program, 'guidelineIds');
  const own = [localStoredProgram(workspaceId, program.id), readExtras(workspaceId, program.id)];
  const ids = [...new Set([...fromPacks.keys(), ...own.flatMap((record) => record?.guidelineDocId ?? [])])];
  const { id, title, updatedAt } = knowledgeDocs;
  // The query promises no order, so the rows are put back in the order of `ids`. An id whose
  // document is gone, or belongs to another workspace, simply drops out.
  return getDb()
    .select({ docId: id, title, updatedAt })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), inArray(id, ids)))
    .all()
    .toSorted((one, other) => ids.indexOf(one.docId) - ids.indexOf(other.docId))
    .map((doc) => ({ ...doc, packId: fromPacks.get(doc.docId) ?? null }));
}

/** The playbooks of a program's workflows, for those who need neither crew nor runs. */
export function programPlaybooks(workspaceId: string, program: ProgramDefinition) {
  // A playbook belongs either by its own program column or because an installed pack of the
  // program made it.
  const { id, name, trigger, defaultAgentId, category, status } = playbooks;
  return (
    getDb()
      .select({ id, name, trigger, defaultAgentId, category })
      .from(playbooks)
      .where(
        and(
          eq(playbooks.workspaceId, workspaceId),
          or(
            eq(playbooks.programId, program.id),
            inArray(id, [...packProvenance(workspaceId, program).keys()]),
          ),
          ne(status, 'archived'),
        ),
      )
      .orderBy(sql`rowid`)
      .all()
      // Standing jobs, and what the room's own code runs, such as the posting of one purchase.
      .filter((playbook) => !playbook.category.startsWith('program-room-'))
  );
}

/** Null for a program that the workspace does not have. The room's standing jobs are listed by themselves. */
export function getProgramMachinery(workspaceId: string, programId: string) {
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) return null;
  const fromPacks = packProvenance(workspaceId, program);
  const colleagues = colleaguesOf(workspaceId);
  const faceOf = faceFinder(workspaceId, program);
  const faces = new Map(
    listProgramRoomAgentIds(workspaceId, programId)
      .flatMap((agentId) => colleagues.get(agentId) ?? [])
      .map((agent) => [agent.id, faceOf(agent)]),
  );
  // The face that the playbook's default agent plays wins; only without one is the playbook's name
  // matched against the faces.
  const held = programPlaybooks(workspaceId, program).map((playbook) => ({
    workflow: toWorkflow(workspaceId, playbook, fromPacks.get(playbook.id) ?? null),
    face: faces.get(playbook.defaultAgentId ?? '') ?? personaMatching(playbook.name, program),
  }));
  // Faces are compared by reference, so they have to be the very objects in `program.personas`;
  // copies would match nothing.
  const workflowsOf = (face: unknown) =>
    held.filter((one) => one.face === face).map(({ workflow }) => workflow);

  const personas = program.personas.map((face): MachineryPersona => {
    const { attribution: _attribution, ...shown } = face;
    const agentIds = [...faces].filter(([, played]) => played === face).map(([agentId]) => agentId);
    return { ...shown, agentId: agentIds[0] ?? null, agentIds, workflows: workflowsOf(face) };
  });
  // `personas` must be complete before the crew is built, since the crew takes its workflows from
  // them. A workflow without a face goes to `specialists`, and so into no crew member's
  // `workflowIds`.
  return {
    paused: isProgramPaused(workspaceId, programId),
    personas,
    specialists: workflowsOf(undefined),
    crew: buildCrew(workspaceId, program, personas),
    guidelines: guidelinesOf(workspaceId, program),
  };
}
