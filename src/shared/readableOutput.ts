import { isRecord } from './isRecord.ts';

/** As a connection's tools answer. */
export const isTextBlock = (value: unknown): value is { text: string } =>
  isRecord(value) && value.type === 'text' && typeof value.text === 'string';

/** A step's output without a connection's text blocks or a judgment's token counts around it. */
export function readableOutput(value: unknown): unknown {
  if (isRecord(value) && 'modelUsed' in value && 'results' in value) {
    const [only, ...others] = isRecord(value.results) ? Object.values(value.results) : [];
    return typeof only === 'string' && others.length === 0 ? only : value.results;
  }
  const blocks: unknown[] = Array.isArray(value) ? value : [value];
  if (blocks.length === 0 || !blocks.every(isTextBlock)) return value;
  const text = blocks.map((block) => block.text).join('\n');
  try {
    return /^\s*[[{]/.test(text) ? JSON.parse(text) : text;
  } catch {
    return text;
  }
}
