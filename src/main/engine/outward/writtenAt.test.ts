/*
 * Checks that a message keeps the date of the first call with its words. The helper sets the
 * clock, opens a new step of one stored run, journals a call and asks for its date. Each call adds
 * to the run's stored events, so the four calls build on each other and their order matters.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { openStep, readStepEvents } from '../loop/stepRow.ts';
import { StepJournal } from '../loop/StepJournal.ts';
import { readRun } from '../runs.ts';
import { writtenAt } from './writtenAt.ts';

useTestDatabase();
afterEach(() => void vi.useRealTimers());

it('a message is as old as the first call that had its words, through a restart and a retry', () => {
  const [monday, tuesday, friday] = ['2026-03-02', '2026-03-03', '2026-03-06'].map(
    (day) => `${day}T09:00:00.000Z`,
  );
  const runId = storeQueuedRun({ startTime: '2026-02-27T09:00:00.000Z' });
  const tool = 'mcp_gmail_gmail_send';
  const long = { to: 'anna@berg.example', body: 'I come tomorrow. '.repeat(500) };

  const call = (
    at: string | undefined,
    id: string,
    input: object,
    result?: { repeats?: string; heldBack?: boolean },
  ) => {
    vi.useFakeTimers({ now: Date.parse(at ?? ''), toFake: ['Date'] });
    const { id: stepId } = openStep(readRun(runId)!);
    const journal = new StepJournal(stepId, readStepEvents(runId), new Map());
    const { repeats, heldBack } = result ?? {};
    const event = { type: 'tool_call', tool, input, id, ...(repeats && { repeats }) } as const;
    journal.append(event);
    journal.flush();
    // Asked only after the flush, so the call is already among the stored events: new words find
    // themselves there and get today's date.
    const written = writtenAt({ runId, trace: [event] });
    if (heldBack)
      journal.append({
        type: 'tool_result',
        tool,
        id,
        output: { heldBack },
        durationMs: 0,
        outcome: 'rejected',
      });
    journal.flush();
    return written;
  };

  // The run had waited for an answer since February.
  expect(call(monday, '1', long, { heldBack: true })).toBe(monday);
  expect(call(tuesday, '2', long, { repeats: '1' })).toBe(monday);
  expect(call(tuesday, '3', { ...long, body: 'I come today.' })).toBe(tuesday);
  // Nothing is named as repeated here; equal tool and input alone lead back to Tuesday's call.
  expect(call(friday, '4', { ...long, body: 'I come today.' })).toBe(tuesday);
});
