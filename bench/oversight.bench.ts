import { setConnection } from '#main/db/connection/current.ts';
import {
  checkConformance,
  createProvisionalPlanStateWriter,
  markRunDeleted,
  observeCompletedRun,
  verifyRunOutcome,
} from '#main/oversight/index.ts';
import { called } from '#main/oversight/oversight.fixture.ts';
import { resolveStepForDispatch } from '#main/runtime/guards/plan/resolveStepForDispatch.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';

const RUNS = 41;

const steps = Array.from({ length: 15 }, (_, n) => ({ id: `s${n}`, title: '', toolName: `mcp_c_tool_${n}` }));
const page = 'The Contractor renews the surface of the road. ';

const traceOf = (chars: number): AgentEvent[] =>
  Array.from({ length: 500 }, (_, n): AgentEvent[] => [
    ...Array.from({ length: 20 }, () => ({ type: 'reasoning' as const, content: 'Hm', blockIndex: n })),
    ...called(`mcp_c_tool_${n % 20}`, { output: { text: page.repeat(chars / page.length) } }),
  ]).flat();

function median(rounds: number, work: (round: number) => unknown): number {
  const times = Array.from({ length: rounds }, (_, round) => {
    const start = performance.now();
    work(round);
    return performance.now() - start;
  });
  return times.toSorted((a, b) => a - b)[Math.floor(rounds / 2)] ?? 0;
}

/** How long the watch over a run of 500 calls holds up the rest of the application. */
export async function run(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const events = traceOf(4000);
    const runOf = (round: number) => ({ workspaceId: 'w', runId: `r${round}`, plan: { steps } });
    const sideEffectOf = (name: string) => toolRegistry.getSideEffects(name);
    const successCriteria = ['one', 'two', 'three', 'four', '/sent|delivered/'];
    const verify = (traceEvents: AgentEvent[], content = 'Done.', criteria = successCriteria) =>
      median(5, () => verifyRunOutcome({ content, successCriteria: criteria, traceEvents }));
    const figures: [name: string, value: number, limit?: number][] = [
      [
        'the step of a call',
        median(RUNS, () => resolveStepForDispatch({ steps, priorEvents: events, proposedTool: 'x' })),
        5,
      ],
      ['comparing with the plan', median(RUNS, () => checkConformance({ steps, events, sideEffectOf })), 5],
      [
        'storing the provisional state',
        median(RUNS, (n) => createProvisionalPlanStateWriter(runOf(n)).flush(events)),
        5,
      ],
      [
        'observing a completed run',
        median(RUNS, (n) => observeCompletedRun({ ...runOf(n), content: 'Done.', events })),
      ],
      ['stamping a deleted run among 40,000 rows', median(RUNS, (n) => markRunDeleted([`r${n}`])), 20],
      ['five criteria in the 2 MB that a run keeps', verify(events), 200],
      ['five criteria in 20 MB', verify(traceOf(40_000)), 200],
      ['two endless patterns', verify([], `${'a'.repeat(60)}!`, ['/^(a+)+$/', '/^(a*)*$/']), 200],
    ];
    return figures.map(([name, value, limit]) => ({ name, value, unit: 'ms', ...(limit && { limit }) }));
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
