/*
 * Gives a waiting question a default answer when its chat has gone unwatched for the whole grace
 * period. A timer regularly checks the watcher counts and hands the prepared answer to the input
 * gate, as if the owner had given it. `buildAwayDefaultAnswer` prepares that text from the kind of
 * panel and its properties, and returns null for approvals. The caller should stop the watch once
 * the question has ended in another way.
 */
import type { GateRequest, SessionWatchers as SessionWatchersContract } from '#main/contracts/inputGates.ts';
import { isRecord } from '#shared/isRecord.ts';
import { AWAY_AUTO_RESOLVED_MARKER, AWAY_GRACE_MS, AWAY_NOTE } from '../constants.ts';
import { inputGate } from './InputGate.ts';

const SHORTEST_TICK_MS = 25;
const LONGEST_TICK_MS = 15_000;
/**
 * Matches only at the end and in any case: `Red (Recommended)` fits, `(recommended) Red` does not.
 */
const RECOMMENDED_RE = /\(\s*recommended\s*\)\s*$/i;

const NO_RECOMMENDATION =
  'No answer — the user is away. Proceed with your best-judgment default and state the assumption in your reply.';

/** How long an owner may look away before a question takes its default answer. */
export const getAskUserAwayGraceMs = (): number => AWAY_GRACE_MS;

export interface AwayWatch {
  /** Whether the default answer is the one that ended the wait. */
  hasAnswered(): boolean;
  stop(): void;
}

/** Answers a question by itself once nobody has looked at its chat for a while. */
export function answerWhileAway(
  sessionId: string,
  inputId: string,
  { answer, graceMs = getAskUserAwayGraceMs() }: NonNullable<GateRequest['awayAutoResolve']>,
): AwayWatch {
  let hasAnswered = false;
  // The time counts from now if nobody is watching; `performance.now` is not moved by changes of
  // the system clock.
  let awaySince = sessionWatchers.isWatched(sessionId) ? undefined : performance.now();
  const tick = () => {
    if (sessionWatchers.isWatched(sessionId)) {
      // A look at the chat discards the time gathered so far, so the next absence starts from
      // zero.
      awaySince = undefined;
      return;
    }
    awaySince ??= performance.now();
    if (performance.now() - awaySince < graceMs) return;
    clearInterval(timer);
    // Stays false if the gate no longer had a waiter, as when the owner was faster.
    hasAnswered = inputGate.provide(inputId, answer);
  };
  // A quarter of the grace period, within bounds: 10,000 ms gives 2,500, 40 ms gives 25 and
  // 120,000 ms gives 15,000. The answer can come late by about one tick.
  const tickMs = Math.min(Math.max(graceMs / 4, SHORTEST_TICK_MS), LONGEST_TICK_MS);
  // `unref` keeps this timer from holding the process open.
  const timer = setInterval(tick, tickMs).unref();
  return { hasAnswered: () => hasAnswered, stop: () => clearInterval(timer) };
}

/** Counts for each chat the windows that follow it. */
class SessionWatchers implements SessionWatchersContract {
  private readonly counts = new Map<string, number>();

  watch(sessionId: string): () => void {
    this.counts.set(sessionId, (this.counts.get(sessionId) ?? 0) + 1);
    let isOver = false;
    return () => {
      // Each release counts once, however often it is called.
      if (isOver) return;
      isOver = true;
      const left = (this.counts.get(sessionId) ?? 1) - 1;
      if (left > 0) this.counts.set(sessionId, left);
      else this.counts.delete(sessionId);
    };
  }

  isWatched(sessionId: string): boolean {
    return this.counts.has(sessionId);
  }
}

export const sessionWatchers = new SessionWatchers();
const marks = { autoResolved: AWAY_AUTO_RESOLVED_MARKER, note: AWAY_NOTE };

/** The answer of a question to an owner who is away. Null when nobody but the owner may answer it. */
export function buildAwayDefaultAnswer(panelType: string, props: Record<string, unknown>): string | null {
  switch (panelType) {
    // Consent is never assumed from absence.
    case 'confirmation':
    case 'tool_approval':
    case 'credential_egress_approval':
      return null;
    case 'multi_select':
      return JSON.stringify({ selected: listOf(props.preselected), ...marks });
    case 'form':
      return JSON.stringify(formDefaults(props));
    case 'rich_form':
      return JSON.stringify({ values: recordOf(props.values), ...marks });
    default:
      return JSON.stringify({ answer: recommendedOption(props.options) ?? NO_RECOMMENDATION, ...marks });
  }
}

function formDefaults(props: Record<string, unknown>): Record<string, unknown> {
  // A copy, so the properties of the panel stay unchanged.
  const values = { ...recordOf(props.values) };
  const unansweredRequired: string[] = [];
  for (const field of listOf(props.fields)) {
    // Malformed fields and those already filled in are passed over.
    if (!isRecord(field) || typeof field.key !== 'string' || hasValue(values[field.key])) continue;
    const choice = field.type === 'select' ? recommendedOption(field.options) : undefined;
    // Only a select with a recommended option is filled in. Other empty fields are reported if
    // required and otherwise left out.
    if (choice !== undefined) values[field.key] = choice;
    else if (field.required === true) unansweredRequired.push(field.key);
  }
  const { autoResolved, note } = marks;
  // The marks come after the values, so a field with the key `note` cannot replace them.
  return { ...values, autoResolved, unansweredRequired, note };
}

const recommendedOption = (options: unknown): string | undefined =>
  listOf(options).find((option) => typeof option === 'string' && RECOMMENDED_RE.test(option)) as
    | string
    | undefined;

/**
 * `0` and `false` count as given values.
 */
const hasValue = (value: unknown): boolean => value !== undefined && value !== null && value !== '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
