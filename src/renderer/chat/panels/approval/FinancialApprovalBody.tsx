/*
 * Lays out a transaction as counterparty and total, chips for date and means of payment, the lines
 * and a memo. Parts without data are dropped along with their wrappers, so a sparse summary leaves
 * no empty boxes. Amounts are compared with undefined, so a zero is still shown, and the lines
 * share the currency of the total.
 */
import { Calendar, CreditCard } from 'lucide-react';
import { Money } from '#renderer/ui/Money.tsx';
import { formatFriendlyDate, type FinancialSummary } from '#shared/approval/index.ts';
import { readableName } from '#shared/readableName.ts';

/**
 * Both chips use this; the bracketed selectors size and colour the icon inside, which therefore
 * needs no classes of its own.
 */
const chipStyles =
  'flex min-h-6 items-center gap-1.5 rounded-full border border-line bg-sheet px-2.5 text-small [&_.lucide]:size-3.5 [&_.lucide]:text-ink-3';

/** A transaction as the books will show it. */
export function FinancialApprovalBody({ financial }: { financial: FinancialSummary }) {
  // The default steps in for undefined only, not for an empty name.
  const { counterpartyLabel, counterpartyName = 'Unspecified', amount, currency, lines, memo } = financial;
  const date = formatFriendlyDate(financial.date);
  const paidBy = financial.paymentMethod && readableName(financial.paymentMethod);
  // Filtering before joining puts the dot only between two parts that exist: “Card” and “Checking”
  // give “Card · Checking”, an account alone gives “Checking”, and neither gives an empty string,
  // which hides the chip.
  const meta = [paidBy, financial.account].filter(Boolean).join(' · ');
  return (
    <div className="space-y-3">
      <div className="flex items-end gap-4">
        <div className="min-w-0 flex-1">
          <p className="text-small text-ink-3">{counterpartyLabel}</p>
          <p className="text-title font-semibold wrap-anywhere">{counterpartyName}</p>
        </div>
        {amount !== undefined && <Money amount={amount} currency={currency} className="text-head" />}
      </div>
      {(date || meta) && (
        <div className="flex flex-wrap gap-1.5">
          {date && (
            <span className={chipStyles}>
              <Calendar /> {date}
            </span>
          )}
          {meta && (
            <span className={chipStyles}>
              <CreditCard /> {meta}
            </span>
          )}
        </div>
      )}
      {lines.length > 0 && (
        <ul className="divide-y divide-line rounded-2 border border-line bg-sheet">
          {lines.map((line, index) => (
            // Lines have no id, and their order is the transaction's own.
            // eslint-disable-next-line react/no-array-index-key
            <li key={index} className="flex items-center gap-4 px-3 py-2">
              <span className="min-w-0 flex-1">
                <span className="block wrap-anywhere">{line.description}</span>
                {line.account && line.account !== line.description && (
                  <span className="block text-small text-ink-3">{line.account}</span>
                )}
              </span>
              {line.amount !== undefined && <Money amount={line.amount} currency={currency} />}
            </li>
          ))}
        </ul>
      )}
      {memo && (
        <p className="border-t border-line pt-3 text-small wrap-anywhere whitespace-pre-line text-ink-2">
          {memo}
        </p>
      )}
    </div>
  );
}
