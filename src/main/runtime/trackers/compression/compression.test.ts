import { expect, test } from 'vitest';
import type { LlmMessage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { Turn } from '../../turn/turn.ts';
import { historyCompression } from './historyCompression.ts';
import { PhaseAwareCompressor } from './PhaseAwareCompressor.ts';
import { SlidingWindowCompressor } from './SlidingWindowCompressor.ts';
import { extractToolOutcomes } from './toolOutcomes.ts';

const { models } = useModelStandIns();
useTestDatabase();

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
const compressor = (options = {}) =>
  new PhaseAwareCompressor({ thresholdChars: 100, keepRecent: 2, ...options });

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

test('searches keep the ids of their evidence, and only the last results are remembered', () => {
  const hits = JSON.stringify({ hits: [{ evidenceId: 'a' }, {}, { evidenceId: 'b' }] });
  const lines = extractToolOutcomes([
    ...Array.from({ length: 20 }, () => result('read', 'x')),
    result('web_search', hits),
  ]).split('\n');
  expect(lines).toHaveLength(15);
  expect(lines.at(-1)).toBe('- web_search OK: 3 hits — a, b');
});

test('large results count, and a call stays with its result', async () => {
  const messages = [say('Find bids'), call('search'), result('search', 'x'.repeat(200)), say('Go on')];
  models.reply('The owner wants bids.');
  const compressed = await compressor().compress(messages);
  expect(compressed).toEqual([
    say(
      '[Earlier conversation summary]\nThe owner wants bids.\n[End summary — conversation continues below]',
    ),
    ...messages.slice(1),
  ]);
});

test('phases that were reported stay known, also after another summary', async () => {
  const phase = (name: string) => [
    call('report_progress', { phase: name }),
    result('report_progress', '{"error":"x"}'),
  ];
  const long = say('x'.repeat(100));
  models.reply('Research is done.');
  const once = await compressor({ phaseNames: ['research', 'review'] }).compress([
    ...phase('research'),
    long,
    say('Go on'),
  ]);
  expect(once[0]!.content).toMatch(/^\[Phase progress: research\]\n\[Earlier conversation summary\]\n/);
  const { system, messages } = models.requests[0]!.body as { system: unknown; messages: unknown };
  expect(JSON.stringify(system)).toContain(
    'The task has these phases: research, review. Note which phases have been completed.',
  );
  expect(JSON.stringify(messages)).toContain(
    'Summarize this conversation:\\n\\n\\nTools called in this period:\\n- report_progress: FAILED\\n\\n',
  );

  models.reply('All is done.');
  const twice = await compressor().compress([once[0]!, ...phase('review'), long, say('Go on')]);
  expect(twice[0]!.content).toMatch(/^\[Phase progress: research -> review\]\n/);
});

test.each([
  ['short', [say('a'), say('b'), say('c')], compressor()],
  ['of no more messages than are kept', [say('x'.repeat(500)), say('b')], compressor()],
  [
    'within the window of a usual model',
    Array.from({ length: 30 }, () => say('word')),
    new SlidingWindowCompressor(),
  ],
])('a conversation that is %s stays as it is', async (_, messages, chosen) => {
  expect(await chosen.compress(messages)).toBe(messages);
  expect(models.requests).toEqual([]);
});

test('what holds nothing to summarise is left out without a model, and a failing model changes nothing', async () => {
  const empty = [call('read', { path: 'x'.repeat(100) }), say(' '), say('a'), say('b')];
  expect((await compressor().compress(empty))[0]).toEqual(say('[Earlier conversation omitted]'));
  expect(models.requests).toEqual([]);

  const messages = [say('x'.repeat(100)), say('a'), say('b')];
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

test('a few long messages are shortened when the model cannot hold them', async () => {
  const messages = ['a', 'b', 'c'].flatMap((letter) => [say(letter.repeat(190_000)), say('Go on')]);
  const turn = { model: 'gpt-4o', messages, task: { type: 'chat', workspaceId: 'default' } } as Turn;
  models.reply('Two contracts were read.');
  await historyCompression.beforeModelCall?.(turn);
  expect(turn.messages.map(({ content }) => content.slice(0, 5))).toEqual([
    '[Earl',
    'Go on',
    'ccccc',
    'Go on',
  ]);
});
