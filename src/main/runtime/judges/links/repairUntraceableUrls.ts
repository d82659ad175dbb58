import { createLogger } from '#main/log/index.ts';
import { findUrls } from '#main/tools/index.ts';
import { askModel } from '#main/models/index.ts';

const log = createLogger('link-audit');

const MAX_ANSWER_TOKENS = 2000;
const TIMEOUT_MS = 60_000;
/** Room for dropping "see here" and for saying "no link was found". */
const WORDS_LOST_PER_LINK = 4;
const WORDS_ADDED_PER_LINK = 8;

const SYSTEM_PROMPT = `You correct the links of a draft answer. The listed URLs were not found in any source that was read.
Rewrite the answer without them: drop the link and keep what the sentence says, or say that no link was found.
Never replace a URL with another one, and change nothing else: not the wording, the order, the figures or the formatting.
Return only the corrected answer.`;

/** The answer written anew without the links. Never fails: without a revision that keeps it, the answer stays. */
export async function repairUntraceableUrls(
  answer: string,
  untraceable: readonly string[],
  model: string,
  { workspaceId, signal }: { workspaceId?: string; signal?: AbortSignal } = {},
): Promise<string> {
  if (untraceable.length === 0) return answer;
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const { text, cutOff } = await askModel({
      model,
      systemPrompt: SYSTEM_PROMPT,
      content: [
        '## Untraceable URLs (not found in any fetched source)',
        ...untraceable,
        '',
        '## Draft answer',
        answer,
      ].join('\n'),
      maxTokens: MAX_ANSWER_TOKENS,
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      workspaceId,
      usageType: 'link_repair',
    });
    // A long answer does not fit into the revision, and its end must not get lost.
    return !cutOff && keepsAnswer(answer, text, untraceable) ? text.trim() : answer;
  } catch (err) {
    log.warn({ err }, 'repairUntraceableUrls LLM call failed — returning original answer (fail-open)');
    return answer;
  }
}

const wordsOf = (text: string): string[] =>
  text
    .replace(/https?:\/\/\S+/gi, ' ')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+(?:[.,'’][\p{L}\p{N}]+)*/gu) ?? [];

/** The words that are left when each of the others has taken its like away. */
function without(words: readonly string[], others: readonly string[]): string[] {
  const left = Map.groupBy(others, (word) => word);
  return words.filter((word) => left.get(word)?.pop() === undefined);
}

/**
 * Whether only the links have gone: sentences without one stand word for word and in their order, the others
 * nearly so, and no figure and no other link has changed.
 */
function keepsAnswer(answer: string, revision: string, untraceable: readonly string[]): boolean {
  const [before, after] = [wordsOf(answer), wordsOf(revision)];
  const [lost, added] = [without(before, after), without(after, before)];
  if (after.length === 0 || [...lost, ...added].some((word) => /\d/.test(word))) return false;
  if (lost.length > Math.min(WORDS_LOST_PER_LINK * untraceable.length, before.length / 2)) return false;
  if (added.length > WORDS_ADDED_PER_LINK * untraceable.length) return false;

  const isUntraceable = (url: string) => untraceable.includes(url);
  const keptUrls = findUrls(revision);
  if ([...findUrls(answer)].some((url) => !isUntraceable(url) && !keptUrls.has(url))) return false;

  const revised = ` ${after.join(' ')} `;
  let from = 0;
  return answer.split(/\n|(?<=[.!?])\s/).every((sentence) => {
    const words = wordsOf(sentence).join(' ');
    if (!words || [...findUrls(sentence)].some(isUntraceable)) return true;
    const at = revised.indexOf(` ${words} `, from);
    from = at + words.length + 1;
    return at !== -1;
  });
}
