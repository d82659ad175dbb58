/*
 * Gathers what a proposer of card buttons has to know about a room: its aims and rules as text,
 * the tools it can use, and a catalog of fixes that the application makes itself. The run tools
 * are resolved once per call, and the tool groups, the set of tool names and the broken
 * connections in the catalog all derive from that one result. Connected sources feed the first
 * two, broken ones the catalog.
 */
import { and, eq, ne, sql } from 'drizzle-orm';
import { getDb, programRoomResponsibilities as jobs } from '#main/db/index.ts';
import { knowledgeDocText } from '#main/knowledge/index.ts';
import { resolveRoomRunTools, type RoomRunTools } from '#main/tools/index.ts';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { requireProgram } from '../../definitions/programs.ts';
import { hasWebAccess, listRoomWorkflows, listWebAccessProposals } from '../../jobs/webAccessProposals.ts';
import { resolveRuleDoc } from '../../workspace/standingRules.ts';
import type { ActionCatalog } from './generatedAction.ts';

const RULES_LIMIT = 3000;
const DESCRIPTION_LIMIT = 160;
const WEB_ACCESS_LABEL_LIMIT = 160;

/** What a room is for and what it can do, for whoever proposes the buttons of its cards. */
export interface RoomProfile {
  roomName: string;
  goal: string;
  guardrails: string;
  standingRules: string;
  toolGroups: { connection: string; tools: { name: string; description: string }[] }[];
  actionGuidance?: ProgramDefinition['actionGuidance'];
}

export interface RoomActionContext {
  profile: RoomProfile;
  tools: RoomRunTools;
  toolNames: ReadonlySet<string>;
  catalog: ActionCatalog;
}

/**
 * Cuts at a blank that follows a full stop, exclamation or question mark, or at a line break:
 * "Reads v1.2 files. Slow." gives "Reads v1.2 files." Trimming comes first, or a leading line
 * break would yield an empty piece.
 */
const firstSentence = (text: string): string =>
  (text.trim().split(/(?<=[.!?])\s|\n/, 1)[0] ?? '').slice(0, DESCRIPTION_LIMIT);

export function buildRoomActionContext(workspaceId: string, programId: string): RoomActionContext {
  const { name, description, actionGuidance } = requireProgram(workspaceId, programId);
  const charter = readProgramCharterRow(workspaceId, programId);
  const tools = resolveRoomRunTools(workspaceId, programId);
  const toolGroups = tools.connections
    .filter(({ connected }) => connected)
    .map((connection) => ({
      connection: connection.name,
      tools: connection.tools.map((tool) => ({
        name: tool.name,
        description: firstSentence(tool.description),
      })),
    }));
  // A goal of blanks only falls back to the program's description, because `||` also passes over
  // an empty string.
  return {
    profile: {
      roomName: name,
      goal: charter?.goalText?.trim() || description.trim(),
      guardrails: charter?.guardrailsText?.trim() ?? '',
      standingRules: standingRules(workspaceId, programId),
      toolGroups,
      actionGuidance,
    },
    tools,
    toolNames: new Set(toolGroups.flatMap((group) => group.tools.map((tool) => tool.name))),
    catalog: roomCatalog(workspaceId, programId, tools),
  };
}

function standingRules(workspaceId: string, programId: string): string {
  const doc = resolveRuleDoc(workspaceId, programId);
  return doc ? knowledgeDocText(doc).trim().slice(0, RULES_LIMIT) : '';
}

/** The fixes that the application can make for this room. */
function roomCatalog(workspaceId: string, programId: string, { connections }: RoomRunTools): ActionCatalog {
  const pleas = listWebAccessProposals(workspaceId, programId).filter(({ status }) => status === 'open');
  // The workflows are needed only to check open proposals, so without any the lookup is skipped.
  const workflows = pleas.length > 0 ? listRoomWorkflows(workspaceId, programId) : [];
  const catalog: ActionCatalog = {
    reconnect_source: connections
      .filter(({ state }) => state === 'broken')
      .map(({ connectionId, name }) => ({ target: connectionId, label: name })),
    grant_web_access: pleas.flatMap(({ responsibilityId: target, reason }) => {
      const job = workflows.find(({ responsibilityId }) => responsibilityId === target);
      // A proposal gives no option when its job is gone, is not operational or already has web
      // access.
      if (job?.kind !== 'operational' || hasWebAccess(job)) return [];
      return [{ target, label: `${job.title}: ${reason}`.slice(0, WEB_ACCESS_LABEL_LIMIT) }];
    }),
    set_schedule: getDb()
      .select({ target: jobs.id, label: jobs.title })
      .from(jobs)
      .where(
        and(
          eq(jobs.workspaceId, workspaceId),
          eq(jobs.programId, programId),
          ne(jobs.status, 'blocked'),
          sql`${jobs.planJson} ->> '$.cadence.mode' = 'manual'`,
        ),
      )
      .orderBy(sql`rowid`)
      .all(),
  };
  // Kinds without options are dropped, so a key in the catalog means at least one target to choose
  // from.
  return Object.fromEntries(Object.entries(catalog).filter(([, options]) => options.length > 0));
}
