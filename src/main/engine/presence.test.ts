/*
 * Runs the real engine with scripted model replies to see when an outgoing message needs a person.
 * Each case stores a queued run with another trigger, starts it and waits until it asks or ends.
 * Depending on the case the message must go out at once, wait for approval or be held back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { workflowRuns } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestRuntime, useTool } from '#main/runtime/runtime.fixture.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { startRealEngine } from './realEngine.fixture.ts';
import { readRun } from './runs.ts';

const { models } = useModelStandIns();
useTestRuntime();

const STRANGER = { to: 'x@stranger.example', text: 'Our prices' };
let sent: unknown[];
let running: ReturnType<typeof startRealEngine>;

beforeEach(() => {
  running = startRealEngine();
  sent = [];
  useTool({
    name: 'send_mail',
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    // `push` records the input and returns the new length, so the first message gives the result
    // `{ sent: 1 }`.
    execute: async (input) => ({ sent: sent.push(input) }),
  });
});

afterEach(() => running.stop());

type Fields = Partial<typeof workflowRuns.$inferInsert>;
const hook = 'a hook';
const scheduled: Fields = { triggerKind: 'schedule', triggeredBy: hook };

test.each<[string, 'sends' | 'asks' | 'holds back', Fields]>([
  ['the owner has started', 'sends', { triggerKind: 'manual' }],
  ['a webhook has started', 'asks', { triggerKind: 'webhook', triggeredBy: hook }],
  ['an event has started', 'asks', { triggerKind: 'event', triggeredBy: hook }],
  ['a mail has started', 'asks', { triggerKind: 'email' }],
  ['a schedule has started that may ask', 'asks', scheduled],
  ['a schedule has started', 'holds back', { ...scheduled, approvalPolicy: 'unattended' }],
  ['a run of a webhook has started', 'asks', { triggerKind: 'chat_handoff', parentRunId: 'of a webhook' }],
])('a run that %s %s a message that is always allowed', async (_, outcome, fields) => {
  const { engine } = running;
  // The parent for the last case. A handed-over run is judged by its parent, and this one was not
  // started by hand.
  storeQueuedRun({ id: 'of a webhook', status: 'completed', triggerKind: 'webhook', triggeredBy: hook });
  // The first reply calls the tool, the second ends the run once the model has the result.
  models.reply({ calls: [{ name: 'send_mail', input: STRANGER }] });
  models.reply('Done.');
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    ...fields,
  });
  // Auto-approval is on in every case, yet only the run started by the owner may send without a
  // question.
  engine.setToolAutoApprovalForRun(runId);
  engine.startRun(runId);
  const asked = await vi.waitUntil(
    () => {
      const { status = '', pendingInput } = readRun(runId) ?? {};
      // An open question ends the wait with its data, a finished run with 'ended'. Anything else
      // is falsy and is polled again.
      return pendingInput ?? (/^(completed|failed)/.test(status) && 'ended');
    },
    { timeout: 20_000 },
  );
  // While a question is open nothing may have been sent yet.
  expect(sent).toEqual(outcome === 'sends' ? [STRANGER] : []);
  expect(asked !== 'ended').toBe(outcome === 'asks');
  expect(readRun(runId)?.error ?? '').toMatch(
    outcome === 'holds back' ? /^The message to x@stranger\S* was held back/ : /^$/,
  );
  if (asked === 'ended') return;
  engine.provideInput(runId, String(asked.inputId), '{"action":"approve"}');
  await vi.waitUntil(() => readRun(runId)?.status === 'completed', { timeout: 20_000 });
  // The list has exactly one entry, so the approval sent the message once.
  expect(sent).toEqual([STRANGER]);
});
