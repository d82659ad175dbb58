/** What a reply can draw on beside the mail: what the workspace knows of its matter, and the owner's earlier mail. */
import { bestWindow, datedFact, factsFor, retrieveKnowledge } from '#main/knowledge/index.ts';
import { outsideTextsAmong } from '#main/lib/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import type { InboxTransport } from '../sync/transport.ts';

/** Few enough that no other model has to choose among them. */
const LIMITS = { knowledgeDocs: 2, memories: 2, graph: 4, skills: 0, artifacts: 0 };
const KNOWN_CHARS = 4000;
const MOST_TOLD = 8;

/** Stands before what a stranger may have written. */
const NOT_OWNERS = "(Not the owner's own words) ";

const MAX_WORDS = 8;
const MOST_FOUND = 40;
const MOST_READ = 5;
const PASSAGE_CHARS = 400;

export const mailWords = ({ subject, body }: GmailSnapshot): string => `${subject}\n${body}`;

/** What the owner has told, and what fits any of the queries, but for what the model is given in any case. */
export async function knownOfMail(
  workspaceId: string,
  queries: readonly string[],
  given: readonly string[],
): Promise<string[]> {
  const answers = await Promise.all(
    queries.map((query) => retrieveKnowledge({ workspaceId, query, limits: LIMITS })),
  );
  const told = factsFor(workspaceId, { matter: queries.join('\n'), most: MOST_TOLD });
  const found = answers.flatMap(
    ({
      memories,
      graph,
      guidelines,
      contextFiles,
    }): { id: string; name?: string | undefined; content: string }[] => [
      ...memories.map(({ id, day, content }) => ({ id, name: day, content })),
      ...graph.map(({ id, kind, title, content }) => ({
        id: id.slice(kind.length + 1),
        content,
        ...(kind !== 'claim' && { name: title }),
      })),
      ...[...guidelines, ...contextFiles].filter(({ id }) => id !== PRODUCT_MAP_DOC_ID),
    ],
  );
  const texts = [...told.map((fact) => ({ id: fact.id, name: '', content: datedFact(fact) })), ...found];
  const doubtful = outsideTextsAmong(texts.map(({ id }) => id));
  const known: string[] = [];
  let room = KNOWN_CHARS;
  for (const { id, name, content } of texts) {
    const passage = content.replaceAll(/^…|…$/g, '').trim();
    const text = `${doubtful.has(id) ? NOT_OWNERS : ''}${name ? `${name}: ` : ''}${content}`;
    if (text.length > room || [...given, ...known].some((it) => it.includes(passage))) continue;
    room -= text.length;
    known.push(text);
  }
  return known;
}

export interface EarlierMail {
  from: string;
  subject: string;
  date: string;
  passage: string;
}

/** The mails of other conversations that hold most of the words. A model chose these, so they are words and no query. */
export async function findEarlierMail(
  { search, excerpt }: InboxTransport,
  connectionId: string,
  { threadId }: GmailSnapshot,
  phrases: readonly string[],
): Promise<EarlierMail[]> {
  const words = [
    ...new Set(
      phrases
        .join(' ')
        .toLowerCase()
        .match(/[\p{L}\p{M}\p{N}]+/gu),
    ),
  ].slice(0, MAX_WORDS);
  if (words.length === 0) return [];
  const found = await search(connectionId, `{${words.join(' ')}}`, MOST_FOUND);
  const hitsIn = ({ subject, snippet }: (typeof found)[number]) => {
    const text = `${subject} ${snippet}`.toLowerCase();
    return words.filter((word) => text.includes(word)).length;
  };
  const best = found
    .filter((mail) => mail.threadId !== threadId)
    .toSorted((a, b) => hitsIn(b) - hitsIn(a))
    .slice(0, MOST_READ);
  return Promise.all(
    best.map(async ({ id, from, subject, date, snippet }) => {
      const text = (await excerpt(connectionId, id))?.body || snippet;
      return { from, subject, date, passage: bestWindow(text, words.join(' '), PASSAGE_CHARS) };
    }),
  );
}
