import { isBrowserToolName } from '#shared/browser/tools.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { ASKING_TOOLS } from '#shared/tools/index.ts';
import type { ActivityState, ToolCallEntry, ToolCallStatus } from '../activity/activityState.ts';
import { collectToolCalls } from '../activity/toolCalls.ts';
import { deriveOutcome } from './deriveOutcome.ts';
import { getToolLabel, SUPPRESSED_TOOLS, wordsOf } from './toolWords.ts';

interface ToolNarration {
  verb: string;
  target?: string;
  outcome?: string;
}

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
  if (words && ASKING_TOOLS.has(tool) && status === 'error')
    return { verb: words.done, outcome: 'no answer' };
  const outcome = isLive
    ? undefined
    : (deriveOutcome(tool, result) ?? (status === 'error' ? 'failed' : undefined));
  // The past tense says that it was done: "Creating Price list failed", not "Created".
  const isDone = status === 'done' && !(isRecord(result) && result.saved === false);
  if (!words) return { verb: isDone ? 'Used' : 'Using', target: getToolLabel(tool), outcome };
  const target = targetOf(words.about, input, result) ?? words.unnamed;
  return { verb: isDone ? words.done : words.running, target, outcome };
}

/** What a call is about. A name that only its answer knows is as good. */
export function targetOf(about: string | undefined, input: unknown, result: unknown): string | undefined {
  if (about === undefined || !isRecord(input)) return undefined;
  const given = { ...(isRecord(input.payload) && input.payload), ...input };
  // To-dos and knowledge have a title for a name.
  const nameOf = (thing: Record<string, unknown>) => textOf(thing.name) ?? textOf(thing.title);
  const value =
    about === 'name'
      ? (nameOf(given) ?? (isRecord(result) ? nameOf(result) : undefined))
      : textOf(given[about]);
  if (value === undefined) return undefined;
  if (about === 'url') return shortenUrl(value);
  const short = value.length > 80 ? `${value.slice(0, 79)}…` : value;
  return about === 'query' ? `for "${short}"` : short;
}

const cut = (text: string, maxLen: number): string =>
  text.length <= maxLen ? text : `${text.slice(0, maxLen - 1)}…`;

/** What the owner has declined, such as "Create: Weekly digest". */
export function declinedWork({ tool, input }: Pick<ToolCallEntry, 'tool' | 'input'>): string {
  const name = targetOf(wordsOf(tool)?.about, input, undefined);
  return `${getToolLabel(tool)}${name ? `: ${name}` : ''}`;
}

/** A web address as it is read: the site and the page, without what only machines need. */
export function shortenUrl(url: string, maxLen = 56): string {
  const parsed = URL.parse(url);
  if (!parsed) return cut(url, maxLen);
  const path = parsed.pathname === '/' ? '' : parsed.pathname;
  return cut(parsed.host.replace(/^www\./, '') + path, maxLen);
}

/** What an agent is at, in one line. */
export function latestNarrationLine(state: ActivityState): string | undefined {
  const calls = collectToolCalls(state);
  const isLive = ({ status }: { status: string }) => status === 'requested' || status === 'running';
  const call = calls.findLast(isLive) ?? calls.at(-1);
  if (call && isBrowserToolName(call.tool)) {
    const action = state.browser.runs.at(-1)?.actions.at(-1);
    const label = action?.status === 'running' ? action.runningLabel : action?.doneLabel;
    if (label) return label;
  }
  if (call?.declined) return `You declined ${declinedWork(call)}`;
  const told = call && getToolNarration(call.tool, call.input, call.result, call.status);
  if (told) return told.target ? `${told.verb} ${told.target}` : told.verb;
  return state.currentStep?.stepName || undefined;
}
