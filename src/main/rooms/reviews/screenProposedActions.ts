/*
 * Decides which proposed actions a room may show as buttons, and which of those may run as one
 * direct tool call. The room's source connection is read first, then each proposal is tried as a
 * direct call and, failing that, by whether its objective shares a word with a tool. Refusing a
 * direct call therefore does not remove the button by itself. A blocker is returned only when
 * proposals were given and none is left. The line tools at the top supply ready inputs for single
 * mails.
 */
import { bareMcpToolName, mcpBridge, type CachedTool } from '#main/connections/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { coerceToolArgs, reachesPeople } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ActionProposal, ProposedAction, RoomResolutionBlocker } from '#shared/rooms/cardParts.ts';
import { connectionRow, selectedSourceConnection } from '../cards/replies/sourceConnection.ts';

type ToolInput = Record<string, unknown>;

interface DescribedTool {
  name: string;
  description: string;
}

interface Source {
  connectionId: string;
  tools: CachedTool[];
  /**
   * Bare tool names, since they are compared with the name that a proposal gives.
   */
  disabledTools: string[];
}

export interface ScreenedActions {
  actions: ProposedAction[];
  /** When every proposal was dropped. */
  blocker?: RoomResolutionBlocker;
}

/** The tools that act on one mail with one click, each with its input for that mail. */
const LINE_INPUTS = new Map<string, (messageId: string) => ToolInput>([
  ['gmail_archive', (id) => ({ messageIds: [id] })],
  ['gmail_mark_read', (id) => ({ messageIds: [id] })],
  ['gmail_mark_unread', (id) => ({ messageIds: [id] })],
  ['gmail_unsubscribe', (messageId) => ({ messageId })],
]);
/**
 * Built from the map's keys, so a tool cannot be listed here without having an input builder.
 */
export const LINE_ACTION_TOOLS: ReadonlySet<string> = new Set(LINE_INPUTS.keys());

/** Undefined for a tool that is no line tool. */
export const lineActionInput = (tool: string, messageId: string): ToolInput | undefined =>
  LINE_INPUTS.get(tool)?.(messageId);

const MIN_WORD_LENGTH = 4;
/**
 * Such words turn up in many tool descriptions, so a match on one would make almost any objective
 * look possible.
 */
const FILLER_WORDS: ReadonlySet<string> = new Set(
  (
    'about after again also been before being both could does done each every from have here into just make more ' +
    'most much must need needs once only other over please same should some such than that their them then ' +
    'there these they this those very want were what when where which while will with without would your'
  ).split(' '),
);

/** Keeps the proposals that something in the room could carry out, and the direct calls that are safe to offer. */
export function screenProposedActions(
  raw: readonly ActionProposal[] | undefined,
  workspaceId: string,
  programId: string,
  { extraTools = [] }: { extraTools?: readonly DescribedTool[] } = {},
): ScreenedActions {
  // Having no proposals is no failure, so there is no blocker either.
  if (!raw?.length) return { actions: [] };
  const source = readSource(workspaceId, programId);
  // By their own names: the id of a connection may spell a word.
  const tools = [
    ...(source?.tools ?? []).map(({ name, description }) => ({
      name: bareMcpToolName(name, source?.connectionId),
      description,
    })),
    ...extraTools,
  ];
  const actions = raw.flatMap(
    ({ key, label, objective, summary, primary, fastPath: call }): ProposedAction[] => {
      const fastPath = call && source && screenFastPath(call, source);
      // A direct call that passed has already proved that a tool exists, so the wording of the
      // objective matters only without one.
      if (!fastPath && !objectiveIsPlausible(objective, tools)) return [];
      return [
        { key, label, objective, summary, primary, ...(fastPath && { fastPath }), status: 'available' },
      ];
    },
  );
  if (actions.length > 0) return { actions };
  return {
    actions,
    blocker: {
      kind: 'capability',
      explanation: `Nothing available in this room can do: "${raw.at(-1)?.label}."`,
      nextAction: source
        ? 'Enable the required tool for this room’s connection, or reconnect it in Settings > Connections.'
        : 'Connect a source integration for this room in Settings > Connections.',
    },
  };
}

/**
 * Yields undefined when no connection can be selected or its row is gone. The caller then works
 * with `extraTools` alone and advises connecting a source.
 */
function readSource(workspaceId: string, programId: string): Source | undefined {
  let connectionId: string;
  try {
    connectionId = selectedSourceConnection(workspaceId, programId);
  } catch (error) {
    // Only the expected kind of failure means "no source". Any other error goes on to the caller
    // instead of looking like an unconnected room.
    if (error instanceof ServiceError) return undefined;
    throw error;
  }
  const row = connectionRow(connectionId);
  const tools = mcpBridge.getToolsForConnection(connectionId);
  return row && { connectionId, tools, disabledTools: row.disabledTools ?? [] };
}

/**
 * Returns the call in the form in which it may be run, or undefined at the first check that fails.
 * The connection's id is added here and is not taken from the proposal.
 */
function screenFastPath(
  { tool, input: proposed }: { tool: string; input: ToolInput },
  { connectionId, tools, disabledTools }: Source,
): ProposedAction['fastPath'] {
  const offered = tools.find(({ name }) => bareMcpToolName(name, connectionId) === tool);
  if (!offered || disabledTools.includes(tool) || offered.annotations?.destructiveHint) return undefined;
  // Coercion comes before the checks, so that the shape and the effect on people are judged on the
  // same input that is returned. For example, `message_ids: '["m1"]'` becomes `messageIds: ['m1']`
  // and then satisfies the schema.
  const { value: input } = coerceToolArgs(proposed, offered.inputSchema);
  if (!isRecord(input) || !validateShape(offered.inputSchema, input)) return undefined;
  // A mail may have steered what the model hides behind a friendly label. What sends, pays or destroys goes
  // through a run, whose gate shows it to the owner and records it.
  const { sideEffects } = offered.contract;
  if (
    sideEffects === 'financial' ||
    sideEffects === 'destructive' ||
    reachesPeople(tool, sideEffects, input)
  ) {
    return undefined;
  }
  return { tool, input, connectionId };
}

/** Whether the required arguments are there, and those of one declared type are of it. */
export function validateShape(schema: Record<string, unknown> | null | undefined, input: ToolInput): boolean {
  const required: unknown[] = Array.isArray(schema?.required) ? schema.required : [];
  // Null, undefined and '' count as missing, while 0 and false count as given. `hasOwn` keeps
  // inherited names such as `toString` from passing as arguments.
  const isGiven = (name: string) => Object.hasOwn(input, name) && (input[name] ?? '') !== '';
  if (required.some((name) => typeof name === 'string' && !isGiven(name))) return false;
  const properties = isRecord(schema?.properties) ? schema.properties : {};
  // An argument that the schema does not declare passes unchecked.
  return Object.entries(input).every(([name, value]) => {
    const property = properties[name];
    return !isRecord(property) || typeMatches(property.type, value);
  });
}

/**
 * A type that is absent, a list of types or an unknown word accepts any value, because only single
 * declared types are compared.
 */
function typeMatches(type: unknown, value: unknown): boolean {
  if (type === 'string' || type === 'boolean') return typeof value === type;
  if (type === 'number' || type === 'integer') return typeof value === 'number';
  if (type === 'object') return isRecord(value);
  return type !== 'array' || Array.isArray(value);
}

/**
 * One shared word is enough, and it may lie inside a longer one. "Archive the message" gives
 * "archive" and "message", and the first is found in `gmail_archive`. An objective without
 * significant words passes as soon as there is any tool, and without tools nothing passes.
 */
function objectiveIsPlausible(objective: string, tools: readonly DescribedTool[]): boolean {
  const words = significantWords(objective);
  return tools.some(({ name, description }) => {
    const text = `${name} ${description}`.toLowerCase();
    return words.length === 0 || words.some((word) => text.includes(word));
  });
}

/**
 * Digits and punctuation split words, and pieces under four letters fall away: "Pay it" leaves an
 * empty list.
 */
const significantWords = (objective: string): string[] =>
  (objective.toLowerCase().match(/\p{L}+/gu) ?? []).filter(
    (word) => word.length >= MIN_WORD_LENGTH && !FILLER_WORDS.has(word),
  );
