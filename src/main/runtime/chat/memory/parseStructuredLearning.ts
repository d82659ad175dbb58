import { isRecord, textOf } from '#shared/isRecord.ts';

export interface StructuredLearning {
  title: string;
  tags: string[];
  category: string;
  bullets: string[];
}

export const MAX_TITLE_CHARS = 80;
const MAX_TAGS = 5;
const MAX_BULLETS = 5;
const DEFAULT_CATEGORY = 'business';
const FALLBACK_TITLE_WORDS = 8;
const FALLBACK_TITLE_CHARS = 60;

export const readTags = (tags: unknown): string[] =>
  Array.isArray(tags) ? tags.slice(0, MAX_TAGS).map(String) : [];

/** The record between the first and the last brace of a model's answer. */
export function recordIn(answer: string): Record<string, unknown> | undefined {
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')];
  if (start === -1 || end < start) return undefined;
  try {
    const value: unknown = JSON.parse(answer.slice(start, end + 1));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** What a model found worth remembering, from JSON or from lines that begin with "•". */
export function parseStructuredLearning(answer: string): StructuredLearning | undefined {
  const { tags, bullets, ...texts } = recordIn(answer) ?? {};
  const title = textOf(texts.title);
  if (title && Array.isArray(bullets) && bullets.length > 0) {
    return {
      title: title.slice(0, MAX_TITLE_CHARS),
      tags: readTags(tags),
      category: textOf(texts.category) ?? DEFAULT_CATEGORY,
      bullets: bullets
        .map((bullet) => String(bullet))
        .filter(Boolean)
        .slice(0, MAX_BULLETS),
    };
  }
  const lines = answer
    .split('\n')
    .filter((line) => line.trim().startsWith('•'))
    .map((line) => line.replace(/^\s*•/, '').trim())
    .filter(Boolean);
  const [first] = lines;
  if (first === undefined) return undefined;
  const opening = first.split(/\s+/).slice(0, FALLBACK_TITLE_WORDS).join(' ');
  return {
    title: opening.length > FALLBACK_TITLE_CHARS ? `${opening.slice(0, FALLBACK_TITLE_CHARS)}…` : opening,
    tags: [],
    category: DEFAULT_CATEGORY,
    bullets: lines,
  };
}
