import { readableName } from '#shared/readableName.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { TOOL_WORDS, type ToolWords } from './toolWords.ts';

export const wordsOf = (toolName: string): ToolWords | undefined =>
  Object.hasOwn(TOOL_WORDS, toolName) ? TOOL_WORDS[toolName] : undefined;

/** The label of a connection's tool; undefined when its name is none that a connection gives. */
export function getMcpToolLabel(toolName: string): string | undefined {
  const known = wordsOf(toolName)?.label;
  const bare = bareToolName(toolName);
  return known ?? (bare === toolName || bare === '' ? undefined : readableName(bare));
}

export const getToolLabel = (toolName: string): string =>
  getMcpToolLabel(toolName) ?? readableName(toolName.replace(/^custom_/, ''));
