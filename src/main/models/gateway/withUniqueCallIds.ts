import type { LlmMessage } from './types.ts';

const LEGAL_ID = /^[A-Za-z0-9_-]{1,40}$/;

/**
 * Gemini's calls share an id when they name the same tool, and a conversation may go on with a vendor
 * that wants each id once. The k-th result of an id answers its k-th call.
 */
export function withUniqueCallIds(messages: readonly LlmMessage[]): LlmMessage[] {
  const taken = new Set<string>();
  let unanswered = new Map<string, string[]>();

  function claim(id: string): string {
    let unique = id;
    for (let count = taken.size; !LEGAL_ID.test(unique) || taken.has(unique); count++)
      unique = `call_${count}`;
    taken.add(unique);
    return unique;
  }

  return messages.map((message) => {
    if (message.toolCalls?.length) {
      unanswered = new Map();
      const toolCalls = message.toolCalls.map((call) => {
        const id = claim(call.id);
        unanswered.set(call.id, [...(unanswered.get(call.id) ?? []), id]);
        return { ...call, id };
      });
      return { ...message, toolCalls };
    }
    if (!message.toolResults?.length) return message;
    const toolResults = message.toolResults.map((result) => ({
      ...result,
      toolCallId: unanswered.get(result.toolCallId)?.shift() ?? result.toolCallId,
    }));
    return { ...message, toolResults };
  });
}
