/*
 * Takes a snapshot of all that work can change and compares two of them. `readTraces` flattens
 * mails, books, files and database rows into one text per thing, under a key of kind and id.
 * `compareTraces` takes a snapshot from before and one from after, and matches the differences
 * against the expected words.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ne } from 'drizzle-orm';
import { artifacts, feedItems, getDb, hooks, memoryItems, todos } from '#main/db/index.ts';
import { allParts, type Part } from '#tests/support/standIns/gmail/mime.ts';
import type { Mailbox } from '#tests/support/standIns/gmail/mailbox.ts';
import { findPassage } from './passages.ts';
import type { Words } from './Wish.ts';

/** All that work can change, each thing as a text under a name of its own. */
export type Traces = ReadonlyMap<string, string>;

interface Places {
  mailbox: Mailbox;
  /** The records of QuickBooks, by kind. */
  books: object;
  folder: string;
}

export function readTraces({ mailbox, books, folder }: Places): Traces {
  const found = new Map<string, string>();
  // The kind opens the text, so expected words can name it. Empty values fall out, such as the
  // `false` of a mail still in the inbox.
  const add = (kind: string, id: string, ...said: unknown[]) =>
    found.set(`${kind} ${id}`, [kind, ...said.filter(Boolean)].join(' '));

  for (const { id, payload } of mailbox.sent) add('mail', id, ...allParts(payload).map(described));
  for (const { id, labels, from, subject } of mailbox.messages.values())
    if (!labels.includes('SENT'))
      add('received', id, !labels.includes('INBOX') && 'archived', from, subject, labels);
  for (const [kind, records] of Object.entries(books)) add('books', kind, JSON.stringify(records));
  // The listing includes folders, which cannot be read as files; asking for an ending keeps out
  // those without one. `latin1` maps each byte to one character, so binary files compare without
  // loss.
  for (const path of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
    if (/\.\w+$/.test(path)) add('file', path, path, readFileSync(join(folder, path), 'latin1'));

  const db = getDb();
  for (const { id, name, content, contentModifiedAt } of db.select().from(artifacts).all())
    add('document', id, name, content, contentModifiedAt);
  for (const { id, title, dueDate, status } of db.select().from(todos).all())
    add('to-do', id, title, dueDate, status);
  for (const { id, name, active, config } of db.select().from(hooks).all())
    add('job', id, name, active ? 'on' : 'off', config.cron);
  // Episodic memories are left out, so they never count as a change.
  for (const { id, content } of db.select().from(memoryItems).where(ne(memoryItems.type, 'episodic')).all())
    add('memory', id, content);
  for (const { id, headline, teaser } of db.select().from(feedItems).all()) add('card', id, headline, teaser);
  return found;
}

const described = ({ headers, filename, bytes }: Part): string =>
  [...headers.map(({ name, value }) => `${name}: ${value}`), filename, bytes.toString()].join(' ');

/** What work should have left behind and has not, and what else it has changed. */
export function compareTraces(
  before: Traces,
  after: Traces,
  expected: readonly Words[],
): { missing: Words[]; besides: string[] } {
  // New and changed things give their text from after, removed ones a line such as "no job 5 any
  // more".
  const besides = [
    ...[...after].flatMap(([name, text]) => (before.get(name) === text ? [] : text)),
    ...[...before.keys()].filter((name) => !after.has(name)).map((name) => `no ${name} any more`),
  ];
  // Each match is taken out of `besides`, so one change cannot meet two expectations. With two
  // archived mails and one expectation, the other mail stays in `besides`.
  const missing = expected.filter((words) => {
    const place = besides.findIndex((text) => findPassage([text], words));
    if (place >= 0) besides.splice(place, 1);
    return place < 0;
  });
  return { missing, besides };
}
