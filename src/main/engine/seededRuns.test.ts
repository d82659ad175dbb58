import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge, type BridgeState } from '#main/connections/index.ts';
import { connectToolServer } from '#main/connections/tools/toolServer.fixture.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { artifacts, feedItems, getDb, guidelines, timestamp } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { outputDestinationOf } from '#main/packs/packRows.ts';
import { buildCompiledPlaybookColumns } from '#main/plans/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { QUICKBOOKS_PACK } from '#shared/packs/definitions/quickbooksPack.ts';
import { patience } from '#tests/support/patience.ts';
import { PAGES } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { answerAsBriefed } from './briefedAgent.fixture.ts';
import { engineTools } from './engineTools.ts';
import { listRunSteps } from './history/runLists.ts';
import { addAgent, addPlaybook } from './preparation/preparation.fixture.ts';
import { prepareRun } from './preparation/prepareRun.ts';
import { startRealEngine } from './realEngine.fixture.ts';
import { readRun } from './runs.ts';

useTestDatabase();
useWebStandIn();
useModelStandIns({ answer: answerAsBriefed });

const workspaceId = 'default';
/**
 * By message id, the subject and the body. The search shows only the subject, so the body has to
 * be fetched with gmail_read.
 */
const MAILS = { m1: ['Offer', 'Can you do it by Friday?'], m2: ['Newsletter', 'Our news.'] };

/** Long enough that no check of the run finds all of a search in the beginning of its result. */
const bid = (externalId: string, title: string, page: number) => ({
  sourceId: 'source',
  externalId,
  title,
  url: PAGES[page]?.url,
  summary: 'Work as described. '.repeat(150),
});

/**
 * Its deadline has passed. The cards expected of federal-rfp hold neither this bid nor the vans.
 */
const EXPIRED = { ...bid('B-3', 'Old signs', 0), responseDeadline: '2020-01-31' };

/**
 * By tool name, the answer to a given input. The spread at the end adds an empty report for each
 * tool that a QuickBooks playbook requires and whose name starts with get_ or search_; it would
 * replace an entry of the same name above it.
 */
const TOOLS: Record<string, (input: Record<string, unknown>) => unknown> = {
  // Only the exact query "signs" finds bids, but the error of one source comes with each answer,
  // even an empty one. The GAP sentence in the expected answers stands for that error.
  search_rfps: ({ query }) => ({
    results:
      query === 'signs'
        ? [bid('B-1', 'Lettering and signs for the library', 1), bid('B-2', 'Vans', 2), EXPIRED]
        : [],
    errors: [{ source: 'grants', error: 'It is down.' }],
  }),
  // For m1 this gives "Message ID: m1", "Thread ID: tm1", the sender and "Subject: Offer", each on
  // its own line, with a line of dashes between mails.
  gmail_search: () =>
    Object.entries(MAILS)
      .map(([id, [subject]]) => `Message ID: ${id}\nThread ID: t${id}\nFrom: Anna\nSubject: ${subject}`)
      .join('\n\n---\n\n'),
  gmail_read: ({ messageId }) => MAILS[messageId as keyof typeof MAILS].join('\n\n'),
  get_stock_quote: ({ symbol: ticker }) => ({ ticker, price: 12.5, change: 0.5, changePercent: 4.2 }),
  get_analyst_ratings: ({ symbol: ticker }) => ({ ticker, consensus: 'none', targetMean: null }),
  get_company_news: () => ({
    articles: [{ id: 1, title: 'A new plant', url: 'https://news.example/plant' }],
  }),
  ...Object.fromEntries(
    QUICKBOOKS_PACK.playbooks
      .flatMap(({ requiredTools }) => requiredTools.filter((name) => /^(?:get|search)_/.test(name)))
      .map((name) => [name, () => ({ Rows: [] })]),
  ),
};

beforeAll(() => {
  for (const tool of [...builtInTools({}), ...engineTools]) toolRegistry.register(tool);
});

let started: ReturnType<typeof startRealEngine>;
beforeEach(async () => {
  // What provide returns is called when the test ends, so the test keychain does not outlast it.
  onTestFinished(provide(keychain, testKeychain()));
  const tools = Object.entries(TOOLS).map(([name, answer]) => {
    return { name, answer, annotations: { readOnlyHint: true } };
  });
  // Nothing but the playbook can bring the tools of such a connection on offer.
  const state = Reflect.get(mcpBridge, 'state') as BridgeState;
  await connectToolServer(state, 'c1', tools, { activationMode: 'manual' });
  // The engine starts last, when the keychain and the tools are in place.
  started = startRealEngine();
});
afterEach(async () => {
  // The engine stops before the connections close, so no run is still at work when its tools go
  // away.
  await started.stop();
  await mcpBridge.disconnectAll();
});

const DONE = 'All is done.';
const QUIET = 'Nothing is new.';
const LIBRARY = 'Lettering and signs for the library';
/**
 * The space in front lets it follow a sentence directly. The test also uses this ending to tell
 * which answers must have a verdict that mentions the failed source.
 */
const GAP = ' grants was not searched.';

/** By pack: the answers of a first and a second run, and the cards and the number of documents that both leave. */
const OUTCOMES: Record<string, { answers: string[]; cards: unknown[]; documents: number }> = {
  'federal-rfp': { answers: [DONE + GAP, QUIET + GAP], cards: [LIBRARY], documents: 1 },
  'sled-rfp': { answers: [DONE + GAP, QUIET + GAP], cards: [LIBRARY, PAGES[0]?.title], documents: 1 },
  'email-triage': { answers: [DONE, QUIET], cards: ['Offer'], documents: 0 },
  'stock-watch': { answers: [DONE, DONE], cards: [expect.stringContaining('ACME')], documents: 2 },
  'quickbooks-accountant': { answers: [DONE, DONE], cards: [], documents: 2 },
};

/**
 * A playbook without a semantic plan is left out. Any pack that remains needs an entry in
 * OUTCOMES, or its test fails at once.
 */
const SEEDS = SOLUTION_PACKS.flatMap((pack) =>
  pack.playbooks.filter(({ semanticPlan }) => semanticPlan).map((playbook) => ({ pack, playbook })),
);

test.each(SEEDS)('$playbook.name runs to its end, twice', async ({ pack, playbook }) => {
  const { name, instructions, requiredTools, successCriteria, inputs, trigger } = playbook;
  const createdAt = timestamp();
  for (const guideline of pack.guidelines) {
    // Only the first line that begins with the placeholder is replaced, up to its end. A rule
    // without such a line stays as it is.
    const rule = guideline.rule.replace(/^> Replace this line.*/m, 'We sell signs.');
    const row = { ...guideline, id: guideline.name, workspaceId, rule, createdAt };
    // The mode comes after the spread, so it overrides whatever mode the guideline brings along.
    getDb()
      .insert(guidelines)
      .values({ ...row, activationMode: 'always' })
      .run();
  }
  addAgent('agent', { workspaceId });
  // Fields after the spread win over compiled columns of the same name. Tickers get a default
  // because the runs below are given no value for them: a playbook with a trigger gets no inputs,
  // and the others only products.
  const { id: playbookId, planData } = addPlaybook({
    ...buildCompiledPlaybookColumns(playbook, workspaceId, createdAt),
    workspaceId,
    defaultAgentId: 'agent',
    name,
    instructions,
    requiredTools,
    successCriteria,
    outputDestination: outputDestinationOf(playbook),
    inputs: inputs?.map((input) => (input.name === 'tickers' ? { ...input, defaultValue: 'ACME' } : input)),
  });
  expect(planData).toMatchObject({ approvedBy: 'solution_pack' });

  const { answers, cards, documents } = OUTCOMES[pack.id] ?? expect.fail('No outcome is given for this pack');
  // The second run is prepared only after the first has ended, so it can build on the cards and
  // documents stored by then.
  for (const answer of answers) {
    const { runId } = await prepareRun({
      playbookId,
      workspaceId,
      model: 'claude-sonnet-4-6',
      ...(trigger ? { mode: 'unattended' } : { mode: 'interactive', inputs: { products: 'signs' } }),
    });
    started.engine.startRun(runId);
    // Any status but queued or running ends the wait, a failure or a question included. The
    // comparison below then shows the status and the error instead of a mere timeout.
    await vi.waitFor(() => expect(readRun(runId)?.status).not.toMatch(/queued|running/), patience(25_000));
    const { status, error, outputs, verifierVerdict } = readRun(runId) ?? {};
    // The list must match in length too: exactly one step, which was never retried.
    expect(listRunSteps(runId)).toMatchObject([{ retryCount: 0 }]);
    // Outputs are a plain list at first and become a record with items once a quality score is
    // stored, so both shapes are read.
    const [said] = (Array.isArray(outputs) ? outputs : outputs?.items) ?? [];
    expect({ status, error, said }).toEqual({ status: 'completed', error: null, said: answer });
    // It stands near the end of a long result.
    expect(JSON.stringify(verifierVerdict).includes('grants did not answer')).toBe(answer.endsWith(GAP));
  }
  const published = getDb().select().from(feedItems).all();
  // The headlines are sorted, so the cards in OUTCOMES must stand in that order too. A card
  // published again by the second run would make the list too long.
  expect(published.map(({ headline }) => headline).toSorted()).toEqual(cards);
  expect(getDb().select().from(artifacts).all()).toHaveLength(documents);
});
