/** Makes text match itself in an SQL LIKE pattern that declares the backslash as its escape character. */
export const escapeLike = (value: string): string => value.replace(/[\\%_]/g, String.raw`\$&`);
