import { reconstructAssistantTurn, type LlmMessage } from '#main/models/index.ts';

/** The conversation of a step that goes on with its own earlier work; undefined when no tool had answered yet. */
export function buildContinuationHistory(
  briefing: string,
  priorEvents: readonly object[],
): LlmMessage[] | undefined {
  if (priorEvents.length === 0) return undefined;
  const rebuilt = reconstructAssistantTurn('', priorEvents);
  if (!rebuilt.some(({ role, toolCalls }) => role === 'assistant' && toolCalls?.length)) return undefined;
  return [{ role: 'user', content: briefing }, ...rebuilt];
}
