/*
 * Measures synchronous work of the authoring code: collecting mocks, redacting a large output,
 * checking readiness and reconciling open sessions. All of it runs on one test database, filled
 * with a run of 50 steps, 500 sessions of six steps and one session of 50. Each figure is a single
 * call, made while the result list is being built, so the order of that list is also the order of
 * execution.
 */
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { buildPromoteReadiness } from '#main/authoring/index.ts';
import { reconcileAllOpenSessions } from '#main/authoring/promotion/connectionHealth.ts';
import { updateSessionRow } from '#main/authoring/sessions/sessionRows.ts';
import { collectPartialMocks } from '#main/authoring/rehearsal/rehearsalStatus.ts';
import { previewForJudge } from '#main/authoring/stepTests/stepJudge.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, runSteps } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

/**
 * Does not wait for a promise: just the synchronous part of the work would be counted.
 */
function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/** How long the main loop is held by a rehearsal's end, by readiness and by the check of connections. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const runId = storeQueuedRun();
    // 58 times 17 characters are 986 for each row, so 200 rows come to about 200 KB.
    const rows = Array.from({ length: 200 }, (_, id) => ({ id, text: 'A bid for signs. '.repeat(58) }));
    // The mock entry stands behind the large output in every step, so finding the mocks means
    // dealing with some 10 MB of logs.
    const eventLog = [{ type: 'tool_result', output: rows }, { type: 'tool_rehearsal_mock' }];
    for (let i = 0; i < 50; i++) {
      getDb()
        .insert(runSteps)
        .values({ id: `s${i}`, runId, name: '', type: 'action', eventLog })
        .run();
    }
    // Every step refers to the connection gone, for which no row is inserted here.
    const steps = (count: number) =>
      Array.from({ length: count }, (_, i) => step(`s${i}`, { connectionId: 'gone' }));
    for (let i = 0; i < 500; i++) {
      const session = sessionWith(steps(6));
      for (const stepId of ['s0', 's1']) session.set(stepId, { state: 'validated' });
    }
    const { id } = sessionWith(steps(50));
    const cadence = { kind: 'cron', expression: '*/5 * * * *' };
    const requirementsJson = { cadence, outputShape: 'none', outputDestination: { kind: 'none' } };
    updateSessionRow(getDb(), id, { requirementsJson });
    // An untimed first call, so that the measured one below does not include the warm-up.
    buildPromoteReadiness(id);

    const figure = (name: string, limit: number, work: () => unknown) => ({
      name,
      value: timed(work),
      unit: 'ms',
      limit,
    });
    return [
      figure('the mocks of 50 steps of 200 KB', 100, () => collectPartialMocks(runId)),
      figure('redact 1 MB for the judge', 100, () =>
        previewForJudge(
          [rows, rows, rows, rows, rows].flatMap((each) => structuredClone(each)),
          16_000,
        ),
      ),
      figure('readiness of 50 steps', 50, () => buildPromoteReadiness(id)),
      figure('500 sessions lose a connection', 200, reconcileAllOpenSessions),
      figure('500 sessions, nothing new', 200, reconcileAllOpenSessions),
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
