import { useState, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { labelFor, parseApprovalJsonText, timeInWords } from '#shared/approval/index.ts';
import { isLongText, linesOf } from './listsOfCall.ts';

interface FactProps {
  label: string;
  /** The words below speak for themselves. */
  isHidden?: boolean;
  /** More than fits beside its label. */
  isWide?: boolean;
  children: ReactNode;
}

/** One thing that a call says. */
export const Fact = ({ label, isHidden = false, isWide = false, children }: FactProps) => (
  <div className={isWide ? 'space-y-1' : 'flex items-baseline gap-4 @max-sm:flex-col @max-sm:gap-0.5'}>
    <dt className={cn('w-28 shrink-0 text-ink-3', isWide && 'w-auto', isHidden && 'sr-only')}>{label}</dt>
    <dd className="min-w-0 flex-1">{children}</dd>
  </div>
);

export const fitsOneLine = (value: unknown): boolean =>
  timeInWords(value) !== undefined ||
  linesOf(value) !== undefined ||
  (typeof value === 'string'
    ? !isLongText(value) && !parseApprovalJsonText(value)
    : value === null || typeof value !== 'object' || Object.keys(value).length === 0);

const MAX_DEPTH = 16;

interface MembersProps {
  value: object;
  depth: number;
  children: (member: unknown, step: string | number, label: string) => ReactNode;
}

/** What a value holds, each member under its own label. */
export function Members({ value, depth, children }: MembersProps) {
  // Once and for all: what is typed into a field must not make it go.
  const [steps] = useState(() => Object.keys(value).map((key) => (Array.isArray(value) ? Number(key) : key)));
  if (depth > MAX_DEPTH) return <Note text="More nested fields are in the raw request." />;
  if (steps.length === 0) return <Note text={Array.isArray(value) ? 'Empty list' : 'Empty group'} />;
  return (
    <dl className={depth > 0 || Array.isArray(value) ? 'space-y-2 border-l border-line pl-3' : 'space-y-2'}>
      {steps.map((step) => {
        const member = (value as Record<string, unknown>)[step];
        return (
          <Fact key={step} label={labelFor(step)} isWide={!fitsOneLine(member)}>
            {children(member, step, labelFor(step))}
          </Fact>
        );
      })}
    </dl>
  );
}

const Note = ({ text }: { text: string }) => <p className="text-small text-ink-3">{text}</p>;
