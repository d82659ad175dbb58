import { beforeEach, expect, it, vi } from 'vitest';
import { feedItems, getDb, getSqlite, timestamp, upsertSetting, workflowRuns } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { answerAboutWiki } from '#tests/support/standIns/offline/wiki.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { listOrganizationFacts, saveOrganizationFact } from '../company/organizationFacts.ts';
import { addKnowledgeDoc } from '../docs/docStore.ts';
import { insertMemoryItem } from '../memory/memoryItems.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { distillGaps } from './distillGaps.ts';
import { answerGap, dismissGap, publishOpenGaps } from './gapCards.ts';
import { describeEvidence, listGaps, openGapRunIds } from './gapRecords.ts';
import { recordGapSignal, runGapDistillSafe, startGapDistills } from './recordGapSignal.ts';
import { collectDerivedSignals, listOpenSignals, type GapSignal, type GapSignalInput } from './signals.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns({ answer: (request) => [answerAboutWiki(request) ?? ''] });

// The time of a workspace's last pass that failed outlives the database.
let workspaceId = '';
beforeEach(() => {
  workspaceId += 'w';
});

/**
 * Goes through recordGapSignal, which logs a failure instead of throwing it, so a signal that
 * could not be stored shows up only as missing from open().
 */
const signal = (question: string, more: Partial<GapSignalInput> = {}) =>
  recordGapSignal({ workspaceId, kind: 'ask_unanswered', question, ...more });
const open = () => listOpenSignals(workspaceId).map(({ question }) => question);
/**
 * Finds open gaps only: read the id before the gap is answered or dismissed, or the result is an
 * empty string.
 */
const gapId = (key: string) => listGaps(workspaceId, 'open').find(({ factKey }) => factKey === key)?.id ?? '';
const cards = () => getDb().select().from(feedItems).all();
const shown = () =>
  cards()
    .filter(({ state }) => state === 'active')
    .map(({ payload }) => String(payload?.factKey));
/**
 * One gap as the model would return it. The signalRefs are positions in the list of signals the
 * pass offered, not ids.
 */
const entry = (factKey: string, signalRefs: number[], more = {}) => ({
  factKey,
  label: 'L',
  question: `${factKey}?`,
  answerShape: 'text',
  signalRefs,
  ...more,
});

// Of the five scopes three are stored. Run a is new; its repeat with a chat is matched by the run
// alone and dropped; run b is new. Chat s is new as well, because the dropped repeat never left a
// row with that session. Without run or chat the question is compared with the whole workspace,
// and so is a duplicate.
it('records a question once in a run or a chat', () => {
  for (const scope of [
    { runId: 'a' },
    { runId: 'a', sessionId: 's' },
    { runId: 'b' },
    { sessionId: 's' },
    {},
  ])
    signal(' Which\n size? ', scope);
  signal(' \n');
  expect(open()).toEqual(['Which size?', 'Which size?', 'Which size?']);
  getSqlite().exec('DROP TABLE knowledge_gap_signals');
  expect(() => signal('Lost')).not.toThrow();
});

// Only run 1 counts: 2 is inbox work, 3 and 4 have a list with one entry, 5 was interactive, and
// the start of 6 sorts before the given time. Of the documents only the one in the Context folder
// is looked at, and its placeholder is reported without the bold marks.
it('finds empty unattended runs and unfilled context documents, each once', () => {
  const run = {
    workspaceId,
    agentId: 'a',
    status: 'completed',
    approvalPolicy: 'unattended',
    startTime: timestamp(),
  } as const;
  getDb()
    .insert(workflowRuns)
    .values([
      { ...run, id: '1', playbookName: 'Weekly report' },
      { ...run, id: '2', playbookName: 'Inbox triage' },
      { ...run, id: '3', outputs: ['report'] },
      { ...run, id: '4', outputs: { _quality: 1, items: ['report'] } },
      { ...run, id: '5', approvalPolicy: 'interactive' },
      { ...run, id: '6', startTime: '2020' },
    ])
    .run();
  for (const folder of ['Context', 'General'])
    addKnowledgeDoc({
      workspaceId,
      title: folder,
      folder,
      content: 'We are [Your **company**], since 1990.',
    });
  collectDerivedSignals(workspaceId, '2021');
  // The second round must add nothing: the run is recognised by its id, the document by the
  // wording of its question.
  collectDerivedSignals(workspaceId, '2021');
  expect(open().toSorted()).toEqual([
    '"Context" still has template placeholders: [Your company]',
    'Weekly report finished without producing anything.',
  ]);
});

// Each case pairs the reason a pass gives for not running with the step that provokes it. In the
// last one both signals become empty searches of the same run, which is not enough to ask the
// model.
it.each<[string, () => void]>([
  ['disabled', () => upsertSetting(workspaceId, 'home.knowledgeGaps', 'false')],
  ['over_budget', () => spendTheBudget(workspaceId)],
  ['no_model', () => void (credentials.keys = {})],
  ['llm_failed', () => models.reply({ fail: 'invalidKey' })],
  ['bad_output', () => models.reply('{"gaps":{}}')],
  ['no_signals', () => getSqlite().exec(`UPDATE knowledge_gap_signals SET kind = 'retrieval_empty'`)],
])('keeps the signals when a pass ends with %s', async (reason, prepare) => {
  signal('Terms?', { runId: 'r' });
  signal('Area?', { runId: 'r' });
  // Has to come after the signals, since the last case rewrites rows that are already stored.
  prepare();
  expect(await distillGaps(workspaceId)).toMatchObject({ ran: false, reason });
  // Both signals stay unconsumed, so a later pass can still use them.
  expect([open().length, cards()]).toEqual([2, []]);
});

it('believes only what the signals bear out, and asks the model only about news', async () => {
  // The fact makes the area entry below pointless: no gap may be created for what is already
  // known.
  saveOrganizationFact(workspaceId, 'Area', 'Oslo');
  signal('Expired');
  signal('Uncited');
  signal('Noise');
  signal('Search', { kind: 'retrieval_empty' });
  signal('Terms?', { kind: 'ask_unattended', runId: 'r' });
  signal('Days?', { kind: 'ask_answered', answer: ' 30 days ', runId: 'chatty' });
  // Spreads the signals out so that their order is certain. Row 1 becomes 90 days old, row 2 is 8
  // hours old and row 6 is 4 hours old. From the newest, the positions are 0 Days?, 1 Terms?, 2
  // Search, 3 Noise and 4 Uncited.
  getSqlite().exec(`UPDATE knowledge_gap_signals SET created_at =
    strftime('%Y-%m-%dT%H:%M:%fZ', 'now', iif(rowid = 1, '-90 days', (rowid - 10) || ' hours'))`);
  // The first two entries have keys that normalise to the same one and end up as one gap, resting
  // on signals 0 and 1. The others each fail: the area is known, one search proves too little, -1
  // and 99 point at nothing, and the last has no question.
  const gaps = [
    entry('Payment Terms', [0, 0, 99], { answerShape: 'choice', options: ['14', ' 14', '30'] }),
    entry('payment_terms', [1]),
    entry('area', [4]),
    entry('searched', [2]),
    entry('invented', [-1, 99]),
    { factKey: 'broken' },
  ];
  models.reply(`\`\`\`json\n${JSON.stringify({ gaps, ignoredRefs: [0, 3, 'x'] })}\n\`\`\``);
  // The first call enters the workspace in the in-flight set before it first waits, so the second
  // finds it there and returns undefined without a pass of its own.
  expect(await Promise.all([runGapDistillSafe(workspaceId), runGapDistillSafe(workspaceId)])).toEqual([
    { ran: true, created: 1, updated: 0 },
    undefined,
  ]);
  // Noise was consumed because the reply ignored it, and Expired because of its age. Search and
  // Uncited were cited but led to no gap, so they stay open.
  expect(open()).toEqual(['Search', 'Uncited']);
  // The options lose the duplicate that differs only by a space, and the proposed value is the
  // trimmed answer from the chat.
  expect(cards()).toMatchObject([
    {
      importance: 80,
      payload: { question: 'Payment Terms?', options: ['14', '30'], proposedValue: '30 days' },
    },
  ]);
  // Two signals are still open, but the model has seen both, so they are no reason for another
  // call.
  expect(await distillGaps(workspaceId)).toMatchObject({ reason: 'no_signals' });

  // A new run makes this a new signal, and as the newest it takes position 0. The key with a space
  // finds the existing gap, which is updated instead of doubled.
  signal('Terms?', { runId: 'later' });
  models.reply(JSON.stringify({ gaps: [entry('payment terms', [0])] }));
  expect(await distillGaps(workspaceId)).toEqual({ ran: true, created: 0, updated: 1 });
  // The run chatty is absent: its question was answered, so that run did not go without.
  expect([...openGapRunIds(workspaceId)]).toEqual(['r', 'later']);
  const why =
    'Your agents asked twice and went ahead without an answer; you answered it once in a chat, but it was never saved.';
  expect(cards()).toMatchObject([{ importance: 90, payload: { why, proposedValue: '30 days' } }]);
});

it('asks the model once about searches that prove nothing, until another one is in vain', async () => {
  const search = (question: string) => signal(question, { kind: 'retrieval_empty', runId: question });
  const asked = () => models.requests.length;
  search('Stall fee');
  search('Hours');
  // Each rests on one search, and both stay open.
  models.reply(JSON.stringify({ gaps: [entry('fee', [0]), entry('hours', [1])] }));
  expect(await distillGaps(workspaceId)).toMatchObject({ ran: true, created: 0 });
  // A fresh question does cause a call, the second one, but the searches that were already judged
  // are left out of it.
  signal('Terms?');
  await distillGaps(workspaceId);
  expect([asked(), JSON.stringify(models.requests.at(-1)?.body)]).toEqual([
    2,
    expect.not.stringContaining('Stall fee'),
  ]);
  expect(await distillGaps(workspaceId)).toMatchObject({ reason: 'no_signals' });
  // One more empty search brings the old ones back into the request, since together they may now
  // prove something.
  search('Fee of the stall');
  await distillGaps(workspaceId);
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Stall fee');
});

it('shows the three weightiest questions, and the next when one is settled', async () => {
  // Records One three times, Two twice and Three once, each time in another run. The loop does not
  // run for Four, which gets its single signal below.
  ['One', 'Two', 'Three', 'Four'].forEach((question, index) => {
    for (let run = 0; run < 3 - index; run++) signal(question, { runId: `${run}` });
  });
  signal('Four');
  await distillGaps(workspaceId);
  expect(shown().toSorted()).toEqual(['one', 'three', 'two']);

  const [one, two] = [gapId('one'), gapId('two')];
  // Neither a blank answer nor another workspace's id may settle the gap, so it is still open for
  // the real answer that follows.
  expect(() => answerGap(workspaceId, one, ' ')).toThrow('an answer is required');
  expect(() => answerGap('other', one, 'Yes')).toThrow('unknown gap');
  answerGap(workspaceId, one, 'Yes');
  dismissGap(workspaceId, two);
  expect(() => answerGap(workspaceId, two, 'Yes')).toThrow('this question was already dismissed');
  expect(listOrganizationFacts(workspaceId)).toMatchObject([{ factKey: 'one', value: 'Yes' }]);
  expect(shown().toSorted()).toEqual(['four', 'three']);

  // A fact entered elsewhere settles the gap too once the gaps are published again. Asking Two
  // again does not revive it after its dismissal, which leaves Four alone.
  saveOrganizationFact(workspaceId, 'Three', 'Entered in the settings');
  publishOpenGaps(workspaceId);
  signal('Two', { runId: 'again' });
  await distillGaps(workspaceId);
  expect([shown(), listGaps(workspaceId, 'open').length]).toEqual([['four'], 1]);
});

it('asks nothing that was remembered of the chat in which the owner said it', async () => {
  // Subscribes to memory.saved; without it the events emitted below would reach nobody.
  const stop = startGapDistills();
  const remember = (sessionId: string, content: string) => {
    insertMemoryItem({ workspaceId, type: 'long_term', source: 'agent', sessionId, content });
    eventBus.emit({ type: 'memory.saved', sessionId });
  };
  const answered = { kind: 'ask_answered', sessionId: 'invoice', answer: '68' } as const;
  signal('Rate?', answered);
  signal('Area?');
  await distillGaps(workspaceId);
  expect(shown().toSorted()).toEqual(['area', 'rate']);
  // No signal came from this chat, so no workspace is published again and both cards stay.
  remember('another chat', 'Dave drives the second van.');
  expect(shown()).toHaveLength(2);
  // The answer was given in this chat and a lasting memory followed it, so the card goes as soon
  // as the event is emitted, without a pass.
  remember('invoice', 'An hour costs 68.');
  expect(shown()).toEqual(['area']);

  // Here the memory is saved before any pass has seen the question, so there is nothing left to
  // ask the model about.
  signal('Price?', { ...answered, sessionId: 'quote' });
  remember('quote', 'A visit costs 45.');
  expect(await distillGaps(workspaceId)).toMatchObject({ reason: 'no_signals' });
  signal('Terms?');
  await distillGaps(workspaceId);
  expect(JSON.stringify(models.requests.at(-1)?.body)).toMatch(/remembered.*A visit costs 45/);

  // What lacks it all the same brings the question back.
  signal('Rate?', { runId: 'evening' });
  await distillGaps(workspaceId);
  expect(shown().toSorted()).toEqual(['area', 'rate', 'terms']);
  stop();
});

it('tells the model of the newest document, however many there are', async () => {
  const doc = { workspaceId, folder: 'General', content: 'Flour.' };
  // Enough older documents to crowd out the last one if the newest did not come first. They are
  // backdated because all are written within moments of each other.
  for (let place = 0; place < 80; place++) addKnowledgeDoc({ ...doc, title: `Old ${place}` });
  getSqlite().exec("UPDATE knowledge_docs SET updated_at = '2021-01-01T00:00:00.000Z'");
  addKnowledgeDoc({ ...doc, folder: 'Guidelines', title: 'Sign as Marta' });
  signal('Which name?');
  await distillGaps(workspaceId);
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Guidelines/Sign as Marta');
});

it('starts one pass a while after new signals', async () => {
  const stop = startGapDistills();
  // Only the timeout functions are faked, so the minute's delay can be skipped while the clock
  // stays real. This must precede the first signal, which sets the timer.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    signal('Terms?');
    signal('Area?');
    vi.runOnlyPendingTimers();
  } finally {
    // Comes before the real timers return, so that whatever is still waiting is cleared by the
    // same fake functions that set it.
    stop();
    vi.useRealTimers();
  }
  // The timer only starts the pass and nobody awaits it, hence the polling. A single request shows
  // that both signals shared one pass.
  await vi.waitFor(() => expect(shown()).toHaveLength(2));
  expect(models.requests).toHaveLength(1);
});

// Counts are added up by sort of evidence: three empty searches become "3 times", and an
// unattended and an unanswered question by the same agent become "asked twice".
it.each<[[GapSignal['kind'], string?][], string]>([
  [
    [['run_no_output'], ['retrieval_empty'], ['retrieval_empty'], ['retrieval_empty']],
    'A run finished with nothing to show; searches came up empty 3 times.',
  ],
  [
    [
      ['ask_unattended', 'a'],
      ['ask_unanswered', 'a'],
    ],
    'Scout asked twice and went ahead without an answer.',
  ],
  [
    [
      ['ask_unattended', 'a'],
      ['placeholder_doc', 'b'],
    ],
    'Scout and 1 other agent asked once and went ahead without an answer; a context file still has template text.',
  ],
])('says why it asks: %j', (signals, sentence) => {
  const names = new Map(Object.entries({ a: 'Scout', b: 'Sam' }));
  expect(
    describeEvidence(
      signals.map(([kind, agentId = null]) => ({ kind, agentId })),
      names,
    ),
  ).toBe(sentence);
});
