import type { AgentTask } from '#main/contracts/agents.ts';
import type { LLMTool } from '#main/models/index.ts';
import { customToolRegistry, toolRegistry } from '#main/tools/index.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { toolFacts, type Desk } from '#shared/tools/index.ts';
import { turnConnections, type TurnConnections } from '../context/offer/turnConnections.ts';
import { filterRfpTaskTools } from '../guards/rfpTaskScope.ts';
import { ANSWERS_JOBS, builtInToolsFor, isWordFileOpen } from './builtInToolsFor.ts';
import { chooseConnectionTools, isFreeWork, type OfferedConnectionTool } from './chooseConnectionTools.ts';
import { desksOf } from './desksOf.ts';
import { recallTakenUp } from './takenUp.ts';
import { isListed, toolDenier } from './toolDenier.ts';

/** What a turn has to work with. The order stays as it is through a chat, a room's day and the runs of a workflow. */
export interface LaidDesk {
  /** The built-in and custom tools at hand. */
  tools: LLMTool[];
  connectionTools: OfferedConnectionTool[];
  /** What comes and goes with the conversation stands last, behind those of connections. */
  joined: LLMTool[];
  /** Built-in tools that the work may take up when it needs them. */
  onCall: LLMTool[];
  /** Those of them that do work which such a turn has at hand otherwise. Its prompt says what they are for. */
  leftOut: string[];
  connections: TurnConnections;
}

export const EMPTY_DESK: LaidDesk = {
  tools: [],
  connectionTools: [],
  joined: [],
  onCall: [],
  leftOut: [],
  connections: { partition: null, catalog: [], canBrowse: false, signedOut: [] },
};

/**
 * The one place that decides which tools a turn is offered. Vendors charge a tenth for a beginning that they have seen
 * before, and tools stand first in it: nothing here may depend on the words of one message, except where an owner has
 * connected more than fits on a desk.
 */
export async function layDesk(task: AgentTask): Promise<LaidDesk> {
  if (task.mode === 'chat' || task.emailScope || task.channelContext || task.proposalStage) return EMPTY_DESK;
  const desks = desksOf(task);
  const whyNot = toolDenier(task);
  const isAllowed = ({ name }: { name: string }) => !whyNot(name);
  const named = namedByTask(task);
  // What a look has taken up for something that it found, the next one can do without.
  const takenUp = task.toolsOfLastLook ? [] : recallTakenUp(task);

  const builtIn = builtInToolsFor(task).filter(isAllowed);
  const isChosen = isChosenFor(task, desks);
  const isNamed = ({ name }: { name: string }) => isChosen(name) || isListed(named, name);
  const isAtHand = (tool: LLMTool) =>
    isNamed(tool) || isOfDesk(task.toolsOfLastLook ? ['look'] : desks, tool.name);
  const onCall = builtIn.filter((tool) => !isAtHand(tool));
  // What joined a turn later stands last from then on.
  const joined = [
    ...onCall.filter(({ name }) => name === ANSWERS_JOBS),
    ...takenUp.flatMap((name) => onCall.find((tool) => tool.name === name) ?? []),
    ...(isWordFileOpen(task)
      ? onCall.filter(({ name }) => isForWordFiles(name) && !takenUp.includes(name))
      : []),
  ];
  const custom = desks.includes('planner')
    ? []
    : customToolRegistry
        .getToolsForWorkspace(task.workspaceId)
        .filter((tool) => isAllowed(tool) && (!desks.includes('run') || isNamed(tool)));

  const connections = turnConnections(task);
  const connectionTools = await chooseConnectionTools({
    task,
    desks,
    connections,
    isAllowed,
    isNamed,
    takenUp,
  });
  const signedOut = isFreeWork(desks) ? connections.signedOut.filter(isWithinList(task)) : [];
  const inScope = <Tool extends LLMTool>(tools: Tool[]) =>
    filterRfpTaskTools(task.workspaceId, task.runId, tools);
  const stillOnCall = inScope(onCall.filter((tool) => !joined.includes(tool)));
  return {
    tools: inScope([...builtIn.filter(isAtHand), ...custom]),
    joined: inScope([...joined, ...signedOut]),
    connectionTools: connectionTools.filter(({ tool }) => inScope([tool]).length > 0),
    onCall: stillOnCall,
    leftOut: stillOnCall.flatMap(({ name }) =>
      isOfDesk(desks, name) && toolFacts(name)?.class !== 'event' ? name : [],
    ),
    connections,
  };
}

/**
 * A list that somebody chose for the work is all of its desk. One of an agent comes with what every agent has, or with
 * what its room works with; an interview does none of that work yet.
 */
function isChosenFor(task: AgentTask, desks: readonly Desk[]): (name: string) => boolean {
  const { allowedToolNames, agentToolWhitelist = [], roomScope } = task;
  if (allowedToolNames) return () => true;
  if (agentToolWhitelist.length === 0 || desks.includes('setup')) return () => false;
  return (name) => isListed(agentToolWhitelist, name) || (!roomScope && toolFacts(name)?.isCore === true);
}

/** A list names an account's tools, which have gone with its sign-in. */
function isWithinList({ allowedToolNames, agentToolWhitelist = [] }: AgentTask): (tool: LLMTool) => boolean {
  const list = allowedToolNames ?? agentToolWhitelist;
  const accounts = new Set(list.map(connectionIdOfTool));
  return ({ name }) => list.length === 0 || accounts.has(connectionIdOfTool(name));
}

/** Tools without facts are a test's or an experiment's own. */
const isOfDesk = (desks: readonly Desk[], name: string): boolean => {
  const facts = toolFacts(name);
  return !facts || desks.some((desk) => facts.atHand?.includes(desk));
};

const isForWordFiles = (name: string): boolean => toolRegistry.get(name)?.requiresArtifactEditing === true;

/** What this work is known to need: a plan's tools, those of its last look, and the question that its owner wants asked. */
function namedByTask(task: AgentTask): string[] {
  const { requiredToolNames = [], toolsOfLastLook = [], compiledSteps = [], requiredReview } = task;
  const ofSteps = compiledSteps.flatMap(({ toolName, allowedTools = [] }) => [
    toolName ?? [],
    ...allowedTools,
  ]);
  const tools = [...requiredToolNames, ...toolsOfLastLook, ...ofSteps.flat()];
  return [
    ...tools,
    // A table in the owner's folder that is too long to read comes as a dataset.
    ...(tools.some((name) => bareToolName(name) === 'read_text_file') ? ['query_dataset'] : []),
    ...(requiredReview ? ['request_review'] : []),
  ];
}

/** Moves to hand what the text tells the model to use. */
export function takeUpNamedTools(desk: LaidDesk, text: string): LaidDesk {
  const names = new Set(text.match(/(?<=`)[a-z][a-z\d_]+(?=[`(])/g));
  const isNamed = ({ name }: LLMTool) => names.has(name);
  if (!desk.onCall.some(isNamed)) return desk;
  return {
    ...desk,
    tools: [...desk.tools, ...desk.onCall.filter(isNamed)],
    onCall: desk.onCall.filter((tool) => !isNamed(tool)),
  };
}
