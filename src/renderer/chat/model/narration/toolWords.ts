import { readableName } from '#shared/readableName.ts';
import { toolFacts, toolsWhere, type ToolWords } from '#shared/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** The agent's own bookkeeping, which the plan and the sources show already. */
export const SUPPRESSED_TOOLS: ReadonlySet<string> = new Set(toolsWhere(({ isQuiet }) => isQuiet));

/** Only of tools that agents have from the start. Everything else is called by its readable name. */
export const wordsOf = (toolName: string): ToolWords | undefined => toolFacts(toolName)?.words;

/** The label of a connection's tool; undefined when its name is none that a connection gives. */
export function getMcpToolLabel(toolName: string): string | undefined {
  const known = wordsOf(toolName)?.label;
  const bare = bareToolName(toolName);
  return known ?? (bare === toolName || bare === '' ? undefined : readableName(bare));
}

export const getToolLabel = (toolName: string): string =>
  getMcpToolLabel(toolName) ?? readableName(toolName.replace(/^custom_/, ''));
