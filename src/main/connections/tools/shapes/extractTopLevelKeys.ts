const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The names of a tool output's fields, or of those of its first record. Texts may hold JSON. */
export function extractTopLevelKeys(output: unknown): string[] {
  if (isRecord(output)) return Object.keys(output);
  if (!Array.isArray(output)) return [];
  const first: unknown = output[0];
  if (!isRecord(first)) return [];
  const isTextBlock = 'type' in first && typeof first.text === 'string';
  return isTextBlock ? extractTopLevelKeys(parse(first.text)) : Object.keys(first);
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
}
