import type { ModelRequest } from '../modelStandIns.ts';

/** Finds the first of the items that a search offers the most relevant, and drops none. Nothing for other questions. */
export function answerAboutRelevance({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const [, items] = /^Query: ".*"\n\nItems:\n(.+)$/s.exec(prompt) ?? [];
  return items && JSON.stringify(items.split('\n').map((_, place) => (90 - place) / 100));
}
