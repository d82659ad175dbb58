/*
 * Runs real snippets through `runInSandbox` and checks what comes back: a value, or a failure in
 * words that a reader can act on. Endless, greedy and broken snippets must each end in their own
 * message, and prying code must find none of the host's globals. The helpers are called from
 * inside the sandbox, as a snippet would call them. The last test starts a second Node process,
 * since it needs another time zone than the one the tests run in.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { runInSandbox } from './runInSandbox.ts';

/**
 * In milliseconds. Long enough that a slow start is not reported as a timeout in tests that expect
 * another answer.
 */
const NO_HURRY = 50_000;

/**
 * Gives the bare value of a run that succeeded and the whole reply of one that failed, so a failed
 * comparison shows the error text.
 */
const resultOf = async (code: string, args?: Record<string, unknown>) => {
  const answer = await runInSandbox(code, args, NO_HURRY);
  return answer.ok ? answer.result : answer;
};

// Each snippet is endless in another place. The pattern backtracks through the ways to split 60
// letters, `indexOf` walks more than four billion empty slots, and `toJSON` loops only after the
// snippet has returned, while its result is being written as JSON.
test.concurrent.each([
  ['a loop', 'for (;;) {}'],
  ['a loop that catches its own end', 'for (;;) try { for (;;) {} } catch {}'],
  ['a pattern', `return /^(a+)+$/.test('a'.repeat(60) + '!')`],
  ['a built-in function that never looks at the clock', 'return new Array(2 ** 32 - 1).indexOf(1)'],
  ['a result that cannot be finished', 'return { toJSON() { for (;;) {} } }'],
])('%s is stopped in time', async (_, code) => {
  expect(await runInSandbox(code, {}, 400)).toMatchObject({
    ok: false,
    error: 'Execution timed out after 400ms',
  });
});

// The buffers are 4 MB each, so about 32 of them use up the 128 MB. A text of 3e6 characters is
// over the limit for a result, but as an error it is cut to 2000 characters.
test.concurrent.each([
  ['const all = []; for (;;) all.push(new ArrayBuffer(2 ** 22))', /more than 128 MB of memory/],
  ['const all = []; for (;;) all.push({ n: [all.length] })', /more than 128 MB of memory/],
  ['return new Uint8Array(2 ** 30).length', /more than 128 MB of memory/],
  ['const f = () => f() + 1; return f()', /calls itself too deeply/],
  [`return 'x'.repeat(3e6)`, /larger than 2 MB/],
  [`throw 'x'.repeat(3e6)`, /^x{2000}$/],
  ['return new Promise(() => {})', /never settled/],
  [`return import('node:fs')`, /could not load module/],
  ['const a = {}; a.a = a; return a', /circular/],
  ['return (', /^SyntaxError/],
  ['return args.a.b', /^TypeError/],
])('%s fails in plain words', async (code, error) => {
  expect(await resultOf(code)).toMatchObject({ ok: false, error: expect.stringMatching(error) as string });
});

test('code finds no way out, and leaves nothing behind', async () => {
  const args = { list: [1] };
  // The constructor of a constructor is `Function`, which runs its text in the global scope it
  // belongs to. Going through the arguments, a helper and a new error shows that all three doors
  // lead to a global object without Node's names.
  const prying = `
    args.list.push(2);
    globalThis.left = 1;
    const worlds = [args, utils.addDays, new Error()].map((door) => door.constructor.constructor('return this')());
    const names = ['process', 'require', 'fetch', 'setTimeout', 'WebAssembly', 'std', 'os', 'Buffer'];
    return worlds.flatMap((world) => names.filter((name) => name in world));`;
  expect(await resultOf(prying, args)).toEqual([]);
  // The snippet pushed to its own copy, so the caller's list still has one item.
  expect(args).toEqual({ list: [1] });
  // A second run does not see the global that the first one set. It also shows that a promise is
  // awaited and that a set arrives as a list.
  expect(await resultOf('return Promise.resolve(new Set([typeof left]))')).toEqual(['undefined']);
});

test('the helpers', async () => {
  // Pairs of a helper call, written as source text, and the value it must give. In the long sum,
  // "(200.00)" and "-$5" count as negative and "INV 1042" counts as 0, which leaves 3903.5.
  const cases: [string, unknown][] = [
    ['parseCSV("a,b\\r\\n1\\n")', [{ a: '1', b: '' }]],
    [`parseCSV('a;b\\n"x\\n;""y""";2;3', ';')`, [{ a: 'x\n;"y"', b: '2' }]],
    // An inch mark opens no quotation, which would run over the rows below it.
    [
      `parseCSV('a,b\\nPipe 5",1\\nBolt, "x, y"')`,
      [
        { a: 'Pipe 5"', b: '1' },
        { a: 'Bolt', b: ' x, y' },
      ],
    ],
    ['parseCSV("a,b")', []],
    ['parseCSV("")', []],
    ['formatDate("soon")', ''],
    ['formatDate(utils.addDays(new Date(2026, 0, 31, 9, 5), 1), "yyyy-MM-dd HH:mm")', '2026-02-01 09:05'],
    ['formatDate(utils.endOfWeek(new Date(2026, 0, 1)), "dd/MM")', '2026-01-03'],
    ['diffDays(36 * 36e5, 0)', 2],
    ['diffDays(0, 36 * 36e5)', -1],
    ['sortBy(["bb", "c", "aa"], (s) => s.length)', ['c', 'bb', 'aa']],
    ['sumBy([1, "2", "x", null], (n) => n)', 3],
    // As exports of shops, banks and books write them.
    [
      'sumBy(["1,850.00", "$45.50", "(200.00)", "-$5", "€ 1.200,50", "12,50 €", "USD 1,000", "INV 1042"], (n) => n)',
      3903.5,
    ],
    ['sumBy([0.1, 0.2], (n) => n)', 0.3],
    ['groupBy(["constructor"], (s) => s)', { constructor: ['constructor'] }],
    ['countBy([1, "1", 2], (n) => n)', { 1: 2, 2: 1 }],
    ['uniqBy([1, "1", 1], (n) => n)', [1, '1']],
    ['roundTo(1.256, 2)', 1.26],
    ['roundTo(1.005, 2)', 1.01],
  ];
  // All calls go into one list and one run, so results are matched by position, and a single call
  // that throws fails the whole test.
  const code = `return [${cases.map(([call]) => `utils.${call}`).join()}]`;
  expect(await resultOf(code)).toEqual(cases.map(([, result]) => result));
});

// In Sydney the clocks go forward on Sunday 4 October 2026 at 2:00. Midnight of that day still has
// the offset of +10 hours, hence 14:00 UTC on the 3rd, although the Tuesday asked about is already
// at +11.
test('a week starts on Sunday also when the clocks change that night', () => {
  const code = `return utils.startOfWeek('2026-10-06T00:00:00Z')`;
  // The module is imported by its full URL, because code given with `-e` has no file of its own to
  // resolve a relative path from.
  const program = `import(${JSON.stringify(import.meta.resolve('./runInSandbox.ts'))})
    .then(({ runInSandbox }) => runInSandbox(${JSON.stringify(code)}, {}, ${NO_HURRY}))
    .then(({ result }) => console.log(result))`;
  const printed = execFileSync(process.execPath, ['-e', program], { env: { TZ: 'Australia/Sydney' } });
  expect(printed.toString().trim()).toBe('2026-10-03T14:00:00.000Z');
});
