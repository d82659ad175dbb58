import {
  callLLMForTextAndUsage,
  resolveModelForTask,
  retryWithBackoff,
  withinBudget,
} from '#main/models/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';

const TIMEOUT_MS = 60_000;

/** Null when there is none, or when the month's budget leaves no room for a call that nobody asked for. */
export const memoryModel = (
  workspaceId: string,
  { isPrivate = false }: { isPrivate?: boolean },
): string | null =>
  withinBudget(workspaceId)
    ? resolveModelForTask('memory_extraction', {
        workspaceId,
        modelOverride: isPrivate ? TAVRIN_PRIVATE : null,
      })
    : null;

interface MemoryQuestion {
  model: string;
  workspaceId: string;
  system: string;
  content: readonly (string | false | undefined)[];
  maxTokens: number;
  onText?: (piece: string) => void;
}

/** Asks again where the vendor is busy: the owner has been told that his words are kept. */
export async function askForMemory({ model, system, content, ...options }: MemoryQuestion): Promise<string> {
  const message = content.filter(Boolean).join('\n\n');
  const limits = { ...options, usageType: 'memory_extraction', timeoutMs: TIMEOUT_MS };
  const ask = () => callLLMForTextAndUsage(model, system, message, limits);
  return (await retryWithBackoff(ask, 'the question after a turn')).text;
}
