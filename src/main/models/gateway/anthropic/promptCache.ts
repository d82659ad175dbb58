import type Anthropic from '@anthropic-ai/sdk';
import { modelCacheMinChars } from '#shared/schemas/modelCatalog.ts';

type Message = Anthropic.MessageParam;
type Block = Anthropic.ContentBlockParam;

export const CACHE_CONTROL = { type: 'ephemeral' } as const;

/** Gives for each position the characters of all messages up to and including it. */
export function cumulativePrefixChars(messages: readonly Message[]): number[] {
  let total = 0;
  return messages.map(({ content }) => {
    total +=
      typeof content === 'string' ? content.length : content.reduce((sum, block) => sum + charsOf(block), 0);
    return total;
  });
}

function charsOf(block: Block): number {
  if ('text' in block && typeof block.text === 'string') return block.text.length;
  return 'content' in block && typeof block.content === 'string' ? block.content.length : 0;
}

/** A copy of the message that ends a cached prefix; the message itself when it has nothing to mark. */
export function withCacheControl<Marked extends Message>(message: Marked): Marked {
  const { content } = message;
  if (typeof content === 'string') {
    if (!content.trim()) return message;
    return { ...message, content: [{ type: 'text', text: content, cache_control: CACHE_CONTROL }] };
  }
  const last = content?.at(-1);
  if (!last || ('text' in last && typeof last.text === 'string' && !last.text.trim())) return message;
  return {
    ...message,
    content: [...content.slice(0, -1), { ...last, cache_control: CACHE_CONTROL } as Block],
  };
}

/**
 * Where the call before this one ended: with the message that the model answered last. Its entry is found there however
 * much a round of tool use has added since; from a later mark the vendor looks back over 20 blocks only.
 */
function anchorIndexFor(messages: readonly Message[]): number {
  return messages.findLastIndex(({ role }) => role === 'assistant') - 1;
}

/**
 * Marks what the call before has written to the cache, and what this one writes for the next, once the prompt is long
 * enough to be cached. The tools and the system prompt stand before the messages and count towards that.
 */
export function cacheMessageBreakpoint(messages: Message[], model: string, charsBefore = 0): Message[] {
  const floor = modelCacheMinChars(model) - charsBefore;
  const prefixChars = cumulativePrefixChars(messages);
  const marked = new Set([anchorIndexFor(messages), messages.length - 1]);
  return messages.map((message, index) =>
    marked.has(index) && (prefixChars[index] ?? 0) >= floor ? withCacheControl(message) : message,
  );
}
