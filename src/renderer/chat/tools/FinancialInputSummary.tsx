import { buildFinancialSummary, formatFriendlyDate } from '#shared/approval/index.ts';
import { Money } from '#renderer/ui/Money.tsx';

interface FinancialInputSummaryProps {
  toolName: string;
  input: Record<string, unknown>;
}

/** A transaction as the books will show it. */
export function FinancialInputSummary({ toolName, input }: FinancialInputSummaryProps) {
  const { title, amount, counterpartyLabel, counterpartyName, date, paymentMethod, account, memo, lines } =
    buildFinancialSummary(toolName, input);
  const facts = [
    [counterpartyLabel, counterpartyName],
    ['Date', formatFriendlyDate(date)],
    ['Payment', paymentMethod],
    ['Account', account],
    ['Memo', memo],
  ].filter(([, value]) => value);
  return (
    <div className="rounded-2 bg-well px-3 py-2">
      <p className="flex items-baseline justify-between gap-4 font-medium">
        {title}
        {amount !== undefined && <Money amount={amount} />}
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
              {line.amount !== undefined && <Money amount={line.amount} />}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
