/*
 * Tests how entities with similar names are shortlisted, judged and merged. The first two cases
 * score entities made in memory, the next two store entities and run dedupeEntities with a fake
 * judge, and the last puts queued replies through the judge that asks the model.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { getDb, llmUsage } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { dedupeEntities, makeLlmAdjudicator, type Adjudicator } from './dedupeEntities.ts';
import { findMergeCandidates, type EntityView } from './findMergeCandidates.ts';

useTestDatabase();
const { models } = useModelStandIns();

const view = (canonicalName: string, more: Partial<EntityView> = {}): EntityView => ({
  id: canonicalName,
  type: 'organization',
  canonicalName,
  aliases: [],
  mentionCount: 1,
  confidence: 0,
  ...more,
});
const add = (canonicalName: string) =>
  knowledgeCore.upsertEntity({ workspaceId: 'w', type: 'organization', canonicalName });
const shortlist = (entities: EntityView[], maxPairs?: number) =>
  findMergeCandidates(entities, { maxPairs }).map(({ a, b, score }) => `${a.id} / ${b.id} ${score}`);

// Two shared words out of four distinct ones score 2 / 4 = 0.5, just enough. A name contained in
// another gets 0.6, though here only 1 of 3 words is shared. Acme and Zeta share only a filler
// word, and a tool is not paired with an organization.
it('shortlists names that are reordered, contained or alike, the best first', () => {
  const names = ['Blue Harbor Freight', 'Blue Harbor Foods', 'Kestrel', 'Kestrel Paper Mills', 'Mara Lind'];
  const others = [view('Lind, Mara'), view('Acme Inc'), view('Zeta Inc'), view('kestrel', { type: 'tool' })];
  expect(shortlist([...names.map((name) => view(name)), ...others])).toEqual([
    'Mara Lind / Lind, Mara 1',
    'Kestrel / Kestrel Paper Mills 0.6',
    'Blue Harbor Freight / Blue Harbor Foods 0.5',
  ]);
});

// The 200 names alone make 19,900 pairs at 0.5, so pruning sets in after 2 + 4096. The full match
// turns up late and must still displace a kept pair.
it('finds the best pair behind thousands of weaker ones', () => {
  const many = Array.from({ length: 200 }, (_, n) => view(`City of Oslo ${n}`));
  expect(shortlist([...many, view('199 Oslo City')], 2)).toEqual([
    'City of Oslo 199 / 199 Oslo City 1',
    'City of Oslo 0 / City of Oslo 1 0.5',
  ]);
});

// Three pairs remain once the two established entities are not paired. Nordfolie wins over
// Nordfolie Vinyl, which was added more often, because being established is compared before
// mentions.
it('lets the established entity win, and never pairs two of them', async () => {
  const ids = ['Nordfolie', 'Nordfolie Vinyl', 'Nordfolie Vinyl Works', 'Nordfolie Oslo'].map(add);
  for (const name of ['Nordfolie', 'Nordfolie Oslo']) knowledgeCore.affirmEntity(add(name));
  for (let times = 0; times < 3; times++) add('Nordfolie Vinyl');
  const judge = vi.fn<Adjudicator>(async (a, b) => [a.id, b.id].includes(ids[0] ?? ''));
  expect(await dedupeEntities('w', judge)).toEqual({ candidatePairs: 3, merged: 2 });
  expect(ids.map((id) => knowledgeCore.getEntity(id)?.status)).toEqual([
    'active',
    'superseded',
    'superseded',
    'active',
  ]);
});

// The Mara Lind pair scores 1 but holds no touched entity, so the judge sees only the Kestrel
// pair.
it('judges only pairs with a touched entity, and keeps them apart when the judge fails', async () => {
  const touchedEntityIds = [add('Kestrel')];
  for (const name of ['Kestrel Paper', 'Mara Lind', 'Lind Mara']) add(name);
  const judge = vi.fn<Adjudicator>().mockRejectedValue(new Error('No answer'));
  expect(await dedupeEntities('w', judge, { touchedEntityIds })).toEqual({ candidatePairs: 1, merged: 0 });
  expect(judge.mock.calls.flat().map(({ id }) => id)).toContain(touchedEntityIds[0]);
});

it('takes only a plain yes of the model, meters the call and makes none beyond the budget', async () => {
  // A busy machine can take longer than the model is given.
  const patience = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  onTestFinished(() => patience.mockRestore());
  const ask = () =>
    makeLlmAdjudicator('w')(view('Kestrel', { aliases: ['K', 'KP'] }), view('Kestrel\nPaper'));
  const verdicts = [];
  // The reply must begin with the whole word yes: "Yesterday" fails at the word boundary, "Not
  // yes" at the start.
  for (const answer of [' Yes.', 'Yesterday', 'Not yes', { fail: 'contextTooLong' } as const]) {
    models.reply(answer);
    verdicts.push(await ask());
  }
  expect(verdicts).toEqual([true, false, false, false]);
  expect(models.requests[0]?.prompt).toBe(
    'Entity A: type=organization, name="Kestrel", aliases=[K, KP]\nEntity B: type=organization, name="Kestrel Paper"\nAre A and B the same entity?',
  );
  // Four requests leave three usage rows, since the failed one is not metered.
  expect(getDb().select().from(llmUsage).all()).toHaveLength(3);
  spendTheBudget('w');
  expect([await ask(), models.requests.length]).toEqual([false, 4]);
});
