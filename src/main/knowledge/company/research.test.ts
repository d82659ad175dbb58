/*
 * Follows company facts from a source text to the proposals that wait for the owner: first
 * extraction and landing on their own, then whole research runs and the website fetch. Model
 * replies and web pages are scripted, while the records go through a test database. A run goes on
 * after `startResearch` returns, so those tests wait on the stored setup state before they check
 * anything. Extraction remembers a text it has read, and several tests depend on that to tell a
 * repeated reading from a new one.
 */
import { describe, expect, it, vi } from 'vitest';
import { getDb, getSqlite, llmUsage, upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { redirect, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { addKnowledgeDoc } from '../docs/docStore.ts';
import { getUserProfile } from '../memory/userProfile.ts';
import { spendTheBudget } from '../spentBudget.fixture.ts';
import { extractCompanyFactsCached, extractionWindows, MAX_EXTRACT_CHARS as MAX } from './extractFacts.ts';
import { captureRoomMessageFacts } from './landCandidates.ts';
import { listOrganizationFactCandidates } from './organizationFacts.ts';
import { fetchWebsiteText, startResearch } from './research.ts';
import { failInterruptedResearch, getSetupState, type ResearchRun, writeResearchRun } from './setupState.ts';
import { captureStateEntity, confirmStateEntity, deprecateStateEntity } from './stateEntities.ts';
import { listStateCandidates } from './suggestions.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

/**
 * The prose before the JSON is deliberate: extraction has to find the object inside a chatty
 * reply.
 */
const answer = (...facts: unknown[]) => `Here you are: ${JSON.stringify({ facts })}`;
const product = (name: string, more = {}) => ({ category: 'products_services', name, ...more });
/**
 * 26 characters repeated 20 times and trimmed give 519, well over the 100 that a website must
 * yield.
 */
const LONG = 'We make signs in Oakland. '.repeat(20).trim();

describe('extraction', () => {
  const extract = (text = LONG) => extractCompanyFactsCached('w', text);

  // A blank line is used as the cut only when it comes late in the window. The second text is MAX
  // + 5 long and is cut at MAX, which leaves 5. Nine windows' worth of text yields four, and the
  // rest is not read.
  it.each([
    ['a late blank line', `${'a'.repeat(MAX - 10)}\n\n${'b'.repeat(20)}`, [MAX - 10, 20]],
    ['an early blank line', `aaa\n\n${'b'.repeat(MAX)}`, [MAX, 5]],
    ['too much text', 'a'.repeat(MAX * 9), [MAX, MAX, MAX, MAX]],
    ['blanks', ' \n ', []],
  ])('cuts %s into windows', (_, text, lengths) =>
    expect(extractionWindows(text).map(({ length }) => length)).toEqual(lengths),
  );

  // The seven dropped are the four invalid ones, the fifth of `others`, and two of the ten
  // products. So four of kind `other` stay at indexes 0 to 3, and the products begin at index 4.
  it('keeps the first valid facts of each kind, and asks once for the same text', async () => {
    const invalid = [
      null,
      product('x'.repeat(201)),
      { category: 'pets', name: 'Cats' },
      { category: 'other' },
    ];
    const others = Array.from({ length: 5 }, (_, n) => ({
      category: 'other',
      label: `Code ${n}`,
      value: 'A',
    }));
    // The blank before the name is trimmed. A note that is no string is left out without costing
    // the fact itself.
    const products = Array.from({ length: 10 }, (_, n) => product(` Sign ${n}`, { note: 7 }));
    models.reply(answer(...invalid, ...others, ...products), { usage: { inputTokens: 90, outputTokens: 9 } });
    const first = await extract();
    expect(first).toMatchObject({ dropped: 7, inputTokens: 90, outputTokens: 9, cached: false });
    expect(first.facts.slice(3, 5)).toEqual([{ ...others[3], name: 'Code 3: A' }, product('Sign 0')]);
    // The repeat reports no tokens, so a caller that adds up its spending counts a text once. The
    // usage table likewise holds a single row.
    expect(await extract()).toEqual({ ...first, inputTokens: 0, outputTokens: 0, cached: true });
    expect(getDb().select().from(llmUsage).all()).toMatchObject([{ usageType: 'knowledge_extraction' }]);
  });

  // Every call reads the same text. If one failure or skip were remembered, the calls after it
  // would return that instead of their own outcome, and the last could not find its fact.
  it('remembers neither a failure nor a skip', async () => {
    const { keys } = credentials;
    credentials.keys = {};
    expect(await extract()).toMatchObject({ facts: [], skipped: 'no_model' });
    credentials.keys = keys;
    // Three ways to fail: the call itself, a reply without JSON, and JSON that does not parse.
    for (const reply of [{ fail: 'contextTooLong' } as const, 'Nice signs.', '{"facts":[{"a":1},}']) {
      models.reply(reply);
      expect(await extract()).toMatchObject({ facts: [], error: true });
    }
    spendTheBudget('w');
    expect(await extract()).toMatchObject({ facts: [], skipped: 'over_budget' });
    // A higher limit lifts the block, although what was spent stays spent.
    upsertSetting('w', 'monthly_budget_usd', '1000');
    models.reply(answer(product('Signs')));
    expect((await extract()).facts).toHaveLength(1);
  });

  // Two messages and one document make only two requests. The prose reply to the message counts as
  // a valid empty result and is remembered, whereas the test above treats prose about a long text
  // as an error. The document does not share the message's entry, since it is asked about with
  // another prompt.
  it('takes prose about a short message for no facts, and reads a document of the same words anew', async () => {
    models.reply('You are welcome!');
    expect([
      await captureRoomMessageFacts('w', 'Thanks'),
      await captureRoomMessageFacts('w', 'Thanks'),
    ]).toEqual([0, 0]);
    models.reply(answer());
    expect((await extract('Thanks')).cached).toBe(false);
    expect(models.requests.map(({ body }) => JSON.stringify(body).includes('chat message'))).toEqual([
      true,
      false,
    ]);
  });

  // Four facts go in and two land. "banners" repeats "Banners" and "NEON" matches the retired
  // "Neon", both regardless of case, which leaves one product and one labelled fact.
  it('lands each fact once as a candidate, and none that the owner turned down', async () => {
    const neon = captureStateEntity({
      workspaceId: 'w',
      type: 'product',
      name: 'Neon',
      authority: 'observed',
    });
    // Retiring the entity is how the owner turns a proposal down. Its name must then keep later
    // readings from proposing it again.
    deprecateStateEntity('w', neon.entityId);
    const city = { category: 'other', label: 'Based in', value: 'Oakland' };
    models.reply(
      answer(
        product('Banners', { note: 'Vinyl', quote: 'we print banners' }),
        product('banners'),
        product('NEON'),
        city,
      ),
    );
    expect(await captureRoomMessageFacts('w', LONG)).toBe(2);
    expect(listStateCandidates('w')).toMatchObject([
      { type: 'product', summary: 'Vinyl — “we print banners”' },
    ]);
    expect(listOrganizationFactCandidates('w')).toMatchObject([{ label: 'Based in', value: 'Oakland' }]);
  });
});

describe('research', () => {
  const web = useWebStandIn();
  // The content differs by id, so each document is a text of its own to the extraction memory.
  const addDoc = (id: string, workspaceId = 'w') =>
    addKnowledgeDoc({ id, workspaceId, title: id, content: `The paper ${id}` }).id;
  // Waits for a stored run that is no longer going, and returns it. The check for `run` matters
  // because the phase alone is also something else before any run was recorded.
  const ended = () =>
    vi.waitUntil(() => getSetupState('w').phase !== 'researching' && getSetupState('w').run, {
      timeout: 20_000,
    });

  // The document "x" belongs to another workspace and is passed over, so there are two sources.
  // The reading of "a" fails, yet it still counts as read, and the run is done because the website
  // was understood.
  it('reads the website and the own documents, one run at a time, and leads to a review', async () => {
    expect(getSetupState('w').phase).toBe('not_started');
    upsertSetting('w', 'company.setupDismissed', 'true');
    expect(getSetupState('w').phase).toBe('dismissed');
    web.serve('https://signs.example/', redirect('/about'));
    web.serve('https://signs.example/about', send(`<script>track()</script><p>${LONG}</p>`));
    models.reply(answer(product('Signs'), product('Flags')));
    models.reply({ fail: 'contextTooLong' });
    const request = {
      workspaceId: 'w',
      websiteUrl: ' signs.example ',
      docIds: [addDoc('x', 'other'), addDoc('a')],
    };

    // Both calls begin in the same tick. The second is refused because the first marks the
    // workspace before it awaits anything.
    expect(await Promise.all([startResearch(request), startResearch(request)])).toEqual([
      { started: true },
      { started: false, reason: 'already running' },
    ]);
    expect(await ended()).toMatchObject({
      status: 'done',
      sourcesTotal: 2,
      sourcesRead: 2,
      factsProposed: 2,
    });
    // The prompts show the order, website before documents, and that the script text was stripped
    // from the page.
    expect(models.requests.map(({ prompt }) => prompt)).toEqual([LONG, 'The paper a']);
    expect(getSetupState('w')).toMatchObject({ phase: 'review_pending', candidateCount: 2 });
    // One confirmed entity is enough for the phase `active`, even with a candidate still waiting.
    confirmStateEntity('w', listStateCandidates('w')[0]?.id ?? '');
    expect(getSetupState('w')).toMatchObject({ phase: 'active', candidateCount: 1, knownCount: 1, total: 7 });
  });

  // "Sign shop" has 9 characters after trimming and "A sign shop" has 11, on either side of the
  // minimum of 10. The short one is still saved to the profile, and the longer one does not
  // overwrite it.
  it('saves a short sentence without reading it, and reads a longer one', async () => {
    credentials.keys = {};
    const start = (sentence: string) => startResearch({ workspaceId: 'w', sentence });
    expect(await start(' Sign shop ')).toEqual({ started: false, reason: 'nothing to read' });
    expect(getUserProfile('w')?.profileText).toBe('Sign shop');
    expect(await start('A sign shop')).toEqual({ started: true });
    expect(await ended()).toMatchObject({ sourcesTotal: 1 });
    expect(getUserProfile('w')?.profileText).toBe('Sign shop');
  });

  // None of these runs reads anything, so each must end in an error whose text tells the owner the
  // next step.
  it.each([
    ['no model', () => void (credentials.keys = {}), /Add a key/],
    ['a spent budget', () => spendTheBudget('w'), /Raise it/],
    ['calls that all fail', () => models.reply({ fail: 'contextTooLong' }), /could not read/],
  ])('fails with %s, and says what to do', async (_, prevent, advice) => {
    prevent();
    await startResearch({ workspaceId: 'w', docIds: [addDoc('a')] });
    expect(await ended()).toMatchObject({ status: 'error', error: expect.stringMatching(advice) });
  });

  // In the second run "a" comes from memory, which a spent budget does not block, so one source is
  // read. "b" is new, needs the model, and ends the run with an error.
  it('is done when it read all and found nothing, but not when the budget ran out on the way', async () => {
    models.reply(answer());
    await startResearch({ workspaceId: 'w', docIds: [addDoc('a')] });
    expect(await ended()).toMatchObject({ status: 'done', factsProposed: 0 });
    spendTheBudget('w');
    await startResearch({ workspaceId: 'w', docIds: ['a', addDoc('b')] });
    expect(await ended()).toMatchObject({ status: 'error', sourcesRead: 1 });
  });

  // 500,000 input tokens cost an estimated 0.50 and the one output token puts the sum just above
  // the cap. The check before "b" therefore stops the run, and both unread documents are named.
  it('stops at its cost cap and names what is left', async () => {
    models.reply(answer(), { usage: { inputTokens: 500_000, outputTokens: 1 } });
    await startResearch({ workspaceId: 'w', docIds: ['a', 'b', 'c'].map((id) => addDoc(id)) });
    expect(await ended()).toMatchObject({
      status: 'stopped_budget',
      sourcesRead: 1,
      remainingDocIds: ['b', 'c'],
    });
  });

  // The trigger makes landing throw after the model has answered. No candidate may stay behind,
  // and the workspace must be free for another run. That one spends nothing, because the
  // extraction was remembered although the landing failed.
  it('records its own failure, and can be started again', async () => {
    const request = { workspaceId: 'w', docIds: [addDoc('a')] };
    getSqlite().exec(
      `CREATE TRIGGER full BEFORE INSERT ON company_state_events BEGIN SELECT RAISE(FAIL, 'full'); END`,
    );
    models.reply(answer(product('Signs')));
    await startResearch(request);
    expect(await ended()).toMatchObject({ status: 'error', error: expect.stringContaining('full') });
    expect(listStateCandidates('w')).toEqual([]);
    getSqlite().exec('DROP TRIGGER full');
    await startResearch(request);
    expect(await ended()).toMatchObject({ status: 'done', factsProposed: 1, estSpendUsd: 0 });
  });

  // The record says `running` while nothing runs in this process, as after a quit. Only such
  // records are turned into errors: the counts stay, and the finished run of the other workspace
  // is untouched.
  it('ends at the next start a run that a quit cut short', () => {
    const counts = { sourcesTotal: 2, sourcesRead: 1, factsProposed: 0, estSpendUsd: 0 };
    const run: ResearchRun = { status: 'running', startedAt: '', inputTokens: 0, outputTokens: 0, ...counts };
    writeResearchRun('w', run);
    writeResearchRun('other', { ...run, status: 'done' });
    expect(getSetupState('w').phase).toBe('researching');
    failInterruptedResearch();
    expect(getSetupState('w')).toMatchObject({ phase: 'not_started', run: { status: 'error', ...counts } });
    expect(getSetupState('other').run?.status).toBe('done');
  });

  // Each page fails for one reason alone. The 500 carries enough text, "Coming soon" falls short
  // of 100 characters, and 519 times 10,000 is about 5.2 million bytes against a limit of about
  // 4.2 million. The redirect must be refused before it is followed, which the list of visits
  // shows.
  it.each([
    ['an error', send(LONG, 'text/html', 500)],
    ['hardly any text', send('<p>Coming soon</p>')],
    ['an endless page', send(LONG.repeat(10_000))],
    ['a way into the home network', redirect('http://127.0.0.1/')],
  ])('gets nothing from a website that answers with %s', async (_, page) => {
    web.serve('https://signs.example/', page);
    expect(await fetchWebsiteText('signs.example')).toBeNull();
    expect(web.visits).toEqual(['signs.example/']);
  });

  // The signal is fired by hand, so the test need not wait 15 seconds. The text already sent would
  // pass the minimum length, so null proves that the time limit covers the body and that half a
  // page is not used.
  it('gives up on a page that begins and never ends', async () => {
    const limit = new AbortController();
    vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
    web.serve('https://signs.example/', (response) => {
      response.writeHead(200).write(LONG, () => setTimeout(() => limit.abort(), 50));
    });
    expect(await fetchWebsiteText('signs.example')).toBeNull();
  });
});
