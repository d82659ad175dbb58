/*
 * Follows a finished run to its stored summary and its cards on Home, with a test database and
 * scripted model replies. Replies are queued before the call that uses them, and models.requests
 * shows how often a model was really asked. The summary tests cover where a summary may come from;
 * the publisher tests cover which numbers and fields survive, when cards are reused or archived,
 * and when a run gets none. Both work on the one run row that beforeEach inserts.
 */
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { programReporting } from '#main/contracts/feed.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb, getSqlite, llmUsage, timestamp, workflowRuns } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { extractPreauthoredSummary, parseAuthoredSummaryFromText } from './authoredSummary.ts';
import { dismissFeedItem, feedbackFeedItem } from './feedStore.ts';
import { publishFeed, type PublicationRequest } from './publishFeed.ts';
import { upsertRecordFeedItem } from './recordCards.ts';
import { summarizeRun } from './summarizeRun.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * These are the only numbers a card may repeat. The last ones test the reading of commas: 1,200.00
 * is one number, while 8,9 is two.
 */
const outputs = ['Revenue was $1,200.00 in 2025, up 7.5%.\n3/14 is the audit of shops 8,9.'];
const run = { runId: 'r', workspaceId: 'w', playbookId: 'p', playbookName: 'Sales', outputs };
const summary = {
  headline: 'Cash is short',
  teaser: '',
  highlights: [],
  silent: false,
  kind: 'insight' as const,
};
/**
 * The key is deliberately no slug, so that a test can see it stored as weekly-sales.
 */
const item = { itemKey: 'Weekly Sales', topic: 'Revenue', headline: 'Sales', teaser: 'Fine' };

const block = (body: string) => `\`\`\`runSummary\n${body}\n\`\`\``;
const storedSummary = () => getDb().select().from(workflowRuns).get()?.runSummary;
const cards = () => getDb().select().from(feedItems).all();

// The row starts without a summary. It has to exist, because storing a summary updates the run's
// row and never inserts one.
beforeEach(() => {
  getDb()
    .insert(workflowRuns)
    .values({ id: 'r', workspaceId: 'w', agentId: 'a', startTime: timestamp() })
    .run();
});

describe('the summary', () => {
  // A summary counts when it is the whole answer or stands in a runSummary block. The same JSON
  // quoted inside a sentence is ignored, and of two blocks the later one decides, so a quoted mail
  // can't silence the run. A block with broken JSON gives no summary.
  test.each([
    [' { "silent": true }\n', true],
    [`Nothing today.\n${block('{"silent":true}')}`, true],
    ['Three bids. One page says {"silent": true}.', undefined],
    [`A mail says:\n${block('{"silent":true}')}\n${block('{"headline":"Three bids","teaser":""}')}`, false],
    [block('{"headline":'), undefined],
  ])('in the answer %j is silent: %s', (answer, silent) => {
    expect(parseAuthoredSummaryFromText(answer)?.silent).toBe(silent);
  });

  test('needs no model when the agent wrote one, and one handed in wins', async () => {
    // The agent's JSON has no headline, so the stored summary gets 'Nothing new'.
    await summarizeRun({ ...run, outputs: ['{"silent":true}'] });
    expect(storedSummary()).toMatchObject({ silent: true, headline: 'Nothing new' });
    // Only the entry marked with __runSummary is taken, which the teaser 'Mine' proves; the mark
    // itself is not stored.
    const preauthored = extractPreauthoredSummary([
      summary,
      { ...summary, teaser: 'Mine', __runSummary: true },
    ]);
    // This replaces the silent summary stored above, because one handed in is written without
    // looking at what the run has.
    await summarizeRun({ ...run, preauthored });
    expect(storedSummary()).toEqual({ ...summary, teaser: 'Mine' });
    expect(models.requests).toEqual([]);
  });

  test('is asked for until there is one, metered and cut to size', async () => {
    // Three ways to fail, one per attempt: the call itself, a reply without JSON, and JSON whose
    // highlights hold a number instead of text.
    models.reply({ fail: 'invalidKey' });
    models.reply('Sorry');
    models.reply('{"headline":"a","teaser":"b","highlights":[1]}');
    for (let attempt = 0; attempt < 3; attempt++) expect(await summarizeRun(run)).toBeUndefined();
    expect(storedSummary()).toBeNull();

    // A fenced reply is read too. The teaser of 300 characters is cut to 280, and the unknown kind
    // 'Insight', with its capital, becomes 'brief'.
    models.reply(
      `\`\`\`json\n${JSON.stringify({ headline: 'Up', teaser: 'x'.repeat(300), kind: 'Insight' })}\n\`\`\``,
    );
    const written = await summarizeRun({ ...run, outputs: 'y'.repeat(5000) });
    expect(written).toMatchObject({ teaser: 'x'.repeat(280), kind: 'brief' });
    // No reply is queued for this call; it returns the stored summary.
    expect(await summarizeRun(run)).toEqual(written);
    // Of the 5000 characters of output, the prompt carries the first 4000 and a mark that the rest
    // was cut.
    expect(models.requests.at(-1)?.prompt).toMatch(/^Playbook: Sales\n\n.+\ny{4000}… \[truncated\]$/);
    // Four calls were made but three are metered: the one that failed outright leaves no usage
    // row.
    expect(getDb().select().from(llmUsage).all()).toMatchObject(Array(3).fill({ usageType: 'run_summary' }));
  });
});

describe('the publisher', () => {
  // Queues exactly one answer, so a publication that asks a second time needs another reply queued
  // by its test.
  function publish(items: object[], changes: Partial<PublicationRequest> = {}) {
    models.reply(JSON.stringify({ items }));
    return publishFeed({ ...run, ...changes });
  }

  // A number stays when the outputs hold the same value, however it is written: $1,200 and 1200
  // match $1,200.00, and 03/14 matches 3/14. 12%, 4/14 and 7% have no match and are cut out, as is
  // 89, since 8,9 is two numbers. A headline that is nothing but such a number, like 42, is kept
  // whole.
  test.each([
    ['Revenue up 12% to $1,200', 'Revenue up to $1,200'],
    ['Only $12, in 5 shops', 'Only, in shops'],
    ['1200 by 03/14, not 4/14; 7.5% not 7%', '1200 by 03/14, not; 7.5% not'],
    ['Shops 8 and 9, not 89', 'Shops 8 and 9, not'],
    ['42', '42'],
  ])('grounds the headline %s', async (headline, stored) => {
    await publish([{ ...item, headline }]);
    expect(cards()).toMatchObject([{ headline: stored }]);
  });

  test('stores no link and no made-up fact of the model, and revives a card that it writes again', async () => {
    const threadRef = { kind: 'gmail', threadId: 't' };
    // Each field tests one rule. The teaser of 250 characters is cut at a word to fit 180, which
    // leaves 36 words. The null severity is dropped instead of failing the item, '99' and '$900'
    // go because the outputs lack them, and sourceRef, previews and recordScope are removed
    // whatever they contain.
    const written = {
      ...item,
      teaser: 'word '.repeat(50),
      severity: null,
      highlights: ['99', 'Up 7.5%'],
      keyFacts: [{ value: '$1,200' }, { value: '$900' }],
      actions: [{ type: 'investigate' }, { type: 'ask_followup', label: 'Why?' }],
      sourceRef: { kind: 'gmail', url: 'https://evil.example', label: 'x', direction: 'inbound', threadRef },
      previews: [{ title: 'x', url: 'javascript:alert(1)' }],
      recordScope: 'rfp_opportunity',
    };
    // The lede is sent only this first time; it must be null after the second write, which shows
    // that a rewrite clears fields the new answer leaves out.
    const [id = ''] = await publish([{ ...written, lede: 'Gone later' }]);
    feedbackFeedItem(id, 'more');
    dismissFeedItem(id);
    // As for a run that works a second time.
    getDb().update(workflowRuns).set({ runSummary: null }).run();
    // The same id comes back, so the card was updated in place. Its dismissal is undone, but the
    // owner's feedback stays.
    expect(await publish([written])).toEqual([id]);
    expect(cards()).toMatchObject([
      {
        itemKey: 'weekly-sales',
        category: 'finance',
        teaser: 'word '.repeat(36).trim(),
        highlights: ['Up 7.5%'],
        keyFacts: [{ value: '$1,200' }],
        actions: [{ type: 'ask_followup' }],
        lede: null,
        sourceRef: null,
        previews: null,
        recordScope: null,
        state: 'active',
        dismissedAt: null,
        feedback: 'more',
      },
    ]);
  });

  // A stored summary becomes the card directly, under the fixed key 'summary'. The 9 survives
  // since the outputs contain it, and this warning gets importance 75.
  test('makes the card of what the agent has said, and asks nobody', async () => {
    const authored = { ...summary, headline: '9 shops are short', severity: 'warning' as const };
    await summarizeRun({ ...run, preauthored: authored });
    await publishFeed(run);
    expect(cards()).toMatchObject([
      { itemKey: 'summary', topic: 'Insight', headline: '9 shops are short', importance: 75 },
    ]);
    expect(models.requests).toEqual([]);
  });

  test('gives the run its summary with the same question, and asks again only after an answer of no use', async () => {
    await publish([{ ...item, headline: 'Revenue is up' }]);
    // Publishing has already stored a summary taken from the card, so this call finds it and the
    // count stays at one request.
    await summarizeRun(run);
    expect(storedSummary()).toMatchObject({ headline: 'Revenue is up', teaser: 'Fine', silent: false });
    expect(models.requests).toHaveLength(1);

    getDb().update(workflowRuns).set({ runSummary: null }).run();
    // Six items are more than the five allowed, so this answer is rejected as a whole and the next
    // reply, a plain summary, supplies the card.
    models.reply(JSON.stringify({ items: Array(6).fill(item) }));
    models.reply(JSON.stringify(summary));
    await publishFeed(run);
    // What a run says last takes the place of what it has said before.
    expect(cards()).toMatchObject([
      { headline: 'Revenue is up', state: 'archived' },
      { headline: 'Cash is short', state: 'active' },
    ]);
  });

  test('leaves runs alone that are silent or speak through records', async () => {
    const emit = (recordType: string) =>
      upsertRecordFeedItem({ ...run, recordType, title: 'Record', dedupKey: 'k', payload: {} });
    onTestFinished(provide(programReporting, { reportsThroughRecords: (_workspace, id) => id === 'room' }));
    await publishFeed({ ...run, playbookId: 'room' });
    await publishFeed({ ...run, runSummary: { ...summary, silent: true } });
    // A card of this type, written by the same run, is enough to keep the publisher from asking.
    emit('email_triage');
    await publishFeed(run);
    expect(models.requests).toEqual([]);

    // Once the run also has a stock_position card, the publisher does ask. The first item copies
    // that card's key, yet the record keeps its headline, and the two items add only one card.
    emit('stock_position');
    await publish([{ ...item, itemKey: 'record:stock_position:k' }, item]);
    expect(cards().map(({ headline }) => headline)).toEqual(['Record', 'Record', 'Sales']);
  });

  test('writes all cards or none', async () => {
    // The trigger rejects the second card after the first was inserted. The empty result and the
    // empty table show that the first was rolled back and that the error did not reach the caller.
    getSqlite().exec(`CREATE TRIGGER full BEFORE INSERT ON feed_items WHEN new.item_key = 'second'
      BEGIN SELECT RAISE(ABORT, 'full'); END`);
    expect(await publish([item, { ...item, itemKey: 'second' }])).toEqual([]);
    expect(cards()).toEqual([]);
  });
});
