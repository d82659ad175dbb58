/*
 * Builds a text block about usable tools and appends it to the system prompt when a turn starts.
 * The hook takes workspace, program and run from the task; the renderer then reads the room's
 * workflows and web access proposals from the directory, so the block reflects the data of that
 * moment. One helper words both the turn's own tools and those of the other workflows, which keeps
 * their lines comparable. An empty result means there is nothing to tell, and the prompt then
 * stays as it was.
 */
import { parseConnectionId } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { roomWorkflows, type RoomWorkflow } from '#main/rooms/directory/index.ts';
import type { TurnHooks } from '../turn/hooks.ts';

export interface RoomCapabilitiesInput {
  workspaceId: string;
  programId: string;
  /** The workflow that this turn carries out. */
  currentResponsibilityId?: string | undefined;
  turnTools: readonly string[];
}

const PROPOSE_WEB_ACCESS = 'propose_workflow_web_access';

/** The accounts behind the connection tools among these. */
export function accountNames(toolNames: readonly string[]): string[] {
  // Only names that start with "mcp_" belong to connections; without one the function returns
  // before it touches the database.
  const connectionTools = toolNames.filter((name) => name.startsWith('mcp_'));
  if (connectionTools.length === 0) return [];
  const names = new Map(
    getDb()
      .select({ id: connections.id, name: connections.name })
      .from(connections)
      .all()
      .map(({ id, name }) => [id, name]),
  );
  // A tool whose connection has no row keeps a place under the fixed label instead of vanishing.
  // The keys are fetched anew for each tool because a map's key iterator can be walked only once.
  const found = connectionTools.map(
    (tool) => names.get(parseConnectionId(tool, names.keys()) ?? '') ?? 'an unnamed connection',
  );
  // Several tools of one account give one entry, and so do several lost connections. Default
  // sorting puts capitals before small letters, so "Olivia’s mail" comes before "an unnamed
  // connection".
  return [...new Set(found)].toSorted();
}

/**
 * Both tools are needed: a list with web_search but without fetch_web counts as no web access.
 */
const hasWebAccess = (tools: readonly string[]): boolean =>
  tools.includes('web_search') && tools.includes('fetch_web');

/** What a list of tools lets an agent do, in plain words. */
function describeTools(tools: readonly string[]): string {
  const accounts = accountNames(tools);
  const abilities = [
    hasWebAccess(tools) ? 'public web search and web pages' : 'no web access',
    accounts.length > 0 ? `the accounts ${accounts.join(', ')}` : 'no connected accounts',
  ];
  return abilities.join('; ');
}

/**
 * Tells a room's agent what it and the room's workflows can use now, whatever was said earlier. Nothing in a room
 * without other workflows, where its tools say it all.
 */
export function renderRoomCapabilities(input: RoomCapabilitiesInput): string {
  const { workspaceId, programId, currentResponsibilityId, turnTools } = input;
  const workflows = roomWorkflows.listRoomWorkflows(workspaceId, programId);
  const current = workflows.find(({ responsibilityId }) => responsibilityId === currentResponsibilityId);
  const others = workflows.filter((workflow) => workflow !== current);
  // This also ends the work when the room's only workflow is the one being run.
  if (others.length === 0) return '';
  // If a workflow has several proposals, the last one in the list decides, since later map entries
  // replace earlier ones.
  const proposals = new Map(
    roomWorkflows
      .listWebAccessProposals(workspaceId, programId)
      .map(({ responsibilityId, status }) => [responsibilityId, status]),
  );

  const workflowLine = ({ responsibilityId, kind, title, status, tools }: RoomWorkflow): string => {
    const label = kind === 'stewardship' ? 'Room health check' : 'Workflow';
    // A proposal matters only while web access is lacking, so a leftover open one adds nothing.
    // Statuses without an entry in NOTES add nothing either.
    const note = hasWebAccess(tools) ? '' : (NOTES[proposals.get(responsibilityId) ?? ''] ?? '');
    return `- ${label} "${title}" (${status}): ${describeTools(tools)}.${note}`;
  };
  return [
    '# What you can use right now',
    'Rebuilt from live room data at the start of this turn. It overrides anything said earlier in this conversation, including reports from workflow runs, about what you or a workflow can use.',
    `- You, in this ${current ? `run of the "${current.title}" workflow` : 'conversation'}: ${describeTools(turnTools)}.`,
    ...others.map(workflowLine),
    'Before telling the user you cannot do something, check your tools and try the one that fits. Each workflow has its own tools, which can differ from yours.',
    turnTools.includes(PROPOSE_WEB_ACCESS)
      ? `If a workflow's job${current ? ", including this run's," : ''} needs public web information it cannot reach, say which workflow and call ${PROPOSE_WEB_ACCESS} so the owner can approve it with one click. You cannot change any workflow's tools yourself.`
      : "If a workflow's job needs something it cannot reach, say which workflow and what is missing. You cannot change any workflow's tools yourself.",
  ].join('\n');
}

/**
 * Each text begins with a space because it is joined straight onto the full stop of the workflow's
 * line.
 */
const NOTES: Record<string, string> = {
  open: ' Web access has been requested and is waiting for the owner.',
  declined: ' The owner declined web access for it.',
};

/** Ends the prompt of every room turn with it: only now all tools of the turn are known. */
export const roomCapabilitiesNotice: TurnHooks = {
  name: 'room capabilities',
  startTurn(turn) {
    const { workspaceId, roomScope, roomRequestKind, runId } = turn.task;
    // The interview does none of the room's work yet.
    if (!roomScope || roomRequestKind === 'setup') return;
    // Without a run id no workflow counts as current, so the block speaks of a conversation and
    // lists every workflow.
    const block = renderRoomCapabilities({
      workspaceId,
      programId: roomScope.programId,
      currentResponsibilityId: runId ? roomWorkflows.responsibilityOfRun(workspaceId, runId) : undefined,
      turnTools: turn.tools.map(({ name }) => name),
    });
    if (block) turn.systemPrompt += `\n\n${block}`;
  },
};
