import type { ToolCallGroup } from './groupConsecutiveTools.ts';
import { getMcpToolLabel, getToolLabel } from './toolLabels.ts';
import { SUPPRESSED_TOOLS } from './toolWords.ts';

export interface GroupNarration {
  verb: string;
  target: string;
  outcome: string;
}

const GROUPS: Record<string, [running: string, done: string, unit: string]> = {
  web_search: ['Searching the web', 'Searched the web', 'ways'],
  fetch_web: ['Reading', 'Read', 'pages'],
  search_workspace: ['Searching our notes', 'Searched our notes', 'ways'],
  read_evidence: ['Reviewing', 'Reviewed', 'evidence items'],
  output_artifact: ['Drafting', 'Saved', 'artifacts'],
};

/** Several calls of one tool in words. Undefined for an agent's own bookkeeping. */
export function getGroupNarration({ tool, summary }: ToolCallGroup): GroupNarration | undefined {
  if (SUPPRESSED_TOOLS.has(tool)) return undefined;
  const { total, done, error, running, declined = 0 } = summary;
  const calls = `${total} ${total === 1 ? 'call' : 'calls'}`;
  const unmade = [error > 0 && `${error} failed`, declined > 0 && `${declined} declined`]
    .filter(Boolean)
    .join(', ');
  const outcome = unmade || (running > 0 ? `${done}/${total}…` : calls);
  // The past tense says that something was done.
  const isDone = running === 0 && done > 0;
  const known = Object.hasOwn(GROUPS, tool) ? GROUPS[tool] : undefined;
  if (known) {
    const [live, finished, unit] = known;
    return { verb: isDone ? finished : live, target: `${total} ${unit}`, outcome };
  }
  const label = tool.startsWith('mcp_') ? (getMcpToolLabel(tool) ?? tool) : getToolLabel(tool);
  return { verb: isDone ? 'Called' : 'Calling', target: `${label} ×${total}`, outcome };
}
