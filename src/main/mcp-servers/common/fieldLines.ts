/** One line for each field. A value may be foreign text, whose line breaks would begin another field. */
export const fieldLines = (fields: Readonly<Record<string, string | null | undefined>>): string =>
  Object.entries(fields)
    .map(([name, value]) => `${name}: ${(value ?? '').replace(/\s+/g, ' ').trim()}`)
    .join('\n');
