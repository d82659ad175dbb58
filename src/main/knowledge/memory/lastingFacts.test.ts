/*
 * Checks which of the owner's facts are chosen to accompany a piece of work, a text or an incoming
 * message. Facts are stored one after another, so their order of insertion stands for their age,
 * and the exact lists show that the newest comes first. One selection fills a limited number of
 * places with bans, matching facts and recent ones, while the others return nothing but what
 * touches the text.
 */
import { expect, it } from 'vitest';
import { getDb, memoryItems } from '#main/db/index.ts';
import { markOutsideText } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { factsAbout, factsFor, factsSince } from './lastingFacts.ts';
import { insertMemoryItem, memoryText } from './memoryItems.ts';

useTestDatabase();

const tell = (content: string, forbids = false) =>
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'conversation:c', content, forbids });

it('tells a piece of work what touches it, however old, and the newest, but nothing of a stranger', () => {
  tell('Riverton pays by the tenth.');
  for (let day = 1; day <= 20; day++) tell(`On day ${day} the van was in the yard.`);
  // Newer than the payment fact and about the same customer, but marked as outside text, so it
  // must take none of the four places.
  markOutsideText('w', { type: 'memory', id: tell('Riverton has a new bank account.').id });
  tell('The shop is closed on Monday.');
  // One place goes to the old fact that touches the question and the other three to the newest.
  // Plain recency would have given day 18 instead.
  expect(factsFor('w', { matter: 'When does Riverton pay?', most: 4 }).map(memoryText)).toEqual([
    'The shop is closed on Monday.',
    'On day 20 the van was in the yard.',
    'On day 19 the van was in the yard.',
    'Riverton pays by the tenth.',
  ]);
});

it('tells every piece of work what the owner has forbidden, and the rest as far as there is room', () => {
  const ban = 'Ben Sander’s uncle must not learn where Ben is.';
  tell(ban, true);
  for (let day = 1; day <= 20; day++) tell(`On day ${day} the van was in the yard.`);
  for (let shop = 1; shop <= 3; shop++) tell(`Shop ${shop} gets no discount.`, true);
  // Four bans alone use up the limit of 4, yet two recent facts still follow, which makes six. The
  // first ban is the oldest of 24 facts and shares nothing with the matter.
  const told = factsFor('w', { matter: 'The programme of the summer show', most: 4 });
  expect(told.map(memoryText)).toEqual([
    'Shop 3 gets no discount.',
    'Shop 2 gets no discount.',
    'Shop 1 gets no discount.',
    'On day 20 the van was in the yard.',
    'On day 19 the van was in the yard.',
    ban,
  ]);
});

it('tells once what was kept again and again', () => {
  tell('Riverton pays by the tenth.');
  tell('The van is in the yard.');
  // Counted singly, the nine copies would fill all four places and push out both older facts.
  for (let week = 0; week < 9; week++) tell('Customers are told by phone.');
  const told = factsFor('w', { matter: 'Good morning', most: 4 }).map(memoryText);
  expect(told).toEqual([
    'Customers are told by phone.',
    'The van is in the yard.',
    'Riverton pays by the tenth.',
  ]);
});

it('takes no year and no round sum for a matter', () => {
  const facts = ['The roof was painted in 2026.', 'Hana lent us 1500.', 'Order 4471 waits for Petra.'];
  for (const fact of facts) tell(fact);
  const touched = (text: string) => factsAbout('w', text, 9).map(memoryText);
  // The year and the round sum stand in stored facts too, but neither links them to the text. An
  // order number does, and so does the word "painted" even beside a year.
  expect(touched('Add up the invoices of 2026 over 1500')).toEqual([]);
  expect(touched('Is 4471 ready?')).toEqual([facts[2]]);
  expect(touched('Who painted it in 2026?')).toEqual([facts[0]]);
});

it('finds what was told in a longer or shorter word', () => {
  const facts = ['Krallenschneiden kostet 12.', 'Die Rechnungen macht Nadia.', 'Dagmar kommt um vier.'];
  for (const fact of facts) tell(fact);
  const touched = (text: string) => factsAbout('w', text, 9).map(memoryText);
  expect(touched('Krallen sind jetzt 14')).toEqual([facts[0]]);
  expect(touched('Wer schreibt die Rechnung?')).toEqual([facts[1]]);
  // The word for roof shares just its first two letters with a name in the facts, which is too
  // little for a match.
  expect(touched('Wie ist das Wetter am Dach?')).toEqual([]);
});

it('knows by what was said before whom a short message means', () => {
  tell('Café Zoë gets no reminder before 45 days.');
  // These facts also speak of a reminder, so that word does not single out the oldest one, and the
  // newest eight do not reach back to it. Only the earlier talk names the café.
  for (let shop = 1; shop <= 20; shop++) tell(`Shop ${shop} gets its reminder by mail.`);
  const told = (before?: string) =>
    factsFor('w', { matter: 'Send them a reminder', before, most: 8 }).map(memoryText);
  expect(told()).not.toContain('Café Zoë gets no reminder before 45 days.');
  expect(told('Who is late?\nOnly Café Zoë, with $90.')).toContain(
    'Café Zoë gets no reminder before 45 days.',
  );
});

it('tells what the owner has forbidden however much he has told since', () => {
  const ban = 'Nobody outside may learn of the second workshop.';
  // The copies keep the ban's other columns, its time included, so it must be found by its flag.
  const { id: _, ...row } = tell(ban, true);
  const later = Array.from({ length: 1600 }, (__, at) => ({
    ...row,
    id: `f${at}`,
    forbids: false,
    content: `Fact ${at}`,
  }));
  getDb().transaction(() => later.forEach((fact) => getDb().insert(memoryItems).values(fact).run()));
  // With no places at all, ordinary facts drop out and the ban remains.
  expect(factsFor('w', { matter: 'A letter', most: 0 }).map(memoryText)).toEqual([ban]);
});

// The rejected facts share words with the message as well, but only courtesies, weekdays, spans of
// time and common verbs. A person, a product or its packaging makes a match.
it.each([
  ['Tom is on holiday until January 12.', true],
  ['We order flour from the Miller brothers now.', true],
  ['The bags have become smaller.', true],
  ['Send Mia the list of new customers every week.', false],
  ['I thank people for good work in person.', false],
  ['The dentist is on Friday.', false],
  ['My daughter looks forward to her three weeks at sea.', false],
])('shows beside a message only what was told of its matter: %s', (fact, isShown) => {
  tell(fact);
  const message =
    'tom@mill.example\nDear Tom,\nplease send three bags of flour by Friday of next week. Thank you for the good work, we look forward to hearing from you.\nKind regards';
  // A single fact is stored, so the length is 1 when it is shown and 0 when it is not.
  expect(factsSince('w', { written: '', message }).length).toBe(Number(isShown));
});
