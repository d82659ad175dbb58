import { executionEngine } from '#main/contracts/engine.ts';
import type { GateOutcome } from '#main/contracts/inputGates.ts';
import { isDbAvailable } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { QUIT_REASON } from '#main/runtime/index.ts';
import { consumeCommand, pendingAnswer } from '../answers/runCommands.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { chatGateStore } from './chatGateStore.ts';

const log = createLogger('input-gates');

export interface GateWait {
  inputId: string;
  signal?: AbortSignal | undefined;
  /** Left out: however long it takes. To be silent is no answer. */
  timeoutMs?: number | undefined;
}

/**
 * Whoever waits for the owner, by the id of the question. Answers are stored before they get here; a waiter that
 * comes later takes the stored one.
 */
export class InputGate {
  private readonly pending = new Map<string, (answer: unknown) => void>();

  hasPending(inputId: string): boolean {
    return this.pending.has(inputId);
  }

  /** Anything but a text ends the wait without an answer. */
  provide(inputId: string, answer: unknown): boolean {
    const settle = this.pending.get(inputId);
    settle?.(answer);
    return settle !== undefined;
  }

  waitForOutcome(wait: GateWait): Promise<GateOutcome> {
    const { promise, resolve } = Promise.withResolvers<GateOutcome>();
    this.register(wait, resolve);
    return promise;
  }

  /** For runs: the answer is a stored run command. */
  waitWithRecovery({ runId, ...wait }: GateWait & { runId: string }): Promise<GateOutcome> {
    const isQueued = isDbAvailable() && isQueuedRoomRun(runId);
    const outcome = this.waitForOutcome(wait);
    // A run of a room's queue gets its answer from the engine, once it has its room and a place again.
    if (!isQueued) this.deliver(wait.inputId, this.tryClaimDurableCommand(runId, wait.inputId));
    this.letOthersGoOn(runId, wait.inputId);
    return outcome;
  }

  /** For chats: the answer stands in the chat's gate. `runId`: the question of a run that was asked in a chat. */
  async waitWithChatRecovery({
    runId,
    ...wait
  }: GateWait & { sessionId: string; runId?: string | undefined }): Promise<GateOutcome> {
    const { inputId } = wait;
    const waiting = this.waitForOutcome(wait);
    this.deliver(inputId, this.tryClaimChatAnswer(inputId));
    if (runId !== undefined && this.hasPending(inputId)) {
      this.deliver(inputId, this.tryClaimDurableCommand(runId, inputId));
      this.letOthersGoOn(runId, inputId);
    }
    const outcome = await waiting;
    if (!isDbAvailable()) return outcome;
    if (outcome.resolved) chatGateStore.recordAnswer(inputId, outcome.answer);
    // What only the end of Tavrin has cut off stays open, for the next start to find.
    else if (wait.signal?.reason !== QUIT_REASON) chatGateStore.markCancelled(inputId);
    return outcome;
  }

  private register({ inputId, signal, timeoutMs }: GateWait, settled: (outcome: GateOutcome) => void): void {
    const settle = (outcome: GateOutcome) => {
      if (this.pending.get(inputId) === take) this.pending.delete(inputId);
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      settled(outcome);
    };
    const abort = () => settle({ resolved: false, reason: 'aborted' });
    const take = (answer: unknown) =>
      typeof answer === 'string' ? settle({ resolved: true, answer }) : abort();
    const timer =
      timeoutMs === undefined
        ? undefined
        : setTimeout(() => settle({ resolved: false, reason: 'timed_out' }), timeoutMs);
    this.pending.set(inputId, take);
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  }

  /** After the present work, which may still have to say that the run waits. */
  private letOthersGoOn(runId: string, inputId: string): void {
    if (!this.hasPending(inputId)) return;
    queueMicrotask(() => executionEngine.wakeQueuedRuns(runId));
  }

  private deliver(inputId: string, answer: string | null): void {
    if (answer !== null) this.provide(inputId, answer);
  }

  private tryClaimDurableCommand(runId: string, inputId: string): string | null {
    if (!isDbAvailable()) return null;
    try {
      const command = pendingAnswer(runId, inputId);
      if (!command || !consumeCommand(command.id)) return null;
      const answer = command.payload?.answer;
      return typeof answer === 'string' ? answer : null;
    } catch (err) {
      log.warn({ err, runId, inputId }, 'tryClaimDurableCommand failed; falling back to in-memory wait');
      return null;
    }
  }

  private tryClaimChatAnswer(inputId: string): string | null {
    if (!isDbAvailable()) return null;
    try {
      const gate = chatGateStore.getByInputId(inputId);
      return gate?.status === 'answered' ? gate.answer : null;
    } catch (err) {
      log.warn({ err, inputId }, 'tryClaimChatAnswer failed; falling back to in-memory wait');
      return null;
    }
  }
}

export const inputGate = new InputGate();
