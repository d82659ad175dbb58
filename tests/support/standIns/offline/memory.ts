import type { ModelRequest } from '../modelStandIns.ts';

/** "Our supplier for vinyl is Nordfolie", "I prefer short mails" */
const LASTING = /\b(?:(?:our|my) .+ (?:is|are) |(?:I|we) (?:prefer|like|always|never) )/i;

const lasting = (text: string): string[] =>
  text
    .split(/\n|(?<=[.!?])\s+/)
    .map((sentence) => sentence.replace(/^[\s•-]+/, '').trim())
    .filter((sentence) => LASTING.test(sentence) && !sentence.endsWith('?'));

const titleOf = (sentence: string): string => sentence.split(' ').slice(0, 4).join(' ');
const categoryOf = (sentence: string): string =>
  /\b(?:our|my) /i.test(sentence) ? 'business' : 'preferences';

const ownersTurns = (conversation: string): string[] =>
  conversation
    .split(/^(?=User:|Assistant:)/m)
    .flatMap((turn) => /^User: ([^]*)/.exec(turn)?.[1]?.trim() ?? []);

function noteOfExchange(conversation: string): string {
  const bullets = lasting(ownersTurns(conversation).at(-1) ?? '');
  const [first] = bullets;
  if (!first) return 'NO_LEARNING';
  return JSON.stringify({ title: titleOf(first), tags: [], category: categoryOf(first), bullets });
}

function summaryOfChat(conversation: string): string {
  const turns = ownersTurns(conversation).map((turn) => turn.slice(0, 200));
  const summary = `The owner wrote: ${turns.slice(-5).join(' ')}`;
  return JSON.stringify({ title: titleOf(turns[0] ?? 'A chat'), tags: [], category: 'workflows', summary });
}

function learnings(memories: string): string {
  const found = [...memories.matchAll(/^(\d+)\. \(.*?\) (?:The owner wrote: )?(.*)$/gm)].flatMap(
    ([, number, text = '']) => lasting(text).map((sentence) => ({ sentence, number: Number(number) })),
  );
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
    .filter((line) => /^(?!Tags:)\p{L}/u.test(line))
    .join(' ');

/** What the memory's models say, in the owner's own words. Nothing for other questions. */
export function answerAboutMemory({
  prompt,
  body,
}: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  const asksFor = (word: string) => JSON.stringify(body).includes(word);
  if (prompt.startsWith('Conversation:\n\n') && asksFor('NO_LEARNING')) return noteOfExchange(prompt);
  if (/^(?:User|Assistant): /.test(prompt) && asksFor('NO_SUMMARY')) return summaryOfChat(prompt);
  if (prompt.startsWith('Episodic memories:\n\n')) return learnings(prompt);
  if (prompt.startsWith('Here is what is known about the user')) return portrait(prompt);
  const [, result] = /^Playbook: .*\n\nResult:\n([^]*)$/.exec(prompt) ?? [];
  return result === undefined ? undefined : (lasting(result)[0] ?? 'NO_LEARNING');
}
