import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';

/** Data as it came, for whoever wants to see it. */
export function RawValue({ value, className }: { value: unknown; className?: string }) {
  return (
    <pre
      // Scrolled by keyboard as well.
      tabIndex={0}
      className={cn(
        'max-h-64 overflow-auto rounded-2 bg-well px-3 py-2 font-mono text-small whitespace-pre-wrap break-all text-ink-2',
        className,
      )}
    >
      {formatRawJson(value)}
    </pre>
  );
}

export const formatRawJson = (value: unknown): string => JSON.stringify(value ?? null, null, 2);

/** The request as the tool gets it. */
export const RawRequestDisclosure = ({ args }: { args: Record<string, unknown> }) => (
  <Disclosure indent={false} label={(isOpen) => `${isOpen ? 'Hide' : 'View'} raw request`}>
    <RawValue value={args} className="mt-1 max-h-[200px] border border-line bg-sheet" />
  </Disclosure>
);
