/*
 * Checks knowledge extraction stage by stage: a text goes to a scripted model, its answer is
 * parsed and filtered, results from several sources are folded into one batch, and single results
 * or batches are written to the graph tables. The later stages are fed with hand-built results, so
 * they run without a model. Replies are queued before the call that uses them, and rows are
 * counted over whole tables, so the expected numbers hold only if each test starts with empty
 * ones.
 */
import { describe, expect, it } from 'vitest';
import {
  getDb,
  getSqlite,
  knowledgeClaims,
  knowledgeEdges,
  knowledgeEntities,
  knowledgeEvidence,
  llmUsage,
} from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { updateEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { claimExtractor } from './claimExtractor.ts';
import { computeCoOccurrenceEdges, consolidateBatch } from './consolidateBatch.ts';
import {
  emptyResult,
  failedResult,
  type ExtractedEntity,
  type ExtractionResult,
} from './extractionResult.ts';
import { parseResult } from './parseResult.ts';

useTestDatabase();

/**
 * The name doubles as `tempId`, so claims and edges can point at an entity by its name. Salience
 * stays unset unless a test gives one.
 */
const named = (canonicalName: string, more: Partial<ExtractedEntity> = {}): ExtractedEntity => ({
  tempId: canonicalName,
  type: 'organization',
  canonicalName,
  ...more,
});
const result = (parts: Partial<ExtractionResult>): ExtractionResult => ({ ...emptyResult(), ...parts });
/**
 * Without a second argument `objectTempId` is undefined, which `toEqual` treats like a missing
 * key.
 */
const about = (subjectTempId: string, objectTempId?: string) => ({
  subjectTempId,
  objectTempId,
  predicate: 'buys',
  statement: `${subjectTempId} buys`,
});

describe('asking the model', () => {
  const { models, credentials } = useModelStandIns();
  // Text before the first speaker, an owner's turn of two lines, an answer that runs on, and a
  // last turn with nothing in it: of a chat, only the owner's two lines may reach the model.
  const transcript = 'Before\nUser: I run Blue Harbor\nin Oakland\n\nAssistant: Noted.\nMore\nUser:';
  const extract = (content = transcript, sourceKind: 'chat_exchange' | 'context_file' = 'chat_exchange') =>
    claimExtractor.extractClaims({ workspaceId: 'w', sourceKind, content });

  it('sends of a chat only what the owner said, a document whole, and meters both', async () => {
    models.reply('Here: {"claims": [{"predicate": "runs", "statement": "Runs Blue Harbor"}]} Done.');
    // An object without any list is a valid answer that found nothing, so it gives the empty
    // result and not the failed one.
    models.reply('{}');
    expect((await extract()).claims).toEqual([{ predicate: 'runs', statement: 'Runs Blue Harbor' }]);
    expect(await extract(transcript, 'context_file')).toEqual(emptyResult());
    expect(models.requests.map(({ prompt }) => prompt)).toEqual([
      'source_kind: chat_exchange\n\nI run Blue Harbor\nin Oakland',
      `source_kind: context_file\n\n${transcript}`,
    ]);
    const usage = { workspaceId: 'w', usageType: 'knowledge_extraction' };
    // An array in `toMatchObject` must match in length too, so this also proves that each call was
    // metered once.
    expect(getDb().select().from(llmUsage).all()).toMatchObject([usage, usage]);
  });

  it('tells a text without substance from one that could not be read now', async () => {
    expect(await extract('User: Thanks\nAssistant: You are very welcome')).toEqual(emptyResult());
    const { keys } = credentials;
    credentials.keys = {};
    expect(await extract()).toEqual(result({ skipped: true }));
    // With the keys back, the next skip can only come from the spent budget.
    credentials.keys = keys;
    spendTheBudget('w');
    expect(await extract()).toEqual(result({ skipped: true }));
    expect(models.requests).toEqual([]);
  });

  it('marks the result of a failed call', async () => {
    models.reply({ fail: 'contextTooLong' });
    expect(await extract()).toEqual(failedResult());
  });
});

describe('reading the answer', () => {
  // No braces, braces in the wrong order, two objects whose joint slice is not JSON, and an answer
  // cut off in the middle of its list.
  it.each(['', 'Nothing', '} {', '{"entities": []} {"claims": []}', '{"entities": [{"tempId": "a"}, {'])(
    'fails on %j',
    (answer) => expect(parseResult(answer)).toEqual(failedResult()),
  );

  // Each row changes a valid entity in the named fields. A durability of 7 is clamped to 1; an
  // undefined one vanishes in `JSON.stringify`, so salience counts instead; 0.35 drops the entity
  // although its salience is 0.9, because durability goes first.
  it.each([
    [
      { canonicalName: ' 3M ', durability: 7, aliases: ['MMM', 3] },
      [{ canonicalName: '3M', salience: 1, aliases: ['MMM'] }],
    ],
    [{ durability: undefined, salience: 0.4 }, [{ salience: 0.4 }]],
    [{ durability: 0.35, salience: 0.9 }, []],
    [{ durability: '0.9' }, []],
    [{ canonicalName: 'invoices' }, []],
    [{ canonicalName: 'Export Q3 report' }, []],
    [{ type: 'Person' }, []],
    [{ type: 'certification' }, []],
    [{ tempId: '' }, []],
  ])('takes an entity with %j as %j', (fields, expected) => {
    const answer = JSON.stringify({ entities: [null, { ...named('Q3 Plan'), durability: 0.9, ...fields }] });
    expect(parseResult(answer).entities).toMatchObject(expected);
  });

  it('keeps the claims of a dropped entity, but not its edges', () => {
    // "c" falls for its small letter, and the edge from A to c with it. The number 30 is no text
    // and is left out, a confidence of -1 becomes 0, a weight of 2 becomes 1, and the claim
    // without a statement goes.
    const { claims, edges } = parseResult(
      JSON.stringify({
        entities: ['A', 'B', 'c'].map((name) => named(name, { salience: 1 })),
        claims: [
          { ...about('c'), objectValue: 30, confidence: -1, scope: { topic: 't' } },
          { predicate: 'p' },
        ],
        edges: ['B', 'c'].map((toTempId) => ({ fromTempId: 'A', toTempId, relation: 'r', weight: 2 })),
      }),
    );
    expect(claims).toEqual([{ ...about('c'), confidence: 0 }]);
    expect(edges).toEqual([{ fromTempId: 'A', toTempId: 'B', relation: 'r', weight: 1 }]);
  });
});

describe('consolidating', () => {
  it('folds namesakes, cuts the weak and trims what pointed at them', () => {
    // Both sources use the tempId "Faint", for different entities. Claims must therefore be
    // resolved within their own source: the first one's claim about it is cut, the second one's
    // belongs to the project Orchard and stays.
    const batch = consolidateBatch(
      [
        result({
          entities: [
            named('ORCHARD', { aliases: ['O'], summary: 'A grower' }),
            named('Faint', { salience: 0.25 }),
          ],
          claims: [about('Faint'), about('ORCHARD', 'Faint'), { predicate: 'p', statement: 'Alone' }],
          edges: [{ fromTempId: 'ORCHARD', toTempId: 'Faint', relation: 'r' }],
        }),
        result({
          entities: [
            named('Third', { salience: 0.4 }),
            named('Orchard', { aliases: ['O', 'OL'], summary: 'Farm' }),
            named('Orchard', { tempId: 'Faint', type: 'project' }),
          ],
          claims: [about('Faint')],
        }),
      ],
      { topK: 2 },
    );
    // The two organizations fold despite their capitals, while the project of the same name keeps
    // a key of its own, since the type is part of the key. Faint and Third are the two dropped.
    expect(batch).toMatchObject({
      entities: [
        {
          canonicalName: 'Orchard',
          aliases: ['O', 'OL'],
          summary: 'A grower',
          totalSalience: 1,
          mentionCount: 2,
        },
        { key: 'project::orchard' },
      ],
      edges: [],
      droppedEntityCount: 2,
    });
    // A claim that loses only its object survives without it, and one that never had a subject is
    // kept.
    expect(batch.claims).toEqual([
      { ...about('ORCHARD'), sourceIndex: 0 },
      { predicate: 'p', statement: 'Alone', sourceIndex: 0 },
      { ...about('Faint'), sourceIndex: 1 },
    ]);
  });

  it('pairs what shares two sources, the strongest six for each entity', () => {
    // Hub meets Z in three sources and A to G in two each, which makes eight partners, so F and G
    // fall to the limit of six. Z stands twice beside Y in one source, which must count once and
    // so makes no pair.
    const sources = ['Hub Z', 'Z Z Y', ...'ABCDEFGZABCDEFGZ'.split('').map((name) => `Hub ${name}`), 'Y X'];
    const results = sources.map((names) => result({ entities: names.split(' ').map((name) => named(name)) }));
    const pairs = computeCoOccurrenceEdges(consolidateBatch(results, { topK: 20 }).entities);
    expect(
      pairs.map((pair) => `${pair.fromKey} ${pair.toKey} ${pair.weight}`.replaceAll('organization::', '')),
    ).toEqual(['hub z 3', 'a hub 2', 'b hub 2', 'c hub 2', 'd hub 2', 'e hub 2']);
  });
});

describe('persisting', () => {
  // "Harbor" is both an alias of the first entity and an entity itself, so three extracted
  // entities end as two rows. "dropped" names no entity at all.
  const extracted = result({
    entities: [named('Harbor Expansion', { aliases: ['Harbor'] }), named('Harbor'), named('Pier')],
    claims: [about('dropped'), { ...about('Harbor', 'Pier'), confidence: 0.6 }],
    edges: ['dropped', 'Harbor', 'Pier'].map((toTempId) => ({
      fromTempId: 'Harbor Expansion',
      toTempId,
      relation: 'r',
    })),
  });
  const stored = () =>
    [knowledgeEntities, knowledgeClaims, knowledgeEdges, knowledgeEvidence].map(
      (table) => getDb().select().from(table).all().length,
    );

  it('reinforces what a second source says again, with evidence from each', () => {
    for (const sourceId of ['first', 'second'])
      knowledgeCore.persistExtractionResult('w', sourceId, extracted);
    // Entities, claims, edges and evidence, in the order of `stored`: the second source adds
    // evidence for both claims, but no second copy of them.
    expect(stored()).toEqual([2, 2, 2, 4]);
    expect(getDb().select().from(knowledgeClaims).all()).toMatchObject([
      { subjectEntityId: null },
      { objectEntityId: expect.any(String), confidence: expect.closeTo(0.65) },
    ]);
  });

  it('passes over what hangs from an entity of a batch that could not be written', () => {
    // SQLite aborts just the insert of this one name, so the other entities of the batch can still
    // be written.
    getSqlite().exec(`CREATE TRIGGER no BEFORE INSERT ON knowledge_entities WHEN new.canonical_name = 'Bad'
      BEGIN SELECT RAISE(ABORT, 'no'); END`);
    // It shares the tempId "Harbor" with an entity of the other source, so its claim would land
    // there if the sources were mixed up.
    const bad = result({
      entities: [named('Bad', { tempId: 'Harbor', salience: 1 })],
      claims: [about('Harbor')],
    });
    const batch = consolidateBatch([bad, extracted], { topK: 10 });
    // The map leads from a result's place in the batch to its source: 1 stands for `extracted`,
    // and the bad result at 0 has none.
    const written = knowledgeCore.persistConsolidatedBatch('w', batch, new Map([[1, 'source']]));
    // Three entity writes leave two rows, because Harbor lands on Harbor Expansion.
    expect(written).toMatchObject({ entitiesWritten: 3, claimsWritten: 1, edgesWritten: 1 });
    expect(stored()).toEqual([2, 1, 1, 1]);
    expect(getDb().select().from(knowledgeEvidence).get()).toMatchObject({
      sourceId: 'source',
      strength: 0.6,
    });
    expect(() => knowledgeCore.persistExtractionResult('w', 's', bad)).not.toThrow();
  });

  it('leaves name, note and wording of a company fact as the owner gave them', () => {
    const id = knowledgeCore.upsertEntity({ workspaceId: 'w', ...named('Acme', { summary: 'Ours' }) });
    updateEntity(id, { authority: 'user_confirmed' });
    const fact = { predicate: 'size', objectValue: '12', statement: 'Acme — size: 12' };
    knowledgeCore.writeClaim({ workspaceId: 'w', subjectEntityId: id, ...fact });
    // Without a `where` this changes every row, and here the table holds just the one claim.
    getDb().update(knowledgeClaims).set({ authority: 'user_confirmed' }).run();
    // The alias is what ties the new name to the stored Acme.
    const entities = [named('Acme Holdings', { aliases: ['Acme'], summary: 'A guess' })];
    const claims = [
      { ...fact, subjectTempId: 'Acme Holdings', statement: 'Acme has 12 people, all on leave' },
    ];
    knowledgeCore.persistExtractionResult('w', 's', result({ entities, claims }));
    expect(knowledgeCore.getEntity(id)).toMatchObject({
      canonicalName: 'Acme',
      summary: 'Ours',
      mentionCount: 2,
    });
    // One element also means that the reworded fact was not stored as a second claim.
    expect(knowledgeCore.listClaimsForEntity(id)).toMatchObject([fact]);
  });
});
