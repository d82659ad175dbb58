import { ExternalLink } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { Money } from '#renderer/ui/Money.tsx';
import { buildFinancialSummary, formatFriendlyDate, isFinancialTxnArgs } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { cn } from '#renderer/ui/cn.ts';
import type { ToolCallStatus } from '../model/activity/activityState.ts';
import { extractSqlQuery, formatSimpleInput } from '../model/output/formatCellValue.ts';
import {
  DocumentLifecycleCard,
  isDocumentLifecycleResult,
  useOpenDocument,
} from '../results/DocumentLifecycleCard.tsx';
import { formatRawJson } from '../results/RawValue.tsx';
import { SqlHighlight } from '../results/SqlHighlight.tsx';
import { ToolOutputPreview } from '../results/ToolOutputPreview.tsx';

interface ActionDetailProps {
  name: string;
  input?: unknown;
  result?: unknown;
  status: ToolCallStatus;
  errorMessage?: string;
  /** Nothing went wrong, and nothing came back. */
  declined?: true;
  className?: string;
}

/** What a call was given and what it answered. */
export function ActionDetail({
  name,
  input,
  result,
  status,
  errorMessage,
  declined,
  className,
}: ActionDetailProps) {
  const isDone = status === 'done';
  const isLifecycle = isDocumentLifecycleResult(result);
  const query = extractSqlQuery(input);
  return (
    <div className={cn('space-y-2 text-ui', className)}>
      {status === 'error' && !declined && errorMessage && (
        <Part label="Error:">
          <Block className="bg-failed-tint text-failed-ink">{errorMessage}</Block>
        </Part>
      )}
      {input !== undefined && input !== null && (
        <Part label={query ? 'Query:' : 'Input:'}>
          {query ? <SqlHighlight sql={query} /> : <Input toolName={name} input={input} />}
        </Part>
      )}
      {isLifecycle && isDone && <DocumentLifecycleCard data={result} />}
      {result !== undefined && result !== null && !isLifecycle && !declined && (
        <Part label="Result:">
          <ToolOutputPreview value={result} maxHeightClass="max-h-32" />
        </Part>
      )}
      {isDone && savesDocument(name, result) && <OpenArtifact id={result.id} />}
    </div>
  );
}

const savesDocument = (tool: string, result: unknown): result is { id: string } =>
  isRecord(result) &&
  typeof result.id === 'string' &&
  (tool === 'output_artifact' || (tool === 'output' && result.entityType === 'artifact'));

function Input({ toolName, input }: { toolName: string; input: unknown }) {
  if (isFinancialTxnArgs(input)) return <FinancialInputSummary toolName={toolName} input={input} />;
  const line = formatSimpleInput(input);
  if (line !== null) return <p className="wrap-anywhere">{line}</p>;
  return <Block>{typeof input === 'string' ? input : formatRawJson(input)}</Block>;
}

const Part = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <p className="mb-0.5 text-small font-medium text-ink-3">{label}</p>
    {children}
  </div>
);

const Block = ({ className, children }: { className?: string; children: string }) => (
  <pre
    tabIndex={0}
    className={cn(
      'max-h-32 overflow-auto rounded-2 bg-well px-3 py-2 font-mono text-small wrap-anywhere whitespace-pre-wrap',
      className,
    )}
  >
    {children}
  </pre>
);

function OpenArtifact({ id }: { id: string }) {
  const openDocument = useOpenDocument(id);
  const open = (event: MouseEvent) => {
    event.stopPropagation();
    openDocument();
  };
  return (
    <button
      type="button"
      onClick={open}
      className="inline-flex items-center gap-1 rounded-1 font-medium text-accent-ink hover:underline"
    >
      Open artifact
      <ExternalLink className="size-3.5!" />
    </button>
  );
}

interface FinancialInputSummaryProps {
  toolName: string;
  input: Record<string, unknown>;
}

/** A transaction as the books will show it. */
function FinancialInputSummary({ toolName, input }: FinancialInputSummaryProps) {
  const summary = buildFinancialSummary(toolName, input);
  const { title, amount, currency, counterpartyLabel, counterpartyName, date, lines } = summary;
  const facts = [
    [counterpartyLabel, counterpartyName],
    ['Date', formatFriendlyDate(date)],
    ['Payment', summary.paymentMethod],
    ['Account', summary.account],
    ['Memo', summary.memo],
  ].filter(([, value]) => value);
  return (
    <div className="rounded-2 bg-well px-3 py-2">
      <p className="flex items-baseline justify-between gap-4 font-medium">
        {title}
        {amount !== undefined && <Money amount={amount} currency={currency} />}
      </p>
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-0.5 text-small">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-ink-3">{label}</dt>
            <dd className="wrap-anywhere">{value}</dd>
          </div>
        ))}
      </dl>
      {lines.length > 0 && (
        <ul className="mt-1.5 text-small">
          {lines.map((line, index) => (
            // Lines have no id, and a call's input never changes.
            // eslint-disable-next-line react/no-array-index-key
            <li key={index} className="flex justify-between gap-4 border-t border-line py-1">
              <span className="min-w-0">
                {line.description}
                {line.account && line.account !== line.description && (
                  <span className="text-ink-3"> · {line.account}</span>
                )}
              </span>
              {line.amount !== undefined && <Money amount={line.amount} currency={currency} />}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
