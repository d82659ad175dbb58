import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { deriveObservationEvidence, predictionMetricService } from '#main/authoring/stepTests/observation.ts';
import { demoteStaleTestSteps } from '#main/authoring/stepTests/recovery.ts';
import { testStep } from '#main/authoring/stepTests/testStep.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, timestamp } from '#main/db/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { medianTime, type Figure } from './measuring.ts';

/** How long a step's test holds up the main process when the output is huge, and its upkeep after years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const output = {
      results: Array.from({ length: 10_000 }, (_, id) => ({ id, text: 'bids '.repeat(200) })),
    };
    const execute = async () => output;
    toolRegistry.register({
      name: 'huge',
      description: '',
      inputSchema: {},
      sideEffectClass: 'read',
      execute,
    });
    const { id: authoringSessionId } = sessionWith([step('a', { toolName: 'huge' })]);
    const recordedAt = timestamp();
    const evidence = deriveObservationEvidence({ output: [{ a: 1 }], runId: 'r', observedAt: recordedAt });
    const row = { authoringSessionId, stepId: 'a', toolName: 'huge', runId: 'r', recordedAt };
    getDb().transaction(() => {
      for (let i = 0; i < 100_000; i++)
        predictionMetricService.record({ ...row, evidence, predictedFields: ['a'] });
    });
    const timed = async (name: string, limit: number, work: () => unknown) => ({
      name,
      value: await medianTime(work),
      unit: 'ms',
      limit,
    });
    return [
      await timed('a test with 10 MB of output', 100, () => testStep({ authoringSessionId, stepId: 'a' })),
      await timed('the sweep with nothing to do', 1, () => demoteStaleTestSteps()),
      await timed('the summary of 100,000 metrics', 100, () => predictionMetricService.summarize()),
    ];
  } finally {
    toolRegistry.unregister('huge');
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
