/*
 * Damages a workspace database in nine repeatable ways and checks what opening it saves, once with
 * a day-old copy beside it and once without. A healthy database is built and closed first; each
 * seed then spoils a fresh copy of the whole folder, so no damage adds to another. What a plain
 * read-only connection can still read from the spoiled file is the yardstick for what must be
 * there after the check and the second opening.
 */
import { copyFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, expect, it } from 'vitest';
import { backUpIfDue } from '../backups/keepDailyBackups.ts';
import { closeDb, getSqlite } from '../connection/current.ts';
import { overwritePage } from '../damagePage.fixture.ts';
import { unreadDataNotices } from '../integrity/dataNotices.ts';
import { checkForDamage } from '../integrity/runDeferredIntegrityCheck.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { openWorkspaceDatabase } from './openWorkspaceDatabase.ts';

afterEach(closeDb);

const PAGE_SIZE = 4096;
/**
 * `seed % 3` chooses the kind of damage, so nine seeds give three of each.
 */
const DAMAGES = 9;

const open = (folder: string) => openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0' });

type Orders = Map<number, string>;
const allOrders = (): Orders =>
  new Map(
    getSqlite().prepare<[], [number, string]>('SELECT rowid, id || text FROM orders NOT INDEXED').raw().all(),
  );

/** Some are as long as a letter. */
const addOrders = (first: number, last: number) =>
  getSqlite().exec(
    `WITH RECURSIVE n(i) AS (SELECT ${first} UNION ALL SELECT i + 1 FROM n WHERE i < ${last})
     INSERT INTO orders SELECT 'order ' || i, replace(printf('%.*c', iif(i % 20, i % 9, 900), '+'), '+', 'bread, ') FROM n`,
  );

/** The same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed * 7919;
  return (sides) => {
    // The product stays below 2^53 and is therefore exact. Seed 1 starts at 7919, its first state
    // is 7919 * 48271 = 382258049, and a roll with 8 sides then gives 1.
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
}

function readable(dbPath: string, written: Orders): number[] {
  const damaged = new Database(dbPath, { readonly: true });
  try {
    const read = damaged.prepare('SELECT id || text FROM orders NOT INDEXED WHERE rowid = ?').pluck();
    // Rows are fetched one by one, so a read that fails costs that row alone. A row that reads
    // differently from what was written counts as unreadable too.
    return [...written].flatMap(([row, text]) => {
      try {
        return read.get(row) === text ? [row] : [];
      } catch {
        return [];
      }
    });
  } finally {
    damaged.close();
  }
}

it.each([
  { beside: 'beside a copy of yesterday', hasCopy: true },
  { beside: 'without a copy', hasCopy: false },
])(
  'keeps every entry that a damaged file still holds, and calls nothing complete that is not, $beside',
  async ({ hasCopy }) => {
    const folder = temporaryFolder();
    open(folder);
    getSqlite().exec('CREATE TABLE orders (id TEXT PRIMARY KEY, text TEXT)');
    addOrders(1, 500);
    if (hasCopy) await backUpIfDue(Date.now() - 86_400_000);
    // These 200 rows are in no copy, so only the damaged file itself can give them back.
    addOrders(501, 700);
    const written = allOrders();
    const pages = getSqlite()
      .prepare<[], number>(`SELECT pageno FROM dbstat WHERE name IN ('orders', 'sqlite_autoindex_orders_1')`)
      .pluck()
      .all();
    closeDb();
    const sound = readFileSync(join(folder, 'workspace.db'));

    const outcomes = new Set<string>();
    for (let seed = 1; seed <= DAMAGES; seed++) {
      const copy = join(folder, `damaged ${seed}`);
      mkdirSync(copy);
      // The folders of earlier seeds lie inside this one and are left out.
      for (const file of readdirSync(folder, { withFileTypes: true }))
        if (file.isFile()) copyFileSync(join(folder, file.name), join(copy, file.name));
      const dbPath = join(copy, 'workspace.db');
      const roll = dice(seed);
      const anyPage = () => pages[roll(pages.length)] ?? 0;
      // A piece of the disk that is lost, one that is strange, and a page that was written to the wrong place.
      const damage = [
        () => Buffer.alloc(512),
        () => Buffer.from(Array.from({ length: 512 }, () => roll(256))),
        () => sound.subarray((anyPage() - 1) * PAGE_SIZE).subarray(0, PAGE_SIZE),
      ][seed % 3]!();
      // A piece of 512 bytes lands at one of 8 offsets from 0 to 3584; a whole page has just the
      // offset 0.
      overwritePage(dbPath, anyPage(), damage, roll(PAGE_SIZE / damage.length) * damage.length);
      const stillThere = readable(dbPath, written);

      open(copy);
      await checkForDamage(true);
      // A repair is made while opening, so the file is closed and opened again after the check.
      closeDb();
      open(copy);
      const now = allOrders();
      const told = unreadDataNotices()
        .map(({ text }) => text)
        .join();
      const isComplete = told === '' || told.includes('could read every entry');
      const lost = stillThere.filter((row) => now.get(row) !== written.get(row));
      // Rows may be absent only when the notice admits to gaps.
      const missing = isComplete ? [...written.keys()].filter((row) => !now.has(row)) : [];
      const check = getSqlite().pragma('integrity_check', { simple: true });
      expect({ seed, told, lost, missing, check }).toMatchObject({ lost: [], missing: [], check: 'ok' });
      outcomes.add(isComplete ? 'complete' : 'with gaps');
      closeDb();
    }
    // If one outcome never came up, one of the two promises would have gone untested.
    expect([...outcomes].toSorted()).toEqual(['complete', 'with gaps']);
  },
);
