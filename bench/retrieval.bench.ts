import { setConnection } from '#main/db/connection/current.ts';
import { getAdviceLine, getHomePayload } from '#main/home/index.ts';
import { retrieveKnowledge } from '#main/knowledge/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const DOCS = 2000;
const WORDS_EACH = 1500;
const CLAIMS = 20_000;
const ENTITIES = 2000;
const MEMORIES = 3000;
const RUNS = 20_000;
const ROUNDS = 9;
const NOW = '2026-01-01T00:00:00.000Z';

const COMMON =
  'the and of invoice customer order payment price delivery sign quote supplier late warranty acrylic banner'.split(
    ' ',
  );

let seed = 1;
/**
 * The modulus is a prime and the seed starts at 1, so the seed never becomes 0 and the result
 * stays strictly between 0 and 1. The product stays far below 2^53, so the arithmetic is exact.
 * Every process gets the same sequence.
 */
const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;

/** As in real text, a few words stand everywhere and most are rare. */
function word(): string {
  // The power makes low places likely: place 0 comes up in about 7% of draws, and the 16 common
  // words together in about 29%.
  const place = Math.floor(20_000 ** random()) - 1;
  return (
    COMMON[place] ?? `w${place.toString(26).replaceAll(/\d/g, (digit) => 'qrstuvwxyz'.charAt(Number(digit)))}`
  );
}
const text = (words: number): string => Array.from({ length: words }, word).join(' ');

const paragraph = (i: number) => ({
  id: `b${i}`,
  type: 'paragraph',
  props: {},
  content: [{ type: 'text', text: text(50), styles: {} }],
  children: [],
});

function fill(sqlite: ReturnType<typeof createTestDatabase>['sqlite']): void {
  const add = (count: number, into: string, values: (n: number) => unknown[]) => {
    // The extra call of values(0) only counts the columns for the placeholders. It also draws
    // words, so it moves the generator on.
    const insert = sqlite.prepare(
      `INSERT INTO ${into} VALUES (${values(0)
        .map(() => '?')
        .join(',')})`,
    );
    sqlite.transaction(() => {
      for (let n = 0; n < count; n++) insert.run(...values(n));
    })();
  };
  add(
    DOCS,
    'knowledge_docs (id, workspace_id, title, content, content_format, created_at, updated_at)',
    (n) => {
      // 30 paragraphs of 50 words make the 1,500 words of a document.
      const blocks = Array.from({ length: WORDS_EACH / 50 }, (_, i) => paragraph(i));
      return [`d${n}`, 'w', text(4), JSON.stringify({ schemaVersion: 1, blocks }), 'blocknote', NOW, NOW];
    },
  );
  add(
    ENTITIES,
    'knowledge_entities (id, workspace_id, type, canonical_name, summary, created_at, updated_at, last_seen_at)',
    (n) => [`e${n}`, 'w', 'organization', `Firm${n} Inc`, text(12), NOW, NOW, NOW],
  );
  add(
    CLAIMS,
    'knowledge_claims (id, workspace_id, subject_entity_id, predicate, statement, created_at, updated_at, last_reinforced_at)',
    (n) => [`c${n}`, 'w', `e${n % ENTITIES}`, 'p', `Firm${n % ENTITIES} ${text(12)}`, NOW, NOW, NOW],
  );
  add(MEMORIES, 'memory_items (id, workspace_id, type, source, content, created_at)', (n) => [
    `m${n}`,
    'w',
    'episodic',
    'manual',
    text(50),
    NOW,
  ]);
  add(RUNS, 'workflow_runs (id, workspace_id, agent_id, status, start_time)', (n) => [
    `r${n}`,
    'w',
    'a',
    'completed',
    NOW,
  ]);
  add(2000, 'todos (id, workspace_id, title, due_date, created_at)', (n) => [
    `t${n}`,
    'w',
    text(4),
    '2026-01-01',
    NOW,
  ]);
}

async function median(name: string, limit: number, work: (round: number) => unknown) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work(round);
    times.push(performance.now() - start);
    // Gives work that was put off a turn of the event loop between rounds, outside the measured
    // time.
    await new Promise(setImmediate);
  }
  return { name, value: times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0, unit: 'ms', limit };
}

async function retrieve(query: string): Promise<void> {
  const { status } = await retrieveKnowledge({ workspaceId: 'w', query });
  // A retrieval that gives up early would look fast, so any other status ends the benchmark.
  if (status !== 'ok') throw new Error(`Retrieval ended as "${status}"`);
}

/** What runs before every turn, and what Home polls, at 2,000 documents and 20,000 claims. No model is asked. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    fill(connection.sqlite);
    return [
      await median('retrieval, a name and a common word', 100, (n) =>
        retrieve(`What warranty does Firm${n + 100} get?`),
      ),
      await median('retrieval, five words that stand everywhere', 150, () =>
        retrieve('Which customers are late with the payment of an invoice for a banner?'),
      ),
      await median('retrieval, 20,000 pasted words', 250, () => retrieve(text(20_000))),
      await median("the chat's suggestions", 20, () => getHomePayload('w')),
      await median('a line of advice', 50, () => getAdviceLine('w')),
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
