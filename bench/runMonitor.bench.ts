import { initialMonitorState, monitorReducer } from '#renderer/runs/monitor/monitorState.ts';
import { stored } from '#renderer/runs/runs.fixture.ts';
import { events } from './chatModel.bench.ts';
import type { Figure } from './measuring.ts';

const ROUNDS = 5;

/** How long the window works on a long run that is opened. It is drawn once, afterwards. */
export function run(): Figure[] {
  const update = stored({}, { stepLogs: { step: [...events(20_000)] } });
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    if (monitorReducer(initialMonitorState, update).trace.toolCalls.length === 0) throw new Error('No calls');
    return performance.now() - start;
  });
  return [{ name: 'replay of 20,000 events', value: Math.min(...times), unit: 'ms', limit: 300 }];
}
