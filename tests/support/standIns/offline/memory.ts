/*
 * Answers the prompts about memory with sentences taken from the prompt itself. Everything rests
 * on one test, isLasting: sentences that pass become facts or learnings, and after an exchange the
 * others go into the title and summary. answerAboutMemory tells the prompts apart by their fixed
 * headings and passes each to its own function.
 */
import type { ModelRequest } from '../modelStandIns.ts';

/** "Our supplier for vinyl is Nordfolie", "I prefer short mails" */
const LASTING = /\b(?:(?:our|my) .+ (?:is|are) |(?:I|we) (?:prefer|like|always|never) )/i;

/** "Nordfolie" in "Our supplier for vinyl is Nordfolie." */
const NAMED = /(?:is|are) ((?:[A-Z][\p{L}\d&'-]*\s?)+)\.?$/u;

const isLasting = (sentence: string): boolean => LASTING.test(sentence) && !sentence.endsWith('?');

const sentencesOf = (text: string): string[] =>
  text
    .split(/\n|(?<=[.!?])\s+/)
    .map((sentence) => sentence.replace(/^[\s•-]+/, '').trim())
    .filter(Boolean);

const lasting = (text: string): string[] => sentencesOf(text).filter(isLasting);

const titleOf = (sentence: string): string => sentence.split(' ').slice(0, 4).join(' ');
const categoryOf = (sentence: string): string =>
  /\b(?:our|my) /i.test(sentence) ? 'business' : 'preferences';

/**
 * Splits in front of each speaker's mark, so that a turn of several lines stays whole, and drops
 * the turns of the assistant.
 */
const ownersTurns = (conversation: string): string[] =>
  conversation
    .split(/^(?=User:|Assistant:)/m)
    .flatMap((turn) => /^User: ([^]*)/.exec(turn)?.[1]?.trim() ?? []);

/**
 * A fact that the prompt already lists after a full stop and a space is left out. Without a name
 * at its end, about is undefined and vanishes from the JSON.
 */
const factsIn = (told: readonly string[], known: string) =>
  told
    .filter((sentence) => isLasting(sentence) && !known.includes(`. ${sentence}`))
    .map((fact) => ({ fact, about: NAMED.exec(fact)?.[1], kind: 'organization' }));

/** What follows an exchange: the facts that the owner told in it, and a record of what else he has written. */
function afterExchange(before: string, exchange: string): string {
  const [, soFar] = /^Summary so far: (.*)$/m.exec(before) ?? [];
  const told = ownersTurns(exchange).flatMap(sentencesOf);
  // A summary so far stands for the earlier turns. They are read only when there is none, or their
  // sentences would be added to it again.
  const read = soFar ? told : [...ownersTurns(before).flatMap(sentencesOf), ...told];
  const asked = read.filter((sentence) => !isLasting(sentence));
  // Undefined when the owner told nothing but lasting facts; the answer then has neither title nor
  // summary.
  const [first] = asked;
  const facts = factsIn(told, before);
  return JSON.stringify({
    facts,
    told: facts.length > 0,
    ...(first && {
      title: titleOf(first),
      summary: [soFar ?? 'The owner wrote:', ...asked].join(' '),
    }),
  });
}

function learnings(memories: string): string {
  const found = [...memories.matchAll(/^(\d+)\. \(.*?\) (?:The owner wrote: )?(.*)$/gm)].flatMap(
    ([, number, text = '']) => lasting(text).map((sentence) => ({ sentence, number: Number(number) })),
  );
  // The same sentence in memories 2 and 5 makes one learning with from as [2, 5]. Seven learnings
  // at most.
  return JSON.stringify(
    [...Map.groupBy(found, ({ sentence }) => sentence)].slice(0, 7).map(([sentence, places]) => ({
      category: categoryOf(sentence),
      title: titleOf(sentence),
      description: sentence,
      tags: [],
      from: places.map(({ number }) => number),
    })),
  );
}

const portrait = (known: string): string =>
  known
    .split('\n')
    .slice(1)
    .map((line) => line.replace(/^- (?:\d{4}-\d\d-\d\d[^:]*: )?/, ''))
    .filter((line) => /^(?!Tags:)\p{L}/u.test(line))
    .join(' ');

/** What the memory's models say, in the owner's own words. Nothing for other questions. */
export function answerAboutMemory({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  // Without the heading, split returns the prompt as one piece, so a second piece shows that the
  // heading was there.
  const [before = '', exchange] = prompt.split('The last exchange:\n\n');
  if (exchange !== undefined) return afterExchange(before, exchange);
  const [known = '', said] = prompt.split("The owner's words:\n\n");
  if (said !== undefined) return JSON.stringify({ facts: factsIn(sentencesOf(said), known) });
  if (prompt.startsWith('Episodic memories:\n\n')) return learnings(prompt);
  if (prompt.startsWith('Here is what is known about the user')) return portrait(prompt);
  const [, result] = /^Playbook: .*\n\nResult:\n([^]*)$/m.exec(prompt) ?? [];
  // Only the first lasting sentence of a playbook's result is given back.
  return result === undefined ? undefined : (lasting(result)[0] ?? 'NO_LEARNING');
}
