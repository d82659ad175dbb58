import { and, type SQL, sql } from 'drizzle-orm';
import { getDb, getSqlite } from '#main/db/index.ts';
import { FTS_TABLE_MAP, type FtsMatch } from '#main/lib/index.ts';
import { formsOf, type Term } from './queryTerms.ts';
import { bestFirst, type Found, normalizeFtsRanks, rrfMerge } from './ranking.ts';

/** What it counts when a row holds a term. */
const IN_TEXT = 1;
export const IN_TITLE = 1.4;
const BY_RELATED_WORD = 0.75;
/** For "R-1040" a row with some other 1040. It needs more than that to be a match. */
const BY_BARE_NUMBER = 0.4;

const ROLE_WEIGHTS = { name: 1.5, year: 1.5, word: 1, light: 0.25 };
/** A word that no row holds speaks against all of them, but, unlike a name, may be a mere turn of phrase. */
const UNKNOWN_RARITY = 0.75;
/** Lets a handful of rows be judged like a larger collection, in which one word in three rows is not common. */
const PRIOR_ROWS = 20;
/** Nothing holds all words of a long message: beyond so many, each further one asks for less. */
const SHORT_QUESTION_TERMS = 3;

/** The share of a question that a row must hold. */
const ENOUGH = 0.45;
/** From this rarity on, a name or a number is enough by itself. */
const TELLING_RARITY = 0.4;
/** Beside a good match, a much weaker one only distracts. */
const SHARE_OF_BEST = 0.4;
/**
 * An order is made of a customer, goods and prices, and shares one word with the rule for it: "offer". That word in a
 * title is enough, but a paper that is also about the matter comes first.
 */
const BY_WORK_ALONE = 0.75;
/** So many times the limit are ranked closely. */
const POOL_FACTOR = 4;
const BATCH_ROWS = 200;
/** The part of a score that comes from how densely a row holds the words. */
const DENSITY_SHARE = 0.15;

const TITLE_COLUMNS = {
  knowledge_doc: 'title',
  memory: 'title',
  skill: 'name',
  artifact: 'name',
  knowledge_entity: 'canonical_name aliases',
  claim: undefined,
  topic_entry: 'title',
};

const TOPIC_TABLES = { index: 'topic_entries', table: 'topic_entries' };

export type SearchedKind = keyof typeof TITLE_COLUMNS;

interface Row extends Found {
  rowid: number;
}

interface Share {
  rowid: number;
  /** Of the question. */
  share: number;
  /** Its title names the kind of work that is asked for. */
  isItsWork: boolean;
}

/** What a row holds of the question. */
interface Sum {
  held: number;
  terms: number;
  /** More than light words and a year. */
  hasMatter: boolean;
  isNamed: boolean;
  isItsWork: boolean;
}

/** One parameter, however long the list. */
export const listOf = (values: Iterable<string | number>): SQL =>
  sql`(SELECT value FROM json_each(${JSON.stringify([...values])}))`;

/**
 * One question put to one full-text index. A plain search for any of its words always finds something, and its
 * ranks don't say whether that is any good. So each term is looked up alone, and a row is judged by the share
 * of the question that it holds, rare words counting most. No content is read.
 */
export class TermSearch {
  /** For each term, what it counts in each row that holds it. */
  readonly #hits = new Map<Term, Map<number, number>>();
  readonly #inTitles = new Map<Term, number[]>();
  readonly #rarities = new Map<Term, number>();
  readonly #index: string;
  readonly #table: string;
  readonly #broaden: boolean;
  readonly #isNamedByWork: boolean;
  readonly #isWanted: (id: string) => boolean;

  /** Without `broaden`, a row must hold every term, and in the question's own words. */
  constructor(
    kind: SearchedKind,
    terms: readonly Term[],
    { broaden = true, isWanted = () => true }: { broaden?: boolean; isWanted?: (id: string) => boolean } = {},
  ) {
    const tables = kind === 'topic_entry' ? TOPIC_TABLES : FTS_TABLE_MAP[kind];
    if (!tables) throw new Error(`No full-text index for ${kind}`);
    this.#index = tables.index;
    this.#table = tables.table;
    this.#broaden = broaden;
    this.#isWanted = isWanted;
    this.#isNamedByWork = kind === 'knowledge_doc' || kind === 'skill';
    const sqlite = getSqlite();
    const rows = sqlite.prepare<[], number>(`SELECT count(*) FROM ${tables.table}`).pluck().get() ?? 0;
    if (rows === 0) return;

    const lookUp = sqlite.prepare<[string], number>(`SELECT rowid FROM ${tables.index}(?)`).pluck();
    const title = TITLE_COLUMNS[kind];
    for (const term of terms) {
      const hits = new Map<number, number>();
      this.#hits.set(term, hits);
      const find = (expression: string, counts: number) => {
        const inText = lookUp.all(expression);
        const inTitle = title && inText.length > 0 ? lookUp.all(`{${title}}: (${expression})`) : [];
        this.credit(term, inText, counts);
        this.credit(term, inTitle, counts * IN_TITLE);
        return inTitle;
      };
      this.#inTitles.set(term, find(term.forms, IN_TEXT));
      const holders = hits.size;
      const related = /\d/.test(term.word) ? BY_BARE_NUMBER : BY_RELATED_WORD;
      if (broaden && term.related.length > 0) find(term.related.map(formsOf).join(' OR '), related);
      const unknown = term.role === 'name' ? 1 : UNKNOWN_RARITY;
      this.#rarities.set(term, hits.size > 0 ? rarity(holders || hits.size, rows) : unknown);
    }
  }

  /** Counts rows as holding a term, also where their text lacks it. */
  credit(term: Term, rowids: Iterable<number>, counts: number): void {
    const hits = this.#hits.get(term);
    if (!hits) return;
    for (const rowid of rowids) if (counts > (hits.get(rowid) ?? 0)) hits.set(rowid, counts);
  }

  titledWith(term: Term): number[] {
    return this.#inTitles.get(term) ?? [];
  }

  termsIn(rowid: number): Term[] {
    return [...this.#hits].filter(([, hits]) => hits.has(rowid)).map(([term]) => term);
  }

  /** The best of the rows that meet the conditions, best first; none when nothing comes close. */
  best(limit: number, workspaceId: string, ...conditions: (SQL | undefined)[]): Row[] {
    const pool = this.#eligible(limit * POOL_FACTOR, and(sql`workspace_id = ${workspaceId}`, ...conditions));
    const ranks = this.#ranks(pool);
    const density = normalizeFtsRanks(ranks);
    const scale = Math.max(1, pool[0]?.score ?? 0);
    const scored = bestFirst(
      pool.map(({ id, rowid, score }) => ({
        id,
        rowid,
        score: (score / scale) * (1 - DENSITY_SHARE * (1 - (density.get(id) ?? 0))),
      })),
    );
    const byId = new Map(scored.map((row) => [row.id, row]));
    const fused = rrfMerge([...byId.keys()], [...new Set([...density.keys(), ...byId.keys()])]);
    // Callers order by score, so the scores follow the fused order.
    let ceiling = 1;
    return fused.slice(0, limit).flatMap((id) => {
      const row = byId.get(id);
      ceiling = Math.min(ceiling, row?.score ?? 1);
      return row ? [{ ...row, score: ceiling }] : [];
    });
  }

  /** The rows that hold enough of the question, the largest share first; of equal ones the newest. */
  #shares(): Share[] {
    const sums = new Map<number, Sum>();
    const telling = [...this.#hits.keys()].filter(({ role }) => role !== 'light').length;
    let whole = 0;
    for (const [term, hits] of this.#hits) {
      const termRarity = this.#rarities.get(term) ?? UNKNOWN_RARITY;
      const weight = ROLE_WEIGHTS[term.role] * termRarity;
      const isTelling = termRarity >= TELLING_RARITY;
      const isTellingName = (term.role === 'name' || term.mayBeName) && isTelling;
      const namesFrom = term.role === 'name' ? IN_TEXT : IN_TITLE;
      const mayNameWork = this.#isNamedByWork && term.role === 'word' && isTelling;
      whole += weight;
      for (const [rowid, counts] of hits) {
        let sum = sums.get(rowid);
        if (!sum)
          sums.set(rowid, (sum = { held: 0, terms: 0, hasMatter: false, isNamed: false, isItsWork: false }));
        sum.held += weight * counts;
        if (term.role !== 'light') sum.terms++;
        if (term.role === 'name' || term.role === 'word') sum.hasMatter = true;
        if (isTellingName && counts >= namesFrom) sum.isNamed = true;
        // Only what stands in a title counts for more than the text does.
        if (mayNameWork && counts > IN_TEXT) sum.isItsWork = true;
      }
    }
    whole *= Math.min(1, Math.sqrt(SHORT_QUESTION_TERMS / telling));
    const shares: Share[] = [];
    for (const [rowid, { held, terms, hasMatter, isNamed, isItsWork }] of sums) {
      const share = held / whole;
      const isMatch = hasMatter && (share >= ENOUGH || isNamed);
      const isEnough = this.#broaden ? isMatch || isItsWork : terms === telling;
      if (isEnough) shares.push({ rowid, share: isMatch ? share : share * BY_WORK_ALONE, isItsWork });
    }
    return shares.toSorted((a, b) => b.share - a.share || b.rowid - a.rowid);
  }

  /** Asks the table only about the best rows, batch by batch: a condition may be dear. */
  #eligible(most: number, condition: SQL | undefined): Row[] {
    const pool: Row[] = [];
    let left = this.#shares();
    for (let size = most; left.length > 0 && pool.length < most; size = BATCH_ROWS) {
      const batch = left.slice(0, size);
      left = left.slice(size);
      const rows = getDb().all<{ rowid: number; id: string }>(
        sql`SELECT rowid, id FROM ${sql.identifier(this.#table)} NOT INDEXED
            WHERE rowid IN ${listOf(batch.map(({ rowid }) => rowid))} AND ${condition}`,
      );
      const ids = new Map(rows.map(({ rowid, id }) => [rowid, id]));
      for (const { rowid, share, isItsWork } of batch) {
        if (share < (pool[0]?.score ?? 0) * SHARE_OF_BEST && !isItsWork) {
          // All that follow are weaker still.
          left = left.filter((other) => other.isItsWork);
          continue;
        }
        const id = ids.get(rowid);
        if (id !== undefined && this.#isWanted(id)) pool.push({ id, rowid, score: share });
      }
    }
    return pool.slice(0, most);
  }

  /** The index's own ranks, which know how often a row holds the words and how long it is. */
  #ranks(pool: readonly Row[]): FtsMatch[] {
    if (pool.length < 2) return pool.map(({ id }) => ({ id, rank: -1 }));
    const places = new Map(pool.map(({ id }, place) => [id, place]));
    const placeOf = ({ id }: FtsMatch) => places.get(id) ?? 0;
    const held = new Set(pool.flatMap(({ rowid }) => this.termsIn(rowid)));
    const anyTerm = [...held].flatMap(({ forms, related }) => [forms, ...related.map(formsOf)]).join(' OR ');
    // Without the plus the index would be searched anew for each row.
    return getSqlite()
      .prepare<[string, string], FtsMatch>(
        `SELECT id, rank FROM ${this.#index}(?) WHERE +rowid IN (SELECT value FROM json_each(?))`,
      )
      .all(anyTerm, JSON.stringify(pool.map(({ rowid }) => rowid)))
      .toSorted((a, b) => a.rank - b.rank || placeOf(a) - placeOf(b));
  }
}

/** 1 for a term that one row holds, towards 0 for one that all hold. */
function rarity(holders: number, rows: number): number {
  const all = rows + PRIOR_ROWS;
  return Math.log(1 + all / holders) / Math.log(1 + all);
}
