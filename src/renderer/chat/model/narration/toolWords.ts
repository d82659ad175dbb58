import { readableName } from '#shared/readableName.ts';
import { connectionToolWords, toolFacts, toolsWhere, type ToolWords } from '#shared/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** The agent's own bookkeeping, which the plan and the sources show already. */
export const SUPPRESSED_TOOLS: ReadonlySet<string> = new Set(toolsWhere(({ isQuiet }) => isQuiet));

/** Tools whose failure is told only where nothing has made up for it. */
export const CARD_KEEPING_TOOLS: ReadonlySet<string> = new Set(toolsWhere(({ keepsCards }) => keepsCards));

/** Of built-in tools and of the connections that most owners have. Everything else is called by its readable name. */
export function wordsOf(toolName: string): ToolWords | undefined {
  const bare = bareToolName(toolName);
  return bare === toolName ? toolFacts(toolName)?.words : connectionToolWords[bare];
}

/** The label of a connection's tool; undefined when its name is none that a connection gives. */
export function getMcpToolLabel(toolName: string): string | undefined {
  const known = wordsOf(toolName)?.label;
  const bare = bareToolName(toolName);
  return known ?? (bare === toolName || bare === '' ? undefined : readableName(bare));
}

export const getToolLabel = (toolName: string): string =>
  getMcpToolLabel(toolName) ?? readableName(toolName.replace(/^custom_/, ''));
