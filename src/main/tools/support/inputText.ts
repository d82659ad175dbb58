/** The text of an argument, without the blanks around it; empty when it is none. */
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The texts of an argument that should be a list of them. */
export const textList = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
