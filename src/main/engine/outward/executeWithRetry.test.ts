/*
 * Checks when a failed tool call is made again, when the owner is asked first, and how a call with
 * an unknown outcome is reported. Each test sets how a spy on the bridge fails or answers, then
 * runs `executeWithRetry` through `dispatch`, which supplies a fixed message and an approval gate
 * with a prepared answer. Questions that reach the owner gather in `questions`, so a silent repeat
 * can be told from an approved one. The spy and that list are shared and are emptied before each
 * test.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { registerRunHost, type HostQueue } from '../hosts.ts';
import type { ConnectionCall, DispatchOptions } from './connectionCall.ts';
import { executeWithRetry } from './executeWithRetry.ts';

useTestDatabase();

const call: ConnectionCall = {
  connectionId: 'c1',
  toolName: 'send',
  qualifiedName: 'mcp_c1_send',
  input: { to: 'Ada' },
  sideEffect: 'external_send',
  isIdempotent: false,
  act: { reaches: 'people_he_knows' },
  forceConfirm: false,
  connectionName: 'Mail',
  integrationId: undefined,
};
const callTool = vi.spyOn(mcpBridge, 'callToolDetailed');
let questions: unknown[];

beforeEach(() => {
  callTool.mockReset();
  questions = [];
});
afterEach(() => void callTool.mockReset());

/**
 * A wait of zero stays zero however often it is doubled; the default of 2000 ms would grow to 4000
 * and 8000, up to the cap.
 */
const failing = (message: string, fields: object = {}) =>
  Object.assign(new Error(message), { retryAfter: 0 }, fields);
const busy = () => failing('Service unavailable', { status: 503 });
const cutOff = () => failing('socket hang up');

/**
 * Only `isIdempotent` reaches the call; everything else lands in the options, so another field of
 * the call passed here would not change the call.
 */
function dispatch(
  { isIdempotent = false, ...options }: Partial<DispatchOptions & ConnectionCall>,
  answer?: object,
) {
  const inputGate: Partial<InputGates> = {
    openDurableChatGate: ({ props }) => void questions.push(props.reason),
    // Without an answer the question runs out of time, which is not the same as a no.
    resolveInputGate: async () =>
      answer ? { resolved: true, answer: JSON.stringify(answer) } : { resolved: false, reason: 'timed_out' },
  };
  return executeWithRetry(
    { ...call, isIdempotent },
    { workspaceId: 'w', emit: () => {}, trace: [], inputGate: inputGate as InputGates, ...options },
  );
}

// The number is the total of attempts, the first included: 99 retries are cut to the maximum of 3,
// which makes 4, and -1 is raised to 0, which makes 1. A time-out ends even an idempotent call.
// `busy` says the service took nothing, so an approval given beforehand still covers the repeat;
// `cutOff` leaves that open, so a question is due, and with nobody to ask the call ends.
test.each<[string, Partial<DispatchOptions & ConnectionCall>, () => Error, number]>([
  ['as often as allowed', { isIdempotent: true, maxRetries: 99 }, busy, 4],
  ['never with a negative number of retries', { isIdempotent: true, maxRetries: -1 }, busy, 1],
  ['not after a failure that stays', {}, () => failing('Invoice 7 is closed'), 1],
  ['not after a time-out', { isIdempotent: true }, () => failing('Request timed out', { code: -32001 }), 1],
  ['unasked while nothing can have happened', { autoApproveTools: true }, busy, 4],
  [
    'not where nobody can say whether it may happen twice',
    { autoApproveTools: true, whoIsThere: { isOwnerHere: false, canAsk: false } },
    cutOff,
    1,
  ],
])('a call is repeated %s', async (_case, options, error, attempts) => {
  callTool.mockImplementation(() => Promise.reject(error()));
  expect(await dispatch(options)).toMatchObject({
    ok: false,
    connection: 'Mail',
    suggestion: expect.any(String),
    dispatchPhase: 'dispatch_started',
  });
  expect([callTool.mock.calls.length, questions]).toEqual([attempts, []]);
});

test('a message that may have left is only sent again when the owner says so', async () => {
  callTool.mockRejectedValueOnce(cutOff()).mockResolvedValueOnce({ content: [], isError: false });
  // Automatic approval does not cover the repeat, because the hang-up may have come after the
  // message left.
  const declined = await dispatch({ autoApproveTools: true }, { _cancelled: true });
  expect(declined).toMatchObject({
    error: 'Tool call "send" was rejected by the user (retry approval).',
    suggestion: expect.stringContaining('may have been done'),
    dispatchPhase: 'dispatch_started',
    outcomeUnknown: true,
  });
  expect(questions).toEqual([expect.stringContaining('Previous attempt failed: socket hang up.')]);
  // The success queued above was never used after the refusal; without this reset it would answer
  // first and no repeat would be tested.
  callTool.mockReset().mockRejectedValueOnce(cutOff()).mockResolvedValueOnce({ content: [], isError: false });
  expect(await dispatch({}, { action: 'approve' })).toMatchObject({ ok: true });
});

test('a call of a room’s queue is made once', async () => {
  const queue: Partial<HostQueue> = { roomQueueEnabled: () => true };
  onTestFinished(registerRunHost({ queue: queue as HostQueue }));
  callTool.mockRejectedValue(busy());
  // The queue brings the retries down to 0, although 3 are asked for.
  await dispatch({ roomScope: { roomId: 'r', programId: 'p' }, maxRetries: 3 });
  expect(callTool).toHaveBeenCalledOnce();
});

// The hook runs before the phase changes and before the tool is called, so its error ends the call
// as not dispatched.
test('a call that could not be noted down never leaves', async () => {
  const onDispatchStarted = () => {
    throw new Error('The disk is full');
  };
  expect(await dispatch({ onDispatchStarted })).toMatchObject({
    ok: false,
    error: 'The disk is full',
    dispatchPhase: 'not_dispatched',
  });
  expect(callTool).not.toHaveBeenCalled();
});

// Here the tool answers with an error instead of throwing. A refused connection attempt or a rate
// limit means nothing was taken; a break in the middle leaves the outcome open, and for a call
// that is not idempotent this turns the answer into a failure.
test.each([
  ['Recipient is not valid', false],
  ['429 Too many requests', false],
  ['Gmail: request failed, reason: connect ETIMEDOUT 192.0.2.1:443', false],
  ['Gmail: request timed out', true],
  ['read ECONNRESET', true],
  ['Gmail: request failed, reason: socket hang up', true],
  ['Google API error: The operation was aborted.', true],
  ['Gmail: Premature close', true],
  ['Error creating bill: QuickBooks could not be reached. It may have been saved all the same.', true],
])('a tool that reports %j may have acted, and its agent is told so: %s', async (text, mayHaveActed) => {
  callTool.mockResolvedValue({ content: [{ type: 'text', text }], isError: true });
  expect(await dispatch({})).toMatchObject(
    mayHaveActed
      ? {
          ok: false,
          error: text,
          outcomeUnknown: true,
          suggestion: expect.stringContaining('may have been done'),
        }
      : { ok: true, isError: true },
  );
});
