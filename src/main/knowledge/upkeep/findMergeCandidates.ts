import type { EntityType } from '../graph/entities.ts';

export const DEFAULT_MAX_PAIRS = 20;
const JACCARD_THRESHOLD = 0.5;
const CONTAINED_SCORE = 0.6;
/** How many pairs may gather beyond those asked for before the worst are thrown away. */
const SPARE_PAIRS = 4096;

/** Words that many names share without being alike. */
const FILLERS = new Set('the of and inc llc llp ltd co corp company gmbh ag plc'.split(' '));

export interface EntityView {
  id: string;
  type: EntityType;
  canonicalName: string;
  aliases: string[];
  mentionCount: number;
  confidence: number;
  /** Has an authority, or the owner affirmed it. */
  established?: boolean;
}

export interface MergeCandidate {
  a: EntityView;
  b: EntityView;
  score: number;
}

/** Positions in the list of entities; `token` numbers the first token that the two share. */
interface Pair {
  a: number;
  b: number;
  score: number;
  token: number;
}

function entityTokens({ canonicalName, aliases }: EntityView): Set<string> {
  const names = [canonicalName, ...aliases].join(' ').normalize('NFKC').toLowerCase();
  return new Set(names.match(/[\p{L}\p{M}\p{N}]+/gu)?.filter((word) => !FILLERS.has(word)));
}

/** For each entity its tokens, in the order in which the tokens first appear, with all who carry them. */
function indexTokens(entities: readonly EntityView[]) {
  const index = new Map<string, { token: number; carriers: number[] }>();
  return entities.map((entity, position) =>
    [...entityTokens(entity)]
      .map((word) => {
        const entry = index.get(word) ?? { token: index.size, carriers: [] };
        index.set(word, entry);
        entry.carriers.push(position);
        return entry;
      })
      .toSorted((x, y) => x.token - y.token),
  );
}

function scoreOf(shared: number, sizeA: number, sizeB: number): number {
  const overlap = shared / (sizeA + sizeB - shared);
  if (shared === Math.min(sizeA, sizeB)) return Math.max(overlap, CONTAINED_SCORE);
  return overlap >= JACCARD_THRESHOLD ? overlap : 0;
}

const bestFirst = (x: Pair, y: Pair): number =>
  y.score - x.score || x.token - y.token || x.a - y.a || x.b - y.b;

/**
 * The pairs whose names look most alike, best first. A word that all names share makes millions of pairs,
 * so shared tokens are counted in flat arrays, and only pairs that can still make the list are kept.
 */
export function findMergeCandidates(
  entities: readonly EntityView[],
  { maxPairs = DEFAULT_MAX_PAIRS } = {},
): MergeCandidate[] {
  const tokens = indexTokens(entities);
  const isTool = entities.map(({ type }) => type === 'tool');
  const shared = new Uint32Array(entities.length);
  let pairs: Pair[] = [];
  let worstKept: Pair | undefined;

  tokens.forEach((own, a) => {
    shared.fill(0);
    for (const { carriers } of own) {
      for (const b of carriers) shared[b] = (shared[b] ?? 0) + 1;
    }
    for (const { token, carriers } of own) {
      for (const b of carriers) {
        const count = shared[b];
        if (b <= a || !count || isTool[a] !== isTool[b]) continue;
        shared[b] = 0;
        const pair = { a, b, token, score: scoreOf(count, own.length, tokens[b]?.length ?? 0) };
        if (pair.score > 0 && (!worstKept || bestFirst(pair, worstKept) < 0)) pairs.push(pair);
      }
    }
    if (pairs.length > maxPairs + SPARE_PAIRS) {
      pairs = pairs.toSorted(bestFirst).slice(0, maxPairs);
      worstKept = pairs.at(-1);
    }
  });

  return pairs
    .toSorted(bestFirst)
    .slice(0, maxPairs)
    .flatMap((pair) => {
      const [a, b] = [entities[pair.a], entities[pair.b]];
      return a && b ? { a, b, score: pair.score } : [];
    });
}
