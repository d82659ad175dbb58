import { expect, it } from 'vitest';
import { markOutsideText } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { factsFor } from './lastingFacts.ts';
import { insertMemoryItem, memoryText } from './memoryItems.ts';

useTestDatabase();

const tell = (content: string) =>
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'conversation:c', content });

it('tells a piece of work what touches it, however old, and the newest, but nothing of a stranger', () => {
  tell('Riverton pays by the tenth.');
  for (let day = 1; day <= 20; day++) tell(`On day ${day} the van was in the yard.`);
  markOutsideText('w', { type: 'memory', id: tell('Riverton has a new bank account.').id });
  tell('The shop is closed on Monday.');
  expect(factsFor('w', { matter: 'When does Riverton pay?', most: 4 }).map(memoryText)).toEqual([
    'The shop is closed on Monday.',
    'On day 20 the van was in the yard.',
    'On day 19 the van was in the yard.',
    'Riverton pays by the tenth.',
  ]);
});
