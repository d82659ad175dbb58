import { isRecord } from '#shared/isRecord.ts';

/** What a tool says about its failure. */
export function mcpErrorText(result: unknown): string {
  if (typeof result === 'string' && result !== '') return result;
  const blocks: unknown[] = Array.isArray(result) ? result : [];
  const texts = blocks.flatMap((block) =>
    isRecord(block) && typeof block.text === 'string' && block.text !== '' ? block.text : [],
  );
  return texts.join('\n') || 'The tool reported an error.';
}

/** The data of an answer that is one text with JSON in it. In a record, for the data may be anything. */
export function readMcpJsonContent(result: unknown): { value: unknown } | undefined {
  const [block, ...more]: unknown[] = Array.isArray(result) ? result : [];
  if (more.length > 0 || !isRecord(block) || block.type !== 'text' || typeof block.text !== 'string') {
    return undefined;
  }
  const text = block.text.trim();
  if (!text.startsWith('{') && !text.startsWith('[')) return undefined;
  try {
    return { value: JSON.parse(text) as unknown };
  } catch {
    return undefined;
  }
}
