/*
 * Draws a plan's build in the conversation as it runs and after it ends.
 * CompileChatInjectionRenderer derives the view from one state object: a running line until a
 * terminal value is set, a trace of the compiler's turns once a transcript carries some, and then
 * a headline with the advisories in place of the running line. Turns pass down from the milestone
 * unchanged, to one view per turn and one disclosure per tool call. Whether the trace is folded is
 * the one thing kept as component state here.
 */
import { Check, Sparkles, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron, Disclosure } from '#renderer/ui/Disclosure.tsx';
import { countOf } from '#shared/countOf.ts';
import type { CompileStepAwaitingReviewPayload } from '#shared/schemas/compileEvents.ts';
import {
  AdvisoriesCard,
  deriveAdvisoryPartition,
  type AdvisoryHandlers,
  type CompileAdvisory,
} from './advisories.tsx';

/**
 * Both types are picked out of the event payload, so they follow its schema. NonNullable is needed
 * because reactTurns may be absent there.
 */
type CompilerTurn = NonNullable<CompileStepAwaitingReviewPayload['reactTurns']>[number];
type CompilerToolCall = CompilerTurn['toolCalls'][number];

export interface CompileProgressState {
  hasStarted: boolean;
  /**
   * Null for as long as the build runs; either other value ends it and swaps the running line for
   * the outcome.
   */
  terminal: 'completed' | 'failed' | null;
  stepCount: number | null;
  milestones: { phase: string; details: { reactTurns?: CompilerTurn[] } }[];
}

interface CompileChatInjection extends AdvisoryHandlers {
  state: CompileProgressState;
  advisories: CompileAdvisory[];
}

/** So many turns are never folded. */
const SHORT_TRACE = 2;

/**
 * Names without an entry fall back to getToolLabel, so a new tool still gets a label before it
 * gets wording here.
 */
const CALL_WORDS = new Map([
  ['test_step', 'Tested the step'],
  ['revise_static_inputs', 'Corrected its values'],
  ['propose_alternatives', 'Looked for another way'],
  ['finalize_step_candidate', 'Offered the result for your review'],
  ['request_escalation', 'Asked for a change of the plan'],
]);

export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    // JSON.stringify throws on cycles and on BigInt values. A plain object that contains itself
    // then reads "[object Object]" instead of breaking the render.
    return String(value);
  }
}

export const CodeBlock = ({ label, children }: { label: string; children: string }) => (
  <pre
    role="group"
    aria-label={label}
    // What scrolls must be in reach of the keyboard.
    // eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex
    tabIndex={0}
    className="max-h-32 overflow-auto rounded-2 border border-line bg-sheet p-2 font-mono text-small wrap-anywhere whitespace-pre-wrap"
  >
    {children}
  </pre>
);

/** A build as it stands in the conversation: its start, the compiler's turns, and how it ended. */
export function CompileChatInjectionRenderer({ injection }: { injection: CompileChatInjection }) {
  // What is left after state, the advisories and their handlers, travels as one bundle to
  // whichever AdvisoriesCard ends up being shown.
  const { state, ...findings } = injection;
  if (!state.hasStarted) return null;
  const transcripts = state.milestones.filter(({ phase }) => phase === 'agent_transcript');
  // The newest transcript with at least one turn wins, and a list of length 0 is passed over.
  // Given transcripts of 3, 5 and 0 turns, the 5 are shown.
  const turns = transcripts.findLast(({ details }) => details.reactTurns?.length)?.details.reactTurns;
  // Failure counts as complete too. A failed build without turns is not caught by the early return
  // below, so it still gets its headline.
  const isComplete = state.terminal !== null;
  // Steps that passed without the compiler's help are shown by the result of the whole.
  if (state.terminal === 'completed' && !turns) return <AdvisoriesCard {...findings} />;
  return (
    <div className="grid grid-cols-1 gap-2">
      {!isComplete && <CompileStartedEvent stepCount={state.stepCount ?? undefined} />}
      {turns && <CompilerChatMessage turns={turns} />}
      {isComplete && <CompileCompleteEvent {...findings} failed={state.terminal === 'failed'} />}
    </div>
  );
}

function CompileStartedEvent({ stepCount }: { stepCount: number | undefined }) {
  return (
    <p role="status" className="flex items-center gap-1.5 text-ink-2">
      <Sparkles className="size-3.5!" />
      Testing {stepCount ? countOf(stepCount, 'step') : 'the plan'}…
    </p>
  );
}

export function CompilerChatMessage({ turns }: { turns: CompilerTurn[] }) {
  const canFold = turns.length > SHORT_TRACE;
  // The initial value counts only on the first render. A trace mounted with 2 turns stays open
  // when a third arrives, and merely gains the button to hide it; one mounted with 3 starts
  // folded.
  const [isFolded, setFolded] = useState(canFold);
  // Has to come after useState, because hooks must run in the same order on every render.
  if (turns.length === 0) return null;
  return (
    <div role="group" aria-label="How the steps were tested" className="grid grid-cols-1 gap-1">
      <p className="flex items-center gap-1.5">
        <span className="grid size-5 place-items-center rounded-full bg-accent-tint text-accent-ink">
          <Sparkles className="size-3!" />
        </span>
        <b className="font-semibold">How the steps were tested</b>
      </p>
      {/* eslint-disable-next-line react/no-array-index-key -- turns are only ever added */}
      {!isFolded && turns.map((turn, at) => <CompilerTurnView key={at} turn={turn} />)}
      {canFold && (
        <Button variant="quiet" size="sm" className="justify-start" onClick={() => setFolded(!isFolded)}>
          {isFolded ? 'Show details' : 'Hide details'}
          {isFolded && <Chevron open={false} />}
        </Button>
      )}
    </div>
  );
}

/**
 * Keeps the order reasoning, calls, closing text. Parts that are absent or blank strings of no
 * length leave no element behind.
 */
const CompilerTurnView = ({ turn: { reasoning, toolCalls, finalText } }: { turn: CompilerTurn }) => (
  <div className="wrap-anywhere">
    {reasoning && <p className="border-l-2 border-accent-tint pl-2 text-ink-2 italic">{reasoning}</p>}
    {toolCalls.map((call, at) => (
      // eslint-disable-next-line react/no-array-index-key -- the calls of a turn never change
      <CompilerToolChip key={at} call={call} />
    ))}
    {finalText && <p>{finalText}</p>}
  </div>
);

/**
 * Arguments are a structured value and go through safeStringify, while the result is already text
 * and is shown as it came. The fallback to an empty object matters because Object.keys throws on
 * null and undefined; with no keys the input section is dropped.
 */
function CompilerToolChip({ call: { name, args, result } }: { call: CompilerToolCall }) {
  return (
    <Disclosure label={CALL_WORDS.get(name) ?? getToolLabel(name)}>
      {Object.keys(args ?? {}).length > 0 && (
        <Disclosure label="What went in" defaultOpen indent={false}>
          <CodeBlock label="What went in">{safeStringify(args)}</CodeBlock>
        </Disclosure>
      )}
      {result && (
        <Disclosure label="What came back" indent={false}>
          <CodeBlock label="What came back">{result}</CodeBlock>
        </Disclosure>
      )}
    </Disclosure>
  );
}

interface CompileCompleteProps extends Omit<CompileChatInjection, 'state'> {
  failed: boolean;
}

function CompileCompleteEvent({ failed, ...findings }: CompileCompleteProps) {
  const { advisories } = findings;
  let [headline, tone] = ['The plan holds together', 'text-done-ink'];
  // Failure is tested first and so outranks the remarks, which are still listed under the
  // headline.
  if (failed) [headline, tone] = ['The test did not get through', 'text-failed-ink'];
  else if (deriveAdvisoryPartition(advisories).caution.length > 0) {
    // The caution group decides the tone, but the number covers all advisories: one caution among
    // three hands countOf a 3.
    [headline, tone] = [`Tested, with ${countOf(advisories.length, 'remark')}`, 'text-needs-ink'];
  }
  return (
    <div role="status" className="grid grid-cols-1 gap-1">
      <p className="flex flex-wrap items-center gap-x-2">
        <span className={cn('mr-auto flex items-center gap-1.5 font-medium', tone)}>
          {failed ? <TriangleAlert className="size-3.5!" /> : <Check className="size-3.5!" />}
          {headline}
        </span>
      </p>
      <AdvisoriesCard {...findings} />
    </div>
  );
}
