import { isRecord } from '#shared/isRecord.ts';

interface TextBlock {
  type: 'text';
  text: string;
}

const MAX_UNWRAP_DEPTH = 8;

/** What a connection's tool answers with. */
export const isMcpTextBlock = (value: unknown): value is TextBlock =>
  isRecord(value) && value.type === 'text' && typeof value.text === 'string';

/** The value of a JSON text; undefined for a text that is none, which no JSON text has as its value. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** What a tool said, without the content blocks, lists of one and cut previews around it. */
export function unwrapToolOutput(value: unknown): unknown {
  let current = value;
  for (let depth = 0; depth < MAX_UNWRAP_DEPTH; depth++) {
    if (isRecord(current)) {
      if (current.__truncated === true && typeof current.preview === 'string') {
        const parsed = parseJson(current.preview);
        current = parsed === undefined ? current.preview : parsed;
      } else if (isMcpTextBlock(current)) {
        const parsed = parseJson(current.text);
        if (parsed === undefined) return current.text;
        current = parsed;
      } else return current;
    } else if (Array.isArray(current) && current.length > 0) {
      const [first] = current as unknown[];
      if (current.length > 1 && !isMcpTextBlock(first)) return current;
      current = first;
    } else return current;
  }
  return current;
}
