import { NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import type { ToolWords } from '#shared/tools/index.ts';
import type { ToolCallEntry } from '../activity/activityState.ts';
import { isHeldBack } from './deriveOutcome.ts';
import { targetOf } from './getToolNarration.ts';
import { getMcpToolLabel, getToolLabel, SUPPRESSED_TOOLS, wordsOf } from './toolWords.ts';

interface GroupNarration {
  verb: string;
  target: string;
  outcome?: string;
}

/** Several calls of one tool in words. Undefined for an agent's own bookkeeping. */
export function getGroupNarration({ tool, calls, summary }: ToolCallGroup): GroupNarration | undefined {
  if (SUPPRESSED_TOOLS.has(tool)) return undefined;
  const { total, done, error, running, declined = 0, heldBack = 0 } = summary;
  const unrun = calls.filter(({ errorMessage }) => errorMessage === NEVER_RAN).length;
  const failed = error - unrun;
  const unmade = [
    failed > 0 && `${failed} failed`,
    unrun > 0 && `${unrun} not done`,
    declined > 0 && `${declined} declined`,
    heldBack > 0 && `${heldBack} held back`,
  ]
    .filter(Boolean)
    .join(', ');
  const outcome = unmade || (running > 0 ? `${done}/${total}…` : undefined);
  // The past tense says that something was done.
  const isDone = running === 0 && done > 0;
  const words = wordsOf(tool);
  if (words) {
    const target = words.many
      ? `${total} ${words.many}`
      : namesIn(words, isDone ? calls.filter(isMade) : calls);
    return { verb: isDone ? words.done : words.running, target, outcome };
  }
  const label = tool.startsWith('mcp_') ? (getMcpToolLabel(tool) ?? tool) : getToolLabel(tool);
  return { verb: isDone ? 'Used' : 'Using', target: `${label} ×${total}`, outcome };
}

const isMade = ({ status }: ToolCallEntry): boolean => status === 'done';

/** "Price list, Opening hours"; where one has no name, how many there are. */
function namesIn({ about, unnamed }: ToolWords, calls: ToolCallEntry[]): string {
  const names = calls.map(({ input, result }) => targetOf(about, input, result));
  if (names.every((name) => name !== undefined)) return [...new Set(names)].join(', ');
  return [unnamed, names.length > 1 && `×${names.length}`].filter(Boolean).join(' ');
}

/** A run of calls of one tool, told in one line. */
export interface ToolCallGroup {
  tool: string;
  calls: ToolCallEntry[];
  /**
   * Calls that are only requested count as running. Those that the owner declined, or that wait for his approval, have
   * not failed.
   */
  summary: {
    total: number;
    done: number;
    error: number;
    running: number;
    declined?: number;
    heldBack?: number;
  };
}

export const isToolCallGroup = (item: ToolCallEntry | ToolCallGroup): item is ToolCallGroup =>
  'calls' in item;

export function groupCalls(tool: string, calls: ToolCallEntry[]): ToolCallGroup {
  const count = (...statuses: string[]) => calls.filter(({ status }) => statuses.includes(status)).length;
  const declined = calls.filter((call) => call.declined).length;
  const heldBack = calls.filter(isHeldBack).length;
  return {
    tool,
    calls,
    summary: {
      total: calls.length,
      done: count('done'),
      error: count('error') - declined - heldBack,
      running: count('running', 'requested'),
      ...(declined > 0 && { declined }),
      ...(heldBack > 0 && { heldBack }),
    },
  };
}

/** Folds calls of one tool that follow each other. */
export function groupConsecutiveTools(calls: ToolCallEntry[]): (ToolCallEntry | ToolCallGroup)[] {
  const runs: ToolCallEntry[][] = [];
  for (const call of calls) {
    const run = runs.at(-1);
    if (run?.[0]?.tool === call.tool) run.push(call);
    else runs.push([call]);
  }
  return runs.flatMap((run): (ToolCallEntry | ToolCallGroup)[] => {
    const [first, second] = run;
    return first && second ? [groupCalls(first.tool, run)] : run;
  });
}
