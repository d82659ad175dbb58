/** What a room's health check is told, so that it raises no problem which the room's records already answer. */
import { and, eq, inArray } from 'drizzle-orm';
import { getIntegrationId, INTEGRATION_CATALOG } from '#main/connections/index.ts';
import { agents, getDb } from '#main/db/index.ts';
import { connectionState } from '#main/tools/index.ts';
import { localDate } from '#shared/localDate.ts';
import type { ProgramRoomResponsibilityStatus } from '#shared/rooms/index.ts';
import { listProgramRoomAgentIds } from '../definitions/roomAgents.ts';
import { findAccount, type Account } from '../setup/accounts.ts';
import { listProgramSourceBindings } from '../setup/sources.ts';
import { jobOfRun } from './jobRows.ts';
import { listProgramRoomResponsibilities } from './jobStatus.ts';

/**
 * Placed ahead of the facts in the same text, since it tells the model how to weigh the lists that
 * follow.
 */
const INSTRUCTION =
  "Read from the room's records for this run. Check every problem against it before raising one: a job listed with an owner has one, a service listed as connected is connected, and a teammate listed in the crew is in the room. Do not raise a problem these facts answer, and do not raise again one you raised before unless it is still true here.";
const NO_SERVICES = '- none (the room works from its own knowledge and what people give it)';
/**
 * Keyed by what connectionState returns, so a new state needs its wording here.
 */
const STATES = { live: 'connected', reconnecting: 'reconnecting', broken: 'needs to be reconnected' };

/**
 * The default owner applies when no agent with the job's accountable id was found in the
 * workspace.
 */
function jobLine(
  { title, kind, status, blockedReason, scheduleStopped, latestRun }: ProgramRoomResponsibilityStatus,
  owner = 'an unavailable teammate',
): string {
  // Only a blocked job brings its reason along; other statuses stand as they are.
  const state = status === 'blocked' ? `blocked: ${blockedReason ?? 'no reason given'}` : status;
  // Joined, a line reads like "- Chase bills (working job): owned by Penny; active; last run
  // completed" and the local day of the claim, not of the run's end.
  return [
    `- ${title} (${kind === 'stewardship' ? 'room health check' : 'working job'}): owned by ${owner}`,
    scheduleStopped ? `${state}, but its schedule stopped after repeated failures` : state,
    latestRun ? `last run ${latestRun.status} ${localDate(new Date(latestRun.claimedAt))}` : 'not run yet',
  ].join('; ');
}

/**
 * A revoked account is judged as revoked whatever status it has stored. The service's name falls
 * back from the catalog to the bare integration id, then to a general phrase.
 */
function serviceLine({ id, name, status, revoked, config }: Account): string {
  const integrationId = getIntegrationId(config);
  const service =
    INTEGRATION_CATALOG.find((entry) => entry.id === integrationId)?.name ?? integrationId ?? 'a service';
  return `- ${service} through ${name}: ${STATES[connectionState(id, revoked ? 'revoked' : status)]}`;
}

function roomHealthFacts(workspaceId: string, programId: string): string {
  const jobs = listProgramRoomResponsibilities(workspaceId, programId);
  const crew = listProgramRoomAgentIds(workspaceId, programId);
  // Owners are looked up along with the crew, because a job may belong to someone who is no longer
  // listed there. One query serves both the job lines and the crew line.
  const named = getDb()
    .select({ id: agents.id, name: agents.name })
    .from(agents)
    .where(
      and(
        eq(agents.workspaceId, workspaceId),
        inArray(agents.id, [...crew, ...jobs.map((job) => job.accountableAgentId)]),
      ),
    )
    .all();
  const names = new Map(named.map(({ id, name }) => [id, name]));
  // Several sources can share one connection; the set makes sure that each is listed once.
  const connectionIds = new Set(
    listProgramSourceBindings(workspaceId, programId).map(({ connectionId }) => connectionId),
  );
  // A binding whose account is not found is dropped rather than shown as an empty line.
  const accounts = [...connectionIds].flatMap((id) => findAccount(id) ?? []);
  return [
    '## Room as it is',
    INSTRUCTION,
    'Jobs:',
    jobs.map((job) => jobLine(job, names.get(job.accountableAgentId))).join('\n') || '- none',
    'Services the room has:',
    accounts.map(serviceLine).join('\n') || NO_SERVICES,
    `Crew: ${crew.flatMap((id) => names.get(id) ?? []).join(', ') || 'none'}`,
  ].join('\n');
}

/** Null for every run but one of the health check. */
export const roomHealthFactsForRun = (workspaceId: string, runId: string, programId: string): string | null =>
  jobOfRun(workspaceId, runId)?.kind === 'stewardship' ? roomHealthFacts(workspaceId, programId) : null;
