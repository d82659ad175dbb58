import { afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { USER } from '#main/connections/account/accountService.fixture.ts';
import { storeTokens } from '#main/connections/account/session.ts';
import { useTestBridge } from '#main/connections/bridge/bridge.fixture.ts';
import {
  findBuiltinConnection,
  findTemplate,
  mcpBridge,
  qualifiedToolName,
  storeNamedCredential,
} from '#main/connections/index.ts';
import { artifacts, feedItems, getDb, hooks, workflowRuns } from '#main/db/index.ts';
import { engineTools, preflightRun, readRun, startHooks } from '#main/engine/index.ts';
import { startRealEngine } from '#main/engine/realEngine.fixture.ts';
import { eventBus } from '#main/lib/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { getPlaybook } from '#main/runtime/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { startFinnhubStandIn } from '#tests/support/standIns/finnhubStandIn.ts';
import { solutionPacksRouter } from './solutionPacks.ts';

useTestBridge();
const { models } = useModelStandIns();

const FINANCE = 'tavrin-finance-apis';
/**
 * Also the order in which the scripted model calls them.
 */
const FINANCE_TOOLS = ['get_stock_quote', 'get_analyst_ratings', 'get_company_news'];
/**
 * The numbers agree with each other and with the scripted texts: up 2 to 200 means 198 before, and
 * 2 / 198 is about 1 percent.
 */
const QUOTE = { current: 200, change: 2, changePct: 1, currency: 'USD' };
const STOCKS = { packId: 'stock-watch', workspaceId: 'default' };
const packs = solutionPacksRouter.createCaller({});
let finnhub: Awaited<ReturnType<typeof startFinnhubStandIn>>;
let stop: (() => unknown)[];

// Once is enough for the file, since the tests share one registry.
beforeAll(() => {
  for (const tool of [...builtInTools({}), ...engineTools]) toolRegistry.register(tool);
});

beforeEach(async () => {
  finnhub = await startFinnhubStandIn();
  for (const [name, value] of Object.entries({ ...models.env, ...finnhub.env })) vi.stubEnv(name, value);
  stop = [startRealEngine().stop, startHooks(), () => mcpBridge.disconnectAll(), finnhub.stop];
});

afterEach(async () => {
  for (const each of stop) await each();
});

/**
 * The name joins the connection and its credential slot. A key stored under another name would not
 * count as the one for this connection.
 */
const storeKey = () =>
  storeNamedCredential('default', `mcp:${FINANCE}:finance.api`, 'apiKey', 'a-key-of-the-owner');
/**
 * Tries again until the run has an end time, for 20 seconds at most. A run that ended with errors
 * gets through as well, so callers have to check the status themselves.
 */
const finished = (runId: string) =>
  vi.waitFor(() => {
    const run = readRun(runId);
    expect(run?.endTime).toBeTruthy();
    return run;
  }, 20_000);

/**
 * Queues the seven replies of one run: three readings, the rendered brief, the saved document, the
 * verdict on that document and the closing words. The order must match the order in which the
 * engine asks.
 */
function scriptBrief(ticker: string): void {
  // Needs the pack installed, since the connection has to exist before its id can be looked up.
  const connectionId = findBuiltinConnection('default', FINANCE)!.id;
  const call = (name: string, input: object) => models.reply({ calls: [{ name, input }] });
  // The tool's full name contains the connection id, so it cannot be written down as a constant.
  for (const tool of FINANCE_TOOLS) call(qualifiedToolName(connectionId, tool), { symbol: ticker });
  call('render_stock_brief', { packId: STOCKS.packId, tickers: [{ ticker, quote: QUOTE }] });
  // The text claims no more than the price in the quote, in keeping with the verdict below that
  // nothing is unsupported.
  const payload = { name: `Brief on ${ticker}`, type: 'document', content: `${ticker} stands at $200.00.` };
  call('output', { kind: 'artifact', payload });
  // The check of the document against what was read.
  models.reply('{"unsupported": []}');
  models.reply(`The brief is saved: ${ticker} is up 1% at $200.00, and there is no news about it.`);
}

it('installs the stock pack, takes its tickers, runs it at once and then on its schedule', async () => {
  const answer = { ...STOCKS, inputName: 'tickers', value: '$aapl', runFirst: true };
  // Setup is refused before the install, even with a valid ticker.
  await expect(packs.saveSetupInput(answer)).rejects.toThrow('Add this program first.');
  // Stored ahead of the install, which therefore reports no missing credential.
  storeKey();
  expect(await packs.install(STOCKS)).toMatchObject({ alreadyInstalled: false, missingCredential: null });
  await expect(packs.enablePackSchedule(STOCKS)).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: 'Add your tickers first.',
  });

  // The connection is still on its way up.
  scriptBrief('AAPL');
  const saved = await packs.saveSetupInput(answer);
  // "$aapl" comes back as "AAPL": the dollar sign is dropped and the letters are raised. The run
  // below gets the same cleaned value.
  expect(saved).toEqual({ value: 'AAPL', runId: expect.any(String) });
  expect(await finished(saved.runId!)).toMatchObject({
    status: 'completed',
    error: null,
    inputs: { tickers: 'AAPL' },
    playbookSnapshot: { planData: { approvedBy: 'solution_pack' } },
  });
  // The scripted replies do not contain this sentence, so it must have come into the conversation
  // from outside them, as the result of a tool does.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Apple Inc reports its quarter');

  // Saves without starting a run; otherwise the count of two further down would no longer stand
  // for one first run and one scheduled run.
  await packs.saveSetupInput({ ...answer, value: 'voo', runFirst: false });
  const { playbookId } = await packs.enablePackSchedule(STOCKS);
  expect(await packs.packSchedule(STOCKS)).toMatchObject({ playbookId, enabled: true });
  const hook = getDb().select().from(hooks).get();
  // Read from the machine, so that the test holds in whatever time zone it runs.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // The cron line means 07:00 from Monday to Friday.
  expect(hook).toMatchObject({ playbookId, active: true, config: { cron: '0 7 * * 1-5', timezone } });
  scriptBrief('VOO');
  // Stands in for the clock: the event names the hook, and the hook leads to the playbook.
  eventBus.emit({ type: 'schedule.triggered', hookId: hook!.id });
  const runs = () => getDb().select().from(workflowRuns).all();
  await vi.waitFor(() => expect(runs()).toHaveLength(2), 20_000);
  expect(await finished(runs()[1]!.id)).toMatchObject({
    status: 'completed',
    playbookId,
    inputs: { tickers: 'VOO' },
  });
  expect(getDb().select().from(artifacts).all()).toMatchObject([
    { name: 'Brief on AAPL' },
    { name: 'Brief on VOO' },
  ]);
  // The headlines are joined into one string so that a single pattern can check their order, AAPL
  // before VOO.
  expect(
    getDb()
      .select()
      .from(feedItems)
      .all()
      .map(({ headline }) => headline)
      .join(),
  ).toMatch(/AAPL.*VOO/);
});

it('does not report a run as done whose key the service refuses', async () => {
  // A key is present, so the run does start; the refusal comes only when the tool is called.
  storeNamedCredential('default', `mcp:${FINANCE}:finance.api`, 'apiKey', 'wrong-key');
  await packs.install(STOCKS);
  const name = qualifiedToolName(findBuiltinConnection('default', FINANCE)!.id, 'get_stock_quote');
  // This call is no failure, yet the run must still end as one where nothing worked: reporting
  // progress does not count as a result.
  models.reply({ calls: [{ name: 'report_progress', input: { summary: 'Getting the quotes' } }] });
  models.reply({ calls: [{ name, input: { symbol: 'AAPL' } }] });
  // The model ends in an orderly way, so the status has to come from the failed tool call and not
  // from how the conversation closed.
  models.reply('I cannot go on: the market data service does not take the key.');
  const { runId } = await packs.saveSetupInput({
    ...STOCKS,
    inputName: 'tickers',
    value: 'AAPL',
    runFirst: true,
  });
  expect(await finished(runId!)).toMatchObject({
    status: 'completed_with_errors',
    error: expect.stringMatching(/^Nothing that this run tried has worked.*“Get stock quote”/),
  });
});

it('tells what a pack still needs, and checks it for real when asked', async () => {
  const verify = (requirementId: string) => packs.verifyRequirement({ ...STOCKS, requirementId });
  const connection = `connection:${FINANCE}`;
  // Readiness is null, not a status, as long as the pack is not installed.
  expect(await packs.getById(STOCKS)).toMatchObject({ installed: false, readiness: null });
  expect(await verify(connection)).toMatchObject({ state: 'missing', detail: 'Not connected' });
  // An unknown id throws, unlike a known requirement that is merely unmet, which comes back as a
  // state.
  await expect(verify('nothing')).rejects.toThrow('Unknown readiness requirement: stock-watch / nothing');

  const playbookId = (await packs.install(STOCKS)).landingPlaybookId!;
  expect(await verify(connection)).toMatchObject({ state: 'satisfied', detail: 'Connected · 4 tools' });
  // The connection is satisfied without a key, but one blocking requirement is still open.
  expect(await packs.readiness(STOCKS)).toMatchObject({ status: 'needs_setup', blockingUnsatisfied: 1 });
  const tickers = { ...STOCKS, inputName: 'tickers', value: 'AAPL', runFirst: true };
  // The tickers are kept although the run cannot start. The reason comes back as `runError`, so
  // the caller must look for it and not expect an exception.
  expect(await packs.saveSetupInput(tickers)).toEqual({
    value: 'AAPL',
    runError: 'Add your Finnhub API key in Settings > Credentials first.',
  });
  // The plan may still be null when the install returns, so wait for it before the preflight.
  await vi.waitFor(() => expect(getPlaybook(playbookId)?.planData).not.toBeNull(), 20_000);
  expect(JSON.stringify(preflightRun({ ...STOCKS, playbookId }))).toContain('credential_missing');

  vi.stubEnv('TAVRIN_AUTH_URL', 'http://127.0.0.1:1');
  // Reads the second item by its position, so a change in the order of the pack's requirements
  // would break the checks below.
  const managed = async () => {
    const { status, items } = await packs.readiness(STOCKS);
    return [status, items[1]?.detail];
  };
  expect(await managed()).toEqual(['degraded', 'Sign in to use the managed pool']);
  // Stored tokens are enough to count as signed in: the status goes from degraded to ready.
  storeTokens('token', 'refresh', USER);
  expect(await managed()).toEqual(['ready', 'Tavrin-managed']);
  // With the managed pool switched off, being signed in no longer helps and the owner's key is
  // asked for again.
  vi.stubEnv('MANAGED_FINANCE_ENABLED', 'false');
  expect(await managed()).toEqual(['degraded', expect.stringContaining('Add your own key')]);
  // The owner's own key makes the pack ready even while the managed pool is off.
  storeKey();
  expect((await packs.list()).find(({ installed }) => installed)).toMatchObject({
    readiness: { status: 'ready' },
    recommendedConnections: [{ integrationId: FINANCE, connected: true }],
  });

  const template = findTemplate(FINANCE)!;
  // The template is a shared object changed in place. Its restoration is registered before the
  // change, so it happens even if the check fails.
  onTestFinished(() => void (template.program = 'finance-apis'));
  template.program = 'missing';
  // The same connection was satisfied earlier in this test, so the answer must come from a new
  // attempt and not from a remembered state.
  expect(await verify(connection)).toMatchObject({ state: 'error' });
});
