import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { ensureBuilds } from '../builds.js';
import { exitCode, inProject, spawnNode } from '../project.js';

/**
 * How far a figure may lie above its limit before it counts as broken. The same code on the same
 * machine varies by about this much from run to run.
 */
const NOISE = 0.2;

/** What each figure was on this machine, by its name. What has got worse is compared with the better one until then. */
const BEFORE_FILE = inProject('.cache/figures.json');

/** Measures each bench/*.bench.ts in a process of its own, one after the other. */
export async function run({ args }) {
  const names = readdirSync(inProject('bench')).filter((name) => name.endsWith('.bench.ts'));
  const chosen = names.filter(
    (name) => args.length === 0 || args.some((arg) => name.includes(path.basename(arg))),
  );
  const rows = [];
  await ensureBuilds('window', 'main');
  let failed = chosen.length === 0;
  if (failed) console.error('There is nothing to measure.');
  for (const name of chosen) {
    const child = spawnNode([inProject('scripts/runBench.js'), inProject('bench', name)], {
      stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
    });
    let output = '';
    child.stdio[3].on('data', (chunk) => (output += chunk));
    if ((await exitCode(child)) === 0) rows.push(...JSON.parse(output));
    else failed = true;
  }
  console.log(table(rows));
  const before = existsSync(BEFORE_FILE) ? JSON.parse(readFileSync(BEFORE_FILE, 'utf8')) : {};
  const { worse, figures } = compare(rows, before);
  if (worse.length > 0) {
    console.log(`\nWorse than before on this machine:\n${worse.join('\n')}`);
    console.log('If that is meant, remove .cache/figures.json, and the next figures count.');
  }
  mkdirSync(path.dirname(BEFORE_FILE), { recursive: true });
  writeFileSync(BEFORE_FILE, JSON.stringify(figures, undefined, 2));
  return failed || rows.some(isBroken) ? 1 : 0;
}

/** Every figure is one that should be small: a time, a size. */
export const isBroken = ({ value, limit }) => limit !== undefined && value > limit * (1 + NOISE);

/** Both measurements vary, and what takes less than a millisecond varies most. */
const isWorse = (value, before) => value > before * (1 + 2 * NOISE) && value - before > 1;

/** Names what has got worse, and says what the next figures are compared with. */
export function compare(rows, before) {
  const worse = rows.filter(({ name, value }) => isWorse(value, before[name]));
  const sound = rows.filter((row) => !worse.includes(row)).map(({ name, value }) => [name, value]);
  return {
    worse: worse.map(
      ({ name, value, unit }) => `${name}: ${format(value)} ${unit}, was ${format(before[name])}`,
    ),
    figures: { ...before, ...Object.fromEntries(sound) },
  };
}

export function table(rows) {
  const cells = rows.map((row) => [
    row.name,
    `${format(row.value)} ${row.unit}`,
    row.limit === undefined ? '' : `limit ${format(row.limit)} ${row.unit}`,
    isBroken(row) ? 'TOO MUCH' : '',
  ]);
  const widths = [0, 1, 2].map((column) => Math.max(...cells.map((row) => row[column].length)));
  const line = ([name, value, limit, mark]) =>
    `${name.padEnd(widths[0])}  ${value.padStart(widths[1])}  ${limit.padStart(widths[2])}  ${mark}`.trimEnd();
  return cells.map(line).join('\n');
}

const format = (value) => String(Number(value.toPrecision(value >= 100 ? 4 : 3)));
