import type { LlmStreamRequest } from './types.ts';

/** A question, its answer, and the question put once more. */
const LONGEST_SINGLE_CALL = 3;

/**
 * Whether later calls will begin like this one, as in a conversation or in work with tools. Only then does it pay to
 * write to a vendor's cache, which costs more than plain input.
 */
export const isRepeated = ({ tools = [], messages }: LlmStreamRequest): boolean =>
  tools.length > 0 || messages.length > LONGEST_SINGLE_CALL;
