import { applyEvent, type AttemptView } from '#renderer/rooms/conversation/runStream.ts';
import type { RoomRunAttempt } from '#shared/rooms/index.ts';
import { events } from './chatModel.bench.ts';
import type { Figure } from './measuring.ts';

const EVENTS = 5000;

/** What one event of a long run costs the window, up to the cap on its trace and beyond. */
export function run(): Figure[] {
  const attempt = { id: 'attempt' } as RoomRunAttempt;
  const padding = 'x'.repeat(1000);
  let view: AttemptView | undefined;
  const start = performance.now();
  for (const event of events(EVENTS)) {
    const long = event.type === 'tool_result' ? { ...event, output: padding } : { ...event };
    view = applyEvent(view, { attempt, sequence: (view?.sequence ?? 0) + 1, event: long });
  }
  if (!view?.traceCapped) throw new Error('The trace has not reached its cap');
  return [
    { name: 'an event of a room run', value: (performance.now() - start) / EVENTS, unit: 'ms', limit: 1 },
  ];
}
