/*
 * Runs `verify` against a test database, the evidence of one run and queued model replies, and
 * tests the format check and the repair helpers beside it. The evidence is written before each
 * test under the workspace and run that `check` passes on. `check` sets attempt 2, at which the
 * critic is not asked; tests about the critic pass attempt 1, queue a reply with `models.reply`
 * first and then look at what `models.requests` has recorded.
 */
import { beforeEach, expect, test } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { insertMemoryItem, saveOrganizationFact } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { runStaging } from '../records/runStaging.ts';
import { buildRepairHint, stripFabricatedUrlsToWarnings } from './repair.ts';
import { validateFormat } from './validateFormat.ts';
import { verify, type VerificationRequest } from './verify.ts';

useTestDatabase();

const { models } = useModelStandIns();

// Gives the run two known addresses, the page's own and the one quoted in its content. The first
// two cases of the table below rest on them.
beforeEach(() => {
  runWorkbench.writeEvidence({
    task: { workspaceId: 'w', runId: 'run' },
    sourceTool: 'fetch_web',
    url: 'https://a.org/page',
    content: 'It quotes https://quoted.org/x.',
  });
});

/**
 * The outcome is "ok" even where the output holds an error, as the code that reads a trace goes by
 * `output.error`.
 */
const result = (tool: string, output: unknown): AgentEvent => ({
  type: 'tool_result',
  tool,
  output,
  durationMs: 1,
  outcome: 'ok',
  id: tool,
});

const check = (content: string, more: Partial<VerificationRequest> = {}) =>
  verify({
    workspaceId: 'w',
    content,
    artifactType: 'document',
    scopeId: 'run',
    trace: [],
    attempt: 2,
    ...more,
  });

/** The number of a record of a site that was read, where no such record was seen. */
const madeUp = 'https://a.org/bids/4471902';

// A row holds the text, what differs from the defaults of `check`, and the kinds expected.
// Spelling of the host, a closing slash, tracking parameters and the fragment make no other
// address. An address passes when it comes from the original content, a search result or
// `isGivenAddress`; from `run_code` it brings a warning. The refusal that the output tool repeats
// gives it no source. Without a `scopeId` it is not reported. Each use of an unknown citation is
// an issue of its own.
test.each<[string, Partial<VerificationRequest>, string[]]>([
  ['https://A.org/page/?utm_source=x#top', {}, []],
  ['https://quoted.org/x', {}, []],
  [madeUp, { originalContent: madeUp }, []],
  [madeUp, { trace: [result('web_search', { url: madeUp })] }, []],
  [madeUp, { isGivenAddress: (url) => url === madeUp }, []],
  ['https://crm.org/x', { trace: [result('run_code', 'https://crm.org/x')] }, ['url_from_unverified_tool']],
  [madeUp, {}, ['fabricated_url']],
  [
    madeUp,
    { trace: [result('output', { error: `URL not found in evidence: ${madeUp}` })] },
    ['fabricated_url'],
  ],
  [madeUp, { scopeId: null }, []],
  [
    '{"slides":[{"elements":[{"content":{"src":"data:image/png;base64,xx","url":"https://a.org/bids/4471902"}}]}]}',
    { artifactType: 'slides' },
    ['fabricated_url'],
  ],
  [
    'One [cite:1], twice [cite:2] [cite:2]',
    { citations: [{ index: 1 }] },
    Array(2).fill('unresolved_citation'),
  ],
  ['The latest version is out.', {}, ['undated_claim']],
  ['The latest version came out in 2026.', {}, []],
])('%s with %j gives %j', async (content, more, expected) => {
  const { ok, issues, warnings } = await check(content, more);
  // Issues stand before warnings here, and `toEqual` compares the order too.
  expect([...issues, ...warnings].map(({ kind }) => kind)).toEqual(expected);
  expect(ok).toBe(issues.length === 0);
});

test('a page that the author knows by heart stays, and its reader is told', async () => {
  const url = 'https://gateway.ohio.gov/';
  // The same kind as for `madeUp`, but let pass: it arrives as a warning marked `downgraded`, and
  // `ok` stays true.
  expect(await check(`File it at ${url}`)).toEqual({
    ok: true,
    issues: [],
    warnings: [{ kind: 'fabricated_url', url, downgraded: true }],
  });
});

test('counts rows that were never staged', async () => {
  const task = { workspaceId: 'w', runId: 'run' };
  const keys = Array.from({ length: 14 }, (_, index) => `${index}`);
  for (const key of keys) runStaging.stageRecord(task, 'bids', key, {});
  // Ten rows below the separator and the five items of the JSON list make 15 entries in the
  // content.
  const table = ['| a |', '|---|', ...Array<string>(10).fill('| 1 |')].join('\n');
  const content = `${table}\n\n\`\`\`json\n[1, 2, 3, 4, 5]\n\`\`\``;
  // What a search left behind does not make every later table suspicious.
  expect((await check(content)).warnings).toEqual([]);
  // Finalises 12 of the 14 staged records, and 15 - 12 gives the 3 expected below. Counting the
  // staged ones would give 1.
  runStaging.finalizeRecords(task, 'bids', keys.slice(2));
  expect((await check(content)).warnings).toEqual([{ kind: 'unstaged_rows', count: 3, collection: '*' }]);
});

test('asks the critic about a clean first draft only, and goes on without an answer', async () => {
  const finding = { excerpt: 'Fine', reason: 'The page says nothing of it' };
  // The only reply queued for the next three checks; the second is no first attempt and the third
  // has an issue, so neither may reach the model.
  models.reply(JSON.stringify({ unsupported: [finding] }));
  const { warnings } = await check('Fine', { attempt: 1 });
  expect(warnings).toEqual([{ kind: 'unsupported_claim', ...finding }]);
  await check('Fine', { attempt: 2 });
  await check(madeUp, { attempt: 1 });
  expect(models.requests).toHaveLength(1);
  // Holds both braces and so gets as far as `JSON.parse`, which throws. A reply without braces
  // would pass as one without findings.
  models.reply('{"unsupported": [}');
  expect((await check('Fine', { attempt: 1 })).warnings).toMatchObject([{ kind: 'verifier_unavailable' }]);
});

test('the critic sees the files and the wish that a price came from, not only the pages', async () => {
  const trace = [result('read_text_file', 'Brass: $140'), result('read_text_file', { error: 'Not there' })];
  models.reply('{"unsupported": []}');
  await check('Brass costs $140', { attempt: 1, trace, wish: 'Fourteen signs' });
  const shown = JSON.stringify(models.requests[0]?.body);
  // As JSON the request is a single line, so `.*` spans all of it and the pattern also fixes the
  // order: wish, file, page.
  expect(shown).toMatch(/Fourteen signs.*Brass: \$140.*It quotes https:\/\/quoted.org\/x\./);
  expect(shown).not.toContain('Not there');
});

test('the critic reads once what a mailbox answered, however many links it holds', async () => {
  // The line ends and quotes are escaped in the trace but not in the evidence, so the two match
  // only once escapes and punctuation are taken out.
  const mails = 'From: Hana\nBrass: $140 "net"\nUnsubscribe: https://a.org/x https://a.org/y';
  for (const url of ['https://a.org/x', 'https://a.org/y'])
    runWorkbench.writeEvidence({
      task: { workspaceId: 'w', runId: 'run' },
      sourceTool: 'mail',
      url,
      content: mails,
    });
  // Puts the price behind the cap for one source. With the opening quote of its JSON, the first
  // 4000 characters end one dash before the last; the rest has to arrive as a source of its own.
  const filler = `${'-'.repeat(4000)} Copper: $90`;
  const trace = [result('mcp_mail_search', [{ type: 'text', text: mails }]), result('mcp_mail_read', filler)];
  models.reply('{"unsupported": []}');
  await check('Brass costs $140', { attempt: 1, trace });
  const shown = JSON.stringify(models.requests[0]?.body);
  expect(shown.match(/Brass: \$140/g)).toHaveLength(1);
  expect(shown).toContain('Copper: $90');

  // Later answers may leave no room for this one.
  const later = Array.from({ length: 5 }, (_, index) => result('read_text_file', `File ${index}`));
  // The five newest answers now take all places for other sources. The mail can only come from the
  // evidence, where it is filed under two links and must still be shown once.
  models.reply('{"unsupported": []}');
  await check('Brass costs $140', { attempt: 1, trace: [...trace, ...later] });
  expect(JSON.stringify(models.requests[1]?.body).match(/Brass: \$140/g)).toHaveLength(1);
});

test('the critic knows what every author is told of the owner', async () => {
  // The name is stored for the default workspace, yet it is expected in a prompt for "w".
  upsertSetting(DEFAULT_WORKSPACE_ID, 'user_name', 'Rob Hale');
  saveOrganizationFact('w', 'VAT number', 'GB 123');
  insertMemoryItem({ workspaceId: 'w', type: 'long_term', source: 'agent', content: 'An hour costs 68.' });
  models.reply('{"unsupported": []}');
  // The 272 is 4 × 68, and the 68 stands in the remembered item alone. Name and number are in the
  // draft too, so the pattern below ends at the draft's heading to prove that they came with the
  // sources.
  await check('Rob Hale, GB 123: 4 hours cost 272', { attempt: 1 });
  expect(JSON.stringify(models.requests[0]?.body)).toMatch(
    /Rob Hale.*GB 123.*An hour costs 68.*Draft artifact/,
  );
});

test('the critic reads the passages that a name, a figure or an address of the draft comes from', async () => {
  // Some 2000 characters on either side of the address. It also holds "write" and "questions" in
  // small letters, which keeps "Write" and "Questions" in the draft from being taken for names.
  const filler = ' Write to the point. They write back with questions.'.repeat(40);
  const texts = [
    `${filler}Own mail addresses: ada@signworks.example.${filler}`,
    'Invoice 1042 to Nordhaven: 231.50',
    'Invoice 1042, an older draft of it',
  ];
  models.reply('{"unsupported": []}');
  const draft =
    'Credit note for invoice 1042 to Nordhaven: 231.50. Questions? Write to ada@signworks.example';
  await check(draft, { attempt: 1, textsRead: () => texts });
  // The draft holds the same address and figures, so only what stands before its heading shows
  // what was quoted.
  const [before = ''] = (models.requests[0]?.prompt ?? '').split('## Draft artifact');
  expect(before).toContain('Own mail addresses: ada@signworks.example');
  expect(before).toContain(texts[1]);
  // Both invoice texts hold 1042; the one that comes first in the list is quoted.
  expect(before).not.toContain('older');
  // Of the long text only what stands around the address.
  expect(before.length).toBeLessThan(1500);
});

test('the critic reads whole lines of a list, also of one that a tool has answered as JSON', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => `Sign ${index + 10}: ${index + 10},450.75 net`);
  // Encoded twice, so a line end arrives as two backslashes and an n. Unless that is undone, the
  // list is one long line and "Sign" runs into the n.
  const list = JSON.stringify([{ type: 'text', text: JSON.stringify(`Prices\n${rows.join('\n')}`) }]);
  models.reply('{"unsupported": []}');
  // 41450.75 has to find "41,450.75", as both mean one figure. The 2.5 stands in no row.
  await check('Sign 41 costs 41450.75, less 2.5 percent', { attempt: 1, textsRead: () => [list] });
  const quoted = models.requests[0]?.prompt.match(/^.*net$/gm) ?? [];
  expect(quoted).toContain('Sign 41: 41,450.75 net');
  // Every quoted line has to be a complete row; one cut to "450.75 net" would fail here.
  expect(rows).toEqual(expect.arrayContaining(quoted));
  // What is made up could otherwise stand in a part that the critic does not see.
  expect(models.requests[0]?.prompt).toMatch(
    /in nothing that the author has read.*\nReport those .*:\n2\.5\n/,
  );
});

test('a figure that the author has read in another form is not taken for made up', async () => {
  // Holds the draft's figures in other forms: 14.30 as "14:30", 19 % as 0.19, the year 27 as 2027.
  // 149 and 21 do stand here, but apart, so they do not vouch for 149.21.
  const read =
    '{"start":"2024-03-14T14:30:00Z","total":1850.00} INV-1042, 0171/2345678, 12kg at 0.19 VAT, 149 in 21, due 2027-01-04, +15551234567\nada@berg.example';
  models.reply('{"unsupported": []}');
  const draft = `Am 14.03.2024 um 14.30 Uhr: 12 kg für 1 850,00 EUR mit 19 %. Rechnung 1042, Telefon 0171 2345678, fällig 04.01.27.
March 14, 2024, (555) 123-4567, [Ada](mailto:Ada@berg.example), and 149.21 that nobody has named.`;
  // Encoding turns the line end before the address into a backslash and an n; left so, the address
  // would begin with that n and not be found.
  await check(draft, { attempt: 1, textsRead: () => [JSON.stringify(read)] });
  // The line end right behind 149.21 proves that no other figure was reported.
  expect(models.requests[0]?.prompt).toMatch(
    /in nothing that the author has read.*\nReport those .*:\n149\.21\n/,
  );
});

const table = (...rows: string[]) => rows.join('\n');
// A null stands for no fault. The escaped pipe does not split its cell, so that row has two cells
// like its header.
test.each([
  ['table', table('| a | b |', '|---|---|'), null],
  ['table', table('| a | b |', '|---|---|', '| 1 \\| 2 | 3 |'), null],
  ['table', table('| a | b | c |', '|---|---|---|', '| 1 | 2 | 3 | 4 |'), 'found 3, 4 columns'],
  ['table', 'No table', 'found no table rows'],
  ['bullets', '- one', 'fewer than 2'],
  ['bullets', '- one\n 2. two', null],
  ['json', 'Here it is:\n```json\n{"a": 1}\n```', null],
  ['json', '{a: 1}', 'valid JSON'],
  ['slides', '# One', '--- separators'],
  ['prose', '', null],
])('as %s, %j has the fault %s', (format, content, fault) => {
  const [issue] = validateFormat(content, format);
  // Without a fault the list of issues is empty and its first entry undefined.
  if (fault === null) expect(issue).toBeUndefined();
  else expect(issue).toMatchObject({ expected: format, detail: expect.stringContaining(fault) });
});

test('after failed repairs the text goes without its made-up addresses, and says so', async () => {
  // The address stands here twice, once with a closing slash. That makes one issue, whose removal
  // has to clear both places and counts as 1.
  const content = `See ${madeUp} and ${madeUp}/ [cite:3]`;
  const checked = await check(content);
  expect(buildRepairHint(checked)).toBe(
    [
      'The artifact could not be saved because of the following issues:',
      `- URL not found in evidence: ${madeUp}`,
      '- [cite:3] has no matching entry in the citations array',
      '',
      'Fix: Remove or replace fabricated URLs with ones from your evidence. Use `list_evidence` to see available sources. Add missing citation entries to the citations array. Then re-call the output tool.',
    ].join('\n'),
  );
  const stripped = stripFabricatedUrlsToWarnings(checked, content);
  expect(stripped.content).not.toContain('4471902');
  expect(stripped.strippedCount).toBe(1);
  // The citation cannot be stripped from the text, but it is kept as a warning, in the order of
  // the issues.
  expect(stripped.warnings).toEqual([
    { kind: 'fabricated_url', url: madeUp, repair_failed: true },
    { kind: 'unresolved_citation', index: 3, repair_failed: true },
  ]);
});
