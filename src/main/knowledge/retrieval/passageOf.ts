import { bestWindow } from '../docs/rankSections.ts';
import type { Term } from './queryTerms.ts';

/** A short text whole; of a long one the part that speaks of the terms. Never longer than `length`. */
export function passageOf(text: string, terms: readonly Term[], length: number): string {
  if (text.length <= length) return text;
  const telling = terms.filter(({ role }) => role !== 'light');
  const words = [...telling.map(({ word }) => word), ...telling.flatMap(({ related }) => related)];
  // Leaves room for the marks of the cuts.
  return bestWindow(text, words.join(' '), length - 2);
}
