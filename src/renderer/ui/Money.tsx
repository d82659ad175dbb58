import { cn } from './cn.ts';

interface MoneyProps {
  /** In the currency's main unit. */
  amount: number;
  currency?: string | undefined;
  className?: string;
}

/** A price, a total or a cost. Columns of them align right. */
export function Money({ amount, currency = 'USD', className }: MoneyProps) {
  return (
    <span className={cn('font-semibold whitespace-nowrap text-money-ink', className)}>
      {new Intl.NumberFormat('en-US', { style: 'currency', currency }).format(amount)}
    </span>
  );
}
