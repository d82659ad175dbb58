import { mcpBridge } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { MAX_TOOL_RESULT_CHARS } from '../../limits.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { toolDenier } from '../../turn/tools/toolAccess.ts';
import type { Turn, TurnToolCall, TurnToolResult } from '../../turn/turn.ts';
import { renderReuseNudge } from '../repeats/notices.ts';
import { externalizeMcpResult } from './externalizeMcpResult.ts';
import { maybeAutoStage } from './maybeAutoStage.ts';
import type { StageOutcome } from './stageOutcome.ts';

const log = createLogger('auto-staging');

/** Shorter lists are read in place: reading them back would cost another call. */
const MAX_LIST_CHARS_IN_PLACE = 4000;

/** The turn's fetches whose records have been saved. */
const fetches = new WeakMap<Turn, Set<string>>();

/** Saves what tools fetch from outside, and tells the model where it stands. */
export const fetchedRecords: TurnHooks = {
  name: 'fetched records',
  startTurn: (turn) => void fetches.set(turn, new Set()),
  afterTool(turn, call, result) {
    if (result.outcome !== 'ok') return;
    const outcome = maybeAutoStage({
      task: turn.task,
      toolName: call.name,
      toolDef: call.definition,
      input: call.input,
      result: result.output,
      contract: mcpBridge.getMcpToolContract(call.name),
    });
    if (!outcome) return;
    const { route, collection, count } = outcome;
    log.debug({ tool: call.name, route, collection, count }, 'Fetched data kept');
    const reader = route === 'evidence' ? 'read_evidence' : 'query_records';
    if (route !== 'empty' && !canUse(turn, reader)) return;
    result.forModel = withHandle(result, outcome);
    if (route === 'staged_records' && collection) noticeRepeat(turn, call, collection);
  },
};

/** A handle to what cannot be read back would only take the data away. */
const canUse = (turn: Turn, tool: string): boolean =>
  turn.tools.some(({ name }) => name === tool) &&
  !turn.disabledTools.has(tool) &&
  !toolDenier(turn.task)(tool);

function withHandle({ output, forModel }: TurnToolResult, { route, handle, storedFields }: StageOutcome) {
  const result = isRecord(forModel) ? forModel : isRecord(output) ? output : {};
  const limit = route === 'evidence' ? MAX_TOOL_RESULT_CHARS : MAX_LIST_CHARS_IN_PLACE;
  if (JSON.stringify(result).length <= limit) {
    const { preview: _, previewSnippet: __, ...pointer } = handle;
    return { ...result, ...pointer };
  }
  const rest = Object.entries(result).filter(([field]) => !storedFields.includes(field));
  return { ...Object.fromEntries(rest), ...handle };
}

function noticeRepeat(turn: Turn, { name, input }: TurnToolCall, collection: string): void {
  const known = fetches.get(turn);
  const fetch = `${name} ${JSON.stringify(input)}`;
  if (known?.has(fetch)) turn.notify(renderReuseNudge(collection));
  known?.add(fetch);
}

/** Files the results of connections as evidence of the links that the agent will cite. */
export const connectionEvidence: TurnHooks = {
  name: 'evidence of connections',
  afterTool({ task, trace }, { id, name }, { outcome, output }) {
    if (outcome !== 'ok' || !name.startsWith('mcp_')) return;
    const isMocked = trace.some((event) => event.type === 'tool_rehearsal_mock' && event.id === id);
    if (!isMocked) externalizeMcpResult(task, name, output);
  },
};
