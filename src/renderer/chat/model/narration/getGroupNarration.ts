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
  const { total, done, error, running } = summary;
  const calls = `${total} ${total === 1 ? 'call' : 'calls'}`;
  const outcome = error > 0 ? `${error} failed` : running > 0 ? `${done}/${total}…` : calls;
  const known = Object.hasOwn(GROUPS, tool) ? GROUPS[tool] : undefined;
  if (known) {
    const [live, finished, unit] = known;
    return { verb: running > 0 ? live : finished, target: `${total} ${unit}`, outcome };
  }
  const label = tool.startsWith('mcp_') ? (getMcpToolLabel(tool) ?? tool) : getToolLabel(tool);
  return { verb: running > 0 ? 'Calling' : 'Called', target: `${label} ×${total}`, outcome };
}
