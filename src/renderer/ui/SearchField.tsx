import { Search } from 'lucide-react';
import { cn } from './cn.ts';
import { Input } from './Input.tsx';

interface SearchFieldProps {
  /** Its name, which also stands in it while it is empty. */
  label: string;
  /** In place of the name. */
  placeholder?: string;
  value: string;
  onChange: (value: string) => void;
  size?: 'md' | 'sm';
  className?: string;
}

/** Narrows what is shown as the owner types. Escape empties it. */
export function SearchField({
  label,
  placeholder = label,
  value,
  onChange,
  size,
  className,
}: SearchFieldProps) {
  return (
    <div className={cn('relative', className)}>
      <Search className="pointer-events-none absolute inset-y-0 left-2.5 my-auto size-3.5! text-ink-3" />
      <Input
        type="search"
        size={size}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className="pl-8 [&::-webkit-search-cancel-button]:hidden"
      />
    </div>
  );
}
