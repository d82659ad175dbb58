import { isRecord, textOf } from '#shared/isRecord.ts';
import type { ToolCallStatus } from '../activity/activityState.ts';
import { deriveOutcome } from './deriveOutcome.ts';
import { shortenUrl } from './shortenUrl.ts';
import { getToolLabel, wordsOf } from './toolLabels.ts';
import { SUPPRESSED_TOOLS } from './toolWords.ts';

export interface ToolNarration {
  verb: string;
  target?: string;
  outcome?: string;
}

const QUESTIONS: ReadonlySet<string> = new Set(['ask_user', 'request_review']);

/** One call in words: what is done, to what, and how it went. Undefined for an agent's own bookkeeping. */
export function getToolNarration(
  tool: string,
  input: unknown,
  result: unknown,
  status: ToolCallStatus,
): ToolNarration | undefined {
  if (SUPPRESSED_TOOLS.has(tool)) return undefined;
  const isLive = status === 'requested' || status === 'running';
  const words = wordsOf(tool);
  // It was asked all the same: what is missing is the answer, since the work was stopped or nobody was there.
  if (words && QUESTIONS.has(tool) && status === 'error') return { verb: words.done, outcome: 'no answer' };
  const outcome = isLive
    ? undefined
    : (deriveOutcome(tool, result) ?? (status === 'error' ? 'failed' : undefined));
  // The past tense says that it was done: "Creating Price list failed", not "Created".
  const isDone = status === 'done';
  if (!words) return { verb: isDone ? 'Called' : 'Calling', target: getToolLabel(tool), outcome };
  const target = targetOf(words.about, input) ?? words.unnamed;
  return { verb: isDone ? words.done : words.running, target, outcome };
}

function targetOf(about: string | undefined, input: unknown): string | undefined {
  if (about === undefined || !isRecord(input)) return undefined;
  const given = { ...(isRecord(input.payload) && input.payload), ...input };
  // To-dos and knowledge have a title for a name.
  const value = textOf(given[about]) ?? (about === 'name' ? textOf(given.title) : undefined);
  if (value === undefined) return undefined;
  if (about === 'url') return shortenUrl(value);
  const short = value.length > 80 ? `${value.slice(0, 79)}…` : value;
  return about === 'query' ? `for "${short}"` : short;
}
