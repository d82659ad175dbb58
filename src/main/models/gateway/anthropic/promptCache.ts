import type Anthropic from '@anthropic-ai/sdk';
import { modelCacheMinChars } from '#shared/schemas/modelCatalog.ts';

type Message = Anthropic.MessageParam;
type Block = Anthropic.ContentBlockParam;

const MIN_MESSAGES = 4;
export const CACHE_CONTROL = { type: 'ephemeral' } as const;

/** For each position the characters of all messages up to and including it. */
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

/** Where the call before set its breakpoint: each round of tool use adds two messages. */
function anchorIndexFor(target: number): number | undefined {
  return target >= 2 ? target - 2 : undefined;
}

/** Marks what the next call will repeat, once it is long enough to be cached. */
export function cacheMessageBreakpoint(messages: Message[], model: string): Message[] {
  if (messages.length < MIN_MESSAGES) return messages;
  const target = messages.length - 2;
  const floor = modelCacheMinChars(model);
  const prefixChars = cumulativePrefixChars(messages);
  const isLongEnough = (index: number) => (prefixChars[index] ?? 0) >= floor;
  if (!isLongEnough(target)) return messages;

  const anchor = anchorIndexFor(target);
  return messages.map((message, index) =>
    index === target || (index === anchor && isLongEnough(index)) ? withCacheControl(message) : message,
  );
}
