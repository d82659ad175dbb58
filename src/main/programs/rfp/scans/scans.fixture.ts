/*
 * Gives scan tests a workspace with both scouts installed, and helpers that start a scan, wait for
 * its end or bring its deadline near. `useScans` registers Vitest hooks, so a test file calls it
 * once, outside its tests. The object it returns is shared by the tests of that file: they steer
 * the models through `answer` and the services through `sources`, and both are set anew before
 * each test. `running` holds the present engine, which `restart` replaces in the middle of a test.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import { useTestBridge } from '#main/connections/bridge/bridge.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { getDb, projects, rfpScans, timestamp, workflowRuns } from '#main/db/index.ts';
import { engineTools, stateMachine } from '#main/engine/index.ts';
import { startRealEngine } from '#main/engine/realEngine.fixture.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { installSolutionPack, waitForPackConnections } from '#main/packs/installPack.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { FEDERAL_RFP_PACK, SLED_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import type { RfpScanReport } from '#shared/rfp/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { answerAsCollector } from '#tests/support/standIns/offline/rfpCollectors.ts';
import { startRfpStandIns, type PublicNotice } from '#tests/support/standIns/rfpStandIns.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { provideRfp, recoverRfp } from '../startRfp.ts';
import { startRfpScan } from './admission.ts';
import { clearRfpDiscoveryDeadline, wakeRfpScan } from './dispatch.ts';
import { getRfpScanReport, scanRow } from './scanRows.ts';

export const WORKSPACE = 'default';
export const PATIENCE = { timeout: 50_000, interval: 50 };

/**
 * Fails the test at once when there is no report, so callers need no check for null.
 */
export function reportOf(scanId: string): RfpScanReport {
  return getRfpScanReport(WORKSPACE, scanId) ?? expect.fail('The scan has no report');
}

/**
 * The options are spread last, so a test can override either default.
 */
export async function startScan(options: Parameters<typeof startRfpScan>[1] = {}): Promise<string> {
  const defaults = { products: 'signs', researchProductContext: false };
  return (await startRfpScan(WORKSPACE, { ...defaults, ...options })).groupId;
}

export async function endOf(scanId: string): Promise<RfpScanReport> {
  await vi.waitFor(() => expect(reportOf(scanId).finishedAt).toBeTruthy(), PATIENCE);
  return reportOf(scanId);
}

/** The timer is armed anew, as after a restart. */
export function moveDeadline(scanId: string, inMs: number): void {
  // Only the deadline changes; the rest of the stored report is carried over. A negative `inMs`
  // would put the deadline in the past.
  const report = { ...scanRow(WORKSPACE, scanId)?.report, discoveryDeadlineAt: timestamp(Date.now() + inMs) };
  getDb().update(rfpScans).set({ report }).where(eq(rfpScans.id, scanId)).run();
  // The timer for the old deadline has to go before the scan is woken, so that the new one is
  // taken from the stored report.
  clearRfpDiscoveryDeadline(WORKSPACE, scanId);
  wakeRfpScan(WORKSPACE, scanId);
}

/**
 * The properties are evaluated in order, so the RFP side is provided before the engine starts.
 */
const startProcess = () => ({ stopRfp: provideRfp(), ...startRealEngine() });

/**
 * Installs both scouts with the real engine, agents and data server, and stands in for the services, the web and
 * the models.
 */
export function useScans(notices?: readonly PublicNotice[]) {
  useTestBridge();
  const scans = {
    web: useWebStandIn(),
    ...useModelStandIns({
      // Asks each in turn until one returns something other than undefined. `scans.answer` is
      // looked up at every request, so a test can change it while a scan is running.
      answer: (request): Part[] =>
        scans.answer?.(request) ?? answerAsCollector(request) ?? answerFriendly(request),
    }),
    /** Has the first word on what a model says. */
    answer: undefined as ((request: ModelRequest) => Part[] | undefined) | undefined,
    sources: {} as Awaited<ReturnType<typeof startRfpStandIns>>,
    /** As after a crash: the old process writes nothing that tells of its end. */
    async restart() {
      running.stopRfp();
      // While `transition` does nothing, stopping the engine leaves the run statuses as a crash
      // would. It must be restored before the new start, as recovery has to write statuses again.
      const silence = vi.spyOn(stateMachine, 'transition').mockReturnValue();
      await running.stop();
      silence.mockRestore();
      start();
      stateMachine.recoverInterrupted();
      // These are read after `recoverInterrupted`, which marks the runs that were cut off; read
      // earlier, they would not be found under this status.
      const interrupted = getDb().select().from(workflowRuns).where(eq(workflowRuns.status, 'interrupted'));
      running.engine.autoResumeInterrupted(interrupted.all());
      await recoverRfp();
    },
  };
  const running = {} as ReturnType<typeof startProcess>;
  // Fills the same object instead of replacing it, so `restart` and `afterEach` both reach the
  // newest engine.
  const start = () => Object.assign(running, startProcess());

  beforeAll(() => {
    for (const tool of [...builtInTools({}), ...engineTools]) toolRegistry.register(tool);
  });
  beforeEach(async () => {
    scans.answer = undefined;
    scans.sources = await startRfpStandIns(notices);
    for (const [name, value] of Object.entries({ ...scans.models.env, ...scans.sources.env })) {
      if (name.endsWith('_URL')) vi.stubEnv(name, value);
    }
    const now = timestamp();
    getDb().insert(projects).values({ id: WORKSPACE, name: 'Mine', createdAt: now, updatedAt: now }).run();
    for (const source of ['govcon.api', 'highergov.api']) {
      storeNamedCredential(WORKSPACE, `mcp:${RFP_APIS_MCP_ID}:${source}`, 'apiKey', `key-of-${source}`);
    }
    start();
    for (const pack of [FEDERAL_RFP_PACK, SLED_RFP_PACK]) installSolutionPack(pack.id, WORKSPACE);
    // Installing returns before the connections are up, so a test that began at once might search
    // too early.
    await waitForPackConnections(FEDERAL_RFP_PACK, WORKSPACE);
  });
  afterEach(async () => {
    // The engine stops before the sources do, so that no run is left calling a source that has
    // gone.
    await running.stop();
    running.stopRfp();
    scans.sources.stop();
    await mcpBridge.disconnectAll();
  });
  return scans;
}
