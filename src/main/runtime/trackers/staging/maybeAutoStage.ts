import type { AgentTask } from '#main/contracts/agents.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { isFetchTool } from '#main/plans/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { ToolContract } from '#shared/schemas/toolContract.ts';
import { routeList } from './routeList.ts';
import { routeRaw } from './routeRaw.ts';
import type { StageOutcome } from './stageOutcome.ts';

export interface FetchedResult {
  task: AgentTask;
  toolName: string;
  toolDef: ToolDefinition;
  input: unknown;
  result: unknown;
  contract?: ToolContract | undefined;
}

/** Keeps what a tool has fetched from outside where it can be read again. Undefined when nothing was kept. */
export function maybeAutoStage(fetched: FetchedResult): StageOutcome | undefined {
  const { task, toolName, toolDef, input, result } = fetched;
  if (isRecord(result) && textOf(result.error)) return undefined;
  // Its `records` are verdicts on what is staged already: staged in turn, they would replace those records.
  if (toolName === 'verify_records') return undefined;
  const staged = rfpCollection.stageAnswer(task, toolName, result);
  if (staged) return staged === 'observed' ? undefined : stagedForScan(staged, result);
  // A step that declares where its records go trusts what the tool promises about them.
  const contract = task.stagingTarget && fetched.contract;
  if (!isFetchTool({ name: toolName, definition: toolDef, contract })) return undefined;
  return toolDef.outputClass === 'raw'
    ? routeRaw(task, toolName, result)
    : routeList(task, toolName, toolDef, input, result);
}

function stagedForScan(
  { count, keyField }: { count: number; keyField: string },
  result: unknown,
): StageOutcome {
  const collection = 'opportunities';
  const errors = isRecord(result) && Array.isArray(result.errors) ? { errors: result.errors } : {};
  return {
    route: count > 0 ? 'staged_records' : 'empty',
    collection,
    count,
    storedFields: count > 0 ? ['results', 'hits'] : [],
    handle: {
      staged: { collection, count, keyField },
      ...errors,
      hint:
        'Discovery records are saved. Read opportunities with query_records; inspect source receipts before ' +
        'concluding coverage or no matches.',
    },
  };
}
