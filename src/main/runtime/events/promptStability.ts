import { createHash } from 'node:crypto';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';

const MAX_TRACKED = 200;
const MAX_DELTA = 12;

export interface PromptStability {
  stableHash: string;
  stableChars: number;
  volatileChars: number;
}

interface Previous {
  turn: number;
  stableHash: string;
  toolNames: string[];
}

/** In the order of last use. */
const previousByConversation = new Map<string, Previous>();

/** The figures of a prompt that stays the same from call to call, and of the notes that change with each message. */
export const promptStability = (systemPrompt: string, notes: string): PromptStability => ({
  stableHash: createHash('sha256').update(systemPrompt).digest('hex'),
  stableChars: systemPrompt.length,
  volatileChars: notes.length,
});

/** How much of a call's prompt a vendor could take from its cache, compared with the call before. */
export function recordPromptStability(
  conversationKey: string,
  stability: PromptStability | undefined,
  toolNames: readonly string[],
): AgentEventOf<'prompt_cache_stability'> | undefined {
  if (!stability) return undefined;
  const { stableHash, stableChars, volatileChars } = stability;
  const previous = previousByConversation.get(conversationKey);
  const names = toolNames.toSorted();
  const turn = (previous?.turn ?? 0) + 1;

  previousByConversation.delete(conversationKey);
  const [oldest] = previousByConversation.keys();
  if (previousByConversation.size >= MAX_TRACKED && oldest !== undefined) {
    previousByConversation.delete(oldest);
  }
  previousByConversation.set(conversationKey, { turn, stableHash, toolNames: names });

  const total = stableChars + volatileChars;
  const delta = previous ? changes(previous.toolNames, names) : [];
  return {
    type: 'prompt_cache_stability',
    turn,
    stableChars,
    volatileChars,
    cacheablePortion: total === 0 ? 0 : Math.round((stableChars / total) * 100) / 100,
    ...(previous && {
      stableHeadChanged: previous.stableHash !== stableHash,
      toolsChanged: delta.length > 0,
    }),
    ...(delta.length > 0 && { toolsDelta: delta.slice(0, MAX_DELTA) }),
  };
}

function changes(before: readonly string[], now: readonly string[]): string[] {
  const added = now.filter((name) => !before.includes(name)).map((name) => `+${name}`);
  const removed = before.filter((name) => !now.includes(name)).map((name) => `-${name}`);
  return [...added, ...removed];
}
