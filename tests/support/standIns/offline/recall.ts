import type { Json } from '../protocol.ts';

const REMEMBERED = /^# What (?:you remember|the owner has told).*\n((?:- .*\n?)+)/gm;
const FILLERS = new Set(
  'about and are can did does for how our the was what when where which who you'.split(' '),
);
const MAX_FACTS = 3;

/** Each vendor has its own place for the system prompt. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

const tellingWords = (text: string): string[] =>
  (text.toLowerCase().match(/[\p{L}\d]{3,}/gu) ?? []).filter((word) => !FILLERS.has(word));

/** The sentences that the prompt remembers, without their titles. */
function factsIn(body: Json): string[] {
  return [...textsIn(body).join('\n\n').matchAll(REMEMBERED)]
    .map(([, list]) => list)
    .join('\n')
    .split(/\n|•|(?<=[.!?])\s+/)
    .map((sentence) => sentence.replace(/^- |^.*: /g, '').trim())
    .filter((sentence) => sentence.endsWith('.'));
}

/** Answers a question from what the prompt remembers. Nothing when that has less than half of its words. */
export function answerFromMemory(said: string, body: Json): string | undefined {
  const asked = tellingWords(said);
  if (!said.endsWith('?') || asked.length === 0) return undefined;
  const facts = [...new Set(factsIn(body))].filter((fact) => {
    const words = new Set(tellingWords(fact));
    return asked.filter((word) => words.has(word)).length * 2 >= asked.length;
  });
  return facts.length > 0 ? `From what I remember: ${facts.slice(0, MAX_FACTS).join(' ')}` : undefined;
}
