/*
 * Runs the graph's operations through `knowledgeCore` against a test database and checks the
 * stored outcome. Small helpers fill in defaults, so each test spells out only what it varies, and
 * they return the id of the record written or matched. Where the core offers no reader, or a state
 * cannot be reached through it, the tests go to the tables directly. Several read the first row or
 * all rows of a table, so they depend on starting without the rows of earlier tests.
 */
import { describe, expect, it } from 'vitest';
import {
  agents,
  getDb,
  getSqlite,
  knowledgeClaims,
  knowledgeEdges,
  knowledgeEvidence,
} from '#main/db/index.ts';
import { holdOutsideText, markOutsideText, markWork } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { ClaimInput } from './claims.ts';
import { updateEntity, type EntityInput } from './entities.ts';
import { knowledgeCore as core } from './knowledgeCore.ts';
import type { SourceInput } from './sources.ts';

useTestDatabase();

const workspaceId = 'w';
/**
 * Naming a known entity again returns its id, so tests also use this as a lookup. Each such call
 * still counts as a mention.
 */
const entity = (canonicalName: string, more: Partial<EntityInput> = {}) =>
  core.upsertEntity({ workspaceId, type: 'project', canonicalName, ...more });
/**
 * Two calls of `claim()` without overrides have the same shape, so the second reinforces the first
 * instead of adding a row.
 */
const terms = { workspaceId, predicate: 'terms', objectValue: '30 days', statement: 'Pays in 30 days' };
const claim = (more: Partial<ClaimInput> = {}) => core.writeClaim({ ...terms, ...more });
/**
 * Without a weight the stored default applies, which is 1.
 */
const edge = (fromEntityId: string, toEntityId: string, weight?: number) =>
  core.writeEdge({ workspaceId, fromEntityId, toEntityId, relation: 'supplies', weight });

it('captures a text once for each workspace and kind, and traces claims back to their message', () => {
  const source = { workspaceId, kind: 'chat_exchange', content: 'Hi', metadata: { messageId: 'm' } } as const;
  const { sourceId } = core.captureSource(source);
  expect(core.captureSource(source)).toEqual({ sourceId, deduped: true });
  expect(core.captureSource({ ...source, workspaceId: 'other' }).deduped).toBe(false);
  // The same text under another kind is a source of its own.
  const damaged = core.captureSource({ ...source, kind: 'manual' }).sourceId;
  // Broken JSON can only get in past captureSource, which takes an object. The lookup by message
  // must pass over this row rather than throw on it.
  getSqlite().prepare(`UPDATE knowledge_sources SET metadata = '{' WHERE id = ?`).run(damaged);

  const link = { workspaceId, targetType: 'claim', sourceId } as const;
  // `b` is linked twice and must come back once, in the order of linking and not of the alphabet.
  for (const targetId of ['b', 'a', 'b']) core.linkEvidence({ ...link, targetId });
  // Shares the source of the claims but targets an entity, so it must not turn up among them.
  core.linkEvidence({ ...link, targetType: 'entity', targetId: 'e' });
  core.linkEvidence({ ...link, sourceId: damaged, targetId: 'c' });
  expect(core.listClaimsFromMessage(workspaceId, 'm')).toEqual(['b', 'a']);
  expect(core.listClaimsFromMessage('other', 'm')).toEqual([]);
});

it('knows which claims and pages a stranger may have worded', () => {
  // Both marks are set before anything is drawn: one on a context file, one on a chat session.
  markOutsideText(workspaceId, { type: 'context_file', id: 'imported' });
  markWork(workspaceId, 'chat about a mail');
  const drawnFrom = (source: Partial<SourceInput>) => {
    const kind = 'context_file';
    // The serialized case serves as the content, and below as the object value, so that no case is
    // deduplicated into an earlier one.
    const { sourceId } = core.captureSource({
      workspaceId,
      kind,
      content: JSON.stringify(source),
      ...source,
    });
    const targetId = claim({ objectValue: JSON.stringify(source) });
    core.linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId });
    const page = { workspaceId, kind: 'entity', key: targetId, title: 'Mill', body: '' } as const;
    // The page itself carries no mark. The answer has to be traced from page to claim, from claim
    // to evidence, and from there to the source.
    return holdOutsideText([core.writeProjection({ ...page, sourceClaimIds: [targetId] })]);
  };
  expect(drawnFrom({ refId: 'imported' })).toBe(true);
  expect(drawnFrom({ kind: 'chat_exchange', metadata: { sessionId: 'chat about a mail' } })).toBe(true);
  expect(drawnFrom({ refId: 'his own' })).toBe(false);
  // Same session as the chat case above, yet not outside text: the kind of the source decides.
  expect(drawnFrom({ kind: 'correction', metadata: { sessionId: 'chat about a mail' } })).toBe(false);
});

describe('entities', () => {
  it('folds a mention into the oldest entity that shares a name, whatever its status', () => {
    const id = entity('Harbor', { summary: 'First' });
    entity('Pier Works');
    updateEntity(id, { status: 'stale' });
    // Matches both entities, Harbor by name and Pier Works by alias, and the older one takes it. `
    // HARBOR. ` has the same key as the stored name and adds no alias; the empty string has no key
    // at all.
    expect(entity('Harbor Expansion', { aliases: ['pier works', ' HARBOR. ', ''] })).toBe(id);
    // Both entities now answer to this name once the double space is folded, and the older wins
    // again. That makes the third mention.
    expect(entity('Pier  Works')).toBe(id);
    expect(core.getEntity(id)).toMatchObject({
      canonicalName: 'Harbor Expansion',
      aliases: '["Harbor","pier works"]',
      summary: 'First',
      confidence: 0,
      mentionCount: 3,
      status: 'stale',
    });
  });

  it('keeps tools, workspaces and names that differ in a sign apart', () => {
    const ids = [
      entity('C'),
      entity('C++'),
      entity('C', { type: 'tool' }),
      entity('C', { workspaceId: 'x' }),
    ];
    expect(new Set(ids).size).toBe(4);
  });

  // Columns are the case, what is changed on the stored entity, the confidence of the new mention,
  // and the type expected. The stored confidence is 0.5. In the last two rows the type is held,
  // yet the confidence still rises to 0.6.
  it.each([
    ['a surer mention', {}, 0.6, 'organization'],
    ['an equally sure one', {}, 0.5, 'project'],
    ['one seen twice', { mentionCount: 2 }, 0.6, 'project'],
    ['an affirmed one', { affirmedAt: '2026-01-01' }, 0.6, 'project'],
  ])('decides the type: %s', (_case, stored, confidence, type) => {
    const id = entity('Atlas', { confidence: 0.5 });
    updateEntity(id, stored);
    entity('Atlas', { type: 'organization', confidence });
    expect(core.getEntity(id)).toMatchObject({ type, confidence });
  });

  it('matches by the names as they stand after a direct renaming and after a rollback', () => {
    // The throw makes the transaction roll back after the work has run, so whatever the work wrote
    // must leave no trace in later matching.
    const failing = (work: () => void) => () =>
      getDb().transaction(() => {
        work();
        throw new Error('Undone');
      });
    expect(failing(() => entity('Never'))).toThrow('Undone');
    const id = entity('Atlas');
    expect(entity('Atlas')).toBe(id);
    // Renames past upsertEntity and adds no alias, so the old name is free again and `Atlas` below
    // must create a new entity.
    updateEntity(id, { canonicalName: 'Borealis' });
    // Inside the transaction Comet is an alias of this entity. After the rollback it must not be,
    // so `Comet` below creates an entity too.
    expect(failing(() => entity('Borealis', { aliases: ['Comet'] }) && entity('Comet'))).toThrow('Undone');
    expect([entity('Borealis'), entity('Atlas'), entity('Comet')].map((found) => found === id)).toEqual([
      true,
      false,
      false,
    ]);
  });

  it('gives the winner of a merge all that the loser had, later mentions too', () => {
    const loser = entity('Nord Folie', { aliases: ['NF'], summary: 'Vinyl' });
    const [winner, other] = [entity('Nordfolie'), entity('Vinyl')];
    const claims = [
      claim({ subjectEntityId: loser }),
      claim({ subjectEntityId: other, objectEntityId: loser }),
    ];
    // Four edges become two. 0.9 and 0.4 fall together into winner to other and keep 0.9, the 0.5
    // edge turns to the winner, and the edge between the merged two would join the winner to
    // itself and is dropped.
    edge(loser, other, 0.9);
    edge(winner, other, 0.4);
    edge(other, loser, 0.5);
    edge(loser, winner);
    core.linkEvidence({ workspaceId, targetType: 'entity', targetId: loser, sourceId: 's' });
    // The winner has no page of its own, which is the case where the loser's page is handed over
    // instead of only marked stale.
    const page = core.writeProjection({ workspaceId, kind: 'entity', key: loser, title: 'NF', body: 'Mine' });
    const agent = { id: 'sam', workspaceId, name: 'Sam', role: 'Buyer', createdAt: '', updatedAt: '' };
    getDb()
      .insert(agents)
      .values({ ...agent, linkedKnowledgeIds: [`entity:${loser}`, 'claim:c'] })
      .run();

    // Refused because neither entity belongs to the workspace named.
    expect(core.mergeEntities('other', winner, loser)).toBe(false);
    expect(core.mergeEntities(workspaceId, winner, loser)).toBe(true);
    // The loser is superseded by now and can take no part in another merge, not even as winner.
    expect(core.mergeEntities(workspaceId, loser, other)).toBe(false);
    // The summary comes from the loser because the winner had none, and the mentions add up, 1 +
    // 1.
    expect(core.getEntity(winner)).toMatchObject({
      aliases: '["Nord Folie","NF"]',
      summary: 'Vinyl',
      mentionCount: 2,
    });
    expect(claims.map(core.getClaim)).toMatchObject([
      { subjectEntityId: winner },
      { objectEntityId: winner },
    ]);
    expect(getDb().select().from(knowledgeEdges).orderBy(knowledgeEdges.weight).all()).toMatchObject([
      { fromEntityId: other, toEntityId: winner, weight: 0.5 },
      { fromEntityId: winner, toEntityId: other, weight: 0.9 },
    ]);
    expect(getDb().select().from(knowledgeEvidence).get()?.targetId).toBe(winner);
    expect(core.getProjection(page)).toMatchObject({ key: winner, body: 'Mine', stale: true });
    expect(getDb().select().from(agents).get()?.linkedKnowledgeIds).toEqual([`entity:${winner}`, 'claim:c']);
    // The loser gave up its names, so both now lead to the winner.
    expect([entity('NF'), entity('Nord Folie')]).toEqual([winner, winner]);

    // An affirmed entity may win a merge but not lose one.
    core.affirmEntity(other);
    expect(core.mergeEntities(workspaceId, winner, other)).toBe(false);
  });
});

describe('claims', () => {
  it('reinforces the active claim of the same shape, and takes only a longer wording', () => {
    const id = claim({ confidence: 0.93 });
    // The low confidence of the repeat does not pull the claim down: 0.93 rises by 0.05 to 0.98.
    // The next repeat would reach 1.03 and is capped at 1, and its shorter wording is ignored.
    expect(claim({ statement: 'Pays within 30 days', confidence: 0.1 })).toBe(id);
    expect(core.getClaim(id)?.confidence).toBeCloseTo(0.98);
    claim({ statement: '30 days' });
    expect(core.getClaim(id)).toMatchObject({ statement: 'Pays within 30 days', confidence: 1 });

    // Each differs from the first claim in value, subject or workspace. The last two have no
    // object value, and there the statement tells them apart.
    const others = [
      claim({ objectValue: '60 days' }),
      claim({ subjectEntityId: entity('Atlas') }),
      claim({ workspaceId: 'other' }),
      claim({ objectValue: null, statement: 'We open at nine' }),
      claim({ objectValue: null, statement: 'We never work on Sundays' }),
    ];
    // An archived claim is no longer matched, so the final `claim()` adds a row: 1 + 5 + 1 makes
    // 7.
    core.archiveClaim(id);
    expect(new Set([id, ...others, claim()]).size).toBe(7);
  });

  it('corrects a claim by a new one, but none that awaits review', () => {
    const old = claim({ subjectEntityId: entity('Atlas') });
    const corrected = core.supersedeClaim(old, 'Net 30');
    expect(core.getClaim(old)).toMatchObject({ status: 'superseded', supersededBy: corrected });
    expect(core.listClaimsForEntity(entity('Atlas'))).toMatchObject([
      { id: corrected, statement: 'Net 30', confidence: 0.95 },
    ]);
    // Sets every claim to `candidate`, the superseded one included, so that the refusal tested
    // next is due to that status.
    getDb().update(knowledgeClaims).set({ status: 'candidate' }).run();
    expect(() => core.supersedeClaim(old, 'x')).toThrow(`knowledge-core: claim ${old} is awaiting review`);
    expect(() => core.supersedeClaim('none', 'x')).toThrow('knowledge-core: claim none not found');
  });

  it('takes only approval for a reinforcement', () => {
    const id = claim({ confidence: 0.2 });
    // An easily recognized old value, which shows whether a change touched the field.
    getDb().update(knowledgeClaims).set({ lastReinforcedAt: '2020' }).run();
    // 0.2 − 0.3 would fall below zero and is held at 0.
    core.bumpClaimConfidence(id, -0.3);
    expect(core.getClaim(id)).toMatchObject({ confidence: 0, lastReinforcedAt: '2020' });
    core.bumpClaimConfidence(id, 0.1);
    expect(core.getClaim(id)?.lastReinforcedAt).not.toBe('2020');
  });
});

it('keeps one edge for each direction, with its greatest weight', () => {
  const id = edge('a', 'b', 0.6);
  const weight = () => getDb().select().from(knowledgeEdges).get()?.weight;
  // The array is evaluated from left to right, so each `weight()` reads the state after the write
  // before it: 0.2 does not lower 0.6, and the default raises it to 1.
  expect([edge('a', 'b', 0.2), weight(), edge('a', 'b'), weight()]).toEqual([id, 0.6, id, 1]);
  expect(edge('b', 'a')).not.toBe(id);
});

it('keeps the sources of a page through an edit by hand, and replaces them when it is rewritten', () => {
  const page = { workspaceId, kind: 'topic', key: 'people', title: 'People', body: 'One' } as const;
  const id = core.writeProjection({ ...page, sourceClaimIds: ['c'], generator: 'wiki-generator:v1' });
  core.markProjectionStale(id);
  core.editProjection(id, 'Mine');
  const edited = { body: 'Mine', sourceClaimIds: ['c'], generator: 'user:edit', stale: false };
  expect(core.getProjection(id)).toMatchObject(edited);
  core.markProjectionStale(id);
  // Same workspace, kind and key, so the row is reused. Given no source claims, the rewrite
  // empties the list instead of keeping `c`.
  expect(core.writeProjection(page)).toBe(id);
  expect(core.getProjection(id)).toMatchObject({ ...edited, body: 'One', sourceClaimIds: [] });
});
