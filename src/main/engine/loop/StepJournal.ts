import { eq, sql } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { describeShape } from '#main/models/index.ts';
import { foldEvent, redactTraceForPersistence } from '#main/runtime/index.ts';
import { isTracedEvent, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { wasHeldBack } from '../checks/heldBack.ts';
import {
  JOURNAL_FLUSH_MS,
  MAX_JOURNAL_CHARS,
  MAX_JOURNAL_PAYLOAD_CHARS,
  OLD_JOURNAL_PAYLOAD_CHARS,
} from '../constants.ts';

const log = createLogger('run-journal');

/** The journals that hold events which are not stored yet, by step. */
const unwritten = new Map<string, StepJournal>();

/** For whoever is about to read a step's log and needs it up to this moment. */
export const flushJournal = (stepId: string): void => unwritten.get(stepId)?.flush();

/**
 * The events of a run's step, in order, as they are stored with it. After a crash the step goes on from here, so
 * whatever must not happen twice is written before the next thing happens.
 */
export class StepJournal {
  readonly #stepId: string;
  readonly #secrets: ReadonlyMap<string, string>;
  readonly #events: AgentEvent[];
  /** What was cut, as it came. */
  readonly #uncut = new WeakMap<AgentEvent, AgentEvent>();
  /** Each event as JSON, so that a long log is not serialised again with every write. */
  #written: string[] = [];
  /** How many of the oldest have given way to newer ones. */
  #shortened = 0;
  #secretsWritten = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(stepId: string, priorEvents: readonly AgentEvent[], secrets: ReadonlyMap<string, string>) {
    this.#stepId = stepId;
    this.#events = [...priorEvents];
    this.#secrets = secrets;
  }

  get events(): readonly AgentEvent[] {
    return this.#events;
  }

  /** For the checks of the run, which must not depend on where something was cut. What came before a stop stays cut. */
  get uncutEvents(): readonly AgentEvent[] {
    return this.#events.map((event) => this.#uncut.get(event) ?? event);
  }

  append(event: AgentEvent): void {
    if (!isTracedEvent(event)) return;
    const folded = foldEvent(this.#events, event);
    const index = folded === -1 ? this.#events.length : folded;
    const whole = this.#events[index] ?? (event.type === 'tool_call' ? { ...event, at: timestamp() } : event);
    const kept = truncateEventPayload(whole, MAX_JOURNAL_PAYLOAD_CHARS);
    if (kept !== whole) this.#uncut.set(kept, whole);
    this.#events[index] = kept;
    this.#written.length = Math.min(this.#written.length, index);
    if (whole.type === 'tool_result' && wasHeldBack(whole)) this.#restoreCall(whole.id);
    unwritten.set(this.#stepId, this);
    this.#timer ??= setTimeout(() => this.flush(), JOURNAL_FLUSH_MS);
  }

  /** What was held back is done later as it stands here. */
  #restoreCall(id: string): void {
    const index = this.#events.findLastIndex((event) => event.type === 'tool_call' && event.id === id);
    const cut = this.#events[index];
    const whole = cut && this.#uncut.get(cut);
    if (!whole) return;
    this.#events[index] = whole;
    this.#written.length = Math.min(this.#written.length, index);
  }

  /** Earlier prose no longer counts as the answer. */
  supersedeText(): void {
    for (const [index, event] of this.#events.entries()) {
      if (event.type === 'text_segment') this.#events[index] = { ...event, type: 'superseded_text_segment' };
    }
    this.#forgetWritten();
  }

  /** Writes what has come since the last time, with further fields of the step. */
  flush(fields: Partial<typeof runSteps.$inferInsert> = {}): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    unwritten.delete(this.#stepId);
    try {
      getDb()
        .update(runSteps)
        .set({ ...fields, eventLog: sql`${this.#serialise()}` })
        .where(eq(runSteps.id, this.#stepId))
        .run();
    } catch (err) {
      log.error({ err, stepId: this.#stepId }, 'The events of a step could not be stored');
    }
  }

  close(): void {
    if (this.#timer) this.flush();
  }

  #forgetWritten(): void {
    this.#written = [];
    this.#shortened = 0;
  }

  #serialise(): string {
    // A secret that has become known since may stand in earlier events.
    if (this.#secrets.size !== this.#secretsWritten) this.#forgetWritten();
    this.#secretsWritten = this.#secrets.size;
    const toJson = (event: AgentEvent) =>
      JSON.stringify(redactTraceForPersistence([event], this.#secrets)[0]);
    for (const event of this.#events.slice(this.#written.length)) this.#written.push(toJson(event));

    let chars = this.#written.reduce((sum, json) => sum + json.length, 0);
    for (; chars > MAX_JOURNAL_CHARS && this.#shortened < this.#events.length; this.#shortened++) {
      const event = this.#events[this.#shortened];
      if (!event) break;
      const shorter = toJson(truncateEventPayload(event, OLD_JOURNAL_PAYLOAD_CHARS));
      chars -= (this.#written[this.#shortened]?.length ?? 0) - shorter.length;
      this.#written[this.#shortened] = shorter;
    }
    return `[${this.#written.join(',')}]`;
  }
}

/** Cuts what a tool was given or gave. A result keeps the shape of what it held. */
export function truncateEventPayload(event: AgentEvent, maxChars: number): AgentEvent {
  if (event.type === 'tool_call') {
    const input = shorten(event.input, maxChars);
    return input === undefined ? event : { ...event, input };
  }
  if (event.type !== 'tool_result') return event;
  const output = shorten(event.output, maxChars);
  return output === undefined
    ? event
    : {
        ...event,
        output,
        outputShape: event.outputShape ?? describeShape(event.output),
        outputTruncated: true,
      };
}

/** Undefined when the payload is short enough as it is. */
function shorten(payload: unknown, maxChars: number): string | undefined {
  const text = typeof payload === 'string' ? payload : (JSON.stringify(payload) ?? '');
  if (text.length <= maxChars) return undefined;
  return `${text.slice(0, maxChars)}... [truncated, ${text.length} chars total]`;
}
