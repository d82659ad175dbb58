import { z } from 'zod';
import { isRecord, textOf } from '#shared/isRecord.ts';

const TEXT_FIELDS = ['step', 'name', 'title', 'description', 'action', 'text', 'label'];

/** The text of a step of a plan, in whatever form a model wrote it. */
export function coerceStep(item: unknown): string {
  if (typeof item === 'string') return item.trim();
  if (item == null) return '';
  if (typeof item === 'number' || typeof item === 'boolean') return String(item);
  const named = isRecord(item) ? TEXT_FIELDS.map((field) => textOf(item[field])).find(Boolean) : undefined;
  if (named) return named;
  try {
    return JSON.stringify(item) ?? '';
  } catch {
    return '';
  }
}

export const stepText = z.preprocess(coerceStep, z.string());
