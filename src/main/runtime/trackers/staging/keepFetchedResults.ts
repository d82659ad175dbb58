import { mcpBridge } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { MAX_TOOL_RESULT_CHARS } from '../../limits.ts';
import { takeUpTools } from '../../turn/takeUpTools.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn, TurnToolCall, TurnToolResult } from '../../turn/turn.ts';
import { renderReuseNudge } from '../repeats/notices.ts';
import { externalizeMcpResult } from './externalizeMcpResult.ts';
import { maybeAutoStage } from './maybeAutoStage.ts';
import { readableAnswer } from './readableAnswer.ts';
import { canReadWith } from './readingOn.ts';
import type { StageOutcome } from './stageOutcome.ts';

const log = createLogger('auto-staging');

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
    if (route !== 'empty' && !canReadWith(turn, reader)) return;
    const told = withHandle(result, outcome);
    result.forModel = told;
    // Whoever is told to read on has to have the tool in his list.
    if (route !== 'empty' && 'hint' in told) takeUpTools(turn, [reader], []);
    if (route === 'staged_records' && collection) noticeRepeat(turn, call, collection);
  },
};

/** The answer with where it is kept. How to read it back is said only where something is missing. */
function withHandle({ output, forModel }: TurnToolResult, { route, handle, storedFields }: StageOutcome) {
  const answer = isRecord(forModel) ? forModel : isRecord(output) ? output : {};
  if (route === 'empty') return { ...answer, ...handle };
  const { preview: _, previewSnippet: __, hint, truncated, ...pointer } = handle;
  let left = answer;
  for (const field of storedFields) {
    if (JSON.stringify({ ...left, ...pointer, hint }).length <= MAX_TOOL_RESULT_CHARS) break;
    const { [field]: ___, ...others } = left;
    left = others;
  }
  const main = storedFields.findLast((field) => field in answer);
  if (main !== undefined && !(main in left)) return { ...left, ...handle };
  const isWhole = left === answer && truncated !== true && answer.truncated !== true;
  return { ...left, ...pointer, ...(!isWhole && { hint }) };
}

function noticeRepeat(turn: Turn, { name, input }: TurnToolCall, collection: string): void {
  const known = fetches.get(turn);
  const fetch = `${name} ${JSON.stringify(input)}`;
  if (known?.has(fetch)) turn.notify(renderReuseNudge(collection));
  known?.add(fetch);
}

/** Files the results of connections as evidence of the links that the agent will cite, and tells them in plain text. */
export const connectionEvidence: TurnHooks = {
  name: 'evidence of connections',
  afterTool({ task, trace }, { id, name }, result) {
    if (result.outcome !== 'ok' || !name.startsWith('mcp_')) return;
    const isMocked = trace.some((event) => event.type === 'tool_rehearsal_mock' && event.id === id);
    if (!isMocked) externalizeMcpResult(task, name, result.output);
    result.forModel = readableAnswer(result.forModel);
  },
};
