/*
 * Draws what is known from a step's latest test: how well it is proven, when it ran, what it gave
 * and what it cost. The verdict and its date come from the step record, while the output and run
 * details come from a summary fetched by run id. The preview and the test record ask for that
 * summary through one hook with the same key, so they share a cached result. Connection state has
 * a query of its own and is shown only when something is amiss.
 */
import { ChevronRight, Clock, DollarSign, Eye, FlaskConical } from 'lucide-react';
import type { ComponentProps } from 'react';
import { withoutFileMarks } from '#renderer/chat/model/output/displayableOutput.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { countOf } from '#shared/countOf.ts';
import type { AuthoringStepStateRecord, ValidationMode } from '#shared/schemas/authoringStepState.ts';
import type { ObservationEvidence } from '#shared/schemas/observationEvidence.ts';
import type { ValidationTier } from '#shared/schemas/computeValidationTier.ts';
import { readableName } from '#shared/readableName.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { evidenceLabel, formatObservationSummary } from './stepWords.ts';

const SUMMARY_FRESH_MS = 30_000;
const CONNECTIONS_FRESH_MS = 5000;

type Tone = ComponentProps<typeof Pill>['tone'];

/**
 * The Record type demands an entry for each tier, so a new tier does not compile until it has a
 * label and a tone.
 */
const TIERS: Record<ValidationTier, [label: string, tone: Tone]> = {
  failed: ['Test failed', 'failed'],
  user_confirmed: ['Confirmed by you', 'done'],
  chain_validated: ['Rehearsed with the other steps', 'done'],
  outcome_judged: ['Result judged right', 'done'],
  needs_review: ['Result needs a look', 'needs'],
  output_checked: ['Output checked', 'done'],
  live_tested: ['Tested live', 'done'],
  mocked: ['Mocked', 'neutral'],
  smoke_tested: ['Basic check only', 'neutral'],
  untested: ['Not proven yet', 'neutral'],
};

/**
 * The note is shown in the popover; the tone colours both the trigger and the pill inside.
 */
const CONFIDENCES: Record<ObservationEvidence['confidence'], [note: string, tone: Tone]> = {
  empty: ['The test gave no records, so their fields are not known yet.', 'neutral'],
  partial: ['Too few records, or records that differ: a later run may give other fields.', 'needs'],
  confident: ['The records have the same fields, which later steps can rely on.', 'done'],
};

/** What such a test keeps as its output was made up to go on with, and is no result. */
const NOT_RUN = new Set<ValidationMode>(['mocked', 'binding_validated']);

/**
 * A summary last seen as running counts as stale at once, so a component that mounts later fetches
 * it again; others are kept for 30 seconds. Otherwise a summary fetched in the middle of a test
 * could pass for its result that long.
 */
const useRehearsalSummary = (runId: string) =>
  api.runs.getRehearsalSummary.useQuery(
    { runId },
    // A row names its run from the moment that the test starts.
    { staleTime: ({ state }) => (state.data?.status === 'running' ? 0 : SUMMARY_FRESH_MS) },
  ).data;

/**
 * Callers share one cached list, and mounting another within 5 seconds does not ask again.
 */
export const useConnectionList = () =>
  api.connections.list.useQuery(undefined, { staleTime: CONNECTIONS_FRESH_MS }).data;

/**
 * While a test is going on, the run id may already name the unfinished run, so nothing of the run
 * is shown until the state leaves 'testing'. The preview then needs a test that succeeded in a
 * mode outside NOT_RUN, but the test record is there for failed and mocked runs too.
 */
export function StepEvidencePanel({ step }: { step: AuthoringStepStateRecord }) {
  const { staleReason, lastTestStatus, lastTestAt, lastTestRunId, validationMode } = step;
  // Without a test time this stays falsy and the date is left out; the empty locale list means the
  // user's default locale.
  const when =
    lastTestAt && new Date(lastTestAt).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });
  return (
    <div className="grid grid-cols-1 gap-1.5 text-ui">
      <div className="flex flex-wrap items-center gap-1.5">
        <ValidationChip step={step} />
        <p className="text-ink-2">
          {lastTestStatus ? evidenceLabel(step) : 'Not tested yet'}
          {when && ` · ${when}`}
        </p>
        <ConnectionTroublePill toolName={step.physicalStepSnapshot?.toolName} />
      </div>
      {staleReason && (
        <p className="text-needs-ink">
          This evidence needs another test: {staleReason.replaceAll('_', ' ')}. The previous result is
          retained for reference.
        </p>
      )}
      {lastTestRunId && step.state !== 'testing' && (
        <>
          <OutputPreviewInline
            runId={lastTestRunId}
            hidden={NOT_RUN.has(validationMode) || lastTestStatus !== 'succeeded'}
          />
          <Disclosure label="Test record" contentClassName="grid gap-1.5">
            <ObservationChip evidence={step.observationEvidence} />
            <RehearsalEvidenceRow
              runId={lastTestRunId}
              costFromCache={step.lastTestCostUsd}
              validationMode={validationMode}
            />
          </Disclosure>
        </>
      )}
    </div>
  );
}

function ValidationChip({ step }: { step: AuthoringStepStateRecord }) {
  const { validationTier, validationEvidence, userConfirmation } = step;
  const [label, tone] = TIERS[validationTier];
  // The auto flag counts only while the tier rests on the confirmation; under another tier that
  // tier's label stands.
  const isAutomatic = validationTier === 'user_confirmed' && userConfirmation?.auto;
  // The validator's message goes before the judge's suggestion, and || passes over empty texts, so
  // the title can still fall back to the confirmation's note.
  const why = validationEvidence?.validator?.message || validationEvidence?.judge?.suggestion;
  return (
    <Pill tone={tone} title={why || userConfirmation?.note}>
      {isAutomatic ? 'Accepted automatically' : label}
    </Pill>
  );
}

function ObservationChip({ evidence }: { evidence: ObservationEvidence | undefined }) {
  if (!evidence) return null;
  // A field whose presence is not 'always' gets a mark after its kind, as in 'string · partial',
  // so that nobody takes it for one that each record has.
  const { confidence, recordCount, tool, fields } = evidence;
  const [note, tone] = CONFIDENCES[confidence];
  return (
    <Popover
      label="Observed output"
      className="grid grid-cols-1 gap-1.5"
      trigger={
        <button
          type="button"
          title="Grounded observation — click for the observed output shape"
          className="flex min-h-6 max-w-60 items-center rounded-1"
        >
          <Pill tone={tone} className="max-w-full">
            <Eye />
            <span className="truncate">{formatObservationSummary(evidence)}</span>
          </Pill>
        </button>
      }
    >
      <div className="flex items-center justify-between">
        <h3 className="font-semibold">Observed output</h3>
        <Pill tone={tone}>{confidence}</Pill>
      </div>
      <p className="text-ink-2">{note}</p>
      <p className="wrap-anywhere">
        {countOf(recordCount, 'record')}
        {tool && ' · '}
        {tool && <code className="font-mono text-small">{tool}</code>}
      </p>
      {fields.length > 0 && <h4 className="kind mt-1">Fields</h4>}
      {fields.map(({ name, kind, presence }) => (
        <p key={name} className="flex justify-between gap-3">
          <code className="truncate font-mono text-small">{name}</code>
          <span className="shrink-0 text-ink-2">{presence === 'always' ? kind : `${kind} · partial`}</span>
        </p>
      ))}
    </Popover>
  );
}

function OutputPreviewInline({ runId, hidden }: { runId: string; hidden: boolean }) {
  // Called before the early return, because hooks must run in the same order on every render; the
  // summary is thus fetched even when hidden.
  const summary = useRehearsalSummary(runId);
  if (hidden || summary?.status !== 'completed') return null;
  const preview = summary.outputPreview;
  const headingStyles = 'mb-1 text-small font-medium text-ink-2';
  if (preview.kind === 'array') {
    // The items may be only the head of the result: 1 item with a totalCount of 40 reads "top 1 of
    // 40".
    const { items, totalCount } = preview;
    if (items.length === 0) return <p className="text-ink-2">Empty result — the tool returned 0 items.</p>;
    return (
      <div className="mt-1">
        <p className={headingStyles}>
          Output · top {Math.min(items.length, totalCount)} of {totalCount}
        </p>
        <ol>
          {items.map(({ label, detail }, place) => (
            // eslint-disable-next-line react/no-array-index-key -- an item has nothing but its place
            <li key={place} className="border-t border-line py-1">
              <p className="truncate font-semibold">
                {place + 1}. {label}
              </p>
              {detail && <p className="truncate text-ink-2">{detail}</p>}
            </li>
          ))}
        </ol>
      </div>
    );
  }
  // An object gives one line for each field, and a scalar loses its file marks; any other kind
  // gives false, so nothing is drawn.
  const lines =
    preview.kind === 'object'
      ? preview.fields.map(({ key, value }) => `${readableName(key)}: ${value}`).join('\n')
      : preview.kind === 'scalar' && preview.scalar && withoutFileMarks(preview.scalar);
  if (!lines) return null;
  return (
    <div className="mt-1">
      <p className={headingStyles}>Output</p>
      <p className="rounded-2 bg-well px-2.5 py-2 whitespace-pre-wrap wrap-anywhere">{lines}</p>
    </div>
  );
}

interface RehearsalEvidenceRowProps {
  runId: string;
  costFromCache: number;
  validationMode: ValidationMode;
}

function RehearsalEvidenceRow({ runId, costFromCache, validationMode }: RehearsalEvidenceRowProps) {
  const summary = useRehearsalSummary(runId);
  // Until the summary arrives all of these are undefined, and the row reads "no input" and "no
  // output".
  const { inputSnippet, outputSnippet, errorMessage, latencyMs, mocked } = summary ?? {};
  // With || a summary cost of 0 also falls back to the cost kept on the step.
  const cost = summary?.costUsd || costFromCache;
  const snippet = (lead: string, text: string, ink = '') => (
    <code title={text} className={`max-w-[min(100%,16rem)] truncate font-mono ${ink}`}>
      {lead}
      {text}
    </code>
  );
  // Used only without an output snippet, so an error beside an output is not shown in this row.
  const noOutput = errorMessage ? snippet('err: ', errorMessage, 'text-failed-ink') : <i>no output</i>;
  // The mock mark is for a mocked run whose step has another validation mode. A latency of 850
  // reads "850ms" and 2400 reads "2.4s". Costs under a cent get four places, so 0.0042 keeps its
  // last digit, while 0.0126 reads 0.013; a cost of 0 is left out.
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-small text-ink-2 [&_.lucide]:size-3.5">
      {inputSnippet ? snippet('in: ', inputSnippet) : <i>no input</i>}
      <ChevronRight />
      {mocked && validationMode !== 'mocked' && (
        <span className="flex items-center gap-1 text-needs-ink">
          <FlaskConical /> mock run
        </span>
      )}
      {outputSnippet ? snippet('out: ', outputSnippet) : noOutput}
      <span className="ml-auto flex items-center gap-2.5">
        {typeof latencyMs === 'number' && (
          <span className="flex items-center gap-1">
            <Clock />
            {latencyMs < 1000 ? `${latencyMs}ms` : `${(latencyMs / 1000).toFixed(1)}s`}
          </span>
        )}
        {cost > 0 && (
          <span title="Cost in US dollars" className="flex items-center text-money-ink">
            <DollarSign />
            {cost.toFixed(cost < 0.01 ? 4 : 3)}
          </span>
        )}
      </span>
    </div>
  );
}

function ConnectionTroublePill({ toolName = '' }: { toolName: string | undefined }) {
  const connections = useConnectionList();
  const id = connectionIdOfTool(toolName);
  // A list that has not loaded is kept apart from a list without this connection, or the pill
  // would claim "not configured" while loading.
  if (!id || !connections) return null;
  const connection = connections.find((one) => one.id === id);
  if (!connection) return <Pill title="Connection not configured">⊘ not configured</Pill>;
  const { name, status } = connection;
  if (status === 'connected') return null;
  // Any status but 'connected' counts as trouble, and only needs_reauth is reworded.
  const trouble = status === 'needs_reauth' ? 'needs re-auth' : status;
  return (
    <Pill tone="needs" title={`${name} ${trouble}`}>
      ⚠ {trouble}
    </Pill>
  );
}
