import type { LlmMessage } from '#main/models/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

const MAX_LINES = 15;

/**
 * One line for each tool result, the last ones only: whether it worked, and the evidence that it left. A text
 * that only speaks of errors is no failure, or the model would repeat what it has done already.
 */
export function extractToolOutcomes(messages: readonly Pick<LlmMessage, 'toolResults'>[]): string {
  return messages
    .flatMap(({ toolResults = [] }) => toolResults)
    .slice(-MAX_LINES)
    .map(({ toolName, result }) =>
      hasFailed(result)
        ? `- ${toolName}: FAILED`
        : (extractEvidenceLine(toolName, result) ?? `- ${toolName}: OK`),
    )
    .join('\n');
}

export const hasFailed = (result: string): boolean =>
  result.trimStart().startsWith('Error:') || Boolean(errorOf(parseRecord(result)));

function errorOf(result: Record<string, unknown> | undefined): unknown {
  const error = result?.error;
  return typeof error === 'string' ? error.trim() : error;
}

export function extractEvidenceLine(toolName: string, resultText: string): string | undefined {
  const result = parseRecord(resultText);
  if (!result) return undefined;
  const { hits, evidenceId, url = '' } = result;
  if (toolName === 'web_search' && Array.isArray(hits)) {
    const ids = hits.flatMap((hit) => (isRecord(hit) && textOf(hit.evidenceId)) || []);
    return `- web_search OK: ${hits.length} hits — ${ids.join(', ')}`;
  }
  if (typeof evidenceId !== 'string' || !evidenceId) return undefined;
  const title = textOf(result.title);
  return `- ${toolName} OK: ${evidenceId} ${String(url)}${title ? ` "${title}"` : ''}`;
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  if (!text.trimStart().startsWith('{')) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
