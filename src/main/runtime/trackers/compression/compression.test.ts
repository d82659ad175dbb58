import { expect, test } from 'vitest';
import type { LlmMessage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useTool } from '../../runtime.fixture.ts';
import type { Turn } from '../../turn/turn.ts';
import { historyCompression } from './historyCompression.ts';
import { PhaseAwareCompressor } from './PhaseAwareCompressor.ts';
import { SlidingWindowCompressor } from './SlidingWindowCompressor.ts';
import { extractToolOutcomes } from './toolOutcomes.ts';

const { models } = useModelStandIns();
useTestDatabase();

/**
 * The tool's name doubles as the call's id, so call and result belong together when they are built
 * with the same name.
 */
const call = (name: string, input: Record<string, unknown> = {}): LlmMessage => ({
  role: 'assistant',
  content: '',
  toolCalls: [{ id: name, name, input }],
});
const result = (toolName: string, text: string): LlmMessage => ({
  role: 'user',
  content: '',
  toolResults: [{ toolCallId: toolName, toolName, result: text }],
});
const say = (content: string): LlmMessage => ({ role: 'user', content });
const answer = (content: string): LlmMessage => ({ role: 'assistant', content });
/**
 * The body is turned into JSON, so expected texts must write line breaks and quotes in their
 * escaped form.
 */
const told = (request = 0) => JSON.stringify(models.requests[request]!.body);
/**
 * A threshold of 100 leaves 50 characters for older messages that stay word for word, and at least
 * 15 must be left to summarise.
 */
const compressor = (options = {}) =>
  new PhaseAwareCompressor({ thresholdChars: 100, keepRecent: 2, ...options });

// Only a leading "Error:" or a filled error field counts as a failure. A null error does not, nor
// does the word inside another field. Evidence changes the line's form: "OK:" then follows the
// name without a colon before it.
test.each([
  ['{"error":"no key"}', 'FAILED'],
  ['Error: offline', 'FAILED'],
  ['{"error":null,"sent":true}', 'OK'],
  ['{"note":"The log says \\"Error: none\\"","sent":true}', 'OK'],
  ['{"evidenceId":"e1","url":"https://a.org","title":"Bids"}', 'OK: e1 https://a.org "Bids"'],
])('the result %s is remembered as %s', (text, line) =>
  expect(extractToolOutcomes([result('send', text)])).toBe(
    `- send${line.startsWith('OK:') ? ' ' : ': '}${line}`,
  ),
);

// Of 21 results the last 15 remain: 14 reads and the search. The hit without an id still counts
// among the three, but adds nothing to the list of ids.
test('searches keep the ids of their evidence, and only the last results are remembered', () => {
  const hits = JSON.stringify({ hits: [{ evidenceId: 'a' }, {}, { evidenceId: 'b' }] });
  const lines = extractToolOutcomes([
    ...Array.from({ length: 20 }, () => result('read', 'x')),
    result('web_search', hits),
  ]).split('\n');
  expect(lines).toHaveLength(15);
  expect(lines.at(-1)).toBe('- web_search OK: 3 hits — a, b');
});

// The cut for two recent messages would fall on the search result, so it moves back to the call
// and three stay. Both instructions fit into the 200 characters for standing messages, while the
// system notice is not counted as said. Bob's letter failed and list_late only reads, so Ada's
// letter alone is listed as done, its body cut after 80 characters.
test('what was said stays word for word; results and prose in between become a summary', async () => {
  useTool({ name: 'list_late', execute: async () => ({}) });
  const recent = [call('search'), result('search', 'x'.repeat(200)), say('Go on')];
  const messages = [
    say('Remind everybody who is late. Never write to Dana.'),
    call('list_late'),
    result('list_late', '{"late":["Ada owes $120"]}'),
    call('send_letter', { to: 'Ada', body: 'x'.repeat(500) }),
    result('send_letter', '{"sent":true}'),
    call('send_letter', { to: 'Bob' }),
    result('send_letter', '{"error":"no address"}'),
    say('[System notice] Look again.'),
    say('Leave Grace out too.'),
    answer('I wrote to Ada.'),
  ];
  models.reply('Ada owes $120. Bob has no address.');
  const once = await compressor({ thresholdChars: 400 }).compress([...messages, ...recent]);
  const [first, second, summary, ...rest] = once;
  expect([first, second]).toEqual([messages[0], messages[8]]);
  expect(summary!.content).toMatch(
    /^\[Earlier conversation summary\]\nAda owes \$120\. Bob has no address\.\n.*Do not make them again:\n- send_letter {"to":"Ada","body":"x{80}…"}\n\[End/,
  );
  expect(rest).toEqual(recent);
  expect(told()).toContain('list_late {}\\n{\\"late\\":[\\"Ada owes $120\\"]}');

  models.reply('Nothing was found.');
  // Half of 900 leaves room for the first summary to stand beside the instructions. It is then
  // left out of the second request, which covers only the search and the long answer.
  const twice = await compressor({ thresholdChars: 900 }).compress([
    ...once,
    answer('x'.repeat(500)),
    say('And?'),
    say('Now?'),
  ]);
  expect(twice.slice(0, 3)).toEqual([first, second, summary]);
  expect(twice.map(({ content }) => content.split('\n')[1])).toContain('Nothing was found.');
  expect(told(1)).not.toContain('Bob has no address');
});

// The answer follows the result with no user message between them, so the result is sent only as
// "list_late: OK". The request must be the very object in the list, because noteAnswered finds its
// place with indexOf.
test('what an answer has told is not read again', async () => {
  models.reply('Ada is late.');
  const request = say('And Bob?');
  const messages = [
    say('Who is late?'),
    call('list_late'),
    result('list_late', 'x'.repeat(200)),
    answer('Ada is late.'),
    request,
    say('He pays by cheque.'),
  ];
  const [question, summary] = await compressor().compress(messages, { request });
  expect(question).toBe(messages[0]);
  expect(summary!.content).toContain(`The user's messages up to "Who is late?" have been answered.`);
  expect(told()).toContain('Tools called in this period:\\n- list_late: OK\\n\\nuser: Who is late?');
  expect(told()).not.toContain('xxx');
});

// The heading names research alone, since only that phase was reported, while the prompt names
// both.
test('phases that were reported stay known', async () => {
  const phase = [call('report_progress', { phase: 'research' }), result('report_progress', '{}')];
  models.reply('Research is done.');
  const chosen = compressor({ phaseNames: ['research', 'review'] });
  const [summary] = await chosen.compress([...phase, answer('x'.repeat(100)), say('Go on'), say('Now')]);
  expect(summary!.content).toMatch(/^\[Phase progress: research\]\n\[Earlier conversation summary\]\n/);
  expect(JSON.stringify(models.requests[0]!.body)).toContain(
    'The task has these phases: research, review. Note which phases have been completed.',
  );
});

// Three different exits: 3 characters are below the limit of 100; 501 are above it, but both
// messages are recent and nothing is left to summarise; 120 are far below the default of 360,000.
test.each([
  ['short', [say('a'), say('b'), say('c')], compressor()],
  ['of no more messages than are kept', [say('x'.repeat(500)), say('b')], compressor()],
  [
    'within the window of a usual model',
    Array.from({ length: 30 }, () => say('word')),
    new SlidingWindowCompressor(),
  ],
])('a conversation that is %s stays as it is', async (_, messages, chosen) => {
  // toBe demands the same array, not an equal copy.
  expect(await chosen.compress(messages)).toBe(messages);
  expect(models.requests).toEqual([]);
});

test('what holds nothing to summarise is left out without a model, and a failing model changes nothing', async () => {
  // The call has no result and the second message is blank, so there is neither text nor outcome
  // to send, although together they are long enough to be worth a summary.
  const empty = [call('read', { path: 'x'.repeat(100) }), say(' '), say('a'), say('b')];
  expect((await compressor().compress(empty))[0]).toEqual(say('[Earlier conversation omitted]'));
  expect(models.requests).toEqual([]);

  const messages = [answer('x'.repeat(100)), say('a'), say('b')];
  models.reply({ fail: 'outOfCredit' });
  expect(await compressor().compress(messages)).toBe(messages);
});

test.each([
  ['gpt-4o', 250_000, 1, /haiku/],
  ['gpt-4o', 250_000, 2, /haiku/],
  ['claude-sonnet-4-6', 500_000, 1, undefined],
  ['claude-sonnet-4-6', 500_000, 2, undefined],
  // More than the usual writer of summaries can read.
  ['claude-sonnet-4-6', 2_000_000, 1, /sonnet/],
])('for %s, %i characters in %i steps are summarised by %s', async (model, chars, steps, writer) => {
  // One step leads to the sliding window and two to the phase-aware compressor; both must follow
  // the window of the turn's own model.
  const compiledSteps = Array.from({ length: steps }, () => ({ title: 'Step' }));
  const messages = Array.from({ length: 40 }, () => say('x'.repeat(chars / 40)));
  const task = { type: 'playbook-step', workspaceId: 'w', compiledSteps };
  const turn = { task, model, messages } as Turn;
  if (writer) models.reply('A summary.');
  await historyCompression.beforeModelCall?.(turn);
  expect(models.requests.map((request) => request.model)).toEqual(
    writer ? [expect.stringMatching(writer)] : [],
  );
  expect(turn.messages.length < 40).toBe(writer !== undefined);
});

// Six messages are fewer than the 12 that may stay, so only their length forces a cut. Counted
// from the newest, one text of 190,000 characters fits and a second does not, which keeps three.
// Of the older ones, the short "Go on" stands and both long texts go into the summary.
test('a few long messages are shortened when the model cannot hold them', async () => {
  const messages = ['a', 'b', 'c'].flatMap((letter) => [say(letter.repeat(190_000)), say('Go on')]);
  const turn = { model: 'gpt-4o', messages, task: { type: 'chat', workspaceId: 'default' } } as Turn;
  models.reply('Two contracts were read.');
  await historyCompression.beforeModelCall?.(turn);
  expect(turn.messages.map(({ content }) => content.slice(0, 5))).toEqual([
    'Go on',
    '[Earl',
    'Go on',
    'ccccc',
    'Go on',
  ]);
});

test('a hundred rounds stay readable, and keep what was said', async () => {
  const task = { type: 'playbook-step', workspaceId: 'w', userMessage: 'Never write to Dana.' };
  // The briefing contains userMessage, so the hook takes it for the request, and it stays whatever
  // its length.
  const briefing = say(`What the owner noted.\n\n${task.userMessage}`);
  const steers = ['Leave Grace out.', 'Round all figures.'].map(say);
  const turn = { task, model: 'claude-haiku-4-5', messages: [briefing] } as unknown as Turn;
  let answers = 0;
  for (let round = 0; round < 100; round++) {
    const id = `read_${round}`;
    turn.messages = [...turn.messages, call(id), result(id, `${round}`.padEnd(15_000, 'x'))];
    // Rounds 30 and 70 add the first and the second steer.
    if (round % 40 === 30) turn.messages = [...turn.messages, steers[Math.floor(round / 40)]!];
    if (round % 9 === 0) turn.messages = [...turn.messages, say('[System notice] Look again.')];
    // Queues a new reply only once the last one was used, so exactly one is waiting before each
    // round.
    if (models.requests.length === answers) models.reply(`Read ${++answers} times.`);
    await historyCompression.beforeModelCall?.(turn);

    expect(JSON.stringify(turn.messages).length).toBeLessThan(500_000);
    for (const [at, { toolResults }] of turn.messages.entries()) {
      // Each result must directly follow its own call, wherever the cut fell.
      if (toolResults) expect(turn.messages[at - 1]?.toolCalls?.[0]?.id).toBe(toolResults[0]!.toolCallId);
    }
  }
  expect(turn.messages).toEqual(expect.arrayContaining([briefing, ...steers]));
  // Uncut, the results alone would reach 1,500,000 characters. The bound also shows that a
  // compression frees room for many rounds.
  expect(models.requests.length).toBeLessThan(8);
});
