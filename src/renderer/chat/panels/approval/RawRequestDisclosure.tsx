import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { RawValue } from '../../results/RawValue.tsx';

/** The request as the tool gets it. */
export const RawRequestDisclosure = ({ args }: { args: Record<string, unknown> }) => (
  <Disclosure indent={false} label={(isOpen) => `${isOpen ? 'Hide' : 'View'} raw request`}>
    <RawValue value={args} className="mt-1 max-h-[200px] border border-line bg-sheet" />
  </Disclosure>
);
