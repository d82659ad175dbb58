import { textOf } from '#shared/isRecord.ts';

/** The text of an argument, without the blanks around it; empty when it is none. */
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The texts of an argument that should be a list of them. */
export const textList = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

/** A number, also one that was written as a text. */
export function numberOf(value: unknown): number | undefined {
  const number = typeof value === 'number' ? value : Number(textOf(value));
  return Number.isFinite(number) ? number : undefined;
}

/** An argument that should be a number above 0, as a whole number. */
export const countOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && value > 0 ? Math.ceil(value) : fallback;
