import type { ToolDefinition } from '#main/tools/index.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { ToolContract } from '#shared/schemas/toolContract.ts';
import { toolFacts, toolsWhere, type PlanRole } from '#shared/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import { toSnakeCase } from './fieldRules.ts';

const toolsFor = (role: PlanRole): ReadonlySet<string> =>
  new Set(toolsWhere(({ inPlans }) => inPlans?.includes(role)));

const FETCH_NAME = /(?:^|_)(?:crawl|discover|fetch|find|lookup|query|scrape|search)(?:_|$)/;

export const isInternalSearchTool = (name: string): boolean =>
  Boolean(toolFacts(name)?.inPlans?.includes('internal_search'));

/** Whether the tool returns records from outside the workspace. What it declares wins over its name. */
export function isFetchTool({
  name,
  definition,
  contract,
}: {
  name: string;
  definition?: Pick<ToolDefinition, 'producesExternalRecords'> | undefined;
  contract?: Pick<ToolContract, 'producesExternalRecords'> | undefined;
}): boolean {
  const declared = new Set([definition?.producesExternalRecords, contract?.producesExternalRecords]);
  if (declared.has(true)) return true;
  if (declared.has(false) || isInternalSearchTool(name)) return false;
  return FETCH_NAME.test(toSnakeCase(bareToolName(name)));
}

/** Their output is a page or a file as it came. */
const RAW_OUTPUT_NAME = /(?:^|_)(?:crawl|scrape|download|fetch_(?:web|url|page)|read_(?:file|page))(?:_|$)/;

/** Whether later steps can rely on the fields of what the tool returns. What it declares wins over its name. */
export function outputClassOf(tool: CatalogTool): 'structural' | 'raw' {
  const declared = tool.outputClass ?? tool.contract?.outputClass;
  if (declared) return declared;
  if (tool.outputSchema || tool.outputSchemaRef) return 'structural';
  return RAW_OUTPUT_NAME.test(toSnakeCase(bareToolName(tool.name))) ? 'raw' : 'structural';
}

/** They give raw output a shape. `llm_judgment` is what an operation that normalises records is bound to. */
export const EXTRACTOR_TOOLS = toolsFor('extractor');

export const STAGING_CONSUMER_TOOLS = toolsFor('staging_consumer');

export const MERGE_TOOLS = toolsFor('merge');

type SavingStep = Pick<PhysicalStep, 'toolName' | 'staticInputs'>;

/** Whether the step puts something on the owner's list of to-dos. */
export const isTodoStep = ({ toolName, staticInputs }: SavingStep): boolean =>
  toolName === 'output' && staticInputs?.kind === 'todo';

/** `output_artifact` is the name in older plans. */
export const isArtifactStep = (step: SavingStep): boolean =>
  (step.toolName === 'output' || step.toolName === 'output_artifact') && !isTodoStep(step);

const DELIVERY_NAME = /(?:^|_)(?:send|post_message|create_message)(?:_|$)/;

/** Whether the tool takes a message to somebody outside: by its side effect, else by its name. */
export function isDeliveryTool(name: string, tool: CatalogTool | undefined): boolean {
  const sideEffects = tool?.sideEffects ?? 'external_write';
  if (sideEffects !== 'external_write') return sideEffects === 'external_send';
  return DELIVERY_NAME.test(toSnakeCase(bareToolName(name)));
}

/** Whether the step builds or delivers output from records that must be finalized by then. */
export function consumesFinalizedRows(step: PhysicalStep, tool: CatalogTool | undefined): boolean {
  const { toolName } = step;
  if (!toolName) return false;
  return isArtifactStep(step) || toolName === 'render_opportunities_digest' || isDeliveryTool(toolName, tool);
}
