import { Check, Sparkles, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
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

type CompilerTurn = NonNullable<CompileStepAwaitingReviewPayload['reactTurns']>[number];
type CompilerToolCall = CompilerTurn['toolCalls'][number];

export interface CompileProgressState {
  hasStarted: boolean;
  terminal: 'completed' | 'failed' | null;
  stepCount: number | null;
  durationMs?: number | undefined;
  milestones: { phase: string; details: { reactTurns?: CompilerTurn[]; turnCount?: number } }[];
}

interface CompileChatInjection extends AdvisoryHandlers {
  state: CompileProgressState;
  advisories: CompileAdvisory[];
}

/** So many turns are never folded. */
const SHORT_TRACE = 2;

const VERBS = new Map([
  ['check_wiring', 'Inspecting wiring'],
  ['check_data_flow', 'Inspecting data flow'],
  ['check_tool_fit', 'Inspecting tool fit'],
  ['check_policy', 'Inspecting policy'],
  ['check_coverage', 'Inspecting coverage'],
  ['check_simulation', 'Inspecting simulation'],
  ['patch_step', 'Patching step'],
  ['propose_plan', 'Proposing plan'],
  ['ask_user', 'Asking the user'],
  ['finalize', 'Finalizing'],
  ['list_available_tools', 'Listing tools'],
  ['list_workspace_values', 'Listing values'],
]);
const inferVerb = (toolName: string): string => VERBS.get(toolName) ?? 'Calling';

export function formatDurationMs(ms: number): string {
  if (ms < 1000) return `${ms}ms`;
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`;
  const seconds = Math.floor(ms / 1000) % 60;
  return `${Math.floor(ms / 60_000)}m${seconds > 0 ? ` ${seconds}s` : ''}`;
}

export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value, null, 2);
  } catch {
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
  const { state, ...findings } = injection;
  if (!state.hasStarted) return null;
  const transcripts = state.milestones.filter(({ phase }) => phase === 'agent_transcript');
  const turns = transcripts.findLast(({ details }) => details.reactTurns?.length)?.details.reactTurns;
  const isComplete = state.terminal !== null;
  // Steps that passed without the compiler's help are shown by the result of the whole.
  if (state.terminal === 'completed' && !turns) return <AdvisoriesCard {...findings} />;
  return (
    <div className="grid grid-cols-1 gap-2">
      {!isComplete && <CompileStartedEvent stepCount={state.stepCount ?? undefined} />}
      {turns && <CompilerChatMessage turns={turns} />}
      {isComplete && (
        <CompileCompleteEvent
          {...findings}
          turnCount={transcripts[0]?.details.turnCount ?? 0}
          durationMs={state.durationMs}
          failed={state.terminal === 'failed'}
        />
      )}
    </div>
  );
}

function CompileStartedEvent({ stepCount }: { stepCount: number | undefined }) {
  return (
    <p role="status" className="flex items-center gap-1.5 text-ink-2">
      <Sparkles className="size-3.5!" />
      <span>
        <b className="font-semibold">Compiler</b> · Reviewing the plan
        {stepCount ? ` (${countOf(stepCount, 'step')})` : ''}…
      </span>
    </p>
  );
}

export function CompilerChatMessage({ turns }: { turns: CompilerTurn[] }) {
  const canFold = turns.length > SHORT_TRACE;
  const [isFolded, setFolded] = useState(canFold);
  if (turns.length === 0) return null;
  const count = countOf(turns.length, 'turn');
  const concluded = turns.some(({ finalText }) => finalText) ? ' (with conclusion)' : '';
  return (
    <div role="group" aria-label={`Compiler agent — ${count}`} className="grid grid-cols-1 gap-1">
      <p className="flex items-center gap-1.5">
        <span className="grid size-5 place-items-center rounded-full bg-accent-tint text-accent-ink">
          <Sparkles className="size-3!" />
        </span>
        <b className="font-semibold">Compiler</b>
        {!isFolded && <span className="text-small text-ink-2">{count}</span>}
      </p>
      {/* eslint-disable-next-line react/no-array-index-key -- turns are only ever added */}
      {!isFolded && turns.map((turn, at) => <CompilerTurnView key={at} turn={turn} />)}
      {canFold && (
        <Button variant="quiet" size="sm" className="justify-start" onClick={() => setFolded(!isFolded)}>
          {isFolded && (
            <span className="mr-auto truncate font-normal">
              {countOf(turns.length, 'compiler turn') + concluded}
            </span>
          )}{' '}
          {isFolded ? 'Show trace' : 'Hide trace'}
          {isFolded && <Chevron open={false} />}
        </Button>
      )}
    </div>
  );
}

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

function CompilerToolChip({ call: { name, args, result } }: { call: CompilerToolCall }) {
  const label = (
    <span className="truncate">
      ↳ {inferVerb(name)} <code className="font-mono text-small">{name}</code>
    </span>
  );
  return (
    <Disclosure label={label}>
      {Object.keys(args ?? {}).length > 0 && (
        <Disclosure label="args" defaultOpen indent={false}>
          <CodeBlock label="args">{safeStringify(args)}</CodeBlock>
        </Disclosure>
      )}
      {result && (
        <Disclosure label="result" indent={false}>
          <CodeBlock label="result">{result}</CodeBlock>
        </Disclosure>
      )}
    </Disclosure>
  );
}

interface CompileCompleteProps extends Omit<CompileChatInjection, 'state'> {
  turnCount: number;
  durationMs: number | undefined;
  failed: boolean;
}

function CompileCompleteEvent({ turnCount, durationMs, failed, ...findings }: CompileCompleteProps) {
  const { advisories } = findings;
  let [headline, tone] = ['Plan compiled cleanly', 'text-done-ink'];
  if (failed) [headline, tone] = ["Compile didn't complete cleanly", 'text-failed-ink'];
  else if (deriveAdvisoryPartition(advisories).caution.length > 0) {
    [headline, tone] = [`Compiled with ${countOf(advisories.length, 'finding')}`, 'text-needs-ink'];
  }
  return (
    <div role="status" className="grid grid-cols-1 gap-1">
      <p className="flex flex-wrap items-center gap-x-2">
        <span className={cn('mr-auto flex items-center gap-1.5 font-medium', tone)}>
          {failed ? <TriangleAlert className="size-3.5!" /> : <Check className="size-3.5!" />}
          {headline}
        </span>
        <span className="text-small text-ink-2">
          {countOf(turnCount, 'turn')}
          {durationMs !== undefined && ` · ${formatDurationMs(durationMs)}`}
        </span>
      </p>
      <AdvisoriesCard {...findings} />
    </div>
  );
}
