/*
 * Times the checks made during and after an agent's run, on a made-up trace of 500 tool calls and
 * 10,000 reasoning events. A test database becomes the shared connection, and the figures are
 * awaited one after another inside the try, so it is taken down only after the last of them or
 * after an error.
 */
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
import { timed, type Figure } from './measuring.ts';

const RUNS = 41;

const steps = Array.from({ length: 15 }, (_, n) => ({ id: `s${n}`, title: '', toolName: `mcp_c_tool_${n}` }));
const page = 'The Contractor renews the surface of the road. ';

/**
 * Tool names repeat after 20 calls and the plan has only 0 to 14, so 125 of the 500 calls fit no
 * step. The sentence has 47 characters and repeat drops the fraction: 4000 / 47 gives 85 copies,
 * 3,995 characters a call, about 2 MB in all.
 */
const traceOf = (chars: number): AgentEvent[] =>
  Array.from({ length: 500 }, (_, n): AgentEvent[] => [
    ...Array.from({ length: 20 }, () => ({ type: 'reasoning' as const, content: 'Hm', blockIndex: n })),
    ...called(`mcp_c_tool_${n % 20}`, { output: { text: page.repeat(chars / page.length) } }),
  ]).flat();

/** How long the watch over a run of 500 calls holds up the rest of the application. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const events = traceOf(4000);
    const runOf = (round: number) => ({ workspaceId: 'w', runId: `r${round}`, plan: { steps } });
    const sideEffectOf = (name: string) => toolRegistry.getSideEffects(name);
    const successCriteria = ['one', 'two', 'three', 'four', '/sent|delivered/'];
    // Gives back a function, so that its arguments, such as the trace of 20 MB, are built before
    // timed is called.
    const verify =
      (traceEvents: AgentEvent[], content = 'Done.', criteria = successCriteria) =>
      () =>
        verifyRunOutcome({ content, successCriteria: criteria, traceEvents });
    const stepOfCall = () => resolveStepForDispatch({ steps, priorEvents: events, proposedTool: 'x' });
    const compare = () => checkConformance({ steps, events, sideEffectOf });
    const store = (n: number) => createProvisionalPlanStateWriter(runOf(n)).flush(events);
    const observe = (n: number) => observeCompletedRun({ ...runOf(n), content: 'Done.', events });
    // The closing ! makes both patterns fail, but a backtracking engine first tries the ways to
    // share 60 letters among the nested groups, and these double with each letter.
    const endless = verify([], `${'a'.repeat(60)}!`, ['/^(a+)+$/', '/^(a*)*$/']);
    return [
      await timed('the step of a call', 5, stepOfCall, RUNS),
      await timed('comparing with the plan', 5, compare, RUNS),
      await timed('storing the provisional state', 5, store, RUNS),
      await timed('observing a completed run', undefined, observe, RUNS),
      await timed('stamping a deleted run among 40,000 rows', 20, (n) => markRunDeleted([`r${n}`]), RUNS),
      await timed('five criteria in the 2 MB that a run keeps', 200, verify(events), 5),
      await timed('five criteria in 20 MB', 200, verify(traceOf(40_000)), 5),
      await timed('two endless patterns', 200, endless, 5),
    ];
  } finally {
    // Unset before it is closed, so that nobody is handed a closed database.
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
